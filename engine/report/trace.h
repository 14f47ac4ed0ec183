// The trace of a run: a text file that tells what was found in each input card and what was built for each output card.
//
//     if (run.trace.Input()) run.trace.Write(TraceEvent::WrongSize, {.card = &card, .type = type, .offset = at, .length
//     = n});
//
// Ask Input() or Output() first: an event that nobody wants must cost nothing. The texts stand in trace_events.cpp.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace weft::engine {

struct Card;
class Run;

/// Numbers that tools know; the names say when the event is written.
enum class TraceEvent : uint8_t {
    EndOfRun = 0,
    Halted = 1,
    EndOfInput = 2,
    Asserted = 3,  ///< an outside parser says what the data are
    WrongSize = 4,
    DelimiterNotYetFound = 5,  ///< a variable one; so the next two
    InitiatorNotYetFound = 6,
    TerminatorNotYetFound = 7,
    Found = 8,
    FoundInvalid = 9,
    DelimiterValue = 10,  ///< a variable one was read; so the next two
    InitiatorValue = 11,
    TerminatorValue = 12,
    RuleFailed = 13,
    PartitionFailed = 14,
    NoDelimiter = 15,
    DelimiterExpected = 16,
    Restricted = 17,
    DelimiterRestricted = 18,
    InitiatorRestricted = 19,
    TerminatorRestricted = 20,
    TooFewOccurrences = 21,  ///< says "required, but does not exist" for none
    TooManyOccurrences = 23,
    DelimiterMissing = 24,
    ReleaseNotYetFound = 27,
    WrongPresentation = 28,
    RestartBegins = 29,
    RestartEnds = 30,
    EndOfOutput = 31,
    Building = 32,
    Built = 33,
    RuleGaveNone = 34,
    BuiltInvalid = 35,
    InputNotAvailable = 36,
    TerminatorExpected = 37,
    WorkFileReused = 38,
    InitiatorExpected = 39,
    OptionalWithoutContent = 40,
    OptionalMissing = 41,
    InputTypeInError = 42,
    InputEmpty = 43,
    InputWithoutContent = 44,
    OutputBuilt = 46,
    OutputInvalid = 47,
    InputValid = 48,
    InputValidWithErrors = 49,
    InputLeftOver = 50,
    InputLeftOverWithErrors = 51,
    InputMissing = 54,
    WrongSizeWarning = 55,
    RestrictedWarning = 56,
    WrongPresentationWarning = 57,
    KnownToExist = 58,
    EndOfOutputValidation = 71,
    SizeTooSmall = 72,
    SizeTooLarge = 73,
    OutsideParserError = 74,
    TooShort = 75,
    TooLong = 76,
    TooShortWarning = 77,
    TooLongWarning = 78,
    BuiltWithValue = 79,
    OutsideParserFailed = 80,
    ContainsNull = 81,
};

/// What an event speaks of; each uses what its text needs.
struct TraceFacts {
    Card* card = nullptr;
    uint16_t type = 0;
    uint32_t offset = 0;  ///< of the object's data in the card
    uint32_t length = 0;
    uint16_t component = 0;    ///< from 1
    uint32_t occurrence = 0;   ///< from 1; or how often a component occurred
    int64_t number = 0;        ///< a minimum or maximum count, or the card's size or left-over bytes
    std::string_view literal;  ///< coded (formats/literals.h)
    std::string_view found;    ///< the value that a variable literal has
};

class Trace {
  public:
    bool Input() const { return input_; }
    bool Output() const { return output_; }

    void Write(TraceEvent event, const TraceFacts& facts = {});

  private:
    bool input_ = false;
    bool output_ = false;
};

}  // namespace weft::engine
