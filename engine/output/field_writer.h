// The value of an item as the bytes of its field. Private to this folder.

#pragma once

#include <string>
#include <string_view>

#include "engine/rules/value.h"
#include "engine/run/run.h"
#include "engine/types/literals_in_force.h"
#include "engine/types/output_types.h"
#include "engine/workspace/objects.h"

namespace weft::engine {

class FieldWriter {
  public:
    /// How much of a text the item takes; 0: no limit.
    struct Room {
        uint32_t characters = 0, bytes = 0;
    };
    struct Field {
        std::string_view bytes;  ///< until the next one is made
        ObjectFault fault = ObjectFault::None;
        bool hasNull = false;    ///< a null character that the item refuses
        bool isLossy = false;    ///< the item's character set lacks some of the value's characters
        bool isCut = false;      ///< the item has no room for the whole value
        Room room;               ///< ... but so much
        bool isRounded = false;  ///< ... nor for decimals that it may have
        bool isTurned = false;   ///< the bytes of an integer are read with the other sign
        std::string_view end;    ///< a delimiter within the data, where they end for whoever reads them
        std::string_view plain;  ///< what `bytes` stand for, when some characters are written as others

        bool IsWhole() const { return !isLossy && !isCut && !isRounded && !isTurned && end.empty(); }
    };

    FieldWriter(Run& run, LiteralsInForce& literals) : run_(run), literals_(literals) {}

    const OutputItem::Form& FormOf(const OutputType& item, bool inFixedGroup) const {
        return item.item->FormIn(inFixedGroup && run_.settings.padsFixedGroups);
    }
    Field Make(const OutputType& type, bool inFixedGroup, const Value& value);
    /// What ends the item's data where they are read. `around`: the group that the item is in, or null.
    const StopSet& StopsOf(const InputType& input, const InputType* around);
    /// Puts a release character in front of all that would end the item.
    std::string_view Release(const InputType& input, const StopSet& stops, std::string_view text);
    /// The first literal in data as they are written that ends them all the same; empty when there is none. `isLast`:
    /// they are no piece that others follow.
    std::string_view EndWithin(const OutputType& type, const InputType* around, const StopSet& stops,
                               std::string_view data, bool isLast);

    // Values that are too large to be seen whole.
    /// Whether the item takes the value as it stands in its card.
    bool Passes(const OutputType& type, const OutputItem::Form& form, const Value& value);
    struct Released {
        std::string_view text;
        size_t taken = 0;  ///< of the piece
    };
    /// What Release does, for a piece. More than it has at its end may be needed to tell what stands there.
    Released ReleasePiece(const InputType& input, const StopSet& stops, std::string_view piece, bool isLast);

  private:
    Field MakeNumber(const OutputType& type, const NumberFormat& format, const Number& number, bool inFixedGroup);
    Field MakeText(const OutputType& type, const OutputItem::Form& form, const Value& value, bool inFixedGroup);
    void FitText(const OutputType& type, const OutputItem::Form& form, std::string_view text, Field& field);
    std::string_view Substitute(const OutputType& type, std::string_view text, ObjectFault& fault);
    std::string_view ExactTextBehind(const InputType& input, const InputType* around) const;
    std::string_view FirstEnd(const OutputType& type, const InputType* around, const StopSet& stops,
                              std::string_view data);
    size_t ReleaseUpTo(size_t end, const StopSet& stops, const Charset& set, std::string_view text);

    Run& run_;
    LiteralsInForce& literals_;
    std::string field_, other_, plain_;
};

}  // namespace weft::engine
