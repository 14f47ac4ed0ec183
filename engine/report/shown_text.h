// Bytes of cards as people can read them in a trace.

#pragma once

#include <string>
#include <string_view>

namespace weft::engine {

/// "AB<CR><LF>". Data of syntax items hold the symbols of coded literals, which have names too.
void AppendShownData(std::string& out, std::string_view data, bool hasSymbols);

/// The same of a text in UTF-8 for messages. Bytes that are none are shown by their numbers: "M<FC>ller". Control
/// characters have the names by which types know them: "A<HT>B".
std::string ReadableText(std::string_view text);

/// A coded literal (formats/literals.h).
void AppendShownLiteral(std::string& out, std::string_view literal);

}  // namespace weft::engine
