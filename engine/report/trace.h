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
#include <utility>

#include "engine/base/arena.h"
#include "engine/base/environment.h"
#include "engine/base/settings.h"
#include "formats/calls/map_status.h"
#include "formats/record_ids.h"
#include "formats/run_codes.h"

namespace weft::engine {

struct Card;
class LoadedMap;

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

/// What an event speaks of; each uses what its text needs. The first group stands in a line above the text: where in
/// its tree the object is that is being read or built.
struct TraceFacts {
    Card* card = nullptr;
    uint8_t level = 0;
    uint32_t offset = 0;  ///< of the object's data in the card
    uint32_t length = 0;
    uint16_t component = 0;       ///< from 1
    uint16_t componentCount = 0;  ///< of the group
    uint32_t occurrence = 0;      ///< from 1; for TooFewOccurrences the one that is missing
    MapId map{};                  ///< whose rules build the object

    TypeId type{};
    int64_t number = 0;        ///< a minimum or maximum count, or the card's size or left-over bytes
    std::string_view literal;  ///< coded (formats/literals.h)
    std::string_view found;    ///< the value that a variable literal has
};

class Trace {
  public:
    /// What a run lends its trace; `status` tells which object is being read.
    struct Source {
        const LoadedMap& map;
        const TraceSettings& wanted;
        const MAPSTATUS& status;
        Environment& environment;
        Arena& arena;
    };

    explicit Trace(const Source& source) : source_(source) {}
    ~Trace();
    Trace(const Trace&) = delete;
    Trace& operator=(const Trace&) = delete;

    /// Whether details of input are wanted: false for cards and objects out of the wanted range, and while output is
    /// built. Output() is the same for output cards.
    bool Input() const { return input_ && (!ranged_ || InRange()); }
    bool Output() const { return output_; }

    void Write(TraceEvent event, const TraceFacts& facts = {});
    /// Of a rule that calls out of the engine: what was answered.
    void WriteFailedCall(int32_t code, std::string_view text);

    /// Who tries something does much that nobody wants to read about: nothing is written until it is over.
    class Silence {
      public:
        explicit Silence(Trace& trace)
            : trace_(trace), input_(std::exchange(trace.input_, false)), output_(std::exchange(trace.output_, false)) {}
        ~Silence() {
            trace_.input_ = input_;
            trace_.output_ = output_;
        }
        Silence(const Silence&) = delete;
        Silence& operator=(const Silence&) = delete;

      private:
        Trace& trace_;
        bool input_, output_;
    };

    // For the run driver.
    void BeginCard(bool input, uint16_t number);
    /// The output card is read again, as input cards are.
    void BeginReading() {
        building_ = false;
        input_ = output_;
    }
    void EndCard();
    /// Writes the last event and closes the file. `error`: what ended the run, `halted`: while input was being read.
    void Close(RunCode error, bool halted);
    /// Something could not be written: then the run goes on without a trace.
    bool WriteFailed() const { return writeFailed_; }

  private:
    bool InRange() const;
    void Flush();

    const Source source_;
    bool input_ = false;
    bool ranged_ = false;  // only some of the objects
    bool output_ = false;
    bool outcome_ = false;  // how the card ended
    bool building_ = false;
    uint16_t cardNumber_ = 0;
    bool failed_ = false;
    bool writeFailed_ = false;
    EnvironmentFile file_;
    uint64_t written_ = 0;
    std::string text_;  // not written yet
};

}  // namespace weft::engine
