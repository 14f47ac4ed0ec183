// Bytes as printable text and back: hexadecimal digits, Base64, quoted-printable.

#include <array>
#include <optional>

#include "engine/functions/families.h"
#include "engine/rules/bits.h"
#include "engine/values/charset_reader.h"
#include "engine/values/text_convert.h"
#include "host/texts.h"

namespace weft::engine {
namespace {

constexpr std::string_view kHexDigits = "0123456789ABCDEF";
constexpr std::string_view kLineEnd = "\r\n";

/// Null for what is no hexadecimal digit.
std::optional<int> HexDigit(char32_t c) {
    // Must come before the narrowing cast: U+0141 would otherwise become 0x41 and pass for the
    // digit A.
    if (c >= 0x80) return std::nullopt;
    const size_t digit = kHexDigits.find(UpperAscii(static_cast<char>(c)));
    return digit == kHexDigits.npos ? std::nullopt : std::optional(static_cast<int>(digit));
}

void AppendHex(uint8_t byte, std::string& out) {
    out += kHexDigits[byte >> 4];
    out += kHexDigits[byte & 0x0F];
}

/// Those of items as they stand in their card.
std::string BytesOf(Call& call, const Value& value) {
    return value.kind == Value::Kind::Bytes ? std::string(value.text) : BytesOfValue(call.run, value);
}

// -------------------------------------------------------------------------------------------------------- hexadecimal

/// HEXTEXTTOSTREAM: white space does not count.
Value FromHex(Call& call) {
    const Value value = call.Argument(0);
    if (value.IsNone()) return value;
    std::string& bytes = call.Buffer();
    // The first digit of a pair waits here, and -1 means that none does. For 4A 6 the pair gives
    // the byte 0x4A, then 6 is left waiting and the result is none.
    int high = -1;
    for (CharacterReader reader(call.Set(value), call.Text(value)); !reader.AtEnd();) {
        reader.Next();
        if (reader.Classes() & kWhite) continue;
        const std::optional<int> digit = HexDigit(reader.CodePoint());
        // One foreign character spoils the whole value; the bytes gathered so far are not
        // returned.
        if (!digit) return {};
        if (high >= 0) bytes += static_cast<char>(high << 4 | *digit);
        high = high >= 0 ? -1 : *digit;
    }
    return high >= 0 ? Value() : call.KeepBytes(bytes);
}

/// STREAMTOHEXTEXT
Value ToHex(Call& call) {
    const Value value = call.Argument(0);
    if (value.IsNone()) return value;
    std::string hex;
    if (IsBehindMark(value))
        for (const char byte : kUtf8Mark) AppendHex(static_cast<uint8_t>(byte), hex);
    for (const char byte : BytesOf(call, value)) AppendHex(static_cast<uint8_t>(byte), hex);
    // The digits are written in the character set of the value, so they have to be encoded for it
    // first.
    return call.KeepText(EncodeAscii(call.Set(value), hex), CharsetOf(call.run, value));
}

// ------------------------------------------------------------------------------------------------------------- Base64

constexpr std::string_view kBase64Digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr char kBase64Pad = '=';

/// TEXTTOBASE64: lines of 76 characters.
Value ToBase64(Call& call) {
    // 57 bytes are 19 groups of 3, and each group gives 4 characters, hence 76. The number must
    // stay a multiple of 3, or the loop would step past the places where a line ends.
    constexpr size_t kBytesOfLine = 57;
    const Value value = call.Argument(0);
    if (value.IsNone()) return value;
    const std::string bytes = value.kind == Value::Kind::Text ? OutsideData(call.run, value) : BytesOf(call, value);
    std::string& out = call.Buffer();
    for (size_t at = 0; at < bytes.size(); at += 3) {
        if (at != 0 && at % kBytesOfLine == 0) out += kLineEnd;
        // Bytes behind the end read as 0, so the last group can be built like the others. The
        // single byte 0x41 gives the group 0x410000, written as QQ and two pads.
        const auto byte = [&](size_t i) -> uint32_t { return i < bytes.size() ? static_cast<uint8_t>(bytes[i]) : 0; };
        const uint32_t group = byte(at) << 16 | byte(at + 1) << 8 | byte(at + 2);
        out += kBase64Digits[group >> 18];
        out += kBase64Digits[group >> 12 & 0x3F];
        out += at + 1 < bytes.size() ? kBase64Digits[group >> 6 & 0x3F] : kBase64Pad;
        out += at + 2 < bytes.size() ? kBase64Digits[group & 0x3F] : kBase64Pad;
    }
    // The last line is closed too, so an empty text gives a lone line end.
    out += kLineEnd;
    return MakePlainText(call.run, out, call.run.texts.native);
}

// Entries for characters outside the alphabet stay 0, the pad among them, so a group with pads can
// be computed without a special case.
constexpr auto kBase64Values = [] {
    std::array<uint8_t, 256> values{};
    for (size_t i = 0; i < kBase64Digits.size(); ++i) values[static_cast<uint8_t>(kBase64Digits[i])] = i;
    return values;
}();

/// BASE64TOTEXT: a foreign character counts as 0, an incomplete group at the end as nothing.
Value FromBase64(Call& call) {
    const std::optional<std::string_view> text = call.TextArgument(0, kConverterUtf8);
    if (!text) return {};
    std::string& bytes = call.Buffer();
    std::string group;
    for (const char c : *text) {
        // Line ends take no place in a group, but a blank does, and counts as 0.
        if (c == '\r' || c == '\n') continue;
        group += c;
        if (group.size() < 4) continue;
        uint32_t bits = 0;
        for (const char digit : group) bits = bits << 6 | kBase64Values[static_cast<uint8_t>(digit)];
        bytes += static_cast<char>(bits >> 16);
        // Pads tell how many bytes to leave out: QQ== has them at 2 and 3 and gives just 0x41. The
        // casts keep the lowest 8 bits of what was shifted.
        if (group[2] != kBase64Pad) bytes += static_cast<char>(bits >> 8);
        if (group[3] != kBase64Pad) bytes += static_cast<char>(bits);
        group.clear();
    }
    return MakeForeignText(call.run, bytes);
}

// --------------------------------------------------------------------------------------------------- quoted-printable

bool IsBlank(char c) {
    return c == ' ' || c == '\t';
}
bool IsLineBreak(char c) {
    return c == '\r' || c == '\n';
}
/// Of a CR, an LF or both; 0 for none.
size_t LineBreakLength(std::string_view text) {
    if (text.empty() || !IsLineBreak(text[0])) return 0;
    // Two different characters are one break, two equal ones are two breaks, so an empty line
    // between two line feeds survives.
    return text.size() > 1 && IsLineBreak(text[1]) && text[1] != text[0] ? 2 : 1;
}

// Writes into the caller's string, which must outlive it, and keeps the lines short. The column is
// the distance from the start of the current line, so each line end has to go through EndLine to
// keep that start right.
class QuotedLines {
  public:
    explicit QuotedLines(std::string& out) : out_(out) {}

    void Add(std::string_view piece) {
        // Pieces are added whole, so an encoded byte such as =3D is not torn apart. With the = of
        // a soft break a line stays within the 76 characters that quoted-printable allows.
        if (Column() + piece.size() > kLastColumn) Break();
        out_ += piece;
    }
    void AddEncoded(char c) {
        std::string piece = "=";
        AppendHex(static_cast<uint8_t>(c), piece);
        Add(piece);
    }
    void EndLine() {
        out_ += kLineEnd;
        line_ = out_.size();
    }
    void EndSoftly() {
        out_ += '=';
        EndLine();
    }

  private:
    static constexpr size_t kLastColumn = 70;
    static constexpr size_t kWordEnd = 20;  ///< a line is rather broken behind a blank, if one is this near

    size_t Column() const { return out_.size() - line_; }

    void Break() {
        // Looks back at most 20 characters and not beyond the start of the line, or a blank of an
        // earlier line could be found.
        const size_t from = std::max(line_, out_.size() - std::min(out_.size(), kWordEnd));
        const size_t blank = std::string_view(out_).substr(from).find_last_of(" \t");
        // What follows the last blank moves to the next line. Without a blank near, the word is
        // empty and the line breaks where it stands.
        const std::string word = blank == out_.npos ? std::string() : out_.substr(from + blank + 1);
        out_.resize(out_.size() - word.size());
        // This must come between cutting the word off and adding it again, so that the new line
        // begins before the word and its length counts in the column.
        EndSoftly();
        out_ += word;
    }

    std::string& out_;
    size_t line_ = 0;  // where it begins
};

/// TEXTTOQUOTED: ends with a soft line break.
Value ToQuoted(Call& call) {
    const Value value = call.Argument(0);
    if (value.IsNone()) return value;
    const std::string text = OutsideData(call.run, value);
    std::string& out = call.Buffer();
    QuotedLines lines(out);
    for (std::string_view rest = text; !rest.empty();) {
        // A break in the text becomes a hard CR LF, whichever form it had.
        if (const size_t length = LineBreakLength(rest)) {
            lines.EndLine();
            rest.remove_prefix(length);
            continue;
        }
        const char c = rest[0];
        // Removed before the test below, which needs the next character at the front: a blank
        // before a line break comes out as =20.
        rest.remove_prefix(1);
        // Blanks at the end of a line would be lost on the way.
        const bool isPlain = IsBlank(c) ? !rest.empty() && !IsLineBreak(rest[0]) : c > ' ' && c <= '~' && c != '=';
        isPlain ? lines.Add({&c, 1}) : lines.AddEncoded(c);
    }
    // FromQuoted drops a soft break, so this end adds nothing to the text when it is read back.
    lines.EndSoftly();
    return MakePlainText(call.run, out, call.run.texts.native);
}

/// QUOTEDTOTEXT
Value FromQuoted(Call& call) {
    const std::optional<std::string_view> text = call.TextArgument(0, kConverterUtf8);
    if (!text) return {};
    std::string& out = call.Buffer();
    for (std::string_view rest = *text; !rest.empty();) {
        if (const size_t length = LineBreakLength(rest)) {
            out += kLineEnd;
            rest.remove_prefix(length);
            continue;
        }
        const char c = rest[0];
        rest.remove_prefix(1);
        if (c != '=') {
            out += c;
            continue;
        }
        // Blanks between the = and the line break are dropped along with it. If nothing but blanks
        // follows, the minimum keeps the count within the text.
        const size_t blanks = std::min(rest.find_first_not_of(" \t"), rest.size());
        if (const size_t length = LineBreakLength(rest.substr(blanks))) {
            rest.remove_prefix(blanks + length);
            continue;
        }
        // Two characters must be left before either is read. A = at the very end, or one before
        // something like 3G, makes the whole result none.
        const auto high = rest.size() < 2 ? std::nullopt : HexDigit(static_cast<uint8_t>(rest[0]));
        const auto low = rest.size() < 2 ? std::nullopt : HexDigit(static_cast<uint8_t>(rest[1]));
        if (!high || !low) return {};
        out += static_cast<char>(*high << 4 | *low);
        rest.remove_prefix(2);
    }
    return MakeForeignText(call.run, out);
}

constexpr FunctionEntry kFunctions[] = {
    {Opcode::HexTextToStream, FromHex}, {Opcode::StreamToHexText, ToHex}, {Opcode::TextToBase64, ToBase64},
    {Opcode::Base64ToText, FromBase64}, {Opcode::TextToQuoted, ToQuoted}, {Opcode::QuotedToText, FromQuoted},
};

}  // namespace

void AddEncodings(FunctionTable& table) {
    table.Add(kFunctions);
}

}  // namespace weft::engine
