#include "engine/output/field_program.h"

#include <algorithm>
#include <bit>
#include <cstring>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

#include "engine/output/output_plan.h"
#include "engine/values/charset.h"

namespace weft::engine {
namespace {

constexpr uint64_t kEveryByte = 0x0101010101010101;
constexpr auto kWordPowers = [] {
    std::array<uint64_t, 20> powers{};
    uint64_t power = 1;
    for (uint64_t& slot : powers) {
        slot = power;
        power *= 10;
    }
    return powers;
}();

/// Sixteen bytes at a time, those behind the field too.
template <bool ToUpper>
char* WriteInCase(std::string_view text, char* out) {
#ifdef __SSE2__
    const __m128i before = _mm_set1_epi8(ToUpper ? 'a' - 1 : 'A' - 1),
                  behind = _mm_set1_epi8(ToUpper ? 'z' + 1 : 'Z' + 1);
    const __m128i otherCase = _mm_set1_epi8(0x20);
    for (size_t at = 0; at < text.size(); at += 16) {
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(text.data() + at));
        const auto beyond = static_cast<unsigned>(_mm_movemask_epi8(bytes));
        if (beyond != 0 && static_cast<size_t>(std::countr_zero(beyond)) < text.size() - at) return nullptr;
        const __m128i letters = _mm_and_si128(_mm_cmpgt_epi8(bytes, before), _mm_cmplt_epi8(bytes, behind));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out + at), _mm_xor_si128(bytes, _mm_and_si128(letters, otherCase)));
    }
#else
    for (size_t i = 0; i < text.size(); ++i) {
        const auto byte = static_cast<uint8_t>(text[i]);
        if (byte >= 0x80) return nullptr;
        out[i] = static_cast<char>(byte ^ (static_cast<uint8_t>(byte - (ToUpper ? 'a' : 'A')) < 26 ? 0x20 : 0));
    }
#endif
    return out + text.size();
}

/// At most eight digits; reads eight bytes.
bool ReadWord(const char* text, size_t size, uint64_t& value) {
    if (size == 0) {
        value = 0;
        return true;
    }
    uint64_t word;
    std::memcpy(&word, text, sizeof word);
    const int shift = static_cast<int>(64 - 8 * size);
    word = (word << shift) ^ (uint64_t{0x3030303030303030} << shift);
    if ((word | (word + 0x0606060606060606)) & 0xF0F0F0F0F0F0F0F0) return false;
    word = word * 10 + (word >> 8);
    value =
        ((word & 0x000000FF000000FF) * 0x000F424000000064 + ((word >> 16) & 0x000000FF000000FF) * 0x0000271000000001) >>
        32;
    return true;
}

struct Word {
    uint64_t value = 0;
    int scale = 0;
};

/// Digits with a point or without; at most eight before it and eight behind.
bool ReadDigits(std::string_view text, char point, Word& number) {
    if (text.empty() || text.size() > 16) return false;
    size_t whole = 0;
    while (whole < text.size() && text[whole] != point) ++whole;
    const size_t fraction = whole == text.size() ? 0 : text.size() - whole - 1;
    uint64_t behind = 0;
    if (whole == 0 || whole > 8 || fraction > 8 || !ReadWord(text.data(), whole, number.value)) return false;
    if (fraction != 0) {
        if (!ReadWord(text.data() + whole + 1, fraction, behind)) return false;
        number.value = number.value * kWordPowers[fraction] + behind;
    }
    number.scale = static_cast<int>(fraction);
    return true;
}

bool CanBeCased(const RuleNode& node) {
    return node.kind == NodeKind::Function && !node.condition && node.operandCount != 0 &&
           (node.code == Opcode::UpperCase || node.code == Opcode::LowerCase);
}

/// A whole number that a rule names, from 0 on.
std::optional<uint64_t> WholeLiteral(const RuleNode& node) {
    const bool isNumber = node.kind == NodeKind::Literal && node.literal &&
                          node.literal->value.kind == Value::Kind::Number &&
                          node.literal->value.number.form != Number::Form::Float;
    const std::optional<int64_t> number = isNumber ? node.literal->value.number.decimal.ToInteger() : std::nullopt;
    return number && *number >= 0 ? std::optional(static_cast<uint64_t>(*number)) : std::nullopt;
}

bool IsLetterOrDigit(char c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

bool IsPlainText(const TypeForm& form) {
    return form.kind == Value::Kind::Text && !form.hasNoneText && !form.number && !form.date && !form.isGroup &&
           GetCharset(form.charset).plainAscii;
}

constexpr auto kPairs = [] {
    std::array<char, 200> pairs{};
    for (int i = 0; i < 100; ++i) {
        pairs[2 * i] = static_cast<char>('0' + i / 10);
        pairs[2 * i + 1] = static_cast<char>('0' + i % 10);
    }
    return pairs;
}();

int CountDigits(uint64_t value) {
    const int guess = (64 - __builtin_clzll(value | 1)) * 1233 >> 12;
    return guess + (value >= kWordPowers[guess]);
}

}  // namespace

// ------------------------------------------------------------------------------------------------------------ planning

FieldProgram::FieldProgram(const LoadedMap& map, const Rule& rule, const std::vector<uint16_t>& fields,
                           const OutputType& target)
    : FieldProgram(Source{map, rule, fields, target}, rule.nodes[0], 1) {}

FieldProgram::FieldProgram(const Source& source, const RuleNode& node, size_t depth) {
    const InputItem& item = *source.target.item->input;
    if (item.binary || source.target.item->outsideFixedGroups) return;
    if (node.kind == NodeKind::If) {
        kind_ = PlanChoice(source, node, depth);
        return;
    }
    switch (item.kind) {
        case InputItem::Kind::Text:
            kind_ = PlanText(source, node);
            break;
        case InputItem::Kind::Date:
            kind_ = PlanDate(source, node);
            break;
        case InputItem::Kind::Number:
            kind_ = PlanNumber(source, node);
            break;
        default:
            break;
    }
    fieldCount_ = std::max<size_t>(pieces_.size(), 1);
    if (kind_ == Kind::Number) {
        if (steps_.size() == 1 && steps_[0].code == Step::Code::Field) onlyField_ = steps_[0].field;
    } else if (IsUsable() && kind_ != Kind::Joined) {
        onlyField_ = field_;
    }
}

uint16_t FieldProgram::Source::FieldOf(const RuleNode& node) const {
    return node.kind == NodeKind::Reference ? fields[node.step] : RowFields::kNone;
}

FieldProgram::Kind FieldProgram::PlanChoice(const Source& source, const RuleNode& node, size_t depth) {
    if (depth > kDeepest || node.operandCount != 3 || !PlanTest(source, node.operands[0])) return Kind::None;
    for (const RuleNode* branch : {&node.operands[1], &node.operands[2]}) {
        const FieldProgram& program = branches_.emplace_back(FieldProgram(source, *branch, depth + 1));
        if (!program.IsUsable()) return Kind::None;
        literalSize_ = std::max(literalSize_, program.literalSize_);
        fieldCount_ = std::max(fieldCount_, program.fieldCount_);
    }
    return Kind::Chosen;
}

bool FieldProgram::PlanTest(const Source& source, const RuleNode& condition) {
    constexpr Opcode kOrders[] = {Opcode::EqOp, Opcode::NeOp, Opcode::LtOp, Opcode::GtOp, Opcode::LeOp, Opcode::GeOp};
    if (std::ranges::find(kOrders, condition.code) == std::end(kOrders) || condition.operandCount != 2) return false;
    const uint16_t field = source.FieldOf(condition.operands[0]);
    const RuleNode& other = condition.operands[1];
    if (field == RowFields::kNone || other.kind != NodeKind::Literal || !other.literal) return false;
    const TypeForm& form = source.FormOf(condition.operands[0]);
    test_ = {condition.code, form.plainPoint, field};
    if (form.number) {
        const std::optional<uint64_t> number = WholeLiteral(other);
        test_.number = number.value_or(0);
        return number && form.plainPoint != 0;
    }
    test_.text = other.literal->text;
    const bool isEquality = condition.code == Opcode::EqOp || condition.code == Opcode::NeOp;
    return isEquality && IsPlainText(form) && other.code == Opcode::StringLiteral && other.literal->isPlainText &&
           other.literal->isAscii;
}

FieldProgram::Kind FieldProgram::PlanText(const Source& source, const RuleNode& rule) {
    const OutputType& target = source.target;
    const InputItem& item = *target.item->input;
    const bool fits = !item.refusesNull && !item.restriction.characters && target.item->form.padText.empty();
    if (!fits) return Kind::None;
    for (const uint32_t most : {item.maxBytes, item.maxChars})
        if (most != 0) most_ = std::min(most_, most);

    const RuleNode* node = &rule;
    const bool isJoined =
        node->kind == NodeKind::Literal || (node->kind == NodeKind::Function && !node->condition && !CanBeCased(*node));
    if (isJoined) return target.input->set->plainAscii && AddPieces(source, *node) ? Kind::Joined : Kind::None;
    Kind kind = Kind::Copy;
    if (CanBeCased(*node)) {
        kind = node->code == Opcode::UpperCase ? Kind::Upper : Kind::Lower;
        node = node->operands;
    }
    field_ = source.FieldOf(*node);
    if (field_ == RowFields::kNone) return Kind::None;
    const TypeForm& form = source.FormOf(*node);
    const bool isSame = form.kind == Value::Kind::Text && !form.hasNoneText &&
                        form.charset == target.input->set->code &&
                        (kind == Kind::Copy || target.input->set->plainAscii);
    return isSame ? kind : Kind::None;
}

bool FieldProgram::AddPieces(const Source& source, const RuleNode& node) {
    if (node.kind == NodeKind::Literal) {
        if (!node.literal || !node.literal->isAscii || node.literal->value.kind != Value::Kind::Text) return false;
        pieces_.push_back({node.literal->value.text});
        literalSize_ += node.literal->value.text.size();
        return !node.literal->value.text.empty();
    }
    if (node.kind == NodeKind::Reference) {
        pieces_.push_back({{}, source.FieldOf(node)});
        return IsPlainText(source.FormOf(node)) && pieces_.back().field != RowFields::kNone;
    }
    if (node.kind != NodeKind::Function || node.operandCount != 2) return false;
    const RuleNode &first = node.operands[0], &second = node.operands[1];
    if (node.code == Opcode::AddOp) return AddPieces(source, first) && AddPieces(source, second);
    if (first.kind != NodeKind::Reference || !AddPieces(source, first)) return false;
    Piece& piece = pieces_.back();
    switch (node.code) {
        case Opcode::LeftOp:
        case Opcode::RightOp: {
            const std::optional<uint64_t> count = WholeLiteral(second);
            piece.cut = node.code == Opcode::LeftOp ? Piece::Cut::Beginning : Piece::Cut::End;
            piece.most = static_cast<uint32_t>(count.value_or(0));
            return count && *count != 0 && *count <= INT32_MAX;
        }
        case Opcode::TrimLeft:
        case Opcode::TrimRight:
            piece.cut = node.code == Opcode::TrimLeft ? Piece::Cut::SpacesInFront : Piece::Cut::SpacesBehind;
            return second.kind == NodeKind::Nothing && GetCharset(source.FormOf(first).charset).builtIn;
        default:
            return false;
    }
}

FieldProgram::Kind FieldProgram::PlanDate(const Source& source, const RuleNode& node) {
    field_ = source.FieldOf(node);
    if (field_ == RowFields::kNone) return Kind::None;
    const DateItem* read = source.FormOf(node).date.get();
    const DateItem& written = source.target.item->form.date;
    if (!read || !read->isPlain || !written.isPlain || !written.padding.text.empty()) return Kind::None;
    from_ = &read->format.fixed;
    to_ = &written.format.fixed;
    return from_->IsUsable() && to_->IsUsable() && from_->Holds(*to_) ? Kind::Date : Kind::None;
}

FieldProgram::Kind FieldProgram::PlanNumber(const Source& source, const RuleNode& node) {
    const OutputType& target = source.target;
    const NumberFormat& format = target.item->form.number;
    const NumberStyle& style = format.style;
    const bool isPlain = format.form == NumberFormat::Form::Text && target.input->set->plainAscii &&
                         format.padding.text.empty() && format.maxLength == 0 && style.zeroText.empty() &&
                         !style.thousands.given && style.impliedPlaces == 0 && style.decimal.type == 0 &&
                         format.digits.minInteger <= 1 && (!style.decimal.given || style.decimal.text.size() == 1);
    if (!isPlain) return Kind::None;
    for (const NumberStyle::Signs* signs : {&style.leading, &style.trailing})
        for (const NumberStyle::Sign& sign : *signs)
            if (sign.required && !sign.text.empty()) return Kind::None;
    if (format.digits.minAll > format.digits.minFraction + 1) return Kind::None;
    if (style.decimal.given) {
        point_ = style.decimal.text[0];
        minFraction_ = format.digits.minFraction;
        maxFraction_ = format.digits.maxFraction != 0 ? format.digits.maxFraction : uint8_t{18};
        needsPoint_ = style.decimal.required;
    }
    maxDigits_ = format.digits.maxAll != 0 ? std::min<uint8_t>(format.digits.maxAll, 18) : uint8_t{18};
    maxWhole_ = format.digits.maxInteger != 0 ? format.digits.maxInteger : uint8_t{18};
    return minFraction_ <= 18 && AddSteps(source, node, 1) ? Kind::Number : Kind::None;
}

bool FieldProgram::AddSteps(const Source& source, const RuleNode& node, size_t depth) {
    if (depth > kDeepest) return false;
    if (node.kind == NodeKind::Reference) {
        const uint16_t field = source.FieldOf(node);
        const TypeForm& form = source.FormOf(node);
        if (field == RowFields::kNone || !form.number || form.plainPoint == 0) return false;
        steps_.push_back({Step::Code::Field, form.plainPoint, field});
        return true;
    }
    if (node.kind == NodeKind::Literal) {
        const std::optional<uint64_t> number = WholeLiteral(node);
        steps_.push_back({Step::Code::Literal, 0, 0, number.value_or(0)});
        return number.has_value();
    }
    if (node.kind != NodeKind::Function || node.operandCount != 2) return false;
    Step::Code code;
    switch (node.code) {
        case Opcode::AddOp:
            code = Step::Code::Add;
            break;
        case Opcode::SubOp:
            code = Step::Code::Subtract;
            break;
        case Opcode::MultOp:
            code = Step::Code::Multiply;
            break;
        default:
            return false;
    }
    if (!AddSteps(source, node.operands[0], depth) || !AddSteps(source, node.operands[1], depth + 1)) return false;
    steps_.push_back({code});
    return true;
}

// ------------------------------------------------------------------------------------------------------------- writing

char* FieldProgram::Write(const std::string_view* fields, char* out) const {
    if (kind_ == Kind::Number) return WriteNumber(fields, out);
    if (kind_ == Kind::Joined) return WriteJoined(fields, out);
    if (kind_ == Kind::Chosen) {
        const Answer answer = Ask(fields);
        return answer == Answer::Unknown ? nullptr : branches_[answer == Answer::Yes ? 0 : 1].Write(fields, out);
    }
    const std::string_view field = fields[field_];
    if (field.empty() || field.size() > most_) return nullptr;
    switch (kind_) {
        case Kind::Copy:
            std::memcpy(out, field.data(), 16);
            if (field.size() > 16) std::memcpy(out + 16, field.data() + 16, field.size() - 16);
            return out + field.size();
        case Kind::Upper:
            return WriteInCase<true>(field, out);
        case Kind::Lower:
            return WriteInCase<false>(field, out);
        case Kind::Date:
            return from_->Rewrite(field, *to_, out);
        default:
            return nullptr;
    }
}

std::string_view FieldProgram::Part(const Piece& piece, std::string_view text) {
    switch (piece.cut) {
        case Piece::Cut::Beginning:
            return text.substr(0, piece.most);
        case Piece::Cut::End:
            return text.size() > piece.most ? text.substr(text.size() - piece.most) : text;
        case Piece::Cut::SpacesInFront:
            return text.substr(std::min(text.find_first_not_of(' '), text.size()));
        case Piece::Cut::SpacesBehind:
            return text.substr(0, text.find_last_not_of(' ') + 1);
        default:
            return text;
    }
}

char* FieldProgram::WriteJoined(const std::string_view* fields, char* out) const {
    const char* const begin = out;
    for (const Piece& piece : pieces_) {
        std::string_view text = piece.literal;
        if (text.empty()) {
            text = fields[piece.field];
            const bool isPlain = std::ranges::all_of(text, [](char c) { return static_cast<signed char>(c) >= 0; });
            if (text.empty() || !isPlain) return nullptr;
            text = Part(piece, text);
        }
        std::memcpy(out, text.data(), text.size());
        out += text.size();
    }
    const auto size = static_cast<size_t>(out - begin);
    return size != 0 && size <= most_ ? out : nullptr;
}

FieldProgram::Answer FieldProgram::Ask(const std::string_view* fields) const {
    const std::string_view field = fields[test_.field];
    int order = 0;
    if (test_.point != 0) {
        Word number;
        uint64_t other;
        if (!ReadDigits(field, test_.point, number) ||
            __builtin_mul_overflow(test_.number, kWordPowers[number.scale], &other))
            return Answer::Unknown;
        order = number.value < other ? -1 : number.value > other;
    } else if (field != test_.text) {
        // Blanks at the end do not count, and what is beyond ASCII may be equal in other ways.
        const auto [a, b] = std::ranges::mismatch(field, test_.text);
        const bool isCertain =
            (a == field.end() || IsLetterOrDigit(*a)) && (b == test_.text.end() || IsLetterOrDigit(*b));
        if (field.empty() || !isCertain) return Answer::Unknown;
        order = 1;
    }
    switch (test_.code) {
        case Opcode::EqOp:
            return order == 0 ? Answer::Yes : Answer::No;
        case Opcode::NeOp:
            return order != 0 ? Answer::Yes : Answer::No;
        case Opcode::LtOp:
            return order < 0 ? Answer::Yes : Answer::No;
        case Opcode::GtOp:
            return order > 0 ? Answer::Yes : Answer::No;
        case Opcode::LeOp:
            return order <= 0 ? Answer::Yes : Answer::No;
        default:
            return order >= 0 ? Answer::Yes : Answer::No;
    }
}

char* FieldProgram::WriteNumber(const std::string_view* fields, char* out) const {
    Word stack[kDeepest + 1];
    Word* top = stack;  // behind the last
    for (const Step& step : steps_) {
        switch (step.code) {
            case Step::Code::Field:
                if (!ReadDigits(fields[step.field], step.point, *top++)) return nullptr;
                break;
            case Step::Code::Literal:
                *top++ = {step.literal, 0};
                break;
            case Step::Code::Multiply:
                --top;
                if (__builtin_mul_overflow(top[-1].value, top->value, &top[-1].value)) return nullptr;
                top[-1].scale += top->scale;
                break;
            case Step::Code::Add:
            case Step::Code::Subtract: {
                --top;
                Word &a = top[-1], b = *top;
                for (; a.scale < b.scale; ++a.scale)
                    if (__builtin_mul_overflow(a.value, uint64_t{10}, &a.value)) return nullptr;
                for (; b.scale < a.scale; ++b.scale)
                    if (__builtin_mul_overflow(b.value, uint64_t{10}, &b.value)) return nullptr;
                if (step.code == Step::Code::Subtract) {
                    if (a.value <= b.value) return nullptr;  // a sign, or zero
                    a.value -= b.value;
                } else if (__builtin_add_overflow(a.value, b.value, &a.value)) {
                    return nullptr;
                }
                break;
            }
        }
    }
    auto [value, scale] = stack[0];
    if (value >= kWordPowers[18]) return nullptr;
    while (scale > minFraction_ && value % 10 == 0) {
        value /= 10;
        --scale;
    }
    if (scale > maxFraction_) return nullptr;  // to be rounded
    for (; scale < minFraction_; ++scale) value *= 10;
    const int digits = std::max(CountDigits(value), scale + 1);
    if (digits > maxDigits_ || digits - scale > maxWhole_) return nullptr;
    if (scale == 0 && needsPoint_) return nullptr;

    char* const end = out + digits + (scale != 0);
    char* at = end;
    if (scale != 0) {
        if (!needsPoint_ && value % kWordPowers[scale] == 0) return nullptr;  // no point then
        for (; scale >= 2; scale -= 2, value /= 100) std::memcpy(at -= 2, &kPairs[2 * (value % 100)], 2);
        if (scale != 0) {
            *--at = static_cast<char>('0' + value % 10);
            value /= 10;
        }
        *--at = point_;
    }
    for (; value >= 100; value /= 100) std::memcpy(at -= 2, &kPairs[2 * (value % 100)], 2);
    if (value >= 10) {
        std::memcpy(at -= 2, &kPairs[2 * value], 2);
    } else {
        *--at = static_cast<char>('0' + value);
    }
    return end;
}

}  // namespace weft::engine
