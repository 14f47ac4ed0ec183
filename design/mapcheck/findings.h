// What an analysis finds, and the texts for it.
//
// A finding has a text of fixed form for the build error file, and what a person wants to know: the place in the rule,
// the name that is wrong, and why.

#pragma once

#include <cstdint>
#include <string>
#include <unordered_set>
#include <vector>

#include "host/texts.h"

namespace weft::mapcheck {

/// By number, as texts/root.txt has them.
enum class Message : uint16_t {
#define MESSAGE(name, number) name = number,
#include "design/mapcheck/findings.def"
#undef MESSAGE
    FirstWarning = MayBeTooLong,
    LastWarning = 6089,
    Compiler = 7000,  ///< added to a status of the compiler
};

/// Texts of the analyzer by number or word; empty when the bundle is missing.
std::u16string Text(const std::string& key);
inline std::u16string Text(Message message) {
    return Text(std::to_string(static_cast<uint16_t>(message)));
}

/// A part of a rule's text, in UTF-16 units from 1; at 0 when it is nowhere in particular.
struct Passage {
    size_t at = 0, length = 0;
};

struct Finding {
    Message message;
    std::u16string text;  ///< for the build error file
    std::u16string map, object, rule;
    std::u16string name;  ///< what is wrong
    Passage passage;
    std::u16string reason;
    bool follows = false;  ///< another finding of the same rule is the cause
    uint32_t order = 0;    ///< findings are told by this

    bool IsError() const { return message < Message::FirstWarning || message > Message::LastWarning; }
    /// As in "M105".
    std::u16string Number() const { return text.substr(0, text.find(u'\t')); }
};

/// Findings with the same text count once.
class Findings {
  public:
    explicit Findings(bool suppressesWarnings) : suppressesWarnings_(suppressesWarnings) {}

    void Add(Finding finding);
    void Sort();
    void Clear() { *this = Findings(suppressesWarnings_); }

    const std::vector<Finding>& All() const { return all_; }
    uint32_t Errors() const { return errors_; }
    uint32_t Warnings() const { return warnings_; }
    /// The texts of the build error file, the first 1000 of them.
    std::string Report() const;

  private:
    bool suppressesWarnings_;
    std::vector<Finding> all_;
    std::unordered_set<std::u16string> texts_;
    uint32_t errors_ = 0, warnings_ = 0;
};

}  // namespace weft::mapcheck
