// The compiled map: the one file that the compiler writes and the engine runs.
//
//   header 144 bytes | settings 64 | types 88 each | cards 64 | maps 16 | components 16 | audits 4 |
//   character classes | type programs, 4 a type | restriction lists | the pools, in the order of kPools | item programs
//
// Nothing lies between the parts or behind the last one: the header alone says where each begins (MapLayout).
// This file names every field of the frame and of its records. What the pools' entries hold stands in literals.h,
// presentations.h, restrictions.h and opcodes.h, the item programs in item_program.h. Finished files are read with
// CompiledMap (compiled_map_reader.h).
//
// Numbering: types, cards, maps and components count from 0. A pool id is 1 + the number of the entry's first pool
// record, 0 is "none".

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <type_traits>
#include <utility>

#include "formats/flags.h"
#include "formats/map_settings.h"
#include "formats/record_fields.h"
#include "formats/record_ids.h"

namespace weft {

// ---------------------------------------------------------------------------------------------------------- pools

/// Texts, rules and other entries of any length, in the order of the file.
enum class Pool : uint8_t {
    TypeNames,
    Restrictions,  ///< values and ranges that items allow; default values
    Literals,      ///< initiators, terminators, delimiters, release characters, pads
    Rules,
    MapNames,
    CardNames,  ///< the map's number, then the name
    Texts,      ///< files, folders, commands, database keys, type strings
    XmlNames,
    XmlTexts,
    Database,
    AuditPaths,
    Presentations,  ///< of numbers and dates; none values of texts
};

/// Where the header tells of a pool, and how its entries begin.
struct PoolLayout {
    Pool pool;
    uint8_t kind;  ///< the pool's number in the compiler's table
    uint8_t countAt;
    uint8_t bytesAt;
    uint8_t exponentAt;
    uint8_t firstExponent;  ///< of a pool that never had to grow its records
    uint8_t lengthAt;       ///< place of the 16-bit length in an entry; the data follows it
    bool cutsBlanks;        ///< texts lose their trailing blanks
};

inline constexpr std::array<PoolLayout, 12> kPools = {{
    {Pool::TypeNames, 3, 16, 64, 112, 2, 4, true},
    {Pool::Restrictions, 6, 18, 68, 113, 2, 2, false},
    {Pool::Literals, 7, 20, 72, 114, 2, 2, false},
    {Pool::Rules, 5, 22, 76, 115, 3, 2, false},
    {Pool::MapNames, 1, 24, 80, 116, 2, 4, true},
    {Pool::CardNames, 2, 26, 84, 117, 2, 4, true},
    {Pool::Texts, 4, 28, 88, 118, 2, 2, true},
    {Pool::XmlNames, 12, 128, 52, 124, 2, 2, false},
    {Pool::XmlTexts, 13, 130, 56, 125, 2, 2, false},
    {Pool::Database, 9, 46, 108, 121, 2, 2, false},
    {Pool::AuditPaths, 10, 30, 92, 122, 3, 2, false},
    {Pool::Presentations, 11, 32, 96, 123, 2, 2, false},
}};

constexpr const PoolLayout& LayoutOf(Pool pool) {
    return kPools[static_cast<size_t>(pool)];
}

/// First word of every entry in a file, except in Pool::Database, whose entries keep a count of their uses there.
inline constexpr uint16_t kPoolEntryMark = 0x0101;

// --------------------------------------------------------------------------------------------------------- header

inline constexpr uint8_t kMapFormat = 2;
inline constexpr uint8_t kMapVersion = 7;  ///< the only one that is written and run

inline constexpr std::string_view kMapMagic = "QILEXEC.MAP";
inline constexpr std::string_view kMapMagicEbcdic = "\xD8\xC9\xD3\xC5\xE7\xC5\xC3\x4B\xD4\xC1\xD7";

enum class MapFlag : uint8_t {
    DoubleByte = 0x01,      ///< native texts are Japanese double-byte
    HasTypeTree = 0x04,     ///< a card's type tree was opened
    LongNoneValue = 0x08,   ///< none values of texts and numbers have a two-byte length; always set
    LiteralCharset = 0x10,  ///< string literals of rules begin with their character set; always set
    StrictData = 0x40,      ///< compiled for the appliance
};

struct CompiledMapHeader {
    static constexpr size_t kSize = 144;

    struct PoolSize {
        uint16_t entries = 0;
        uint32_t bytes = 0;
        uint8_t exponent = 0;  ///< a pool record has 2^exponent bytes
    };

    bool ebcdic = false;  ///< the file's own texts are in EBCDIC
    uint8_t format = kMapFormat;
    uint8_t version = kMapVersion;
    Flags<MapFlag> flags;
    uint8_t loopDepth = 0;  ///< of counted repetitions in the item programs; 255 also stands for more
    uint16_t mapCount = 0;
    uint16_t cardCount = 0;
    uint16_t typeCount = 0;
    uint16_t componentCount = 0;
    uint16_t ownCardCount = 0;  ///< cards of the compiled map itself, the first of all cards
    uint16_t auditCount = 0;
    uint16_t characterClassCount = 0;
    uint32_t characterClassBytes = 0;
    uint32_t restrictionListBytes = 0;
    uint8_t restrictionListExponent = 2;  ///< a unit has 2^exponent 16-bit words
    uint32_t itemProgramBytes = 0;
    std::array<PoolSize, kPools.size()> pools;

    PoolSize& operator[](Pool pool) { return pools[static_cast<size_t>(pool)]; }
    const PoolSize& operator[](Pool pool) const { return pools[static_cast<size_t>(pool)]; }

    /// All but the magic text, see ReadHeader and WriteHeader.
    template <class Self, class Io>
    static void Fields(Self& h, Io&& field) {
        field(12, h.format);
        field(13, h.version);
        field(14, h.flags);
        field(15, h.loopDepth);
        field(34, h.mapCount);
        field(36, h.cardCount);
        field(38, h.typeCount);
        field(40, h.componentCount);
        field(44, h.ownCardCount);
        field(48, h.auditCount);
        field(50, h.characterClassCount);
        field(60, h.characterClassBytes);
        field(100, h.restrictionListBytes);
        field(104, h.itemProgramBytes);
        field(120, h.restrictionListExponent);
        for (const PoolLayout& layout : kPools) {
            auto& size = h[layout.pool];
            field(layout.countAt, size.entries);
            field(layout.bytesAt, size.bytes);
            field(layout.exponentAt, size.exponent);
        }
    }
};

inline void WriteHeader(const CompiledMapHeader& header, uint8_t* bytes, ByteOrder order = ByteOrder::Little) {
    WriteRecord(header, bytes, order);
    const std::string_view magic = header.ebcdic ? kMapMagicEbcdic : kMapMagic;
    std::memcpy(bytes, magic.data(), magic.size());
}

/// The header and the map's settings behind it.
inline constexpr size_t kMapHeadSize = CompiledMapHeader::kSize + MapSettings::kSize;

// ---------------------------------------------------------------------------------------------------------- types

enum class TypeState : uint8_t {
    RestrictionList = 0x01,  ///< item.restriction is a list number, not the id of one value
    HasIdentifier = 0x02,    ///< one of the components identifies the group
    HasComponents = 0x04,
    /// Partitions are told apart by restrictions. True while compiling only: a finished file has the bit on every type
    /// but the first. Readers ask the partition (PartByRestrictions).
    SplitByRestrictions = 0x08,
    SplitByInitiators = 0x10,
    PartByRestrictions = 0x20,  ///< this is a partition, and its value tells it from the others
    PartByInitiators = 0x40,    ///< ... its initiator does; with neither bit its content does
    Compiled = 0x80,            ///< never set in a file
};

/// A category is item and group at once.
enum class TypeClass : uint8_t {
    Item = 0x01,
    Group = 0x02,
    Binary = 0x04,
    FixedGroup = 0x08,
    DelimitedGroup = 0x10,    ///< with neither bit a group is implicit
    Recorded = 0x20,          ///< a rule or card needs the type's objects
    RecordedForAudit = 0x40,  ///< ... and these too while the audit log is open
    Partitioned = 0x80,
};

/// Of an initiator, terminator, release character or delimiter. The four high bits hold a character set; those of the
/// release character and the delimiter have three, as bit 7 says something else there.
enum class SyntaxFlag : uint8_t {
    Variable = 0x01,   ///< the value comes from an item: the field holds its type, not a literal
    LastFound = 0x02,  ///< of a variable one: the last value in the data counts
    IgnoreCase = 0x04,
    OtherLanguage = 0x08,
    Audited = 0x80,         ///< release character: the type itself is audited
    MayBeginBinary = 0x80,  ///< delimiter: the group may begin with binary data
};

/// Of the literal that stands for an empty value. The four high bits hold its character set.
enum class EmptyFlag : uint8_t {
    WithoutInitiator = 0x01,
    Required = 0x02,  ///< an empty value is right only when it is this literal
    IgnoreCase = 0x04,
    OtherLanguage = 0x08,
};

enum class ItemFormat : uint8_t {
    Number = 0x01,
    Text = 0x02,
    DateTime = 0x04,
    Syntax = 0x08,
    PlusC = 0x10,   ///< packed numbers: the sign nibble of positive values is C, not F
    MinusD = 0x20,  ///< ... and that of negative ones is D
};

enum class BinaryKind : uint8_t { Integer, Float, Packed, BinaryCoded };

/// The two low bits are a BinaryKind.
enum class ItemFlag : uint8_t {
    OwnLength = 0x04,  ///< the value is stored apart when its length is not the field's
    Zoned = 0x08,
    Signed = 0x10,
    IgnoreCase = 0x20,  ///< of restriction values
    LittleEndian = 0x40,
    BigEndian = 0x80,
};

enum class PadFlag : uint8_t {
    Padded = 0x01,
    OnTheLeft = 0x02,
    Fill = 0x04,          ///< kept as the type tree has it; so the choices
    InFixedGroup = 0x08,  ///< only there, and only when the run pads
    Choice2 = 0x10,
    InCharacters = 0x20,  ///< the padded length counts characters; it is item.minSize
    Choice1 = 0x40,
    Choice3 = 0x80,
};

enum class PadUsing : uint8_t {
    WholePads = 0x01,
    Characters = 0x02,  ///< sizes and pad lengths count characters
};

enum class RestrictionFlag : uint8_t {
    Ranges = 0x01,
    Characters = 0x02,  ///< item.restriction is the number of a character class, from 1
    Exclude = 0x10,
};

enum class DelimiterPlace : uint8_t {
    Prefix = 0x01,
    Infix = 0x02,
    Postfix = 0x04,
    Explicit = 0x08,  ///< delimiters also stand where components are missing
};

enum class GroupFlag : uint8_t {
    Choice = 0x01,
    Unordered = 0x02,
    WhiteSpace = 0x04,  ///< may stand before each component
    Recursive = 0x08,   ///< its components lead back to it
    Track = 0x80,       ///< every occurrence is recorded at once
};

/// What only an item has. Counts of digits are 0 where there is no limit.
struct ItemFields {
    uint8_t language = 0;  ///< 0 western, 1 Japanese
    uint8_t charset = 0;   ///< 0 native
    uint16_t restriction = 0;
    Flags<ItemFormat> format;
    Flags<ItemFlag> flags;
    Flags<PadFlag> padFlags;
    Flags<RestrictionFlag> restrictionFlags;
    uint16_t pad = 0;  ///< Pool::Literals: see ReadPadText
    uint16_t minSize = 0;
    uint16_t maxSize = 0;
    uint16_t paddedSize = 0;
    uint16_t presentation = 0;  ///< Pool::Presentations

    uint8_t minDigits = 0;  ///< these six: of numbers
    uint8_t maxDigits = 0;
    uint8_t minIntDigits = 0;
    uint8_t maxIntDigits = 0;
    uint8_t minFracDigits = 0;
    uint8_t maxFracDigits = 0;

    uint16_t textPresentation = 0;  ///< these three: of texts and syntax items
    uint16_t minChars = 0;
    uint16_t maxChars = 0;

    uint16_t defaultValue = 0;  ///< Pool::Restrictions
    Flags<PadUsing> padUsing;

    BinaryKind Kind() const { return static_cast<BinaryKind>(flags.bits & 3); }
};

/// What only a group has.
struct GroupFields {
    uint16_t delimiter = 0;         ///< Pool::Literals, or the type of a variable one
    uint16_t defaultDelimiter = 0;  ///< Pool::Literals
    TypeId commentType{};           ///< may stand between and after the components
    uint16_t firstComponent = 0;
    uint16_t componentCount = 0;
    Flags<SyntaxFlag> delimiterFlags;
    Flags<DelimiterPlace> place;
    Flags<GroupFlag> flags;
    uint16_t whiteSpace = 0;    ///< Pool::Literals
    uint8_t syntaxCharset = 0;  ///< of the group's initiator, terminator, release character and delimiter
};

struct TypeRecord {
    static constexpr size_t kSize = 88;

    uint16_t name = 0;        ///< Pool::TypeNames
    uint16_t nextOfName = 0;  ///< 1 + the next type of the same name; 0 ends the chain
    TypeId parent{};          ///< kNoType for the root of a tree; so the others at the end of their rows
    TypeId previousSibling{};
    TypeId nextSibling{};
    uint16_t subtypeCount = 0;
    TypeId firstSubtype{};
    TypeId lastSubtype{};

    uint16_t release = 0;         ///< Pool::Literals, or the type of a variable one; so the next two pairs
    uint16_t defaultRelease = 0;  ///< Pool::Literals; used while a variable one has no value
    uint16_t initiator = 0;
    uint16_t defaultInitiator = 0;
    uint16_t terminator = 0;
    uint16_t defaultTerminator = 0;

    Flags<TypeState> state;
    Flags<TypeClass> classes;
    Flags<SyntaxFlag> releaseFlags;
    Flags<SyntaxFlag> initiatorFlags;
    Flags<SyntaxFlag> terminatorFlags;
    Flags<EmptyFlag> emptyFlags;
    uint16_t emptyValue = 0;    ///< Pool::Literals
    uint16_t documentType = 0;  ///< above 1 an outside parser reads and writes the type
    uint16_t metadata = 0;
    uint16_t typeString = 0;  ///< Pool::Texts

    ItemFields item;    ///< of types that are no group
    GroupFields group;  ///< of groups and categories

    uint16_t xmlNames = 0;  ///< Pool::XmlNames
    uint16_t xmlText = 0;   ///< Pool::XmlTexts
    uint8_t xmlFlags = 0;
    uint8_t xmlProperty1 = 0;
    uint8_t xmlProperty2 = 0;

    bool IsGroup() const { return classes.Has(TypeClass::Group); }
    bool IsItem() const { return !IsGroup(); }

    /// One of an XML schema: it has a reader and writer of its own.
    bool IsOfSchema() const { return (documentType & 0x100) != 0; }
    bool IsXmlElement() const { return (documentType & 0xFF) == 3; }

    /// The character set of the type's syntax literals: its own, else the one beside the flags; 0 is the native one.
    uint8_t SyntaxCharset(Flags<SyntaxFlag> flags) const {
        const uint8_t own = IsGroup() ? group.syntaxCharset : item.charset;
        return own != 0 ? own : flags.bits >> 4;
    }
    uint8_t InitiatorCharset() const { return SyntaxCharset(initiatorFlags); }
    uint8_t TerminatorCharset() const { return SyntaxCharset(terminatorFlags); }
    uint8_t ReleaseCharset() const { return SyntaxCharset(WithoutTopBit(releaseFlags)); }
    uint8_t EmptyCharset() const { return SyntaxCharset({emptyFlags.bits}); }
    uint8_t DelimiterCharset() const { return SyntaxCharset(WithoutTopBit(group.delimiterFlags)); }

    template <class Self, class Io>
    static void Fields(Self& t, Io&& field) {
        field(0, t.name);
        field(2, t.nextOfName);
        field(4, t.parent);
        field(6, t.previousSibling);
        field(8, t.nextSibling);
        field(10, t.subtypeCount);
        field(12, t.firstSubtype);
        field(14, t.lastSubtype);
        field(16, t.release);
        field(18, t.defaultRelease);
        field(20, t.initiator);
        field(22, t.defaultInitiator);
        field(24, t.terminator);
        field(26, t.defaultTerminator);
        field(30, t.state);
        field(31, t.classes);
        field(34, t.releaseFlags);
        field(35, t.initiatorFlags);
        field(36, t.terminatorFlags);
        field(37, t.emptyFlags);
        field(38, t.emptyValue);
        field(40, t.documentType);
        field(42, t.metadata);
        field(44, t.typeString);
        if (t.IsGroup()) {
            GroupColumn(t, field);
        } else {
            ItemColumn(t.item, field);
        }
        field(74, t.xmlNames);
        field(76, t.xmlText);
        field(78, t.xmlFlags);
        field(79, t.xmlProperty1);
        field(80, t.xmlProperty2);
    }

  private:
    static Flags<SyntaxFlag> WithoutTopBit(Flags<SyntaxFlag> flags) {
        return {static_cast<uint8_t>(flags.bits & 0x7F)};
    }

    template <class Item, class Io>
    static void ItemColumn(Item& i, Io& field) {
        field(32, i.language);
        field(33, i.charset);
        field(48, i.restriction);
        field(50, i.format);
        field(51, i.flags);
        field(52, i.padFlags);
        field(53, i.restrictionFlags);
        field(54, i.pad);
        field(56, i.minSize);
        field(58, i.maxSize);
        field(60, i.paddedSize);
        field(62, i.presentation);
        if (i.format.Has(ItemFormat::Number)) {
            field(64, i.minDigits);
            field(65, i.maxDigits);
            field(66, i.minIntDigits);
            field(67, i.maxIntDigits);
            field(68, i.minFracDigits);
            field(69, i.maxFracDigits);
        } else if (!i.format.Has(ItemFormat::DateTime)) {
            field(64, i.textPresentation);
            field(66, i.minChars);
            field(68, i.maxChars);
        }
        field(70, i.defaultValue);
        field(72, i.padUsing);
    }

    template <class Type, class Io>
    static void GroupColumn(Type& t, Io& field) {
        auto& g = t.group;
        field(48, g.delimiter);
        if (t.classes.Has(TypeClass::DelimitedGroup)) {
            field(50, g.defaultDelimiter);
        } else {
            uint16_t format = t.item.format.bits;
            field(50, format);
            if constexpr (!std::is_const_v<Type>) t.item.format.bits = static_cast<uint8_t>(format);
        }
        field(52, g.commentType);
        field(54, g.firstComponent);
        field(56, g.componentCount);
        field(58, g.delimiterFlags);
        field(59, g.place);
        field(60, g.flags);
        field(62, g.whiteSpace);
        field(65, g.syntaxCharset);
    }
};

/// The character set as the high bits of syntax flags. One that does not fit is left out: readers then take the
/// type's own.
constexpr uint8_t SyntaxCharsetBits(uint8_t charset) {
    return charset <= 15 ? static_cast<uint8_t>(charset << 4) : 0;
}
constexpr uint8_t ShortSyntaxCharsetBits(uint8_t charset) {
    return charset <= 7 ? static_cast<uint8_t>(charset << 4) : 0;
}

// --------------------------------------------------------------------------------------- components, cards and maps

enum class ComponentFlag : uint8_t {
    Restart = 0x01,       ///< reading goes on here after bad data
    Identifier = 0x02,    ///< once found, the group exists
    Sized = 0x04,         ///< its value is the size of the next component
    IncludesSelf = 0x08,  ///< ... and counts itself
    ByInitiator = 0x10,   ///< its initiator tells it from the components that may follow
    ByContent = 0x20,
};

struct ComponentRecord {
    static constexpr size_t kSize = 16;

    TypeId type{};
    uint16_t rule = 0;  ///< Pool::Rules
    Flags<ComponentFlag> flags;
    uint8_t nameBlanks = 0;  ///< words in the component's name less 1
    int32_t minimum = 0;
    int32_t maximum = 0;  ///< 0 no limit

    template <class Self, class Io>
    static void Fields(Self& c, Io&& field) {
        field(0, c.type);
        field(4, c.rule);
        field(6, c.flags);
        field(7, c.nameBlanks);
        field(8, c.minimum);
        field(12, c.maximum);
    }
};

/// Settings of the card's file or adapter.
enum class CardSetting : uint8_t {
    Whole = 0x01,  ///< not in bursts; always set for outputs
    ReuseWorkArea = 0x02,
    Backup = 0x04,
    BackupAlways = 0x08,
    MapDirectory = 0x10,
    AppendBackup = 0x20,
    UniqueBackup = 0x80,
};

enum class CardFailure : uint8_t { Rollback = 0x01, Retry = 0x02, IgnoreWarnings = 0x04 };

enum class CardFlag : uint8_t {
    Input = 0x01,
    Unreferenced = 0x02,  ///< no rule asks for the card's objects
    Item = 0x04,
    FormattedItem = 0x08,
    AppendToTarget = 0x10,
    ReuseWorkFile = 0x20,
    SuccessAction16 = 0x40,
};

/// Cards of called maps have only what rules need: names, type, flags and program.
struct CardRecord {
    static constexpr size_t kSize = 64;

    uint16_t name = 0;      ///< Pool::CardNames
    uint16_t typeName = 0;  ///< Pool::TypeNames
    TypeId type{};
    uint16_t resource = 0;          ///< Pool::Texts: file or command; of a database card its key, see DatabaseKey
    uint16_t databaseQuery = 0;     ///< Pool::Database
    uint16_t metadataLocation = 0;  ///< Pool::Texts
    uint16_t backupFile = 0;        ///< Pool::Texts
    uint16_t successAction = 0;
    uint16_t scope = 0;
    uint16_t retryAttempts = 0;
    uint16_t retryInterval = 0;
    uint16_t databaseCommand = 0;  ///< Pool::Database
    Flags<CardSetting> settings;
    uint8_t adapter = 0;
    uint8_t updateNumber = 0;
    Flags<CardFailure> failure;
    Flags<CardFlag> flags;
    uint8_t usesGetAndSet = 0;  ///< 0 or 1: component rules of the card's types call GETANDSET
    uint8_t verification = 0;
    uint8_t backupAdapter = 0;
    uint32_t program = 0;        ///< of an output card: where its item program begins
    uint32_t xmlNamespaces = 0;  ///< Pool::XmlTexts
    uint32_t fetchUnit = 0;

    bool IsInput() const { return flags.Has(CardFlag::Input); }

    template <class Self, class Io>
    static void Fields(Self& c, Io&& field) {
        field(0, c.name);
        field(2, c.typeName);
        field(4, c.type);
        field(8, c.resource);
        field(10, c.databaseQuery);
        field(16, c.metadataLocation);
        field(18, c.backupFile);
        field(20, c.successAction);
        field(22, c.scope);
        field(24, c.retryAttempts);
        field(26, c.retryInterval);
        field(30, c.databaseCommand);
        field(34, c.settings);
        field(35, c.adapter);
        field(36, c.updateNumber);
        field(37, c.failure);
        field(38, c.flags);
        field(39, c.usesGetAndSet);
        field(44, c.verification);
        field(45, c.backupAdapter);
        field(48, c.program);
        field(52, c.xmlNamespaces);
        field(56, c.fetchUnit);
    }
};

/// Map 0 is the compiled one; the others are those that its rules call. A map's input cards stand together, and so do
/// its output cards.
struct MapRecord {
    static constexpr size_t kSize = 16;

    uint16_t name = 0;  ///< Pool::MapNames
    uint16_t inputCount = 0;
    CardId firstInput{};
    uint16_t outputCount = 0;
    CardId firstOutput{};
    uint8_t compiled = 0;  ///< 1 in a little-endian file, 0 in a big-endian one

    IdRange<CardId> Inputs() const { return {firstInput, inputCount}; }
    IdRange<CardId> Outputs() const { return {firstOutput, outputCount}; }

    template <class Self, class Io>
    static void Fields(Self& m, Io&& field) {
        field(0, m.name);
        field(4, m.inputCount);
        field(6, m.firstInput);
        field(8, m.outputCount);
        field(10, m.firstOutput);
        field(12, m.compiled);
    }
};

/// Which objects of an audited type are listed, or whether they are only counted.
enum class AuditTrack : uint8_t { Occurrence = 0x01, Warning = 0x02, Error = 0x04, Count = 0x08 };

/// For which of them details are given, and for which the data.
enum class AuditDetail : uint8_t {
    DataOfOccurrence = 0x01,
    DataOfWarning = 0x02,
    DataOfError = 0x04,
    Occurrence = 0x10,
    Warning = 0x20,
    Error = 0x40,
};

struct AuditRecord {
    static constexpr size_t kSize = 4;

    uint16_t path = 0;  ///< the id in Pool::AuditPaths less 1
    Flags<AuditTrack> track;
    Flags<AuditDetail> detail;

    template <class Self, class Io>
    static void Fields(Self& a, Io&& field) {
        field(0, a.path);
        field(2, a.track);
        field(3, a.detail);
    }
};

/// Entries of the type program table that are no offsets.
inline constexpr uint32_t kNoTypeProgram = 0;       ///< no item program calls the type
inline constexpr uint32_t kTrivialTypeProgram = 1;  ///< the type record says all

// --------------------------------------------------------------------------------------------------------- layout

/// Where each part of the file begins, counted from its start.
struct MapLayout {
    explicit constexpr MapLayout(const CompiledMapHeader& h) {
        uint64_t at = kMapHeadSize;
        const auto take = [&at](uint64_t bytes) { return std::exchange(at, at + bytes); };
        types = take(uint64_t{h.typeCount} * TypeRecord::kSize);
        cards = take(uint64_t{h.cardCount} * CardRecord::kSize);
        maps = take(uint64_t{h.mapCount} * MapRecord::kSize);
        components = take(uint64_t{h.componentCount} * ComponentRecord::kSize);
        audits = take(uint64_t{h.auditCount} * AuditRecord::kSize);
        characterClasses = take(h.characterClassBytes);
        typePrograms = take(uint64_t{h.typeCount} * sizeof(uint32_t));
        restrictionLists = take(h.restrictionListBytes);
        for (size_t i = 0; i < kPools.size(); ++i) pools[i] = take(h.pools[i].bytes);
        itemPrograms = take(h.itemProgramBytes);
        end = at;
    }

    uint64_t types = 0;
    uint64_t cards = 0;
    uint64_t maps = 0;
    uint64_t components = 0;
    uint64_t audits = 0;
    uint64_t characterClasses = 0;
    uint64_t typePrograms = 0;
    uint64_t restrictionLists = 0;
    std::array<uint64_t, kPools.size()> pools{};
    uint64_t itemPrograms = 0;
    uint64_t end = 0;
};

}  // namespace weft
