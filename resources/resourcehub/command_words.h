// Finding options in an adapter's command.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "formats/adapter_words.h"

namespace weft::resources {

/// The word that begins at or behind `from`; none where all that follows is data.
std::optional<AdapterWord> NextOption(std::string_view command, size_t from);
/// Takes the option, whatever its case, and the word behind it out of the command, and gives that word.
std::optional<std::string> TakeOption(std::string& command, std::string_view option);

/// For adapters that know nothing of sealed values (formats/sealed_values.h): words with such a value stand in quotes.
std::string QuotedCommand(std::string_view command);

}  // namespace weft::resources
