/*
 * Takes rule code apart, builds it, turns its byte order and prints it as text. RuleReader gives
 * one record after the other, and functions such as ReadObjectSteps and ReadLiteralSeries then
 * interpret the data of a single record. RuleWriter goes the other way: its Add methods all end in
 * `Add`, which appends a whole record or clears `ok_` for good, so a caller need only look at what
 * Take returns. The dump uses both levels of reading and counts open operands for its indentation.
 * Records are views into the code, which must outlive them.
 */
#include "formats/rule_code.h"

#include <algorithm>
#include <array>

#include "host/texts.h"

namespace weft {
namespace {

// A word above every type number tells which objects of the step before it are meant.
constexpr uint16_t kLastWord = 0xFFFF;
constexpr uint16_t kFirstWord = 0xFFFE;
// The lowest of the three markers, so numbers of types and cards in a path end at 0xFFFC.
constexpr uint16_t kNumberedWord = 0xFFFD;  // the occurrence follows

constexpr uint16_t kNumberMark = 0x8000;  // in the head of a series member

std::vector<uint8_t> BytesOf(std::span<const uint16_t> words) {
    std::vector<uint8_t> bytes;
    bytes.reserve(words.size() * 2);
    for (uint16_t word : words) AppendLe(bytes, word);
    return bytes;
}

}  // namespace

bool RuleReader::SkipExpression() {
    // `pending` counts the expressions still to be read. An operation with two operands raises it
    // from 1 to 3, the end of its turn leaves 2, and two plain records bring it to 0.
    for (size_t pending = 1; pending != 0; --pending) {
        const std::optional<RuleRecord> record = Next();
        if (!record) {
            // Next reports no damage when the code ends exactly behind a record, but here an
            // operand is still owed.
            damaged_ = true;
            return false;
        }
        pending += OperandCount(record->code);
    }
    return true;
}

std::optional<RuleBody> OpenRule(ByteView code) {
    RuleReader reader(code);
    const std::optional<RuleRecord> first = reader.Next();
    // Empty code has no first record and is not damaged, so it comes back as an empty rule without
    // a frame.
    if (reader.Damaged()) return std::nullopt;
    if (first && first->Is(Opcode::StartOfRule)) return RuleBody{true, first->data};
    return RuleBody{false, code};
}

// An assignment is an EqOp with its two operands behind it: a Type record that covers the name
// "$", then the value. Code that does not begin this way is returned whole.
ByteView MapRuleValue(ByteView parsedBody) {
    RuleReader reader(parsedBody);
    const std::optional<RuleRecord> equals = reader.Next();
    if (!equals || !equals->Is(Opcode::EqOp)) return parsedBody;
    const std::optional<RuleRecord> target = reader.Next();
    if (!target || !target->Is(Opcode::Type)) return parsedBody;
    const std::optional<RuleRecord> name = RuleReader(target->data).Next();
    if (!name || !name->Is(Opcode::TypeName) || WideRuleText(name->data) != u"$") return parsedBody;
    return parsedBody.subspan(reader.Position());
}

// Works in one pass over the same memory that the reader walks through. The reader knows only
// little-endian numbers, so a record is turned after Next has taken its head; for the same reason
// a second call does not turn the code back.
bool ReverseRuleCode(std::span<uint8_t> code) {
    const auto reverse = [&code](size_t at, size_t size) { std::reverse(&code[at], &code[at] + size); };
    RuleReader reader(code);
    for (size_t at = 0; !reader.AtEnd(); at = reader.Position()) {
        const std::optional<RuleRecord> record = reader.Next();
        if (!record) return false;
        const size_t data = at + RuleReader::kHeadSize, size = record->data.size();
        switch (static_cast<Opcode>(record->code)) {
            case Opcode::StartOfRule:
                reader.Seek(data);  // the records inside come next
                break;
            case Opcode::TypeName:
            case Opcode::Type:
            case Opcode::ComponentOp:
                for (size_t word = 0; word + 2 <= size; word += 2) reverse(data + word, 2);
                break;
            case Opcode::Constant:
            case Opcode::DollarName:
                // One 32-bit number. AddComponentQuestion writes it as two words, so Index goes
                // from 01 00 00 00 to 00 00 00 01.
                if (size >= 4) reverse(data, 4);
                break;
            case Opcode::MapName:
            case Opcode::DbQueryOp:
            case Opcode::DbLookupOp:
                if (size >= 2) reverse(data, 2);
                break;
            // The numbers in a LiteralSeries are big-endian from the start, so they stay too.
            default:
                break;
        }
        reverse(at, 2);
        reverse(at + 2, 2);
    }
    return true;
}

// Ends at the first zero unit, or with the data when there is none; an odd last byte is dropped.
std::u16string WideRuleText(ByteView data) {
    std::u16string text;
    for (size_t at = 0; at + 2 <= data.size(); at += 2) {
        const char16_t unit = LoadLe16(data.data() + at);
        if (unit == 0) break;
        text.push_back(unit);
    }
    return text;
}

std::string_view NarrowRuleText(ByteView data) {
    const std::string_view text = AsText(data);
    return text.substr(0, text.find('\0'));
}

std::optional<std::vector<ObjectStep>> ReadObjectSteps(ByteView data) {
    if (data.empty() || data.size() % 2 != 0) return std::nullopt;
    std::vector<ObjectStep> steps;
    ByteReader words(data);
    while (words.Remaining() != 0) {
        const uint16_t word = words.Le16();
        if (word < kNumberedWord) {
            steps.push_back({word});
            continue;
        }
        // A marker refines the step in front of it, so one at the beginning, or a second one for
        // the same step, is refused. The words 5, 0xFFFD, 3 give one step with number 5 and
        // occurrence 3.
        if (steps.empty() || steps.back().pick != Pick::Every) return std::nullopt;
        ObjectStep& step = steps.back();
        step.pick = word == kLastWord ? Pick::Last : word == kFirstWord ? Pick::First : Pick::Numbered;
        if (step.pick == Pick::Numbered) step.occurrence = words.Le16();
    }
    if (!words.Ok()) return std::nullopt;
    return steps;
}

std::optional<StringLiteral> ReadStringLiteral(ByteView data) {
    constexpr size_t kCharsetAndZero = 2;
    if (data.size() < kCharsetAndZero || data.back() != 0) return std::nullopt;
    return StringLiteral{data.front(), data.subspan(1, data.size() - kCharsetAndZero)};
}

std::optional<std::vector<SeriesMember>> ReadLiteralSeries(ByteView data) {
    ByteReader reader(data);
    std::vector<SeriesMember> members;
    for (size_t left = reader.Be16(); left != 0 && reader.Ok(); --left) {
        const uint16_t head = reader.Be16();
        // The lower 15 bits are the length and the top bit marks a number: 0x8003 announces three
        // characters without a character set byte, and one byte of padding behind them.
        const size_t length = head & ~kNumberMark;
        SeriesMember member;
        member.isNumber = (head & kNumberMark) != 0;
        if (!member.isNumber) member.charset = reader.U8();
        member.text = reader.Take(length);
        // The padding depends on the length of the text alone; the character set byte does not
        // count.
        if (length % 2 != 0) reader.Skip(1);
        members.push_back(member);
    }
    if (!reader.Ok()) return std::nullopt;
    return members;
}

// ----------------------------------------------------------------------------------------------------------- writing

void RuleWriter::Add(Opcode opcode, ByteView data) {
    // The code never grows beyond kMaxSize, so the subtraction cannot wrap. A record that does not
    // fit is left out whole.
    if (!ok_ || data.size() + RuleReader::kHeadSize > kMaxSize - code_.size()) {
        ok_ = false;
        return;
    }
    AppendLe(code_, static_cast<uint16_t>(opcode));
    AppendLe(code_, static_cast<uint16_t>(data.size()));
    code_.insert(code_.end(), data.begin(), data.end());
}

void RuleWriter::AddWords(Opcode opcode, std::span<const uint16_t> words) {
    Add(opcode, BytesOf(words));
}

void RuleWriter::AddText(Opcode opcode, std::u16string_view text) {
    std::vector<uint8_t> bytes;
    bytes.reserve(text.size() * 2 + 2);
    for (char16_t unit : text) AppendLe(bytes, static_cast<uint16_t>(unit));
    AppendLe(bytes, uint16_t{0});
    Add(opcode, bytes);
}

void RuleWriter::AddText(Opcode opcode, std::string_view text) {
    std::vector<uint8_t> bytes(text.begin(), text.end());
    bytes.push_back(0);
    Add(opcode, bytes);
}

void RuleWriter::AddObject(std::span<const ObjectStep> steps) {
    std::vector<uint16_t> words;
    for (const ObjectStep& step : steps) {
        // Such a number would be read back as a marker.
        if (step.number >= kNumberedWord) ok_ = false;
        words.push_back(step.number);
        if (step.pick == Pick::First) words.push_back(kFirstWord);
        if (step.pick == Pick::Last) words.push_back(kLastWord);
        if (step.pick == Pick::Numbered) words.insert(words.end(), {kNumberedWord, step.occurrence});
    }
    AddWords(Opcode::TypeName, words);
}

void RuleWriter::AddComponentQuestion(ComponentQuestion question) {
    AddWords(Opcode::DollarName, std::array<uint16_t, 2>{static_cast<uint16_t>(question), 0});
}

void RuleWriter::AddString(const StringLiteral& literal) {
    std::vector<uint8_t> bytes{literal.charset};
    bytes.insert(bytes.end(), literal.segments.begin(), literal.segments.end());
    bytes.push_back(0);
    Add(Opcode::StringLiteral, bytes);
}

void RuleWriter::AddSeries(std::span<const SeriesMember> members) {
    std::vector<uint8_t> bytes;
    if (members.size() > kMaxSize) ok_ = false;
    AppendBe(bytes, static_cast<uint16_t>(members.size()));
    for (const SeriesMember& member : members) {
        const size_t length = member.text.size();
        // A length from 0x8000 up would run into the mark bit. The loop still goes on, but Take
        // withholds its bytes.
        if (length >= kNumberMark) ok_ = false;
        AppendBe(bytes, static_cast<uint16_t>(length | (member.isNumber ? kNumberMark : 0)));
        if (!member.isNumber) bytes.push_back(member.charset);
        bytes.insert(bytes.end(), member.text.begin(), member.text.end());
        if (length % 2 != 0) bytes.push_back(0);
    }
    Add(Opcode::LiteralSeries, bytes);
}

// Returns an offset and not a pointer, because later records may move the buffer. When the head
// did not fit, `ok_` is false and End writes nothing.
size_t RuleWriter::Begin(Opcode opcode) {
    const size_t begun = code_.size();
    Add(opcode);
    return begun;
}

// Call it right after the last covered record, as everything up to the present end counts: begun
// at 10, with the code now 30 bytes long, the length is 30 - 10 - 4 = 16.
void RuleWriter::End(size_t begun) {
    // The whole code fits 16 bits, so its parts do.
    if (ok_) StoreLe16(code_.data() + begun + 2, static_cast<uint16_t>(code_.size() - begun - RuleReader::kHeadSize));
}

// Moves the code out, so it is the last call to a writer.
std::optional<std::vector<uint8_t>> RuleWriter::Take() {
    if (!ok_) return std::nullopt;
    return std::move(code_);
}

// -------------------------------------------------------------------------------------------------------------- dump

namespace {

// Control characters, quotes and backslashes become escapes such as \x0A, so a record's text stays
// on one line. Bytes from 0x80 up pass unchanged, which keeps UTF-8 readable.
std::string Quoted(std::string_view text) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    std::string result = "\"";
    for (char c : text) {
        const auto byte = static_cast<uint8_t>(c);
        if (byte < ' ' || c == '\\' || c == '"' || byte == 0x7F) {
            result += {'\\', 'x', kDigits[byte >> 4], kDigits[byte & 15]};
        } else {
            result += c;
        }
    }
    return result + '"';
}

std::string Quoted(ByteView bytes) {
    return Quoted(AsText(bytes));
}

// Gives paths such as "5 7[LAST] 2[3]"; data that is no path appears quoted behind a question
// mark.
std::string StepsText(ByteView data) {
    const auto steps = ReadObjectSteps(data);
    if (!steps) return "?" + Quoted(data);
    std::string text;
    for (const ObjectStep& step : *steps) {
        if (!text.empty()) text += ' ';
        text += std::to_string(step.number);
        if (step.pick == Pick::First) text += "[1]";
        if (step.pick == Pick::Last) text += "[LAST]";
        if (step.pick == Pick::Numbered) text += "[" + std::to_string(step.occurrence) + "]";
    }
    return text;
}

std::string SeriesText(ByteView data) {
    const auto members = ReadLiteralSeries(data);
    if (!members) return "?" + Quoted(data);
    std::string text = "{";
    for (const SeriesMember& member : *members) {
        if (text.size() > 1) text += ", ";
        if (!member.isNumber) text += std::to_string(member.charset) + ":";
        text += Quoted(member.text);
    }
    return text + "}";
}

std::string DataText(const RuleRecord& record, RuleForm form) {
    const ByteView data = record.data;
    const bool wide = form == RuleForm::Parsed;
    switch (static_cast<Opcode>(record.code)) {
        case Opcode::TypeName:
        case Opcode::Type:
        case Opcode::ComponentOp:
            return wide ? Quoted(ToUtf8(WideRuleText(data))) : StepsText(data);
        case Opcode::StringLiteral:
            if (form != RuleForm::Compiled) return Quoted(ToUtf8(WideRuleText(data)));
            if (const auto literal = ReadStringLiteral(data))
                return std::to_string(literal->charset) + ":" + Quoted(literal->segments);
            return "?" + Quoted(data);
        case Opcode::LiteralSeries:
            return form == RuleForm::Compiled ? SeriesText(data) : Quoted(ToUtf8(WideRuleText(data)));
        case Opcode::FloatConstant:
        case Opcode::ExternalFunc:
            return Quoted(wide ? ToUtf8(WideRuleText(data)) : std::string(NarrowRuleText(data)));
        case Opcode::MapName:
            if (wide) return Quoted(ToUtf8(WideRuleText(data)));
            // Outside parsed code a map is named by a 16-bit number. When ReadLe16 gives none, the
            // bytes are quoted instead.
            [[fallthrough]];
        case Opcode::DbQueryOp:
        case Opcode::DbLookupOp:
            if (const auto number = ReadLe16(data, 0)) return std::to_string(*number);
            [[fallthrough]];
        default:
            return Quoted(data);
    }
}

// The indentation is the number of operations still open. Behind one with two operands the stack
// is {2}; the first operand lowers it to 1 and stands one level deeper, the second lowers it to 0,
// and the record after them pops it and is back at the old level.
void DumpInto(std::string& out, ByteView code, RuleForm form, size_t depth) {
    constexpr size_t kMaxIndent = 40;  // deeper lines stay there, or hostile code would fill the memory with blanks
    RuleReader reader(code);
    std::vector<unsigned> open;  // operands that each operation still waits for
    while (const auto record = reader.Next()) {
        while (!open.empty() && open.back() == 0) open.pop_back();
        if (!open.empty()) --open.back();
        out.append(2 * std::min(kMaxIndent, depth + open.size()), ' ');

        const OpcodeInfo* info = FindOpcode(record->code);
        out += info ? std::string(info->name) : "?" + std::to_string(record->code);
        const bool covers = record->Is(Opcode::StartOfRule) || (record->Is(Opcode::Type) && form == RuleForm::Parsed);
        if (!record->data.empty() && !covers) out += " " + DataText(*record, form);
        out += '\n';
        // Each nested call is at least one level deeper, which limits the recursion to 40 calls
        // below the first; what is covered beyond that is not listed.
        if (covers && depth < kMaxIndent) DumpInto(out, record->data, form, depth + open.size() + 1);
        open.push_back(OperandCount(record->code));
    }
    if (reader.Damaged()) out += "(the rest is damaged)\n";
}

}  // namespace

std::string DumpRule(ByteView code, RuleForm form) {
    std::string out;
    DumpInto(out, code, form, 0);
    return out;
}

}  // namespace weft
