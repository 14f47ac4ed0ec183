/*
 * Writes operands of rules in the form that compiled maps keep: single texts, series of numbers
 * and texts, and database calls. Texts pass through CodeText, which picks their character set, and
 * reach the RuleWriter together with it. A database call instead puts its information into
 * Pool::Database and writes the number of that entry.
 */
#include "design/compiler/model/rule_records.h"

#include "design/compiler/model/database_info.h"
#include "design/compiler/model/target_texts.h"

namespace weft::compiler {
namespace {

struct CodedText {
    CharsetCode charset;
    std::vector<uint8_t> segments;
};

CharsetCode NativeCharset(const Compilation& c) {
    return c.Native(c.flags.Has(MapFlag::DoubleByte));
}

CodedText CodeText(const Compilation& c, std::u16string_view text) {
    const CharsetCode native = NativeCharset(c);
    // UTF-16 is the fallback for text that the native set can't hold, so the charset has to travel
    // with the bytes.
    TextTarget target = c.Target(HoldsText(native, text) ? native : kConverterUtf16Le);
    target.widensBytes = true;
    return {target.charset, CodeLiteral(target, text)};
}

struct Member {
    bool isText = false;
    std::u16string text;
};

/// A quotation mark in a text stands there twice.
std::vector<Member> SplitSeries(std::u16string_view series) {
    std::vector<Member> members;
    for (size_t at = 0; at < series.size(); ++at) {
        Member& member = members.emplace_back();
        member.isText = series[at] == u'"';
        if (member.isText) ++at;
        for (; at < series.size(); ++at) {
            if (!member.isText && series[at] == u',') break;
            // The ++at looks at the character behind the mark: a second mark is kept as one,
            // anything else ends the text. "a""b",5 gives the text a"b and the number 5.
            if (member.isText && series[at] == u'"' && series.substr(++at, 1) != u"\"") break;
            if (at < series.size()) member.text += series[at];
        }
        // Skips whatever follows a closing mark up to the comma, which the loop then steps over. A
        // comma at the very end adds no empty member.
        at = std::min(series.find(u',', at), series.size());
    }
    return members;
}

}  // namespace

void AddStringLiteral(const Compilation& c, RuleWriter& rule, std::u16string_view text) {
    const CodedText coded = CodeText(c, text);
    rule.AddString({coded.charset, coded.segments});
}

void AddLiteralSeries(const Compilation& c, RuleWriter& rule, std::u16string_view series) {
    std::vector<std::vector<uint8_t>> texts;  // the members refer to them
    std::vector<SeriesMember> members;
    for (const Member& member : SplitSeries(series)) {
        // Among numbers and texts NONE is a text without characters.
        const bool isNumber = !member.isText && !EqualFolded(member.text, u"NONE");
        if (isNumber) {
            const std::string digits = ToCharset(NativeCharset(c), member.text);
            texts.emplace_back(digits.begin(), digits.end());
            members.push_back({true, 0, texts.back()});
        } else {
            // Quoted "NONE" keeps its four characters; unquoted, it is coded from an empty view.
            CodedText coded = CodeText(c, member.isText ? std::u16string_view(member.text) : std::u16string_view());
            texts.push_back(std::move(coded.segments));
            members.push_back({false, coded.charset, texts.back()});
        }
    }
    rule.AddSeries(members);
}

void AddDatabaseCall(Compilation& c, RuleWriter& out, Opcode opcode, RuleReader operands) {
    operands.SkipExpression();  // the command
    const auto queryFile = operands.Next(), database = operands.Next();
    const bool isNamed =
        queryFile && database && queryFile->Is(Opcode::StringLiteral) && database->Is(Opcode::StringLiteral);
    // Both names have to be literals, as the information is fetched while compiling; otherwise the
    // opcode goes out without an entry.
    if (!isNamed) return out.Add(opcode);
    const std::vector<uint8_t> information =
        RetrieveDatabaseInfo(c, WideRuleText(queryFile->data), WideRuleText(database->data));
    const uint16_t entry = c.Intern(Pool::Database, ByteView(information));
    out.AddWords(opcode, {&entry, 1});
}

}  // namespace weft::compiler
