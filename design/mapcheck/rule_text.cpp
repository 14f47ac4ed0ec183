/*
 * Parses a map's rule and turns the parser's refusals into explanations the author of the rule can
 * act on. The RuleText constructor does the parsing: it keeps the words found and then either the
 * code of a valid rule or the place and message of the error. The explaining functions work on the
 * text alone, mostly trying one pattern after another, and an empty result means that none fitted.
 * CallAt is their shared base, as it tells which call is open at a place and how many arguments it
 * has begun. Passages count places from 1, whereas the free functions take offsets from 0.
 */
#include "design/mapcheck/rule_text.h"

#include <algorithm>

#include "design/ruleparse/ruleparse.h"
#include "formats/named_characters.h"
#include "formats/rule_code.h"
#include "host/blocks.h"

namespace weft::mapcheck {

namespace {

/// Between a library and its function.
constexpr std::u16string_view kArrow = u"->";

/// The map, or the function of a library, that is called at a place; empty for a function of the language.
std::u16string CalledAt(std::u16string_view rule, size_t at) {
    const std::u16string_view rest = rule.substr(at);
    const std::u16string_view name = rest.substr(0, rest.find_first_of(u"( \t\r\n,)+\""));
    // Blanks may stand between name and bracket: in "Total (1)" the name ends at 5 and the bracket
    // is found at 6. A name that ends the rule gives npos and is no call.
    const size_t next = rest.find_first_not_of(u" \t\r\n", name.size());
    const bool isCall = !name.empty() && next != rest.npos && rest[next] == '(';
    const bool isOwn = NameType(std::u16string(name).c_str()) != static_cast<int32_t>(Opcode::TypeName);
    return isCall && !isOwn ? std::u16string(name) : std::u16string();
}

}  // namespace

// The calls for tokens and for the last error are not handed the parsed rule, so they go by what
// the latest parse left behind. Both are therefore read here, before another RuleText can be
// built.
RuleText::RuleText(const std::u16string& text) : text_(text) {
    constexpr int32_t kErrorSize = 1024;
    ParsedRule* parsed = nullptr;
    const int32_t result = ParseMapRule(text.c_str(), &parsed);
    const Block block = Block::Adopt(parsed);
    // Runs before the result is looked at, so a faulty rule also keeps the words that were
    // recognised, and Words and Find can work on it.
    for (int32_t i = 0; i < GetTokenCount(); ++i) {
        int32_t kind = 0, position = 0, length = 0;
        GetTokenInfo(i, &kind, &position, &length);
        const bool isWord = kind == kClassName || kind == kClassMapName || kind == kClassKeyword ||
                            kind == kClassExternalFunction || kind == kClassUnknown;
        if (isWord) words_.push_back({static_cast<size_t>(position), static_cast<size_t>(length)});
    }
    if (result == kRuleValid && parsed) {
        const auto code = RuleBytes(parsed);
        code_.assign(code.begin(), code.end());
        // The body is opened from the member code_, not from the parser's block. If it can't be
        // opened, value_ keeps its initial state although the rule is valid.
        if (const auto body = OpenRule(code_)) value_ = MapRuleValue(body->code);
        return;
    }
    isTooLong_ = result == kRuleTooLong;
    // A result between 0 and kRuleTooLong is itself the place of the error, counted from 1: 7
    // means the seventh character. Other failures name no place and are put at the first
    // character.
    errorAt_ = result > 0 && result < kRuleTooLong ? static_cast<size_t>(result) : 1;
    char error[kErrorSize] = {};
    GetLastParseErrorEx(error, kErrorSize);
    error_ = ToUtf16(error);
}

Passage RuleText::Fault() const {
    // Reaches from the error to the end of the text. With 4 characters, an error at 4 gives length
    // 1, and one at 5, just behind the end, gives 0 instead of wrapping around.
    return {errorAt_, errorAt_ <= text_.size() ? text_.size() - errorAt_ + 1 : 0};
}

std::vector<std::u16string> RuleText::Words() const {
    std::vector<std::u16string> words;
    for (const Passage& word : words_) words.push_back(text_.substr(word.at - 1, word.length));
    return words;
}

// Looks for name as a whole word, preferably one followed by next. In "=Order+Order:1:Line", Order
// before Line is the second one, at 8, because ":1:" is skipped while "+" is not. If none is
// followed by next, the first whole word is returned, and without one a passage at 0.
Passage RuleText::Find(std::u16string_view name, std::u16string_view next) const {
    constexpr std::u16string_view kBetween = u" \t\r\n:.<>@[]0123456789";
    const auto isWord = [&](size_t at) {
        return std::ranges::any_of(
            words_, [&](const Passage& word) { return word.at == at + 1 && word.length == name.size(); });
    };
    Passage first;
    for (size_t at = text_.find(name); at != text_.npos && !name.empty(); at = text_.find(name, at + 1)) {
        if (!isWord(at)) continue;
        const Passage found = {at + 1, name.size()};
        std::u16string_view behind = std::u16string_view(text_).substr(at + name.size());
        // With nothing but separators left, the search gives npos; the minimum keeps remove_prefix
        // within the view.
        behind.remove_prefix(std::min(behind.find_first_not_of(kBetween), behind.size()));
        if (next.empty() || behind.starts_with(next)) return found;
        if (first.at == 0) first = found;
    }
    return first;
}

/// "Line:EXTRACT(Order, ...)" is meant to be EXTRACT(Line:Order, ...).
static std::u16string AroundWholeName(std::u16string_view rule, size_t call, std::u16string_view function) {
    constexpr std::u16string_view kBeforeNames = u"(,=+-*/&|!\" \t\r\n";
    // Goes back from the function to the start of the name before it. In "=Line:EXTRACT(Order, 1)"
    // the call is at 6 and begin becomes 1, so "Line:" moves inside the bracket. The caller has
    // seen a colon before the call, so call - 1 can't wrap.
    const size_t begin = rule.find_last_of(kBeforeNames, call - 1) + 1;  // 0 without any
    const std::u16string_view argument = rule.substr(call + function.size() + 1);
    const size_t end = std::min(argument.find_first_of(u",)"), argument.size());
    std::u16string written(function);
    written.append(u"(").append(rule.substr(begin, call - begin));
    // An argument not yet written is shown as "...", and further arguments are only hinted at
    // behind the first comma.
    written.append(end == 0 ? u"..." : argument.substr(0, end));
    written += argument.substr(end).starts_with(u',') ? u", ...)" : u")";
    return FormatTemplate(Text("AroundName"), written);
}

// The fault is an offset from 0 and may equal the size of the rule, but not exceed it. The first
// test that fits decides, so their order matters: special signs come before the general case of a
// condition used as a value.
std::u16string WhyNotWritten(std::u16string_view rule, size_t fault) {
    static constexpr std::u16string_view kBlanks = u" \t\r\n", kCompares = u"=<>!";
    const std::u16string_view rest = rule.substr(fault);
    // At 0 there is nothing before the fault, and fault - 1 would wrap and search the whole rule.
    const size_t last = fault == 0 ? rule.npos : rule.find_last_not_of(kBlanks, fault - 1);
    const char16_t before = last == rule.npos ? u'\0' : rule[last];
    const bool isFirst = before == '=' && rule.find_first_not_of(kBlanks) == last;
    const auto isWordEnd = [](char16_t c) { return c == '(' || kBlanks.find(c) != kBlanks.npos; };
    if (std::ranges::count(rule, u'"') % 2 != 0) return Text("OpenQuote");
    for (const std::u16string_view word : {u"AND", u"OR"}) {
        const std::u16string_view written = rest.substr(0, word.size());
        // Demands a blank or bracket behind the word, so that a name such as ORDER isn't taken for
        // OR.
        if (EqualFolded(written, word) && rest.size() > word.size() && isWordEnd(rest[word.size()]))
            return FormatTemplate(Text("JoinedConditions"), written);
    }
    if (rest.starts_with(u'&') || rest.starts_with(u'|')) {
        // For "A && B" refused at the second sign, the character before is the same and "&&" is
        // reported. A single sign is taken as an attempt to join texts.
        if (rest[0] == before) return FormatTemplate(Text("JoinedConditions"), std::u16string(2, before));
        return Text("JoinedTexts");
    }
    if (rest.starts_with(u';') || before == ';') return Text("Semicolon");
    // "<>" leads to partitions, whose names begin right behind it.
    constexpr std::u16string_view kNoNameStarts = u" \t\r\n\"-0123456789";
    for (size_t at = rule.find(u"<>"); at != rule.npos; at = rule.find(u"<>", at + 1)) {
        // Searches the whole rule, not just the fault. "A <> 3" fits because a blank follows at
        // once, while "<>Part" is left alone as a partition.
        if (rule.find_first_of(kNoNameStarts, at + 2) == at + 2) return Text("Unequal");
    }
    if (rest.starts_with(u'=') && isFirst) return Text("TwoEquals");
    if (rest.starts_with(u'!') && !rest.starts_with(u"!=")) return Text("Negation");
    if (rest.starts_with(u'"')) {
        // In "12.5" with its quotes, the closing one is at 5, so 4 characters are taken from
        // offset 1.
        const std::u16string_view number = rest.substr(1, rest.find(u'"', 1) - 1);
        if (!number.empty() && number.find_first_not_of(u"0123456789.") == number.npos)
            return FormatTemplate(Text("QuotedNumber"), number);
    }
    FunctionSignature function;
    const std::u16string word(rest.substr(0, rest.find_first_of(u"( \t\r\n")));
    if (before == ':' && word.size() < rest.size() && rest[word.size()] == '(')
        return AroundWholeName(rule, fault, word);
    const bool isCondition = EqualFolded(word, u"TRUE") || EqualFolded(word, u"FALSE") ||
                             (GetFTypeNA(NameType(word.c_str()), &function) &&
                              function.returnKind == static_cast<int32_t>(ValueKind::Condition));
    const std::u16string_view front = rule.substr(0, fault);
    // Equal numbers of brackets before the fault mean that the comparison stands outside any call:
    // "=A > 3" is reported, "=IF(A > 3" is not.
    const bool isCompared = last != rule.npos && !rest.empty() && kCompares.find(rest[0]) != kCompares.npos &&
                            std::ranges::count(front, u'(') == std::ranges::count(front, u')');
    if ((isFirst && isCondition) || isCompared) return Text("ConditionAsValue");
    return {};
}

// Finds a closing tag named like a character, in any case, whose opening tag is also there in the
// same spelling. The result is a view into rule, so it must not outlive that text.
std::u16string_view TagOfCharacter(std::u16string_view rule) {
    for (size_t at = rule.find(u"</"); at != rule.npos; at = rule.find(u"</", at + 1)) {
        const std::u16string_view name = rule.substr(at + 2, rule.find(u'>', at) - at - 2);
        const auto isIt = [name](std::string_view symbol) { return EqualFolded(ToUtf16(symbol), name); };
        const std::u16string begin = u'<' + std::u16string(name) + u'>';
        if (std::ranges::any_of(kSymbolNames, isIt) && rule.find(begin) != rule.npos) return name;
    }
    return {};
}

// Reads up to, but not including, at and keeps a stack of open brackets. For "=EXTRACT(A, B" the A
// makes the count 1 and the comma 2, so the place lies in the second argument. Right behind the
// bracket the count is still 0. Without an open bracket the name is empty.
OpenCall CallAt(std::u16string_view rule, size_t at) {
    struct Bracket {
        size_t at;
        int arguments;
    };
    std::vector<Bracket> open;
    bool isQuoted = false;
    for (size_t i = 0; i < at; ++i) {
        const char16_t c = rule[i];
        if (c == '"') isQuoted = !isQuoted;
        // Skips commas and brackets inside quotes. The closing quote has already switched isQuoted
        // off and passes, which is how a quoted text counts as an argument.
        if (isQuoted || c <= ' ') continue;
        if (c == ')') {
            if (!open.empty()) open.pop_back();
            continue;
        }
        // Must come before the push below: a bracket that begins an argument counts for the call
        // around it, not for itself.
        if (!open.empty() && (c == ',' || open.back().arguments == 0)) ++open.back().arguments;
        if (c == '(') open.push_back({i, 0});
    }
    if (open.empty()) return {};
    const std::u16string_view before = rule.substr(0, open.back().at);
    const auto wordBefore = [before](size_t end) {
        return end == 0 ? 0 : before.find_last_of(u" \t\r\n=(,+-*/<>&|!", end - 1) + 1;
    };
    size_t start = wordBefore(before.size());
    // The arrow consists of separators, so the first cut of "=lib->fn" yields only "fn" at 6. The
    // second starts before the arrow and gives "lib->fn".
    if (before.substr(0, start).ends_with(kArrow)) start = wordBefore(start - kArrow.size());
    return {std::u16string(before.substr(start)), open.back().arguments};
}

OpenCall CallOf(std::u16string_view rule, std::u16string_view name) {
    // At its closing bracket a call has all its arguments counted. Inner calls close first and so
    // are met before the ones around them.
    for (size_t at = rule.find(u')'); at != rule.npos; at = rule.find(u')', at + 1)) {
        if (OpenCall call = CallAt(rule, at); call.name == name) return call;
    }
    return {};
}

std::u16string WhyLibraryRefuses(std::u16string_view rule) {
    bool isQuoted = false;
    for (size_t at = 0; at < rule.size(); ++at) {
        if (rule[at] == '"') isQuoted = !isQuoted;
        if (isQuoted || rule[at] != ')') continue;
        const OpenCall call = CallAt(rule, at);
        const size_t arrow = call.name.find(kArrow);
        if (arrow == call.name.npos) continue;
        // Tries each library call by itself, with ones for its arguments: two give
        // "=lib->fn(1,1)". If that parses, this call isn't the cause and the search goes on.
        std::u16string alone = u"=" + call.name + u'(';
        for (int i = 0; i < call.arguments; ++i) alone += i == 0 ? u"1" : u",1";
        if (RuleText(alone += u')').IsValid()) continue;
        FunctionSignature* signature = nullptr;
        const bool isKnown = GetExtFType(0, &signature, call.name.c_str()) != 0;
        const Block block = Block::Adopt(signature);
        if (!isKnown)
            return FormatTemplate(Text("LibraryLacks"), call.name.substr(0, arrow),
                                  call.name.substr(arrow + kArrow.size()));
        // One that takes none is described as if it took one.
        const int32_t taken = call.arguments == 1 && signature->parameterCount == 1 ? 0 : signature->parameterCount;
        // A call with one argument was refused although one parameter is described, so the
        // function takes none and the message says 0. With equal counts neither message applies
        // and the next call is tried.
        if (call.arguments > taken) return FormatTemplate(Text("ManyArguments"), call.name, taken);
        if (call.arguments < taken) return FormatTemplate(Text("FewArguments"), call.name);
    }
    return {};
}

// Judges by the start of the parser's message together with the character at the fault. A rule
// that simply ends there gets no explanation.
std::u16string WhyNotCalled(std::u16string_view rule, size_t fault, const OpenCall& call, std::u16string_view error) {
    if (call.name.empty() || fault == rule.size()) return {};
    if (rule[fault] == ')' && (call.arguments == 0 || error.starts_with(u"','")))
        return FormatTemplate(Text("FewArguments"), call.name);
    // Of DBLOOKUP and DBQUERY, which have two forms.
    FunctionSignature function;
    const bool takesMore =
        GetFTypeNA(NameType(call.name.c_str()), &function) && call.arguments < function.parameterCount;
    // Must precede the test for too many arguments, which would also fit a refused comma. Here the
    // function still has parameters left, so the count can't be the reason.
    if ((takesMore && error.starts_with(u"')'") && rule[fault] == ',') || error.starts_with(u"parameters "))
        return FormatTemplate(Text("NeedsQuotes"), call.name);
    if (error.starts_with(u"')'") && (rule[fault] == ',' || call.arguments == 0))
        return FormatTemplate(Text("ManyArguments"), call.name, call.arguments);
    const std::u16string_view kind = error.substr(0, error.find(u' '));
    // Before anything of the first argument is read the count is 0, yet it is argument 1 that is
    // wrong.
    if (kind == u"condition") return FormatTemplate(Text("NeedsCondition"), std::max(call.arguments, 1), call.name);
    if (kind == u"object" || kind == u"series")
        return FormatTemplate(Text("NeedsObject"), std::max(call.arguments, 1), call.name);
    // Its functions take no calls of maps and libraries, though these may give a date.
    const bool isMoment = kind == u"date" || kind == u"time";
    // Comes before the general message on kinds, which would otherwise hide that the call itself
    // is what a date or time can't be taken from.
    if (const std::u16string called = isMoment ? CalledAt(rule, fault) : u""; !called.empty())
        return FormatTemplate(Text("MomentOfCall"), called, call.name);
    if (isMoment || kind == u"number")
        return FormatTemplate(Text("NeedsKind"), std::max(call.arguments, 1), call.name, kind);
    return {};
}

}  // namespace weft::mapcheck
