#include "host/call_messages.h"

#include "host/per_thread.h"
#include "host/texts.h"

namespace weft {
namespace {

struct LongMessage {
    std::string text;  ///< empty: the last one had room
};

}  // namespace

void SetMessage(char* field, size_t size, std::string_view text) {
    const bool isWhole = CopyText(field, size, text) == text.size();
    PerThread<LongMessage>::Get().text = isWhole ? std::string_view() : text;
}

std::string WholeMessage(const char* field, size_t size) {
    constexpr size_t kLongestCharacter = 4;
    const std::string_view shown = TextView(field, size);
    const std::string& whole = PerThread<LongMessage>::Get().text;
    // Who knows nothing of this may have answered since.
    const bool isCut = shown.size() + kLongestCharacter >= size && whole.starts_with(shown);
    return isCut ? whole : std::string(shown);
}

}  // namespace weft
