// What a parse has to say, and the result that it ends with.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "formats/calls/exit_param.h"
#include "formats/calls/service_table.h"

namespace weft::xml {

/// Results of the exits that read a card.
enum Result : int16_t {
    kValid = 0,
    kValidWithWarnings = 1,
    kRestarted = 2,  ///< errors lie in parts of the card that may be passed over
    kInvalid = -1,
    kNoMemory = -2,
    kWrongParameters = -3,
    kWrongDtdLocation = -7,
    kUnexpected = -8,
    kNoType = -9,
    kNoAttributeType = -10,
    kAborted = -12,
    kTypeHasErrors = -13,
    kWrongRoot = -14,  ///< cards with documents of their own types; for schemas: unknown encoding
    kMissingElement = -15,
};

/// Ends a parse from inside it.
struct ParseFailure {
    int16_t code;  ///< a Result
    std::string text;
};

/// The texts that go with the codes differ between the libraries.
struct ResultTexts {
    const char* byCode[15];       ///< of -1, -2, ...
    const char* warning;          ///< in the report of a warning
    const char* error = nullptr;  ///< in that of an error; null: the text of its code
};

/// A text as the result of an exit, in a block that its caller frees.
void HandBack(EXITPARAM& parameters, std::string_view text);

class Reports {
  public:
    explicit Reports(const ResultTexts& texts) : texts_(texts) {}

    /// `isPassedOver`: it lies in a part of the card that may be left out.
    void Add(int16_t code, std::string text, bool isPassedOver = false);
    bool HasErrors() const { return worst_ < 0; }
    /// For those who must mend the data: what is wrong at this place of the card.
    void Tell(uint32_t position, std::string text) { told_.push_back({position, std::move(text)}); }
    /// What does not fit the card's types: worth telling only when nothing else is wrong. `isLack`: they lack
    /// something, which the schema may have by now.
    void TellOfTypes(uint32_t position, std::string text, bool isLack = true) {
        toldOfTypes_.push_back({position, std::move(text), isLack});
    }
    /// The document was checked against a schema. What its card's types lack then may have come with a newer one.
    void NoteSchema() { hasSchema_ = true; }
    void TellTo(ServiceTable& services) const;

    int16_t Code() const;
    /// All reports, for people.
    std::string Text() const;
    /// Code, its text and the reports, as the engine takes them.
    void Answer(EXITPARAM& parameters) const;
    const char* TextOf(int16_t code) const;

  private:
    struct Report {
        int16_t code;
        std::string text;
    };

    struct Told {
        uint32_t position;
        std::string text;
        bool isLack = false;
    };

    const ResultTexts& texts_;
    std::vector<Report> reports_;
    std::vector<Told> told_, toldOfTypes_;
    size_t dropped_ = 0;
    int16_t worst_ = 0;
    bool hasRestarted_ = false;
    bool hasWarnings_ = false;
    bool hasSchema_ = false;
};

}  // namespace weft::xml
