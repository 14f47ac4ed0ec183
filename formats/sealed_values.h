// Values within commands. What a rule joins to a command is a part of the word that it is joined to, whatever it holds:
//
//     "-url ftp://host/out/" + Name + ".txt"     has one value, for "O'Brien" and "x -DECODE BATCH(...)" alike
//
// So the engine seals it. On their way, all who read the command find nothing in a sealed value that means something to
// them: no blank, quote, bracket, or name in percent signs, and no hyphen that begins it. Whoever uses a word for what
// it says opens it. Commands that no rule makes have nothing sealed in them.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace weft {

/// What a value is for whoever brings texts into another character set.
enum class SealedAs : uint8_t {
    Text,     ///< in UTF-8, as all that the rule has written
    Western,  ///< a text of an item that takes every byte: nobody told the set of its letters beyond ASCII
    Bytes,
};

std::string Sealed(std::string_view value, SealedAs kind = SealedAs::Text);
/// Adds a value as a part of the word that the command ends with. Between two blanks an empty one is a word, too.
void AddSealed(std::string& command, std::string_view value, SealedAs kind = SealedAs::Text);
/// Adds a text that is read as it stands. Bytes that look like a seal stay what they are, too.
void AddAsItStands(std::string& command, std::string_view text);

/// What the text says, with its values as they were.
std::string Opened(std::string_view text);
/// The same with what `write` makes of each value; it also gets what stands in front of it, opened.
std::string Opened(std::string_view text,
                   const std::function<std::string(std::string value, std::string_view before)>& write);
struct OpenedPart {
    SealedAs kind;
    std::string text;
};
/// The same in parts, each of one kind.
std::vector<OpenedPart> OpenedParts(std::string_view text);
/// A value with which a command begins may be options, or a whole command: whoever wrote the rule chose that.
std::string WithOpenBeginning(std::string_view command);

bool HasSealed(std::string_view text);
/// Whether a word is a value that is missing or empty. Where options stand, and none takes it, it is nothing.
bool IsEmptyValue(std::string_view word);
/// The size of a value with which the text begins, as it is sealed; 0 for none.
size_t SealedBeginning(std::string_view text);

/// The size of the beginning that says so many bytes, which may be fewer when the text ends.
size_t SizeInSealed(std::string_view text, size_t opened);
/// How much to pass over where a sealed value has the quote twice: in quotes, that stands for one.
size_t SecondOfSealedQuotes(std::string_view text, char quote);

}  // namespace weft
