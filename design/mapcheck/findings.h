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
    AbortedByUser = 6017,
    Unresolved = 6018,
    NotOneOutput = 6019,
    ArgumentCount = 6020,
    RuleRequired = 6021,
    UnknownType = 6022,
    Circular = 6023,
    Syntax = 6024,
    UnknownMap = 6025,
    BadCard = 6026,
    CardOfCategory = 6027,
    WrongGroup = 6028,
    WrongItem = 6029,
    BadFunctionArgument = 6030,
    OutputType = 6031,
    OutputItem = 6032,
    TreeNotInMap = 6033,
    AssignsItself = 6034,
    UnknownComment = 6035,
    NoPartition = 6036,
    BadOperand = 6037,
    InputTree = 6038,
    OutputTree = 6039,
    LaterInOutput = 6041,
    BadAudit = 6042,
    ManyInputs = 6043,
    ManyOutputs = 6044,
    NoSuchFunction = 6045,
    MayBeTooLong = 6070,  ///< warnings from here
    BadPattern = 6071,
    GivesNothing = 6072,
    SameFile = 6073,
    NoFile = 6074,
    OnlyTheFirst = 6075,
    AlwaysFirst = 6076,
    RuleLeftOut = 6077,
    LastWarning = 6089,
    Compiler = 7000,  ///< added to a status of the compiler
    ComponentFunction = 8012,
    TreeNotExported = 8013,
    MapNotExported = 8014,
    FileNotOpened = 8015,
    InputAdapter = 8018,
    OutputAdapter = 8019,
    ExternalFunction = 8020,
    InputComponentRule = 8100,
    OutputComponentRule = 8101,
    CorruptedCard = 8110,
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

    bool IsError() const { return message < Message::MayBeTooLong || message > Message::LastWarning; }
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
