/*
 * Turns the text of a case into a Case in two stages: the text is cut into sections at lines that
 * begin with "== ", then ReadCase hands each section to the reader for its kind. Sections are
 * views into the caller's text, and what goes into the Case is copied into strings, so the result
 * outlives that text. Steps keep the order in which they stand in the text, whatever their kind,
 * while trees, maps and values are gathered in lists of their own. Line numbers count from 1 and
 * are carried through each stage, so that a CaseError can name the place.
 */
#include "tests/maptest/case_file.h"

#include <charconv>
#include <optional>

namespace weft::maptest {
namespace {

constexpr std::string_view kSectionMark = "== ";
constexpr std::string_view kBlanks = " \t";

// The name is everything behind the kind, so "== data OrdersIn hex" has the name "OrdersIn hex".
// The line is that of the head; the body begins one line below it, and readers count from there.
struct Section {
    std::string_view kind, name;  // "data", "OrdersIn"
    int line = 0;
    std::vector<std::string_view> body;
};

// Only spaces and tabs count as blanks. A text of nothing else becomes empty.
std::string_view Trim(std::string_view text) {
    const size_t first = text.find_first_not_of(kBlanks);
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of(kBlanks) - first + 1);
}

/// Takes the first word off a line.
std::string_view TakeWord(std::string_view& line) {
    line = Trim(line);
    // Without a blank, the search gives npos; the minimum makes the word reach to the end of the
    // line and keeps the second substr in range.
    const size_t end = std::min(line.find_first_of(kBlanks), line.size());
    const std::string_view word = line.substr(0, end);
    line = Trim(line.substr(end));
    return word;
}

// A body line that begins with "== " starts a new section, even within data. Data that needs such
// a line can write its first character as \x3D.
std::vector<Section> SplitSections(std::string_view text) {
    std::vector<Section> sections;
    for (int number = 1; !text.empty(); ++number) {
        const size_t end = text.find('\n');
        std::string_view line = text.substr(0, end);
        // The last line may lack its newline; then the whole rest is taken and the loop ends.
        text.remove_prefix(end == text.npos ? text.size() : end + 1);
        // Cases saved with CRLF thus read like those with LF. A carriage return wanted in data is
        // written as \r.
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (line.starts_with(kSectionMark)) {
            std::string_view head = line.substr(kSectionMark.size());
            const std::string_view kind = TakeWord(head);
            sections.push_back({kind, head, number, {}});
        } else if (!sections.empty()) {
            // Kept untrimmed, since blanks matter in data and at the start of continued lines.
            sections.back().body.push_back(line);
        } else if (!Trim(line).empty()) {
            throw CaseError(number, "the first section is missing; it begins with \"== \"");
        }
    }
    // Empty lines before the next head are only spacing. Lines of blanks are not empty here and
    // stay.
    for (Section& section : sections)
        while (!section.body.empty() && section.body.back().empty()) section.body.pop_back();
    return sections;
}

// Puts newlines between the lines but none behind the last, so a file whose data ends with a
// newline needs a written \n at its end.
std::string Join(const std::vector<std::string_view>& lines) {
    std::string text;
    for (size_t i = 0; i < lines.size(); ++i) {
        if (i != 0) text += '\n';
        text += lines[i];
    }
    return text;
}

// Takes exactly two digits. For "4g" the conversion stops after the 4, short of the end, and
// nothing is returned.
std::optional<uint8_t> HexByte(std::string_view digits) {
    uint8_t byte = 0;
    const char* end = digits.data() + digits.size();
    if (digits.size() != 2 || std::from_chars(digits.data(), end, byte, 16).ptr != end) return std::nullopt;
    return byte;
}

// The line given is that of the text's first character; it grows with each real newline, so an
// error names the line of its backslash.
std::string Unescape(std::string_view text, int line) {
    std::string out;
    for (size_t i = 0; i < text.size(); ++i) {
        line += text[i] == '\n';
        if (text[i] != '\\') {
            out += text[i];
            continue;
        }
        // A backslash at the very end gives a zero character, which matches no escape and ends in
        // the error below.
        const char escape = ++i < text.size() ? text[i] : '\0';
        if (escape == 'n') {
            out += '\n';
        } else if (escape == 'r') {
            out += '\r';
        } else if (escape == 't') {
            out += '\t';
        } else if (escape == '\\') {
            // The byte is read for other unknown escapes too, even behind a final backslash, where
            // i + 1 is past the end. The minimum keeps substr from throwing there.
            out += '\\';
        } else if (const auto byte = HexByte(text.substr(std::min(i + 1, text.size()), 2)); escape == 'x' && byte) {
            out += static_cast<char>(*byte);
            // Moves to the second digit; the loop steps over it. In "\x41" i goes from 1 to 3.
            i += 2;
        } else {
            throw CaseError(line, "a backslash begins \\n, \\r, \\t, \\\\ or \\xHH");
        }
    }
    return out;
}

// Blanks and line ends do not matter, so a pair may even be split between lines. An odd digit at
// the end is refused as half a pair. Errors name the line passed in, not that of the bad pair.
std::string ReadHex(const std::vector<std::string_view>& lines, int line) {
    std::string digits, out;
    for (const std::string_view text : lines)
        for (const char c : text)
            if (kBlanks.find(c) == kBlanks.npos) digits += c;
    for (size_t i = 0; i < digits.size(); i += 2) {
        const auto byte = HexByte(std::string_view(digits).substr(i, 2));
        if (!byte) throw CaseError(line, "pairs of hexadecimal digits are wanted");
        out += static_cast<char>(*byte);
    }
    return out;
}

// The number must fill the whole text: "12" and "-1" pass, while "12a", "+1" and an empty text
// throw.
int ReadNumber(std::string_view text, int line) {
    int number = 0;
    const char* end = text.data() + text.size();
    if (text.empty() || std::from_chars(text.data(), end, number).ptr != end)
        throw CaseError(line, "a number is wanted");
    return number;
}

/// A line that begins with a blank goes on with the one before.
struct LogicalLine {
    std::string text;
    int line;
};
// Each result has the number of the line it began on, so errors in a continuation point to its
// start.
std::vector<LogicalLine> JoinContinued(const Section& section) {
    std::vector<LogicalLine> lines;
    int number = section.line;
    for (const std::string_view text : section.body) {
        ++number;
        // Skipped lines are still counted, and do not end a continuation. The check also makes
        // sure that front() below has a character.
        if (Trim(text).empty()) continue;
        if (kBlanks.find(text.front()) == kBlanks.npos) {
            lines.push_back({std::string(text), number});
        } else if (lines.empty()) {
            throw CaseError(number, "there is no line before that this one could go on with");
        } else {
            // The leading blanks are kept, so words on both sides of the break stay apart.
            lines.back().text += text;
        }
    }
    return lines;
}

// Each logical line begins with a word that says what it is; namespaces rely on the card read just
// before them.
MapText ReadMap(const Section& section) {
    MapText map{std::string(section.name), {}, {}, {}, section.line};
    for (const LogicalLine& logical : JoinContinued(section)) {
        std::string_view rest = logical.text;
        const std::string_view word = TakeWord(rest);
        if (word == "input" || word == "output") {
            const std::string_view name = TakeWord(rest);
            const std::string_view tree = TakeWord(rest);
            // Words are taken from the left, so if any of the three is missing the type is empty,
            // and one check is enough. The type is the whole rest and may contain blanks.
            if (rest.empty()) throw CaseError(logical.line, "a card has a name, a tree and a type");
            map.cards.push_back({word == "input", std::string(name), std::string(tree), std::string(rest), {}});
        } else if (word == "namespaces") {
            if (map.cards.empty()) throw CaseError(logical.line, "namespaces belong to the card before them");
            map.cards.back().nameSpaces = rest;
        } else if (word == "rule") {
            // The first "=" divides, so later ones belong to the rule, which keeps its own: "rule
            // Target =RUN(Called)" gives "Target" and "=RUN(Called)".
            const size_t equals = rest.find('=');
            if (equals == rest.npos) throw CaseError(logical.line, "\"=\" is missing between object and rule");
            map.rules.push_back({std::string(Trim(rest.substr(0, equals))), std::string(rest.substr(equals))});
        } else if (word == "option") {
            const std::string_view name = TakeWord(rest);
            map.options.push_back({std::string(name), std::string(rest), logical.line});
        } else {
            throw CaseError(logical.line,
                            "\"input\", \"output\", \"namespaces\", \"rule\" or \"option\" begins a line");
        }
    }
    return map;
}

std::vector<ValueLine> ReadValues(const Section& section) {
    constexpr std::string_view kArrow = " => ";
    std::vector<ValueLine> values;
    int number = section.line;
    for (const std::string_view line : section.body) {
        ++number;
        if (Trim(line).empty()) continue;
        // An empty text may have lost the blank behind its arrow.
        const bool empty = line.ends_with(" =>");
        // The last arrow counts, so the rule may contain " => " but the expected text may not. In
        // "=1+1 => 2" the arrow is at 4 and the text begins at 8.
        const size_t arrow = empty ? line.size() - 3 : line.rfind(kArrow);
        if (arrow == line.npos) throw CaseError(number, "\" => \" is missing between rule and text");
        // Not trimmed: further blanks around the expected text are part of it.
        const std::string_view expected = empty ? "" : line.substr(arrow + kArrow.size());
        // NONE and an empty text mean the same, that nothing was written. To expect the word
        // itself, write one of its letters as an escape, as in \x4EONE.
        values.push_back({std::string(Trim(line.substr(0, arrow))),
                          Trim(expected) == "NONE" ? "" : Unescape(expected, number), number});
    }
    return values;
}

// Reads the body as text with escapes, or as bytes when "hex" follows the card: "OrdersIn hex".
// Both readers get the number of the body's first line.
Step ReadFileStep(Step::Kind kind, const Section& section) {
    std::string_view rest = section.name;
    Step step{kind, section.line, std::string(TakeWord(rest)), {}, 0, {}};
    if (step.card.empty()) throw CaseError(section.line, "the card's name is missing");
    if (rest == "hex") {
        step.text = ReadHex(section.body, section.line + 1);
    } else if (rest.empty()) {
        step.text = Unescape(Join(section.body), section.line + 1);
    } else {
        throw CaseError(section.line, "only \"hex\" may follow the card's name");
    }
    return step;
}

// The name must match exactly; an empty one forbids any. Lines are kept with their blanks and
// without resolving escapes, and blank lines are dropped.
Step ReadLines(Step::Kind kind, const Section& section, std::string_view name) {
    if (section.name != name)
        throw CaseError(section.line, "only \"" + std::string(name) + "\" may stand behind the section's kind");
    Step step{kind, section.line, {}, {}, 0, {}};
    for (const std::string_view line : section.body)
        if (!Trim(line).empty()) step.lines.emplace_back(line);
    return step;
}

}  // namespace

Case ReadCase(std::string_view text) {
    constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
    // With the mark left in, the first line would not begin with "== " and the case would be
    // refused.
    if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
    Case result;
    for (const Section& section : SplitSections(text)) {
        // True demands a name and false forbids one.
        const auto needs = [&section](bool name) {
            if (section.name.empty() == name)
                throw CaseError(section.line, name ? "the section's name is missing" : "the section has no name");
        };
        // A description for readers; its name and body are ignored.
        if (section.kind == "about") {
        } else if (section.kind == "tree" || section.kind == "schema") {
            needs(true);
            // Join leaves out the final newline, so it is added here to end the script's last
            // line.
            result.trees.push_back(
                {std::string(section.name), Join(section.body) + "\n", section.line, section.kind == "schema"});
        } else if (section.kind == "map") {
            needs(true);
            result.maps.push_back(ReadMap(section));
        } else if (section.kind == "values") {
            needs(false);
            for (ValueLine& value : ReadValues(section)) result.values.push_back(std::move(value));
        } else if (section.kind == "data") {
            result.steps.push_back(ReadFileStep(Step::Kind::Data, section));
        } else if (section.kind == "expect") {
            result.steps.push_back(ReadFileStep(Step::Kind::Expect, section));
        } else if (section.kind == "document") {
            // The first word is the card and the rest the schema.
            std::string_view rest = section.name;
            const std::string card(TakeWord(rest));
            result.steps.push_back({Step::Kind::Document, section.line, card, std::string(Trim(rest)), 0, {}});
        } else if (section.kind == "run") {
            result.steps.push_back({Step::Kind::Run, section.line, {}, std::string(section.name), 0, {}});
        } else if (section.kind == "result") {
            const int code = ReadNumber(section.name, section.line);
            result.steps.push_back({Step::Kind::Result, section.line, {}, {}, code, {}});
        } else if (section.kind == "trace") {
            result.steps.push_back(ReadLines(Step::Kind::Trace, section, "contains"));
        } else if (section.kind == "audit") {
            result.steps.push_back(ReadLines(Step::Kind::Audit, section, "contains"));
        } else if (section.kind == "xmllog") {
            result.steps.push_back(ReadLines(Step::Kind::XmlLog, section, "contains"));
        } else if (section.kind == "findings") {
            result.steps.push_back(ReadLines(Step::Kind::Findings, section, ""));
        } else if (section.kind == "compile") {
            needs(true);
            std::string_view rest = section.name;
            const std::string map(TakeWord(rest));
            // "compile Main" expects success, "compile fails 3" expects status 3. The word "fails"
            // is thus taken, and a map of that name cannot be given here.
            const bool fails = map == "fails";
            const int status = fails ? ReadNumber(rest, section.line) : 0;
            const Step::Kind kind = fails ? Step::Kind::CompileFails : Step::Kind::Compile;
            result.steps.push_back({kind, section.line, {}, map, status, {}});
        } else {
            throw CaseError(section.line, "unknown section \"" + std::string(section.kind) + "\"");
        }
    }
    if (result.maps.empty() && result.values.empty()) throw CaseError(1, "the case has neither a map nor values");
    return result;
}

}  // namespace weft::maptest
