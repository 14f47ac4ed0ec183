// The records of a type tree, as its file holds them and as they live in memory.
//
// Links between records are 0-based record numbers, in which 0 means none: record 0 of every table is the root's.
// Texts are ids of the tree's pools (tree.h), 0 none. What the file keeps in list pools, the components of a
// group and the restriction values of an item, are vectors here; a mark of the type tells which form the file has.

#pragma once

#include <array>
#include <vector>

#include "formats/flags.h"
#include "formats/record_fields.h"

namespace weft::treestore {

enum class TypeMark : uint8_t {
    ComponentList = 0x01,    ///< the file keeps the components as a list, even a short one
    RestrictionList = 0x02,  ///< the same for the restriction values
    HasIdentifier = 0x04,
    CommentIsType = 0x08,
    HasComponents = 0x10,
    InUse = 0x80,
};

/// A category is an item and a group at once.
enum class Format : uint8_t {
    Item = 0x01,
    Group = 0x02,
    Binary = 0x04,
    Fixed = 0x08,
    Delimited = 0x10,
    Open = 0x20,
    ReadOnly = 0x40,
    Partitioned = 0x80,
};
inline constexpr uint8_t kCategoryBits = 0x03;

enum class ItemMark : uint8_t {
    Number = 0x01,
    Text = 0x02,
    DateTime = 0x04,
    Syntax = 0x08,
    Values = 0x10,
    Ranges = 0x20,
    Characters = 0x40,
    IgnoreCase = 0x80,
};
inline constexpr uint8_t kItemKindBits = 0x0F, kRestrictionKindBits = 0x70;

enum class RestrictionMode : uint8_t { Included = 0x80 };
enum class XmlMark : uint8_t { FromSchema = 0x01 };

struct TypeRecord {
    static constexpr size_t kSize = 40;
    static constexpr size_t kLinkOffset = 8;

    uint16_t name = 0;
    uint16_t nextSameName = 0;  ///< 1-based; the name's text leads to the first
    uint16_t parent = 0, previous = 0, next = 0;
    uint16_t childCount = 0, firstChild = 0, lastChild = 0;
    uint16_t description = 0;
    uint16_t syntaxRecord = 0, groupRecord = 0, itemRecord = 0;
    Flags<TypeMark> marks;
    Flags<Format> format;
    Flags<RestrictionMode> restrictionMode;
    Flags<ItemMark> item;
    uint8_t order = 0;
    uint16_t attributes = 0;
    Flags<XmlMark> xmlMarks;
    uint16_t documentType = 0, metadata = 0;
    uint16_t location = 0;
    uint16_t xmlRecord = 0;
    uint16_t nextFree = 0;

    bool InUse() const { return marks.Has(TypeMark::InUse); }
    bool IsItem() const { return format.Has(Format::Item); }
    bool IsGroup() const { return format.Has(Format::Group); }
    bool IsDelimited() const { return IsGroup() && format.Has(Format::Delimited); }
    bool IsCategory() const { return IsItem() && IsGroup(); }
    bool IsPartitioned() const { return format.Has(Format::Partitioned); }
    bool IsNumber() const { return item.Has(ItemMark::Number); }
    bool HasComponents() const { return marks.Has(TypeMark::HasComponents); }

    template <class Self, class Io>
    static void Fields(Self& type, Io&& field) {
        field(0, type.name);
        field(2, type.nextSameName);
        field(4, type.parent);
        field(6, type.previous);
        field(8, type.next);
        field(10, type.childCount);
        field(12, type.firstChild);
        field(14, type.lastChild);
        field(16, type.description);
        field(18, type.syntaxRecord);
        field(20, type.groupRecord);
        field(22, type.itemRecord);
        field(24, type.marks);
        field(25, type.format);
        field(26, type.restrictionMode);
        field(27, type.item);
        field(28, type.order);
        field(29, type.attributes);
        field(31, type.xmlMarks);
        field(32, type.documentType);
        field(34, type.metadata);
        field(36, type.location);
        field(38, type.xmlRecord);
    }
};

/// How the value of a syntax object is to be read: as a text, as the number of a type, or as the name of a type that
/// was not found yet.
enum class ValueFlag : uint8_t {
    Variable = 0x01,
    NotFind = 0x02,
    Inline = 0x04,
    IgnoreCase = 0x08,
    Named = 0x10,
    NamedToo = 0x20,  ///< always set together with Named
};

struct ValueFlags : Flags<ValueFlag> {
    bool IsVariable() const { return Has(ValueFlag::Variable); }
    bool IsName() const { return IsVariable() && (Has(ValueFlag::Named) || Has(ValueFlag::NamedToo)); }
    bool IsType() const { return IsVariable() && !IsName(); }
    bool IsText() const { return IsVariable() ? IsName() : !Has(ValueFlag::Inline); }

    void SetLiteral() { bits &= 0x0A; }
    void SetType() { bits = static_cast<uint8_t>((bits & 0x0A) | 0x01); }
    void SetName() { bits = static_cast<uint8_t>((bits & 0x0A) | 0x31); }
};

/// An initiator, a terminator, a release character or a delimiter.
/// A literal is its language, its character set (one byte each) and its text; a name is the text alone.
struct SyntaxObject {
    uint16_t value = 0;   ///< a syntax text or the record number of a type, as the flags tell
    uint16_t output = 0;  ///< syntax text: language, character set and text written in its place
    ValueFlags flags;

    /// A variable that refers to type 0 would be the root, which is never a syntax object.
    bool RefersTo(uint16_t type) const { return flags.IsType() && value == type && type != 0; }
};

enum class GroupMark : uint8_t {
    Prefix = 0x01,
    Infix = 0x02,
    Postfix = 0x04,
    PlaceHolder = 0x08,
    WhiteSpace = 0x10,  ///< of an implicit group: the delimiter's value is its set of white space
    TrackPlaces = 0x20,
    Choice = 0x40,
    Unordered = 0x80,
};
inline constexpr uint8_t kGroupSubClassBits = 0xC0;

enum class RecordMark : uint8_t { InUse = 0x80 };

struct GroupRecord {
    static constexpr size_t kSize = 16;
    static constexpr size_t kLinkOffset = 2;
    static constexpr size_t kListOffset = 8;

    SyntaxObject delimiter;
    Flags<GroupMark> marks;
    uint16_t comment = 0;  ///< a text of Pool::Texts, or a type when TypeMark::CommentIsType is set
    uint16_t owner = 0;
    Flags<RecordMark> use;
    std::vector<uint16_t> components;  ///< record numbers of the component table
    uint16_t nextFree = 0;

    bool InUse() const { return use.Has(RecordMark::InUse); }

    template <class Self, class Io>
    static void Fields(Self& group, Io&& field) {
        field(0, group.delimiter.flags);
        field(1, group.marks);
        field(2, group.delimiter.value);
        field(4, group.delimiter.output);
        field(6, group.comment);
        field(10, group.owner);
        field(12, group.use);
    }
};

struct SyntaxRecord {
    static constexpr size_t kSize = 32;
    static constexpr size_t kLinkOffset = 0;

    SyntaxObject release, initiator, terminator;
    uint16_t owner = 0;
    Flags<RecordMark> use;
    uint16_t empty = 0;      ///< syntax text, as a literal
    uint8_t emptyFlags = 0;  ///< 0x10 on input, 0x20 on output, 0x40 always, 0x80 never; 0x08 ignore case
    uint16_t nextFree = 0;

    bool InUse() const { return use.Has(RecordMark::InUse); }

    template <class Self, class Io>
    static void Fields(Self& syntax, Io&& field) {
        field(0, syntax.release.value);
        field(2, syntax.release.output);
        field(4, syntax.initiator.value);
        field(6, syntax.initiator.output);
        field(8, syntax.terminator.value);
        field(10, syntax.terminator.output);
        field(12, syntax.owner);
        field(14, syntax.release.flags);
        field(15, syntax.initiator.flags);
        field(16, syntax.terminator.flags);
        field(17, syntax.use);
        field(18, syntax.empty);
        field(20, syntax.emptyFlags);
    }
};

/// A restriction value with its description: ids of Pool::Restrictions and Pool::RestrictionDescriptions.
struct Restriction {
    uint16_t value = 0, description = 0;
};

/// Padding of an item, as the pad flags of both item records keep it.
enum class PadFlag : uint8_t { JustifyRight = 0x01, BehindSign = 0x10, ToContent = 0x40, Defined = 0x80 };

enum class ItemFlag : uint8_t {
    TextCharacter = 0x01,
    TextBinary = 0x02,
    DateCharacter = 0x04,
    DateBinary = 0x08,
    Syntax = 0x10,
    ZeroRequired = 0x20,
    NoneDiffers = 0x20,   ///< of a text item: NoneRequired tells the contrary of the text for none
    NoneRequired = 0x40,  ///< of a text item also: the release character is the value of an item type
    InUse = 0x80,
};

/// A text, date and time, or syntax item. Texts are of Pool::Syntax where nothing else is said.
struct ItemRecord {
    static constexpr size_t kSize = 38;
    static constexpr size_t kLinkOffset = 4;
    static constexpr size_t kListOffset = 4;

    uint16_t minimum = 0;  ///< bytes; of a date and time the compiled format, a text
    uint16_t maximum = 0;
    std::vector<Restriction> restrictions;
    uint16_t present = 0;
    uint16_t owner = 0;
    uint16_t zero = 0, none = 0;
    uint16_t release = 0;  ///< a text of Pool::Texts, or a type with ItemFlag::NoneRequired
    uint16_t defaultValue = 0, pad = 0;
    Flags<PadFlag> padFlags;
    uint8_t language = 0, charSet = 0;
    Flags<ItemFlag> flags;
    uint16_t minChars = 0, maxChars = 0;
    uint8_t padUsing = 0, bidiFlags = 0, bidiProperties = 0;
    uint16_t nextFree = 0;

    bool InUse() const { return flags.Has(ItemFlag::InUse); }

    // Of a text item
    bool RequiresNone() const { return flags.Has(ItemFlag::NoneRequired) != flags.Has(ItemFlag::NoneDiffers); }
    /// 0: none
    void SetRelease(uint16_t textOrType, bool isType) {
        const bool requiresNone = RequiresNone();
        release = textOrType;
        flags.Set(ItemFlag::NoneRequired, release != 0 ? isType : requiresNone);
        flags.Set(ItemFlag::NoneDiffers, release != 0 && isType != requiresNone);
    }

    template <class Self, class Io>
    static void Fields(Self& item, Io&& field) {
        field(0, item.minimum);
        field(2, item.maximum);
        field(8, item.present);
        field(10, item.owner);
        field(12, item.zero);
        field(14, item.none);
        field(16, item.release);
        field(18, item.defaultValue);
        field(20, item.pad);
        field(22, item.padFlags);
        field(23, item.language);
        field(24, item.charSet);
        field(25, item.flags);
        field(26, item.minChars);
        field(28, item.maxChars);
        field(30, item.padUsing);
        field(31, item.bidiFlags);
        field(32, item.bidiProperties);
    }
};

enum class SeparatorFlag : uint8_t {
    Text = 0x01,  ///< with Item: the name of a type that was not found yet
    Item = 0x02,
    Predefined = 0x04,  ///< the value is the number of a separator that everyone knows
    Kept = 0x08,
    Low = 0x10,
    High = 0x20,
    Find = 0x40,
};

/// A thousands or decimal separator. The syntax text of an item's value begins with the item type's handle; that of a
/// name with the name and a zero; language, character set and default text follow.
struct Separator {
    uint16_t value = 0;
    Flags<SeparatorFlag> flags;

    bool IsText() const { return flags.Has(SeparatorFlag::Text) || flags.Has(SeparatorFlag::Item); }
    bool IsItem() const { return flags.Has(SeparatorFlag::Item) && !flags.Has(SeparatorFlag::Text); }
    bool IsPredefined() const { return !IsText() && flags.Has(SeparatorFlag::Predefined); }
};

enum class NumberFlag : uint8_t { Character = 0x01, Binary = 0x02, InUse = 0x80 };

struct NumberRecord {
    static constexpr size_t kSize = 48;
    static constexpr size_t kLinkOffset = 12;
    static constexpr size_t kListOffset = 12;

    uint16_t minimum = 0, maximum = 0, leftMinimum = 0, leftMaximum = 0, rightMinimum = 0, rightMaximum = 0;
    std::vector<Restriction> restrictions;
    uint16_t present = 0;
    uint16_t owner = 0;
    Flags<NumberFlag> flags;
    Flags<PadFlag> padFlags;
    uint16_t pad = 0;
    Separator thousands, decimal;
    uint8_t required = 0;  ///< bit 0 the zero text, bit 1 the none text, bits 2 to 4 sign flags
    uint8_t sign = 0;
    uint16_t signTexts = 0, zero = 0, none = 0, defaultValue = 0;
    uint8_t language = 0, charSet = 0, padUsing = 0, bidiFlags = 0;
    uint16_t nextFree = 0;

    bool InUse() const { return flags.Has(NumberFlag::InUse); }

    template <class Self, class Io>
    static void Fields(Self& number, Io&& field) {
        field(0, number.minimum);
        field(2, number.maximum);
        field(4, number.leftMinimum);
        field(6, number.leftMaximum);
        field(8, number.rightMinimum);
        field(10, number.rightMaximum);
        field(16, number.present);
        field(18, number.owner);
        field(20, number.flags);
        field(21, number.padFlags);
        field(22, number.pad);
        field(24, number.thousands.value);
        field(26, number.decimal.value);
        field(28, number.thousands.flags);
        field(29, number.decimal.flags);
        field(30, number.required);
        field(31, number.sign);
        field(32, number.signTexts);
        field(34, number.zero);
        field(36, number.none);
        field(38, number.defaultValue);
        field(40, number.language);
        field(41, number.charSet);
        field(42, number.padUsing);
        field(43, number.bidiFlags);
    }
};

enum class ComponentFlag : uint8_t {
    ByText = 0x01,  ///< given by its name, which is no single type (yet)
    HasAny = 0x02,  ///< the name contains the word ANY
    Recover = 0x04,
    Identifier = 0x08,
    Sized = 0x10,
    IncludeSelf = 0x20,
    OfParent = 0x40,  ///< stands for a component of the group around
    InUse = 0x80,
};

enum class Distinguished : uint8_t { ByInitiator = 0x01, ByContent = 0x02 };

struct ComponentRecord {
    static constexpr size_t kSize = 20;
    static constexpr size_t kLinkOffset = 0;

    uint16_t type = 0;            ///< record number, or the name, a text of Pool::Texts
    uint16_t parentPosition = 0;  ///< with OfParent: 1-based
    uint16_t rule = 0;            ///< Pool::Rules
    Flags<ComponentFlag> flags;
    uint8_t level = 0;  ///< names in the component's name, seen from the group
    int32_t minimum = 0, maximum = 0;
    Flags<Distinguished> distinguished;  ///< from the components around it, as the analysis found
    uint16_t nextFree = 0;

    bool InUse() const { return flags.Has(ComponentFlag::InUse); }
    bool IsText() const { return flags.Has(ComponentFlag::ByText) || flags.Has(ComponentFlag::HasAny); }

    template <class Self, class Io>
    static void Fields(Self& component, Io&& field) {
        field(0, component.type);
        field(2, component.parentPosition);
        field(4, component.rule);
        field(6, component.flags);
        field(7, component.level);
        field(8, component.minimum);
        field(12, component.maximum);
        field(16, component.distinguished);
    }
};

struct XmlRecord {
    static constexpr size_t kSize = 40;
    static constexpr size_t kLinkOffset = 0;

    std::array<uint16_t, 4> texts{};  ///< Pool::Xml1 and its three neighbours
    uint8_t settings = 0;             ///< bits 0, 3, 4, 5 mixed content; 1 element form; 2 attribute form
    uint16_t owner = 0;               ///< never the root, so 0 is a free record
    uint16_t nextFree = 0;

    bool InUse() const { return owner != 0; }

    template <class Self, class Io>
    static void Fields(Self& xml, Io&& field) {
        for (size_t i = 0; i < 4; ++i) field(2 + 2 * i, xml.texts[i]);
        field(13, xml.settings);
        field(14, xml.owner);
    }
};

}  // namespace weft::treestore
