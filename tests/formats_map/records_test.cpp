// The fixed-size records of compiled maps, byte by byte and in both byte orders.

#include <gtest/gtest.h>

#include "formats/calls/card_info.h"
#include "formats/compiled_map.h"
#include "formats/map_settings.h"
#include "tests/support/hex.h"

namespace weft {
namespace {

using test::Bytes;
using test::Hex;

// Bytes expected at one offset of a record, written as hex digits.
struct Piece {
    size_t at;
    std::string_view hex;
};

/// A record that is 0 but for these pieces.
Bytes Laid(size_t size, std::initializer_list<Piece> pieces) {
    // Starts as zeros, so a byte that no piece names is expected to be 0 and is compared too. The
    // pieces must lie within the size; the copy does not check it.
    Bytes bytes(size);
    for (const Piece& piece : pieces)
        std::ranges::copy(Hex(piece.hex), bytes.begin() + static_cast<ptrdiff_t>(piece.at));
    return bytes;
}

template <class Record>
Bytes Written(const Record& record, ByteOrder order) {
    // The filling is not 0, so a byte that WriteRecord leaves untouched shows up as EE against the
    // zeros of Laid(). A record has to write all of its kSize bytes, gaps included.
    Bytes bytes(Record::kSize, 0xEE);
    WriteRecord(record, bytes.data(), order);
    return bytes;
}

// Checks the writing in both orders, then reads the little-endian bytes back and writes them
// again: a field that reading loses or misplaces changes the result.
template <class Record>
void ExpectBytes(const Record& record, std::initializer_list<Piece> little, std::initializer_list<Piece> big) {
    const Bytes littleBytes = Laid(Record::kSize, little);
    EXPECT_EQ(Written(record, ByteOrder::Little), littleBytes);
    EXPECT_EQ(Written(record, ByteOrder::Big), Laid(Record::kSize, big));
    EXPECT_EQ(Written(ReadRecord<Record>(littleBytes.data()), ByteOrder::Little), littleBytes);
}

TEST(MapRecords, Header) {
    CompiledMapHeader header;
    header.flags.Set(MapFlag::LongNoneValue);
    header.flags.Set(MapFlag::LiteralCharset);
    header.loopDepth = 3;
    header.mapCount = 0x0102;
    header.typeCount = 0x0304;
    // The three numbers of a pool go to three separate tables: for TypeNames to offsets 16, 64 and
    // 112, for Presentations to 32, 96 and 123. XmlTexts does not follow that order; its numbers
    // lie at 130, 56 and 125.
    header[Pool::TypeNames] = {0x0506, 0x0708090A, 2};
    header[Pool::Presentations] = {0x11, 0x12, 4};
    header[Pool::XmlTexts] = {0x13, 0x14, 5};
    header.itemProgramBytes = 0x15;

    // Takes the header by reference, so the change to ebcdic further down is seen by the second
    // call.
    const auto written = [&header](ByteOrder order) {
        Bytes bytes(CompiledMapHeader::kSize);
        WriteHeader(header, bytes.data(), order);
        return bytes;
    };
    EXPECT_EQ(written(ByteOrder::Little), Laid(144, {{0, "51494C455845432E4D41500002071803"},
                                                     {16, "0605"},
                                                     {32, "1100"},
                                                     {34, "0201"},
                                                     {38, "0403"},
                                                     {56, "14000000"},
                                                     {64, "0A090807"},
                                                     {96, "12000000"},
                                                     {104, "15000000"},
                                                     {112, "02"},
                                                     {120, "02"},
                                                     {123, "04"},
                                                     {125, "05"},
                                                     {130, "1300"}}));
    // The character set of the signature is chosen here, apart from the byte order, which is a
    // parameter. The single bytes 02 07 18 03 behind the signature stay the same; the count 0x0506
    // then comes high byte first.
    header.ebcdic = true;
    const Bytes big = written(ByteOrder::Big);
    EXPECT_EQ(Bytes(big.begin(), big.begin() + 18), Hex("D8C9D3C5E7C5C34BD4C1D700020718030506"));
    EXPECT_EQ(Bytes(big.begin() + 64, big.begin() + 68), Hex("0708090A"));
}

TEST(MapRecords, Settings) {
    MapSettings settings;
    // Refers into settings, so what is set through it is part of the record that gets written.
    EXEOPTS& options = settings.options;
    options.dwTraceFlags = 0x00010002;
    options.nWorkFileType = 1;
    options.wPageCount = 8;
    options.dwDataLog = 0x10003;
    options.dwAuditLog = 1;
    options.dwMSAudit = 2;
    options.dwBurstAudit = 4;
    options.byCPSubstitute = 1;
    options.nRestrictions = 2;
    options.bAuditOn = options.bUseQMCforTrace = 1;
    options.bTraceOut = 1;
    options.bMemoryActionSized = 1;
    // Not 0 or 1 on purpose: only one bit of it is kept, and it reads back as 1 below.
    options.bDefaultTraceFileName = 7;
    settings.workFolder = 0x0102;
    ExpectBytes(settings,
                {{0, "02000100"},
                 {16, "01000000"},
                 {40, "0800"},
                 {48, "02010100"},
                 {53, "010104"},
                 {56, "81088030"},
                 {60, "020302"}},
                {{0, "00010002"},
                 {16, "00000001"},
                 {40, "0008"},
                 {48, "01020001"},
                 {53, "010104"},
                 {56, "81088030"},
                 {60, "020302"}});

    const Bytes bytes = Written(settings, ByteOrder::Little);
    const EXEOPTS read = ReadRecord<MapSettings>(bytes.data()).options;
    // The bytes 03000100 appear nowhere in the record, so this number is stored in parts and put
    // together again on reading.
    EXPECT_EQ(read.dwDataLog, 0x10003u);
    EXPECT_EQ(read.bDefaultTraceFileName, 1);
    // Nothing above sets this option, and still it reads as 1, while bTraceIn, also not set, reads
    // as 0.
    EXPECT_EQ(read.bUniqueWorkFilePrefix, 1);
    EXPECT_EQ(read.bTraceIn, 0);
}

/// Fields that items and groups share.
TypeRecord AnyType() {
    // The values differ from one another, and some have two different bytes, so that swapped
    // fields and a wrong byte order both show.
    TypeRecord type;
    type.name = 0x0102;
    type.parent = TypeId{3};
    type.nextSibling = TypeId{4};
    type.terminator = 0x0506;
    type.emptyValue = 7;
    type.documentType = 0x0103;
    type.xmlNames = 8;
    type.xmlProperty1 = 9;
    return type;
}

TEST(MapRecords, NumberItem) {
    // Fields of one byte look the same in both lists: the class at 31, the character set at 33,
    // the format and flags at 50 and 51, the digits at 65 and 69. Only the wider ones turn around,
    // such as the restriction 0x0B0C at 48.
    TypeRecord type = AnyType();
    type.classes.Set(TypeClass::Item);
    type.item.charset = 10;
    type.item.restriction = 0x0B0C;
    type.item.format.Set(ItemFormat::Number);
    type.item.flags.Set(ItemFlag::Signed);
    type.item.maxSize = 0x0D;
    type.item.presentation = 0x0E;
    type.item.maxDigits = 0x0F;
    type.item.maxFracDigits = 0x10;
    type.item.defaultValue = 0x11;
    ExpectBytes(type,
                {{0, "0201"},
                 {4, "0300"},
                 {8, "0400"},
                 {24, "0605"},
                 {31, "01"},
                 {33, "0A"},
                 {38, "07000301"},
                 {48, "0C0B0110"},
                 {58, "0D00"},
                 {62, "0E00000F"},
                 {69, "101100"},
                 {74, "0800"},
                 {79, "09"}},
                {{0, "0102"},
                 {4, "0003"},
                 {8, "0004"},
                 {24, "0506"},
                 {31, "01"},
                 {33, "0A"},
                 {38, "00070103"},
                 {48, "0B0C0110"},
                 {58, "000D"},
                 {62, "000E000F"},
                 {69, "100011"},
                 {74, "0008"},
                 {79, "09"}});
}

TEST(MapRecords, TextItem) {
    TypeRecord type;
    type.classes.Set(TypeClass::Item);
    type.item.format.Set(ItemFormat::Text);
    // Text items use the bytes from 64 on differently from number items: the presentation is at 64
    // and not at 62, so byte 65, the digit count of a number, is here its second half. The format
    // at 50 decides which fields are meant.
    type.item.textPresentation = 1;
    type.item.minChars = 2;
    type.item.maxChars = 3;
    type.item.padFlags.Set(PadFlag::OnTheLeft);
    type.item.padUsing.Set(PadUsing::WholePads);
    ExpectBytes(type, {{31, "01"}, {50, "020002"}, {64, "010002000300000001"}},
                {{31, "01"}, {50, "020002"}, {64, "000100020003000001"}});
}

TEST(MapRecords, Group) {
    TypeRecord type;
    // Both classes share the byte at 31: 10 and 02 give 12. From 48 on a group has its own fields,
    // so the delimiter lies where an item has its restriction.
    type.classes.Set(TypeClass::Group);
    type.classes.Set(TypeClass::DelimitedGroup);
    type.group.delimiter = 1;
    type.group.defaultDelimiter = 2;
    type.group.commentType = TypeId{3};
    type.group.firstComponent = 4;
    type.group.componentCount = 5;
    type.group.place.Set(DelimiterPlace::Infix);
    type.group.flags.Set(GroupFlag::Recursive);
    type.group.whiteSpace = 6;
    type.group.syntaxCharset = 7;
    ExpectBytes(type, {{31, "12"}, {48, "010002000300040005000002080006000007"}},
                {{31, "12"}, {48, "000100020003000400050002080000060007"}});
}

TEST(MapRecords, RootCategoryKeepsItsItemFormat) {
    TypeRecord root;
    root.name = 1;
    // With both classes set, the bytes from 48 on are laid out as for a group, and the item format
    // travels in the 16-bit number at 50. That is why it moves to 51 in big-endian, while in a
    // plain item it stays at 50 in both orders.
    root.classes.Set(TypeClass::Item);
    root.classes.Set(TypeClass::Group);
    root.item.format.Set(ItemFormat::Text);
    ExpectBytes(root, {{0, "0100"}, {31, "03"}, {50, "0200"}}, {{0, "0001"}, {31, "03"}, {50, "0002"}});
}

TEST(MapRecords, CharacterSetsOfSyntax) {
    TypeRecord item;
    item.classes.Set(TypeClass::Item);
    item.initiatorFlags.bits = SyntaxCharsetBits(12);
    item.releaseFlags.bits = ShortSyntaxCharsetBits(7);
    // Shares the flags with the character set and must not disturb it: ReleaseCharset() still
    // gives 7.
    item.releaseFlags.Set(SyntaxFlag::Audited);
    EXPECT_EQ(item.InitiatorCharset(), 12);
    EXPECT_EQ(item.ReleaseCharset(), 7);
    // Once the item has a character set, it comes before the one in the initiator flags, so 12
    // gives way to 15.
    item.item.charset = 15;
    EXPECT_EQ(item.InitiatorCharset(), 15);
    // The long form ends below 16 and the short one below 8; a number that does not fit gives 0
    // and not some other character set.
    EXPECT_EQ(SyntaxCharsetBits(16), 0);
    EXPECT_EQ(ShortSyntaxCharsetBits(8), 0);
}

TEST(MapRecords, SmallRecords) {
    // The last two numbers are signed and take four bytes each, so -1 is FFFFFFFF in either order.
    // The type takes two bytes, and the two behind it must be 0, since the rule starts at 4.
    ComponentRecord component{TypeId{0x0102}, 0x0304, {}, 2, 1, -1};
    component.flags.Set(ComponentFlag::Identifier);
    ExpectBytes(component, {{0, "0201"}, {4, "0403020201000000FFFFFFFF"}},
                {{0, "0102"}, {4, "0304020200000001FFFFFFFF"}});

    // The last number is a single byte at 12, the same in both orders, unlike the 16-bit ones
    // before it.
    MapRecord map{0x0102, 3, CardId{4}, 5, CardId{6}, 1};
    ExpectBytes(map, {{0, "02010000030004000500060001"}}, {{0, "01020000000300040005000601"}});

    AuditRecord audit{0x0102, {}, {}};
    audit.track.Set(AuditTrack::Count);
    audit.detail.Set(AuditDetail::Error);
    // A second flag is added to the first, not put in its place: together they make the 41 at
    // offset 3.
    audit.detail.Set(AuditDetail::DataOfOccurrence);
    ExpectBytes(audit, {{0, "02010841"}}, {{0, "01020841"}});
}

TEST(MapRecords, Card) {
    CardRecord card;
    card.name = 0x0102;
    card.type = TypeId{3};
    card.resource = 4;
    card.backupFile = 5;
    card.retryInterval = 6;
    card.databaseCommand = 7;
    card.settings.Set(CardSetting::BackupAlways);
    card.adapter = CARD_ADAPTER_DATABASE;
    card.updateNumber = 8;
    card.failure.Set(CardFailure::Retry);
    card.flags.Set(CardFlag::AppendToTarget);
    card.usesGetAndSet = 1;
    card.verification = 2;
    card.program = 0x01020304;
    card.xmlNamespaces = 9;
    card.fetchUnit = 10;
    // The six bytes from 34 on are single fields and equal in both lists. The program, the XML
    // namespaces and the fetch unit have four bytes each from 48 on; the little-endian piece can
    // stop after 0A because the rest of that number is 0 anyway.
    ExpectBytes(card,
                {{0, "0201"},
                 {4, "0300"},
                 {8, "0400"},
                 {18, "0500"},
                 {26, "0600"},
                 {30, "0700"},
                 {34, "080508021001"},
                 {44, "02"},
                 {48, "04030201090000000A"}},
                {{0, "0102"},
                 {4, "0003"},
                 {8, "0004"},
                 {18, "0005"},
                 {26, "0006"},
                 {30, "0007"},
                 {34, "080508021001"},
                 {44, "02"},
                 {48, "01020304000000090000000A"}});
}

}  // namespace
}  // namespace weft
