// Writes the grammar for bison, which makes the parser's tables of it, and the table of what each production does.
//
//     rulegrammar GRAMMAR-FILE PRODUCTIONS-FILE

#include <cctype>
#include <fstream>
#include <iostream>
#include <map>
#include <optional>
#include <set>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "design/ruleparse/grammar/production.h"
#include "design/ruleparse/grammar/rules.h"
#include "formats/opcodes.h"

namespace weft::ruleparse {
namespace {

using Words = std::vector<std::string>;

// Any run of blanks separates words, and blank text gives no words at all. Parse and AddCalls both
// count on that for rows with nothing in a column.
Words Split(std::string_view text) {
    std::istringstream stream{std::string(text)};
    Words words;
    for (std::string word; stream >> word;) words.push_back(word);
    return words;
}

std::string Join(const Words& words) {
    std::string text;
    for (const std::string& word : words) text += (text.empty() ? "" : " ") + word;
    return text;
}

// Unlike Split, this keeps empty parts and always returns at least one. Empty forms therefore
// still make one form, the call without parameters. The parts are views into the caller's text and
// must not outlive it.
std::vector<std::string_view> SplitAt(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    for (size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + 1))
        parts.push_back(text.substr(0, end));
    parts.push_back(text);
    return parts;
}

const OpcodeInfo* FindByName(std::string_view name) {
    for (const OpcodeInfo& info : kOpcodes)
        if (info.name == name) return &info;
    return nullptr;
}

/// How bison knows a symbol. Brackets are symbols of their own, whose productions tell the parser where they stand.
std::string BisonSymbol(const std::string& word) {
    static const std::map<std::string, std::string> brackets = {
        {"(", "open_round"},   {")", "close_round"}, {"[", "open_square"},
        {"]", "close_square"}, {"{", "open_curly"},  {"}", "close_curly"},
    };
    if (auto bracket = brackets.find(word); bracket != brackets.end()) return bracket->second;
    // A lone character becomes a quoted literal, so + is written '+'; longer words are token or
    // rule names already.
    return word.size() == 1 ? "'" + word + "'" : word;
}

class Grammar {
  public:
    // The order matters in one place: what may follow the beginning of a call is gathered over all
    // rows of kCalls, so AddCallErrors must wait until the last of them has been added.
    Grammar() {
        for (const Rule& rule : kRules) Add(rule.left, Split(rule.right), rule.does);
        for (auto [left, inner] : kBracketed) {
            Add(left, {"(", std::string(inner), ")"}, "2");
            // The same production with "error" in place of the closing bracket, so that an
            // unclosed bracket gets its own message instead of spoiling the whole rule.
            Add(left, {"(", std::string(inner), "error"}, "error 2");
        }
        for (auto [sum, left, right] : kArithmetic) {
            // The sign is symbol 2, so the operands are 1 and 3. Nine rows with four signs each
            // make 36 productions.
            for (auto [sign, opcode] : {std::pair{"+", "ADD_OP"}, {"-", "SUB_OP"}, {"*", "MULT_OP"}, {"/", "DIV_OP"}})
                Add(sum, {std::string(left), sign, std::string(right)}, std::string(opcode) + " 1 3");
        }
        for (const Calls& calls : kCalls) AddCalls(calls);
        AddCallErrors();
        AddBrackets();
    }

    void WriteBison(std::ostream& out) const {
        // Only tokens that some production mentions are declared. Each gets its opcode as its
        // number, which is also what FindKeyword returns for a keyword.
        for (const OpcodeInfo& info : kOpcodes)
            if (used_.contains(std::string(info.name)))
                out << "%token " << info.name << " " << static_cast<int>(info.code) << "\n";
        // Bison binds later lines tighter, so the levels must be written in the order of the
        // table. "left & ^" becomes %left '&' '^'.
        for (std::string_view level : kPrecedence) {
            Words words = Split(level);
            out << "%" << words[0];
            for (size_t i = 1; i < words.size(); ++i) out << " " << BisonSymbol(words[i]);
            out << "\n";
        }
        // An unfinished call may be the longer or the shorter one of two forms: the message is that of the longer.
        out << "%expect 2\n%define lr.default-reduction consistent\n%start rule\n%%\n";
        for (const Line& line : lines_) out << line.left << ": " << line.right << ";\n";
    }

    // Walks the same list in the same order as WriteBison, since a row belongs to its production
    // by position alone. Anything that reorders or skips lines in one of the two must do so in the
    // other.
    void WriteProductions(std::ostream& out) const {
        for (const Line& line : lines_) {
            out << "{Action(" << static_cast<int>(line.production.action) << "), " << line.production.argument << ", {";
            for (int operand : line.production.operands) out << operand << ",";
            out << "}},  // " << line.left << ": " << line.right << "\n";
        }
    }

  private:
    struct Line {
        std::string left, right;
        Production production;
    };

    /// The beginning of a call, up to a bracket, a comma or a parameter.
    struct Beginning {
        std::string left, function;
        Words parameters;  ///< and what stands between them
        std::set<std::string> next;
        Words functions;
    };

    // Notes the words as the rules spell them, because WriteBison looks for opcode names in used_,
    // but stores the line with bison's symbols.
    void Add(std::string_view left, const Words& right, std::string_view does) {
        Words symbols;
        for (const std::string& word : right) {
            symbols.push_back(BisonSymbol(word));
            used_.insert(word);
        }
        lines_.push_back({std::string(left), Join(symbols), Parse(does)});
    }

    // Turns the third column of a rule into an action, its argument and its operands. The first
    // word decides: a named action, one with a number, a missing parameter, or an opcode. If it is
    // none of these, all the words are operands of Take, so "2" passes on the value of symbol 2.
    static Production Parse(std::string_view does) {
        static const std::map<std::string, Action> actions = {
            {"equal", Action::Equal},
            {"differ", Action::Differ},
            {"negate-number", Action::NegateNumber},
            {"index-name", Action::IndexName},
            {"series-item", Action::SeriesItem},
            {"join-series", Action::JoinSeries},
            {"check-call", Action::CheckCall},
            {"map-only", Action::MapOnly},
            {"map-rule", Action::MapRule},
            {"condition", Action::Condition},
            {"no-rule", Action::NoRule},
            {"bad-rule", Action::BadRule},
            {"call", Action::Call},
        };
        static const std::map<std::string, Action> numbered = {{"open", Action::Open},
                                                               {"close", Action::Close},
                                                               {"error", Action::Error},
                                                               {"map-error", Action::MapError}};
        static const std::map<std::string, Action> missing = {{"missing", Action::MissingParameter},
                                                              {"missing-optional", Action::MissingOptional}};
        Words words = Split(does);
        // A production that says nothing passes on the value of its first symbol.
        if (words.empty()) words = {"1"};
        Production production{Action::Take, 0, {}};
        size_t next = 1;
        if (auto found = actions.find(words[0]); found != actions.end()) {
            production.action = found->second;
        } else if (found = numbered.find(words[0]); found != numbered.end()) {
            production.action = found->second;
            production.argument = static_cast<uint16_t>(std::stoi(words.at(next++)));
        } else if (found = missing.find(words[0]); found != missing.end()) {
            production.action = found->second;
            // With three words, as in "missing SUBSTITUTE 1", the function's opcode becomes the
            // argument and the parameter's number the first operand. With two, as in "missing 2",
            // the argument stays 0 and only the number is kept.
            if (words.size() > 2) production.argument = static_cast<uint16_t>(FindByName(words.at(next++))->code);
        } else if (const OpcodeInfo* info = FindByName(words[0]); info && words.size() > 1) {
            production.action = Action::Node;
            production.argument = static_cast<uint16_t>(info->code);
        } else {
            next = 0;
        }
        for (int i = 0; next < words.size(); ++i, ++next) {
            // Checked before the write, which would otherwise run past the array. JEXIT fills all
            // four places: its shortest form gives "call 3 5 one one".
            if (i == Production::kMaxOperands) throw std::logic_error("too many operands: " + std::string(does));
            production.operands[i] = ParseOperand(words[next]);
        }
        return production;
    }

    // Positions and leaves share one byte without clashing, because leaves start at 10. The
    // longest call, JEXIT with four texts, has its last parameter at symbol 9, so a fifth
    // parameter would be taken for a leaf.
    static uint8_t ParseOperand(const std::string& word) {
        static const std::map<std::string, uint8_t> leaves = {
            {"none", kLeafNone}, {"zero", kLeafZero}, {"one", kLeafOne}, {"dollar", kLeafDollar}};
        if (auto leaf = leaves.find(word); leaf != leaves.end()) return leaf->second;
        return static_cast<uint8_t>(std::stoi(word));
    }

    void AddCalls(const Calls& calls) {
        Words functions = Split(calls.functions);
        std::string function = functions[0];
        // Functions that share a row are put behind one symbol, such as like_ABS, so the forms are
        // written once and not for each function. Its productions pass on their only symbol, so
        // symbol 1 of the call still names the function actually written.
        if (functions.size() > 1) {
            function = "like_" + function;
            for (const std::string& member : functions)
                if (families_.insert(function + " " + member).second) Add(function, {member}, "");
        }
        for (std::string_view form : SplitAt(calls.forms, '|')) {
            auto parts = SplitAt(form, ';');
            Words parameters = Split(parts[0]);
            NoteBeginnings(calls, functions, function, parameters);

            std::string does = calls.opcode.empty() ? "call" : std::string(calls.opcode);
            // Parameters stand at even places with separators between them, and the function and
            // its bracket come first, hence the 3. "condition , value ; none" gives "call 3 5
            // none". What follows the ";" is appended as it is, so it must begin with a blank.
            for (size_t i = 0; i < parameters.size(); i += 2) does += " " + std::to_string(i + 3);
            if (parts.size() > 1) does += std::string(parts[1]);
            Words right = {function, "("};
            right.insert(right.end(), parameters.begin(), parameters.end());
            right.push_back(")");
            Add(calls.left, right, does);
        }
    }

    void NoteBeginnings(const Calls& calls, const Words& functions, const std::string& function,
                        const Words& parameters) {
        // Where a condition may stand, a value may too: both kinds of calls share their beginnings.
        std::string context = calls.left == "object_name" ? "object_name " : "";
        // Runs up to and including the full length: the empty beginning is noted as well, and the
        // complete list is followed by ")".
        for (size_t length = 0; length <= parameters.size(); ++length) {
            Words soFar(parameters.begin(), parameters.begin() + length);
            // The first row to reach a beginning settles its left side; later rows only add to
            // what may come next. One error production thus serves IF as a value and IF as a
            // condition, where two would conflict.
            auto [it, isNew] = beginnings_.try_emplace(context + function + " " + Join(soFar));
            if (isNew) {
                it->second = {std::string(calls.left), function, soFar, {}, functions};
                // The map sorts by key, so this keeps the order of the table for the productions
                // written later.
                order_.push_back(it->first);
            }
            it->second.next.insert(length < parameters.size() ? parameters[length] : ")");
        }
    }

    void AddCallErrors() {
        for (const std::string& key : order_) {
            const Beginning& beginning = beginnings_.at(key);
            Words right = {beginning.function, "("};
            right.insert(right.end(), beginning.parameters.begin(), beginning.parameters.end());
            right.push_back("error");
            Add(beginning.left, right, WhatIsMissing(beginning));
        }
    }

    // Picks the message from what could have come next. For FROMNUMBER, with "number" or "number ,
    // text", an error after "(" gives "missing 1", after the number "error 5", after the comma
    // "missing 2", and after the text "error 2".
    static std::string WhatIsMissing(const Beginning& beginning) {
        const std::set<std::string>& next = beginning.next;
        size_t length = beginning.parameters.size();
        // Exceptions come first. A match on one function decides for its whole family, so the row
        // for LOOKUP also covers EXTRACT where they share a beginning.
        for (const CallError& error : kCallErrors) {
            for (const std::string& function : beginning.functions)
                if (function == error.function && Join(beginning.parameters) == error.soFar)
                    return "error " + std::to_string(error.code);
        }
        if (next == std::set<std::string>{")"}) return "error 2";
        // An odd length ends in a parameter, so a separator or bracket is due; an even one waits
        // for a parameter.
        if (length % 2 == 1) return next.contains(")") ? "error 5" : "error 3";
        if (next.contains(")")) return next.contains("name") ? "error 6" : "missing-optional 1";
        return "missing " + std::to_string(length / 2 + 1);
    }

    // Codes are consecutive and each opening bracket precedes its closing one, so even offsets
    // open: "[" is 258 and "]" is 259. The lines bypass Add, which would replace the quoted
    // character by the very symbol being defined.
    void AddBrackets() {
        constexpr int kFirstBracketCode = 256;
        int code = kFirstBracketCode;
        for (const char* bracket : {"(", ")", "[", "]", "{", "}"}) {
            bool isOpening = (code - kFirstBracketCode) % 2 == 0;
            lines_.push_back({BisonSymbol(bracket), std::string("'") + bracket + "'",
                              Parse((isOpening ? "open " : "close ") + std::to_string(code))});
            ++code;
        }
    }

    std::vector<Line> lines_;
    std::set<std::string> used_, families_;
    std::map<std::string, Beginning> beginnings_;
    std::vector<std::string> order_;
};

}  // namespace
}  // namespace weft::ruleparse

int main(int count, char** arguments) {
    if (count != 3) return 2;
    weft::ruleparse::Grammar grammar;
    std::ofstream rules(arguments[1]), productions(arguments[2]);
    grammar.WriteBison(rules);
    grammar.WriteProductions(productions);
    // A file that could not be opened also fails here, because its stream stays in the failed
    // state.
    return rules.flush() && productions.flush() ? 0 : 1;
}
