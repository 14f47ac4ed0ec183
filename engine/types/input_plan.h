// The types of a map as the validator needs them, worked out once when the map is loaded: literals decoded, character
// sets looked up, restrictions ready to be asked.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/map/loaded_map.h"
#include "engine/types/character_sets.h"
#include "engine/types/shapes.h"
#include "engine/types/value_list.h"
#include "engine/values/date_time.h"
#include "engine/values/item_date.h"
#include "engine/values/item_number.h"
#include "engine/values/text_compare.h"
#include "formats/compiled_map.h"

namespace weft::engine {

struct InputType;

/// An initiator, terminator, delimiter or release character.
struct InputSyntax {
    SyntaxLiteral literal;  ///< of a variable one: what stands while its item has no value; may be empty
    TypeId item{};          ///< the syntax item that gives the value; none: the literal is fixed
    /// Of a variable one whose value is not the last one found, but what stands at its place: all that the item allows.
    std::vector<SyntaxLiteral> choices;
    Case mode = Case::Exact;
};

/// What restricts an item to certain values. At most one of the first three is there.
struct InputRestriction {
    struct End {
        std::string text;
        std::optional<Number> number;  ///< of number items
        std::optional<DateTime> date;  ///< of date and time items
        bool given = false;
        bool excluded = false;
    };
    struct Range {
        End low, high;
    };

    std::unique_ptr<ValueList> values;
    std::vector<Range> ranges;
    const CharacterClass* characters = nullptr;
    std::unique_ptr<CharacterSets> sets;  ///< what `characters` allow in a converter's set
    bool excludes = false;

    bool Given() const { return values || !ranges.empty() || characters; }
    /// Whether the values themselves show how long the data are.
    bool Measures() const { return values && !excludes; }
};

struct InputItem {
    enum class Kind : uint8_t { Text, Number, Date, Syntax };

    struct Pad {
        std::string text;  ///< in the item's character set; empty: the item is not padded
        bool left = false;
        bool onlyInFixedGroups = false;
        bool isZero = false;  ///< pads of a number that are digits: the last one always belongs to the value
        uint32_t size = 0;    ///< that every value is padded to; 0: none
        bool countsCharacters = false;
    };

    Kind kind = Kind::Text;
    bool binary = false;
    uint32_t width = 0;                   ///< bytes of the item in a group of fixed format; 0 where only the data tell
    uint32_t minBytes = 0, maxBytes = 0;  ///< 0 is no limit; so the next pair
    uint32_t minChars = 0, maxChars = 0;
    Pad pad;
    InputRestriction restriction;
    NumberFormat number;  ///< of number items
    DateItem date;        ///< of date and time items
    NumberShape numberShape;
    bool refusesNull = false;
    bool inUtf8 = false;  ///< a text whose bytes have to be UTF-8; other sets take every byte

    /// Bytes that are enough and not too many, whatever characters they are; other sizes have to be looked at.
    uint32_t leastSafe = 0, mostSafe = UINT32_MAX;
    bool needsLook = false;  ///< not every text of a right size in its character set is a right value

    bool HasSafeSize(size_t size) const { return size >= leastSafe && size <= mostSafe; }
    bool HasFixedSize() const { return maxBytes != 0 && minBytes == maxBytes; }
    /// Whether its size tells where it ends, also between delimiters.
    bool HasOneSize() const { return HasFixedSize() || (pad.size != 0 && !pad.onlyInFixedGroups); }
    bool HasFixedCharacters() const { return maxChars != 0 && minChars == maxChars; }
    bool HasPresentation() const { return kind == Kind::Number || kind == Kind::Date || refusesNull; }
    /// Whether blanks can be all its data in a group of fixed format.
    bool MayBeBlank() const { return !binary && (!pad.text.empty() || AcceptsAnything()); }
    bool AcceptsAnything() const { return binary || (kind == Kind::Text && !restriction.Given()); }
};

struct InputComponent {
    const InputType* type = nullptr;  ///< null: the component has none
    uint16_t rule = 0;                ///< Pool::Rules
    Flags<ComponentFlag> flags;
    uint32_t minimum = 0;
    uint32_t maximum = 0;    ///< 0 no limit
    bool mayBeLast = false;  ///< of a sequence: what comes behind it can be blanks, which may have been cut off
    /// In a group without a place for missing components: a delimited group with the same delimiter, and how many
    /// delimiters stand for it when it is missing.
    uint32_t sharedDelimiters = 0;
    /// Whether its text stands in quotes: see InputGroup::quotedCount.
    enum class Quoted : uint8_t { Never, Perhaps, Always };
    Quoted quoted = Quoted::Never;
};

inline constexpr size_t kMostOfFlat = 64;  ///< components of a flat group

struct InputGroup {
    enum class Format : uint8_t { Plain, Fixed, Delimited };
    enum class Order : uint8_t { Sequence, Choice, Unordered };

    Format format = Format::Plain;
    Order order = Order::Sequence;
    DelimiterPlace place = DelimiterPlace::Infix;  ///< of a delimited one
    bool isExplicit = false;                       ///< delimiters also stand where components are missing
    bool tracksPlaces = false;                     ///< empty occurrences are objects too
    bool skipsWhiteSpace = false;
    bool mayBeginBinary = false;
    std::string whiteSpace;  ///< characters to skip; empty: all white space
    std::optional<InputSyntax> delimiter;
    const InputType* comment = nullptr;
    std::vector<InputComponent> components;
    bool isFlat = false;  ///< nothing but plain items, one of each: see engine/input/flat_reader.h
    uint32_t width = 0;   ///< of a flat group of fixed format
    /// Nothing but plain items, none more than once, each between fixed texts of its own.
    bool isTagged = false;
    /// Of a row as spreadsheets write it, of plain items and texts that may stand in quotes: so many components are
    /// there in all usual ones, and those behind them in none. 0: it is no such row. See engine/input/quoted_rows.h.
    uint32_t quotedCount = 0;
    char quote = 0;

    bool Is(Format wanted) const { return format == wanted; }
    /// The place in the data tells which component it is, not the content.
    bool ByPlace() const { return format == Format::Fixed || isExplicit; }
};

struct InputType {
    TypeId number{};
    /// The partitioned type that this is a partition of; its object is recorded too.
    const InputType* whole = nullptr;
    bool partByInitiators = false, partByRestrictions = false;
    bool hasIdentifier = false;
    bool isRecorded = false;          ///< rules can ask for its objects
    bool isRecordedForAudit = false;  ///< the audit log shows them, or the objects around them with all parts
    bool emptyRequired = false;       ///< an empty value is right only as `emptyValue`
    bool outside = false;             ///< another parser reads it
    bool isShownOutside = false;      ///< ... and sees something of it besides its parts
    bool hasExit = false;             ///< ... or may be asked what it thinks of its objects
    bool needsContent = false;        ///< cannot be there without data

    const Charset* set = nullptr;  ///< of the data; of a group, of its syntax
    std::optional<InputSyntax> initiator, terminator, release;
    std::optional<SyntaxLiteral> emptyValue;

    // One of these says what the type is.
    std::vector<const InputType*> partitions;
    std::unique_ptr<InputItem> item;
    std::unique_ptr<InputGroup> group;

    /// That type itself, or a partition of it.
    bool Is(TypeId wanted) const { return number == wanted || (whole && whole->Is(wanted)); }
    bool IsSyntaxItem() const { return item && item->kind == InputItem::Kind::Syntax; }
    bool HasSyntax() const { return initiator || terminator; }
    /// Its fitting somewhere tells nothing.
    bool FitsAnything() const { return item && !initiator && item->AcceptsAnything(); }
};

/// Calls `visit` with the type and all that its objects can hold, but for those that are known, by their number.
template <class Visit>
void ForEachInside(const InputType& whole, ById<TypeId, bool>& known, const Visit& visit) {
    std::vector<const InputType*> left = {&whole};
    while (!left.empty()) {
        const InputType& type = *left.back();
        left.pop_back();
        if (known[type.number]) continue;
        known[type.number] = true;
        visit(type);
        left.insert(left.end(), type.partitions.begin(), type.partitions.end());
        if (!type.group) continue;
        for (const InputComponent& component : type.group->components)
            if (component.type) left.push_back(component.type);
        if (type.group->comment) left.push_back(type.group->comment);
    }
}

/// That of the first data in an object of the type.
const Charset& FirstSet(const InputType& type);

class InputPlan {
  public:
    explicit InputPlan(const LoadedMap& map);

    const InputType& Type(TypeId number) const { return types_[number]; }
    size_t TypeCount() const { return types_.size(); }
    bool Has(TypeId number) const { return types_.Has(number); }

  private:
    ById<TypeId, InputType> types_;
};

}  // namespace weft::engine
