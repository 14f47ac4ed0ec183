// Rules of hand-made maps as people write them, compiled with names that the test gives. Links ruleparse.

#pragma once

#include <charconv>
#include <map>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "design/ruleparse/ruleparse.h"
#include "formats/literals.h"
#include "formats/rule_code.h"
#include "host/blocks.h"
#include "host/texts.h"

namespace weft::test {

/// What the names in a rule mean: numbers of types, cards and maps. A card may have the name of a type.
struct RuleNames {
    std::map<std::string, uint16_t> types, cards, maps;
};

// Lets ruleparse turn the text into records and writes them again through Add, with numbers in
// place of names. The names are kept by reference and have to outlive the compiler.
class RuleTextCompiler {
  public:
    RuleTextCompiler(const RuleNames& names, bool ofComponent) : names_(names), ofComponent_(ofComponent) {}

    std::vector<uint8_t> Compile(std::string_view text) {
        // A map rule is parsed with an equals sign before it, so a test writes just the value: "A
        // + B" is parsed as "= A + B". A component rule goes in as it is.
        const std::u16string wide = ToUtf16((ofComponent_ ? "" : "= ") + std::string(text));
        ParsedRule* parsed = nullptr;
        const int32_t fault =
            ofComponent_ ? ParseStructureRule(wide.c_str(), &parsed) : ParseMapRule(wide.c_str(), &parsed);
        if (fault != kRuleValid) throw std::invalid_argument("no rule: " + std::string(text));
        // The code and body below are views into the parsed block, so it has to stay owned here
        // until the last record has been read.
        const Block block = Block::Adopt(parsed);
        const std::span<const uint8_t> code = RuleBytes(parsed);
        const ByteView body = OpenRule(code)->code;
        // Only a component rule is wrapped in a StartOfRule frame; of a map rule the bare value is
        // written.
        const size_t frame = ofComponent_ ? out_.Begin(Opcode::StartOfRule) : 0;
        // Add gets this reader too, because some records use up the one that follows them.
        RuleReader reader(ofComponent_ ? body : MapRuleValue(body));
        while (const auto record = reader.Next()) Add(*record, reader);
        if (ofComponent_) out_.End(frame);
        return out_.Take().value();
    }

  private:
    static uint16_t Find(const std::map<std::string, uint16_t>& names, const std::string& name) {
        const auto found = names.find(name);
        // Throwing keeps a misspelt name in a test from turning into a rule about something else.
        if (found == names.end()) throw std::invalid_argument("unknown name: " + name);
        return found->second;
    }

    /// A name that may end in [2] or [LAST].
    static ObjectStep Step(const std::map<std::string, uint16_t>& names, std::string name) {
        ObjectStep step;
        if (const size_t open = name.find('['); open != name.npos) {
            // The 2 leaves out both brackets: in Line[12], open is 4 and the size 8, so two
            // characters from 5 on give 12. An index of 1 becomes Pick::First without an
            // occurrence, and a name without brackets keeps the defaults of ObjectStep.
            const std::string index = name.substr(open + 1, name.size() - open - 2);
            name.resize(open);
            step.pick = index == "LAST" ? Pick::Last : index == "1" ? Pick::First : Pick::Numbered;
            if (step.pick == Pick::Numbered) step.occurrence = static_cast<uint16_t>(std::stoi(index));
        }
        step.number = Find(names, name);
        return step;
    }

    // In a map rule the first name is a card and the ones after it are types; in a component rule
    // all of them are types. Parts that are not names are passed over.
    std::vector<ObjectStep> Path(ByteView parts) const {
        std::vector<ObjectStep> path;
        for (RuleReader reader(parts); const auto part = reader.Next();)
            if (part->Is(Opcode::TypeName))
                path.push_back(Step(path.empty() && !ofComponent_ ? names_.cards : names_.types,
                                    ToUtf8(WideRuleText(part->data))));
        return path;
    }

    static std::vector<uint8_t> Coded(std::u16string_view text) {
        std::vector<uint8_t> coded;
        AppendLiteralText(coded, AsBytes(ToUtf8(text)));
        return coded;
    }
    static CharsetCode CharsetOf(std::u16string_view text) {
        // A single unit from 0x80 up is enough for UTF-8; an empty text counts as ASCII.
        for (const char16_t unit : text)
            if (unit >= 0x80) return kConverterUtf8;
        return kCharsetAscii;
    }

    void Add(const RuleRecord& record, RuleReader& rest) {
        const auto opcode = static_cast<Opcode>(record.code);
        const std::u16string text = WideRuleText(record.data);
        switch (opcode) {
            case Opcode::Type: {
                const std::vector<ObjectStep> path = Path(record.data);
                if (RuleReader(record.data).Next()->Is(Opcode::ComponentOp))  // "x IN COMPONENT"
                    return out_.AddWords(Opcode::ComponentOp, {&path.at(0).number, 1});
                // After PartitionOp this record is the object, and the next one names the
                // partition. That one is taken from the reader here and looked up among the types,
                // since Path would seek the first name of a map rule among the cards. The exchange
                // clears the flag, so later objects are written as usual.
                if (std::exchange(asksPartition_, false)) {
                    out_.AddObject(path);
                    RuleReader partition(rest.Next()->data);
                    const uint16_t type = Find(names_.types, ToUtf8(WideRuleText(partition.Next()->data)));
                    return out_.AddWords(opcode, {&type, 1});
                }
                return out_.AddObject(path);
            }
            case Opcode::PartitionOp:
                asksPartition_ = true;
                return out_.Add(opcode);
            case Opcode::StringLiteral: {
                const std::vector<uint8_t> coded = Coded(text);
                return out_.AddString({CharsetOf(text), coded});
            }
            case Opcode::LiteralSeries:
                return AddSeries(text);
            case Opcode::FloatConstant:
            case Opcode::ExternalFunc:
                return out_.AddText(opcode, ToUtf8(text));
            case Opcode::MapName: {
                const uint16_t map = Find(names_.maps, ToUtf8(text));
                return out_.AddWords(opcode, {&map, 1});
            }
            case Opcode::Count:
            case Opcode::Index:
                if (IsItself(rest)) {
                    // The question replaces the operand; left in the reader, $ would be looked up
                    // as the name of a type or card.
                    rest.Next();
                    return out_.AddComponentQuestion(opcode == Opcode::Index ? ComponentQuestion::Index
                                                                             : ComponentQuestion::Count);
                }
                return out_.Add(opcode);
            default:
                return out_.Add(opcode, record.data);
        }
    }

    static bool IsItself(const RuleReader& rest) {
        // Peek leaves the operand in the reader, so the loop still gets it if it is not $.
        const auto operand = rest.Peek();
        if (!operand || !operand->Is(Opcode::Type)) return false;
        const auto name = RuleReader(operand->data).Next();
        return name && WideRuleText(name->data) == u"$";
    }

    /// Texts without quotation marks and commas in them.
    void AddSeries(const std::u16string& series) {
        std::vector<std::vector<uint8_t>> texts;
        std::vector<SeriesMember> members;
        for (size_t at = 0; at < series.size();) {
            // Without a further comma, find returns npos and the size ends the last member. For
            // "ab",12 the first member ends at 4 and loses its quotation marks, and the second
            // runs from 5 to 7 and counts as a number.
            const size_t end = std::min(series.find(u',', at), series.size());
            std::u16string text = series.substr(at, end - at);
            at = end + 1;
            const bool isNumber = text[0] != u'"';
            if (!isNumber) text = text.substr(1, text.size() - 2);
            const std::string digits = ToUtf8(text);
            // Numbers keep their digits as plain bytes, while texts are put into literal form.
            texts.push_back(isNumber ? std::vector<uint8_t>(digits.begin(), digits.end()) : Coded(text));
            members.push_back({isNumber, CharsetOf(text), texts.back()});
        }
        out_.AddSeries(members);
    }

    const RuleNames& names_;
    const bool ofComponent_;
    RuleWriter out_;
    bool asksPartition_ = false;
};

// Each rule gets a new compiler, so neither output nor a pending partition question carries over
// to the next.
inline std::vector<uint8_t> CompileMapRule(const RuleNames& names, std::string_view text) {
    return RuleTextCompiler(names, false).Compile(text);
}
inline std::vector<uint8_t> CompileComponentRule(const RuleNames& names, std::string_view text) {
    return RuleTextCompiler(names, true).Compile(text);
}

}  // namespace weft::test
