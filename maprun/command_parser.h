// The reader of map command lines; command_line.h says how they look.

#pragma once

#include <span>
#include <string>
#include <string_view>

#include "formats/run_codes.h"
#include "maprun/run_records.h"

namespace weft::maprun {

struct CommandLineError {
    RunCode code;
    std::string wrong;
};

class CommandParser {
  public:
    CommandParser(std::string_view text, RunCall& call, bool isCommandFile)
        : text_(text), call_(call), isCommandFile_(isCommandFile), mapsBefore_(call.maps.size()) {}
    /// Of a shell, which has parted the words and taken the quotes away.
    CommandParser(std::span<const char* const> arguments, RunCall& call)
        : isList_(true), arguments_(arguments), call_(call), isCommandFile_(false), mapsBefore_(call.maps.size()) {}

    void Parse();
    /// The map that the text's options are for, or as if the text had named it. `shown` is how the audit log tells it.
    void AddMap(const std::string& path, std::string shown);

    /// What the options do, for people.
    static std::string Help();

  private:
    struct Option {
        char letter;
        void (CommandParser::*read)();
        const char* help;       ///< lines for people; a group of options has its heading above the first one
        bool isOfCall = false;  ///< for all maps, so it may stand in front of them
    };
    static const Option kOptions[];

    struct Quoted {
        std::string text;
        bool wasQuoted = false;
        bool wasClosed = true;

        std::string Again() const;  ///< as it stood in the line
    };

    // The text. A zero ends it, except within data whose size is given. Of a list it is the argument at hand.
    char Peek(size_t ahead = 0) const { return at_ + ahead < text_.size() ? text_[at_ + ahead] : '\0'; }
    bool AtEnd() const { return Peek() == '\0'; }
    static bool IsBlank(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }
    bool AtBreak() const { return AtEnd() || IsBlank(Peek()); }
    bool Take(char upper);  ///< the letter in either case
    /// Its value; null when there is no digit.
    std::optional<uint32_t> TakeNumber(size_t maximumDigits);
    /// Goes to the next map, option or value, unless it is there already. False when there is none.
    bool NextWord();
    /// What the word would be if it were no option. Of a shell's arguments, some that begin with a hyphen are values.
    enum class Value { Map, File, AdapterCommand, Data };
    bool IsOption(Value otherwise) const;
    static bool IsOptionLetter(char letter);
    void SkipComment();
    Quoted TakeName();
    Quoted TakeRest();              ///< of an argument, whatever it holds
    Quoted TakeValue();             ///< the last part of a word
    std::string TakeFileSetting();  ///< "=" and a name, or nothing
    void NeedBreak(RunCode code, std::string wrong = {}) const;
    [[noreturn]] void Refuse(RunCode code, std::string wrong = {}) const { throw CommandLineError{code, wrong}; }

    /// The options of a RUN, in which values may be sealed.
    bool IsOfRule() const { return call_.caller == Caller::RunFunction; }
    void ReadMap();
    void ReadOption();
    /// Options may change the map that the text named last; before the first one they are checked only.
    bool HasMap() const { return call_.maps.size() > mapsBefore_; }
    MapRun& Map() { return HasMap() ? call_.maps.back() : noMap_; }
    EXEOPTS& Options() { return Map().options; }
    void Keep(std::string_view piece) { Map().commandText += piece; }

    void ReadAudit();
    void ReadCloseMode();
    void ReadConfirmExit();
    void ReadKeepSettings();
    void ReadCentury();
    void SetFirstYear(uint16_t year);
    void ReadFailingWarnings();
    void ReadIgnoredWarnings();
    void ReadWarnings(char letter, int shift, RunCode code);
    void ReadValidation();
    void ReadResultFile();
    void ReadPaging();
    void ReadRefresh();
    void ReadCharacters();
    void ReadTrace();
    void ReadBurstRestart();
    void ReadStopOnError();
    void ReadWorkSpace();
    void ReadRetry();

    // card_options.cpp
    void ReadInputCard() { ReadCard(true); }
    void ReadOutputCard() { ReadCard(false); }
    void ReadCard(bool input);
    struct CardReading;
    [[noreturn]] void RefuseSource(const CardReading& reading, size_t numberAt);
    void ReadSource(CardReading& reading);
    void ReadCardSetting(CardReading& reading);
    bool ReadRetry(CardOption::Retry& retry);
    /// Whether the map has a card with this number on this side.
    bool HasCard(const CardOption& card);
    void ReadBackup(CardReading& reading);
    void ReadCardText(CardReading& reading);
    void ReadMemoryCard(CardReading& reading);

    const bool isList_ = false;
    std::span<const char* const> arguments_;  // behind the one at hand
    std::string_view text_;
    RunCall& call_;
    const bool isCommandFile_;
    const size_t mapsBefore_;
    size_t at_ = 0;
    MapRun noMap_;
    std::string lastFile_;  // of TakeFileSetting, as it stood in the line
};

}  // namespace weft::maprun
