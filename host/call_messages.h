// Messages in records of calls, which have little room for them (EXITPARAM::szErrMsg). The whole text is kept beside
// the record, on the thread of the call, for whoever tells it to people.
//
//     SetMessage(call.szErrMsg, "The table stock is locked by another session");  // who answers a call
//     std::string message = WholeMessage(call.szErrMsg);                          // who made it, before the next one

#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace weft {

void SetMessage(char* field, size_t size, std::string_view text);
std::string WholeMessage(const char* field, size_t size);

template <size_t kSize>
void SetMessage(char (&field)[kSize], std::string_view text) {
    SetMessage(field, kSize, text);
}
template <size_t kSize>
std::string WholeMessage(const char (&field)[kSize]) {
    return WholeMessage(field, kSize);
}

}  // namespace weft
