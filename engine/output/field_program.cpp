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
                           const OutputType& target) {
    const InputItem& item = *target.item->input;
    if (item.binary || target.item->outsideFixedGroups) return;
    switch (item.kind) {
        case InputItem::Kind::Text:
            kind_ = PlanText(map, rule, fields, target);
            break;
        case InputItem::Kind::Date:
            kind_ = PlanDate(map, rule, fields, target);
            break;
        case InputItem::Kind::Number:
            kind_ = PlanNumber(map, rule, fields, target);
            break;
        default:
            break;
    }
}

FieldProgram::Kind FieldProgram::PlanText(const LoadedMap& map, const Rule& rule, const std::vector<uint16_t>& fields,
                                          const OutputType& target) {
    const InputItem& item = *target.item->input;
    const bool fits = !item.refusesNull && !item.restriction.characters && target.item->form.padText.empty();
    if (!fits) return Kind::None;
    for (const uint32_t most : {item.maxBytes, item.maxChars})
        if (most != 0) most_ = std::min(most_, most);

    const RuleNode* node = &rule.nodes[0];
    const bool isJoined = node->kind == NodeKind::Function && !node->condition && !CanBeCased(*node);
    if (isJoined)
        return target.input->set->plainAscii && AddPieces(map, rule, *node, fields) ? Kind::Joined : Kind::None;
    Kind kind = Kind::Copy;
    if (CanBeCased(*node)) {
        kind = node->code == Opcode::UpperCase ? Kind::Upper : Kind::Lower;
        node = node->operands;
    }
    if (node->kind != NodeKind::Reference || fields[node->step] == RowFields::kNone) return Kind::None;
    const TypeForm& source = map.rules->FormOf(rule.steps[node->step].type);
    const bool isSame = source.kind == Value::Kind::Text && !source.hasNoneText &&
                        source.charset == target.input->set->code &&
                        (kind == Kind::Copy || target.input->set->plainAscii);
    field_ = fields[node->step];
    return isSame ? kind : Kind::None;
}

bool FieldProgram::AddPieces(const LoadedMap& map, const Rule& rule, const RuleNode& node,
                             const std::vector<uint16_t>& fields) {
    if (node.kind == NodeKind::Literal) {
        if (!node.literal || !node.literal->isAscii || node.literal->value.kind != Value::Kind::Text) return false;
        pieces_.push_back({node.literal->value.text});
        literalSize_ += node.literal->value.text.size();
        return !node.literal->value.text.empty();
    }
    if (node.kind == NodeKind::Reference) {
        const TypeForm& source = map.rules->FormOf(rule.steps[node.step].type);
        const bool isText = source.kind == Value::Kind::Text && !source.hasNoneText && !source.number && !source.date &&
                            !source.isGroup && GetCharset(source.charset).plainAscii;
        pieces_.push_back({{}, fields[node.step]});
        return isText && fields[node.step] != RowFields::kNone;
    }
    if (node.kind != NodeKind::Function || node.operandCount != 2) return false;
    const RuleNode &first = node.operands[0], &second = node.operands[1];
    if (node.code == Opcode::AddOp) return AddPieces(map, rule, first, fields) && AddPieces(map, rule, second, fields);
    if (node.code != Opcode::LeftOp && node.code != Opcode::RightOp) return false;
    const bool isCounted = second.kind == NodeKind::Literal && second.literal &&
                           second.literal->value.kind == Value::Kind::Number &&
                           second.literal->value.number.form != Number::Form::Float;
    if (!isCounted || first.kind != NodeKind::Reference || !AddPieces(map, rule, first, fields)) return false;
    const std::optional<int64_t> count = second.literal->value.number.decimal.ToInteger();
    if (!count || *count <= 0 || *count > INT32_MAX) return false;
    pieces_.back().most = static_cast<uint32_t>(*count);
    pieces_.back().isEnd = node.code == Opcode::RightOp;
    return true;
}

FieldProgram::Kind FieldProgram::PlanDate(const LoadedMap& map, const Rule& rule, const std::vector<uint16_t>& fields,
                                          const OutputType& target) {
    const RuleNode& node = rule.nodes[0];
    if (node.kind != NodeKind::Reference || fields[node.step] == RowFields::kNone) return Kind::None;
    const DateItem* source = map.rules->FormOf(rule.steps[node.step].type).date.get();
    const DateItem& written = target.item->form.date;
    if (!source || !source->isPlain || !written.isPlain || !written.padding.text.empty()) return Kind::None;
    field_ = fields[node.step];
    from_ = &source->format.fixed;
    to_ = &written.format.fixed;
    return from_->IsUsable() && to_->IsUsable() && from_->Holds(*to_) ? Kind::Date : Kind::None;
}

FieldProgram::Kind FieldProgram::PlanNumber(const LoadedMap& map, const Rule& rule, const std::vector<uint16_t>& fields,
                                            const OutputType& target) {
    const NumberFormat& format = target.item->form.number;
    const NumberStyle& style = format.style;
    const bool isPlain = format.form == NumberFormat::Form::Text && target.input->set->plainAscii &&
                         format.padding.text.empty() && format.maxLength == 0 && style.zeroText.empty() &&
                         !style.thousands.given && style.impliedPlaces == 0 && style.decimal.type == 0 &&
                         format.digits.minInteger <= 1 && format.digits.maxInteger == 0 &&
                         (!style.decimal.given || style.decimal.text.size() == 1);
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
    return minFraction_ <= 18 && AddSteps(map, rule, rule.nodes[0], fields, 1) ? Kind::Number : Kind::None;
}

bool FieldProgram::AddSteps(const LoadedMap& map, const Rule& rule, const RuleNode& node,
                            const std::vector<uint16_t>& fields, size_t depth) {
    if (depth > kDeepest) return false;
    if (node.kind == NodeKind::Reference) {
        const uint16_t field = fields[node.step];
        const TypeForm& form = map.rules->FormOf(rule.steps[node.step].type);
        if (field == RowFields::kNone || !form.number || form.plainPoint == 0) return false;
        steps_.push_back({Step::Code::Field, form.plainPoint, field});
        return true;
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
    if (!AddSteps(map, rule, node.operands[0], fields, depth) ||
        !AddSteps(map, rule, node.operands[1], fields, depth + 1))
        return false;
    steps_.push_back({code});
    return true;
}

// ------------------------------------------------------------------------------------------------------------- writing

char* FieldProgram::Write(const std::string_view* fields, char* out) const {
    if (kind_ == Kind::Number) return WriteNumber(fields, out);
    if (kind_ == Kind::Joined) return WriteJoined(fields, out);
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

char* FieldProgram::WriteJoined(const std::string_view* fields, char* out) const {
    const char* const begin = out;
    for (const Piece& piece : pieces_) {
        std::string_view text = piece.literal;
        if (text.empty()) {
            text = fields[piece.field];
            const bool isPlain = std::ranges::all_of(text, [](char c) { return static_cast<signed char>(c) >= 0; });
            if (text.empty() || !isPlain) return nullptr;
            if (text.size() > piece.most)
                text = piece.isEnd ? text.substr(text.size() - piece.most) : text.substr(0, piece.most);
        }
        std::memcpy(out, text.data(), text.size());
        out += text.size();
    }
    return static_cast<size_t>(out - begin) <= most_ ? out : nullptr;
}

char* FieldProgram::WriteNumber(const std::string_view* fields, char* out) const {
    Word stack[kDeepest + 1];
    Word* top = stack;  // behind the last
    for (const Step& step : steps_) {
        switch (step.code) {
            case Step::Code::Field:
                if (!ReadDigits(fields[step.field], step.point, *top++)) return nullptr;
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
    if (digits > maxDigits_) return nullptr;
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
