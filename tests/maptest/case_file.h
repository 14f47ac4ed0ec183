// A test case as text: type trees, maps, data, runs and what they must give. See tests/cases/README.md for the form.

#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace weft::maptest {

/// The case's text is wrong; what() begins with the line.
class CaseError : public std::runtime_error {
  public:
    CaseError(int line, const std::string& why) : std::runtime_error("line " + std::to_string(line) + ": " + why) {}
};

struct TreeScript {
    std::string name;
    std::string script;
    int line = 0;
    bool isSchema = false;  ///< the script is an XML schema
};

struct CardLine {
    bool input = false;
    std::string name, tree, type;
    std::string nameSpaces;  ///< of an XML document, with their prefixes: "urn:a&a urn:b&"
};
struct RuleLine {
    std::string object, rule;  ///< the rule with its "="
};
struct OptionLine {
    std::string name, value;
    int line = 0;
};
struct MapText {
    std::string name;
    std::vector<CardLine> cards;
    std::vector<RuleLine> rules;
    std::vector<OptionLine> options;
    int line = 0;
};

/// One thing after the other: what lies in files, what is run, and what must have come of it.
struct Step {
    enum class Kind { Data, Run, Compile, CompileFails, Result, Expect, Document, Trace, Audit, XmlLog, Findings };

    Kind kind;
    int line = 0;
    std::string card;  ///< Data, Expect, Document
    std::string text;  ///< Data, Expect: the file's bytes; Run: options; Compile: the map; Document: schema
    int number = 0;    ///< Result, CompileFails
    std::vector<std::string> lines;  ///< Trace, Audit, XmlLog, Findings
};

struct ValueLine {
    std::string rule;
    std::string expected;  ///< empty: nothing was written
    int line = 0;
};

struct Case {
    std::vector<TreeScript> trees;
    std::vector<MapText> maps;
    std::vector<Step> steps;
    std::vector<ValueLine> values;
};

Case ReadCase(std::string_view text);

}  // namespace weft::maptest
