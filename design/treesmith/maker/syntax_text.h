// An initiator, terminator, release character, delimiter or empty value.

#pragma once

#include <optional>
#include <string>

#include "design/treesmith/maker/fields.h"
#include "design/treestore/treestore.h"

namespace weft::treesmith {

struct Locale {
    uint8_t language = 0, charSet = 0;
};

/// [<Western>ASCII]; the default when there is none.
Locale ReadLocale(Fields&, MessageLog&);

struct SyntaxText {
    std::string text;    ///< of a variable one the name of the type that gives the value
    std::string output;  ///< of a variable one: written while it has no value
    Locale locale;
    bool isVariable = false;
    bool isFound = false;  ///< of a variable one: the value is looked for in the data
    bool ignoresCase = false;
    uint8_t place = 0;  ///< of the empty value: 1 on input, 2 on output, 3 always, 4 never

    /// Refers to the texts.
    StructControlChar Record();
};

/// A literal in a group of this word, or a variable.
std::optional<SyntaxText> ReadSyntaxText(Fields&, MessageLog&, Word literal);

}  // namespace weft::treesmith
