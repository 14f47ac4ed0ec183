// Where the attributes of a start tag stand. The parser tells where the tag does; its bytes are looked at again.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "xml/parse/extent.h"

namespace weft::xml {

struct AttributePlace {
    Extent whole;  ///< from the name to behind the closing quote
    Extent value;  ///< between the quotes
    Extent name;
};

/// Characters of a text with the place of each: built for encodings in which ASCII does not stand for itself.
struct PlacedText {
    std::u16string characters;
    std::vector<uint32_t> offsets;  ///< one more than there are characters
};

/// `bytes` is a whole tag in an encoding that contains ASCII, or a declaration such as <?xml ... ?>. Extents count from
/// the tag's first byte.
void FindAttributes(std::string_view bytes, std::vector<AttributePlace>& out);
void FindAttributes(const PlacedText& text, std::vector<AttributePlace>& out);

/// The document type declaration in a prolog, from its "<" to behind its ">". Empty when there is none.
Extent FindDocumentType(std::string_view prolog);
Extent FindDocumentType(const PlacedText& prolog);

/// Whether markup has names with the prefix, also as values; without one only elements are looked for.
bool HoldsPrefix(std::u16string_view markup, std::u16string_view prefix);

}  // namespace weft::xml
