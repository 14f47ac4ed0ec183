// Statements that say what an item's data looks like.

#include "design/treesmith/maker/maker.h"
#include "host/texts.h"

namespace weft::treesmith {

namespace {

/// [<Size>1,8]
ItemFormat::Range ReadRange(Fields& in, Word word) {
    // For the group above, minimum becomes 1 and maximum 8. Both stay 0 when the callback does not
    // run.
    ItemFormat::Range range;
    // Some scripts call a size "French".
    const auto read = [&](Word) {
        // Each call takes the next field, so the order of these two lines decides which number is
        // the minimum.
        range.minimum = in.Digits();
        range.maximum = in.Digits();
    };
    // The other word is accepted only where a size is wanted and a number group is seen; otherwise
    // a group that merely shares the word would be taken for a size.
    if (word == Word::SizeGroup && in.SeesNumberGroup()) {
        in.Group({word, Word::FrenchGroup}, read);
    } else {
        in.Group({word}, read);
    }
    return range;
}

void ReadSpecialText(Fields& in, Word word, ItemFormat::SpecialText& special) {
    in.Group(word, [&] {
        special.text = in.Text();
        special.isRequired = in.IsYes();
    });
}

// ---- Padding

constexpr uint8_t kPadded = 0x80, kAnyContext = 0x20, kToMinContent = 0x40, kFirstChoice = 0x02, kSecondChoice = 0x08;
// The sides end up in byJustify and the places below in byFill, both unchanged, so these values
// are those of the record.
constexpr uint8_t kToTheRight = 1, kToTheLeft = 2;
constexpr uint8_t kBeforeSign = 8, kBehindSign = 16;

// Only the beginning of the word counts: "BYTES" is cut to "BYTE" and matches, while "CHAR" is
// shorter than "CHARACTERS" and is refused. No word means bytes, and a refused word also returns
// bytes.
uint8_t ReadUnit(Fields& in) {
    constexpr uint8_t kBytes = 1, kCharacters = 2;
    constexpr std::string_view kCharactersWord = "CHARACTERS", kBytesWord = "BYTE";
    const std::string word = in.Name();
    if (EqualFolded(std::string_view(word).substr(0, kCharactersWord.size()), kCharactersWord)) return kCharacters;
    if (!word.empty() && !EqualFolded(std::string_view(word).substr(0, kBytesWord.size()), kBytesWord)) in.Refuse();
    return kBytes;
}

// Fields are read strictly in the order of the script. Without the group the padding keeps its
// zero flags, and kPadded is what marks it as given.
void ReadPadding(Fields& in, Word word, ItemFormat::Padding& pad) {
    in.Group(word, [&] {
        pad.text = in.Text();
        pad.flags = kPadded;
        in.Group({Word::PaddedToFixedSizeGroup, Word::PaddedToMinContentGroup}, [&](Word extent) {
            if (extent == Word::PaddedToFixedSizeGroup) {
                pad.size = in.Digits();
            } else {
                // Both words are read whatever the first one is, so that the fields after them
                // stay in step. The second choice counts only together with the first: No, Yes
                // adds 0x40, 0x02 and 0x08, which makes 0xCA with kPadded; any other first word
                // adds just 0x40.
                const bool isFirst = in.NextWord() == Word::No, isSecond = in.NextWord() == Word::Yes;
                pad.flags |= kToMinContent | (isFirst ? kFirstChoice : 0) | (isFirst && isSecond ? kSecondChoice : 0);
            }
            pad.unit = ReadUnit(in);
        });
        pad.side = in.Choose({{Word::Right, kToTheRight}, {Word::Left, kToTheLeft}}, kToTheLeft);
        pad.flags |= in.Choose<uint8_t>({{Word::AnyContext, kAnyContext}, {Word::FixedGroup, 0}}, kAnyContext);
        // The fallback depends on the group: before the sign for PadNumberGroup, behind it for the
        // others, which include zoned numbers.
        pad.place = in.Choose({{Word::Before, kBeforeSign}, {Word::After, kBehindSign}},
                              word == Word::PadNumberGroup ? kBeforeSign : kBehindSign);
    });
}

// ---- Texts that are written from right to left

/// Words of this group are told by their beginnings.
bool Begins(const std::string& word, std::string_view beginning) {
    return EqualFolded(std::string_view(word).substr(0, beginning.size()), beginning);
}

// The result is 5 for a word that begins with "SHA" and 3 for any other, so 0 remains for items
// whose script says nothing of shaping.
uint8_t ReadShaping(Fields& in) {
    constexpr uint8_t kIsSet = 1, kNotShaped = 2, kShaped = 4;
    return kIsSet | (Begins(in.Name(), "SHA") ? kShaped : kNotShaped);
}

// Collects one bit for each of three questions, with a fallback when the word is not known.
// "VISUAL", "RTL" and "SWAP" give 2 + 8 + 64 = 74; three unknown words give 1 + 4 + 128 = 133. The
// fourth name is the shaping.
void ReadDirection(Fields& in, ItemFormat& format) {
    constexpr uint8_t kLogical = 1, kVisual = 2, kSwapping = 64, kNotSwapping = 128;
    struct Orientation {
        std::string_view word;
        uint8_t bit;
    };
    constexpr uint8_t kLeftToRight = 4;
    constexpr Orientation kOrientations[] = {{"RTL", 8}, {"CLTR", 16}, {"CRTL", 32}};
    in.Group(Word::BidiGroup, [&] {
        format.direction = Begins(in.Name(), "VISUAL") ? kVisual : kLogical;
        const std::string orientation = in.Name();
        const auto* found = std::find_if(std::begin(kOrientations), std::end(kOrientations),
                                         [&](const Orientation& row) { return Begins(orientation, row.word); });
        format.direction |= found == std::end(kOrientations) ? kLeftToRight : found->bit;
        format.direction |= Begins(in.Name(), "SWA") ? kSwapping : kNotSwapping;
        format.shaping = ReadShaping(in);
    });
}

// ---- Numbers, by the codes of their presentations

enum Presentation : uint16_t { kInteger = 0, kDecimal = 1, kZoned = 2, kFloat = 3, kPacked = 4, kBcd = 5 };
enum Sign : uint8_t { kMinusOnly = 1, kPlusAndMinus = 3, kUnsigned = 4, kSigned = 6 };

uint8_t ReadSigned(Fields& in) {
    return in.IsYes() ? kSigned : kUnsigned;
}

// The groups use first and second differently: a range of sizes for BCD, one size twice for
// floats, size and byte order for integers; packed numbers leave second at 0.
void ReadBinaryNumber(Fields& in, ItemFormat& format) {
    in.Group(Word::BcdGroup, [&] {
        const ItemFormat::Range size = ReadRange(in, Word::SizeGroup);
        format.presentation = kBcd;
        format.first = size.minimum;
        format.second = size.maximum;
    });
    in.Group(Word::BinFloatGroup, [&] {
        format.presentation = kFloat;
        format.first = format.second = in.Digits();
    });
    // The presentation is not set here because BeginItemFormat has reset it to 0, which is
    // kInteger.
    in.Group(Word::BinIntGroup, [&] {
        constexpr uint16_t kNative = 1;
        format.first = in.Digits();
        format.sign = ReadSigned(in);
        format.second =
            in.Choose<uint16_t>({{Word::Native, kNative}, {Word::BigEndian, 2}, {Word::LittleEndian, 3}}, kNative);
    });
    in.Group(Word::PackedGroup, [&] {
        format.presentation = kPacked;
        format.first = in.Digits();
        format.places = in.Digits();
        format.sign =
            in.Choose({{Word::Plus, kPlusAndMinus}, {Word::Minus, kMinusOnly}, {Word::No, kUnsigned}}, kUnsigned);
    });
}

// An empty name makes PutSeparatorItem leave the pattern's own separator in force.
void ReadSeparatorItem(Fields& in, Word word, ItemFormat::SeparatorItem& item) {
    in.Group(word, [&] {
        item.name = in.Name(Fields::kTextSize);
        item.isAtCursor = in.IsYes();
    });
}

void ReadDigits(Fields& in, ItemFormat& format) {
    const ItemFormat::Range digits = ReadRange(in, Word::TotalDigitsGroup);
    format.first = digits.minimum;
    format.second = digits.maximum;
}

void ReadCharacterNumber(Fields& in, ItemFormat& format, MessageLog& log) {
    in.Group({Word::CharIntGroup, Word::DecimalGroup, Word::ZonedGroup}, [&](Word kind) {
        // Zoned numbers have no pattern; they take their places and sign from fields and leave
        // before the pattern is read.
        if (kind == Word::ZonedGroup) {
            format.presentation = kZoned;
            format.places = in.Digits();
            format.sign = ReadSigned(in);
            ReadDigits(in, format);
            return ReadPadding(in, Word::PadTextGroup, format.pad);
        }
        format.presentation = kind == Word::DecimalGroup ? kDecimal : kInteger;
        format.pattern = ParseNumberPattern(in.Pattern());
        if (!format.pattern) log.Report(kMisplaced);
        ReadSeparatorItem(in, Word::ThousandsItemGroup, format.thousands);
        // Only decimals have this group, so an integer must not look for it.
        if (kind == Word::DecimalGroup) ReadSeparatorItem(in, Word::FractionItemGroup, format.fraction);
        ReadDigits(in, format);
        ReadPadding(in, Word::PadNumberGroup, format.pad);
    });
    // Integers and decimals are never written without a pattern: one that failed to parse was
    // reported above and gives way to a default one here. Zoned numbers, with presentation 2, are
    // left out.
    if (!format.pattern && format.presentation <= kDecimal) format.pattern.emplace();
}

// A pattern that does not parse is reported, but the statement goes on and the item is written
// with an empty date.
void ReadDatePattern(const std::string& text, ItemFormat& format, MessageLog& log) {
    if (const auto date = ParseDatePattern(text)) {
        format.date = *date;
    } else {
        log.Report(kMisplaced);
    }
}

}  // namespace

/// Only the default value comes from the statement before.
void Maker::BeginItemFormat(ItemKind kind, bool isBinary) {
    // The new value is built in full before it is assigned, so the default value survives the move
    // out of the same object. All else must be reset, because the readers leave a field alone when
    // its group is absent.
    current_.item = {.defaultValue = std::move(current_.item.defaultValue)};
    current_.info.byItemType = kind;
    current_.info.wItemFormat = isBinary;
    current_.hasNewInfo = true;
}

// WriteInfo goes first, so that the kind set by BeginItemFormat goes ahead of the attributes of
// that kind. The item no longer counts as pending even if the write fails; the failure is reported
// instead.
void Maker::WriteItemFormat() {
    WriteInfo();
    current_.hasNewItem = false;
    if (!current_.item.Write(tree_, current_.type, ItemKind(current_.info.byItemType))) log_.Report(kItemFormat);
}

void Maker::SetBinaryText(Fields& in) {
    BeginItemFormat(kItemText, true);
    current_.item.size = ReadRange(in, Word::SizeGroup);
    ReadSpecialText(in, Word::NoneGroup, current_.item.none);
    WriteItemFormat();
}

void Maker::SetBinaryNumber(Fields& in) {
    BeginItemFormat(kItemNumber, true);
    ReadBinaryNumber(in, current_.item);
    WriteItemFormat();
}

// Unlike SetDate, this reads no locale, padding or special texts, and only here can isBcd become
// true.
void Maker::SetBinaryDate(Fields& in) {
    BeginItemFormat(kItemDateTime, true);
    ReadDatePattern(in.Text(), current_.item, log_);
    current_.item.isBcd = in.Choose<bool>({{Word::Bcd, true}, {Word::Packed, false}}, false);
    WriteItemFormat();
}

void Maker::SetText(Fields& in) {
    BeginItemFormat(kItemText, false);
    ItemFormat& item = current_.item;
    // The same group word is read twice: the first range is the size, the second the number of
    // characters.
    item.size = ReadRange(in, Word::SizeGroup);
    item.characters = ReadRange(in, Word::SizeGroup);
    item.locale = ReadLocale(in, log_);
    ReadPadding(in, Word::PadTextGroup, item.pad);
    ReadSpecialText(in, Word::NoneGroup, item.none);
    ReadDirection(in, item);
    WriteItemFormat();
}

void Maker::SetNumber(Fields& in) {
    BeginItemFormat(kItemNumber, false);
    ItemFormat& item = current_.item;
    ReadCharacterNumber(in, item, log_);
    item.locale = ReadLocale(in, log_);
    ReadSpecialText(in, Word::ZeroGroup, item.zero);
    ReadSpecialText(in, Word::NoneGroup, item.none);
    // For numbers this group holds only the shaping and one more field, so ReadDirection cannot
    // read it and direction stays 0.
    in.Group(Word::BidiGroup, [&] {
        item.shaping = ReadShaping(in);
        in.IsYes();  // without a meaning for numbers
    });
    WriteItemFormat();
}

void Maker::SetDate(Fields& in) {
    BeginItemFormat(kItemDateTime, false);
    ItemFormat& item = current_.item;
    item.locale = ReadLocale(in, log_);
    ReadDatePattern(in.Text(), item, log_);
    ReadPadding(in, Word::PadTextGroup, item.pad);
    ReadSpecialText(in, Word::ZeroGroup, item.zero);
    ReadSpecialText(in, Word::NoneGroup, item.none);
    WriteItemFormat();
}

void Maker::SetSyntaxItem(Fields& in) {
    BeginItemFormat(kItemSyntax, false);
    ItemFormat& item = current_.item;
    item.size = ReadRange(in, Word::SizeGroup);
    item.characters = ReadRange(in, Word::SizeGroup);
    item.locale = ReadLocale(in, log_);
    // This belongs to the type info and not to the item, and must be set before WriteItemFormat,
    // which writes the info.
    current_.info.bIgnoreCase = in.IsYes();
    WriteItemFormat();
}

}  // namespace weft::treesmith
