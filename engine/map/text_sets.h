// Which character set the texts within objects of a type have, for who hands texts or whole records over.

#pragma once

#include <vector>

#include "engine/values/shared_charset.h"
#include "formats/compiled_map_reader.h"

namespace weft::engine {

/// What character set 0 means in the map.
inline CharsetCode NativeCharsetOf(const CompiledMap& map) {
    return map.Header().flags.Has(MapFlag::DoubleByte) ? kCharsetShiftJis : kCharsetAscii;
}

class TextSets {
  public:
    explicit TextSets(const CompiledMap& map);

    /// That of all texts in the type's objects; where there are none, of its numbers and dates, or of its syntax.
    /// Native when they differ.
    CharsetCode Of(TypeId type) const;
    /// Whether some items in the type's objects are no texts.
    bool HoldBytes(TypeId type) const { return sets_[type].hasBytes; }
    /// The byte order mark that may stand before the data of a card of that type, and is none of them. Empty when the
    /// set has none, and when the types say themselves that it may be there.
    std::string_view Utf8MarkOf(TypeId type) const;
    /// Whether UTF-8 text of the set `from` still is that in a card of the type: an ASCII one gets letters as Latin-1.
    bool StaysUtf8(CharsetCode from, TypeId type) const;

  private:
    struct Sets {
        SharedCharset texts, others;
        bool namesMark = false;
        bool hasBytes = false;

        bool Add(const Sets& part);
    };
    Sets OwnSets(const CompiledMap& map, TypeId type) const;

    const CharsetCode native_;
    ById<TypeId, Sets> sets_;
    ById<TypeId, CharsetCode> syntax_;
};

}  // namespace weft::engine
