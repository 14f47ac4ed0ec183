#pragma once

#include <cstdint>
#include <string>

namespace weft::treestore {

inline constexpr uint32_t kMessageUnknownType = 1000;  ///< stands for a type that is no longer there

/// The text of a number in the store's messages; empty when there is none.
std::u16string WideMessageText(uint32_t number);
std::string MessageText(uint32_t number);

}  // namespace weft::treestore
