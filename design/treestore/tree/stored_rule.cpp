/*
 * Packs a rule for the pool, reads it back and renumbers its types. A 16-bit length and the text
 * come first, then, for a parsed rule, a 16-bit length and the code; a zero byte that ends the
 * text marks it as parsed. Types stand in both halves, so MapTypes walks the text with PieceAt and
 * the code with AppendMapped.
 */
#include "design/treestore/tree/stored_rule.h"

#include "formats/rule_code.h"

namespace weft::treestore {

namespace {

constexpr size_t kLengthSize = 2;

// Record kinds other than the three named here are copied unchanged, and so is one of the three
// whose data has another shape.
void AppendMapped(RuleWriter& out, const RuleRecord& record, const TypeMap& map) {
    const Opcode opcode = static_cast<Opcode>(record.code);
    if (opcode == Opcode::TypeName) {
        if (auto steps = ReadObjectSteps(record.data)) {
            for (ObjectStep& step : *steps) step.number = map(step.number);
            return out.AddObject(*steps);
        }
    }
    if ((opcode == Opcode::Type || opcode == Opcode::ComponentOp) && record.data.size() == sizeof(uint16_t)) {
        const uint16_t type = map(LoadLe16(record.data.data()));
        return out.AddWords(opcode, {&type, 1});
    }
    out.Add(opcode, record.data);
}

}  // namespace

StoredRule StoredRule::Read(std::string_view bytes) {
    StoredRule rule;
    if (bytes.size() < kLengthSize) return rule;
    const size_t length = std::min<size_t>(LoadLe16(bytes.data()), bytes.size() - kLengthSize);
    rule.text = bytes.substr(kLengthSize, length);
    // A parsed "A=1" is stored with length 4, which includes the zero byte.
    rule.isParsed = !rule.text.empty() && rule.text.back() == '\0';
    if (rule.isParsed) rule.text.pop_back();

    const std::string_view rest = bytes.substr(kLengthSize + length);
    if (rest.size() < kLengthSize) return rule;
    const std::string_view code = rest.substr(kLengthSize, LoadLe16(rest.data()));
    rule.code.assign(code.begin(), code.end());
    return rule;
}

std::string StoredRule::Pack() const {
    // With the zero byte counted, a parsed text can have at most 65534 bytes.
    const size_t length = text.size() + isParsed;
    if (length > UINT16_MAX || code.size() > UINT16_MAX) throw TreeRefusal{};
    std::string bytes;
    AppendLe(bytes, static_cast<uint16_t>(length));
    bytes += text;
    if (!isParsed) return bytes;
    bytes += '\0';
    AppendLe(bytes, static_cast<uint16_t>(code.size()));
    bytes.append(code.begin(), code.end());
    return bytes;
}

// For "A=" and a reference behind it, the first call returns "A=" and moves at from 0 to 2, the
// second returns the reference and moves it to 6. Pass at on unchanged: a byte inside a reference
// can equal the mark. plain points into text, so it must not outlive a change there.
StoredRule::Piece StoredRule::PieceAt(size_t& at) const {
    const std::string_view rest = std::string_view(text).substr(at);
    const size_t reference = isParsed ? rest.find(kReference) : rest.npos;
    if (reference == 0 && rest.size() >= kReferenceSize) {
        at += kReferenceSize;
        return {{}, LoadLe16(rest.data() + 1), std::max<uint8_t>(static_cast<uint8_t>(rest[3]), 1)};
    }
    // A mark with fewer than four bytes left counts as plain text; an empty piece would not move
    // at, and MapTypes would never end.
    const std::string_view plain = rest.substr(0, reference == 0 ? rest.npos : reference);
    at += plain.size();
    return {plain};
}

std::string StoredRule::Reference(uint16_t type, uint8_t levels) {
    std::string bytes(1, kReference);
    AppendLe(bytes, type);
    return bytes += static_cast<char>(levels);
}

void StoredRule::MapTypes(const TypeMap& map) {
    std::string mapped;
    for (size_t at = 0; at < text.size();) {
        const Piece piece = PieceAt(at);
        mapped += piece.levels > 0 ? Reference(map(piece.type), piece.levels) : std::string(piece.plain);
    }
    text = std::move(mapped);

    const std::optional<RuleBody> body = OpenRule(code);
    if (!body) return;
    RuleWriter out;
    // Code without a frame stays so, since IsComplete would otherwise take a rule with a failed
    // name for a whole one.
    const size_t frame = body->framed ? out.Begin(Opcode::StartOfRule) : 0;
    RuleReader reader(body->code);
    while (auto record = reader.Next()) AppendMapped(out, *record, map);
    if (body->framed) out.End(frame);
    std::optional<std::vector<uint8_t>> result = out.Take();
    if (!reader.Damaged() && result) code = std::move(*result);
}

bool StoredRule::IsComplete() const {
    const std::optional<RuleBody> body = OpenRule(code);
    return body && body->framed && body->code.size() + RuleReader::kHeadSize == code.size();
}

}  // namespace weft::treestore
