// buildsystem TEXT SYSTEM.qsl
//
// Makes a system file, from which the Launcher learns what it runs and when, of a readable text. examples/launcher.md
// says how the text is written.

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <limits>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>

#include "formats/adapters.h"
#include "formats/watched_cards.h"
#include "host/blocks.h"
#include "host/files.h"
#include "host/paths.h"
#include "host/process.h"
#include "host/texts.h"
#include "host/typed_text.h"
#include "maprun/maprun.h"

namespace {

using namespace weft;

constexpr const char* kUsage = R"(usage: buildsystem TEXT SYSTEM.qsl

Makes the system file SYSTEM.qsl for launcherapp of a text that says which maps run when:
  system Sales
  map MakeReport.qmc
  on Orders orders/*.txt
  delete
  output Report reports/*.txt

examples/launcher.md tells all that can be said.)";

// Build catches this type alone and puts source and line number before the text, so a fault found
// after the lines are read goes through Fail instead.
struct Mistake : std::runtime_error {
    using std::runtime_error::runtime_error;
};

/// Takes word by word off a line.
class Words {
  public:
    // Keeps a view, so the line has to outlive this object. The methods leave rest_ trimmed at
    // both ends, which is why AtEnd need only ask whether it is empty.
    explicit Words(std::string_view line) : rest_(line) { Trim(); }

    bool AtEnd() const { return rest_.empty(); }
    // From "on Orders a.txt" it cuts "on" and leaves "Orders a.txt". At the end of the line the
    // result is an empty string, not a fault.
    std::string Next() {
        const std::string word(rest_.substr(0, rest_.find_first_of(kBlanks)));
        rest_.remove_prefix(word.size());
        Trim();
        return word;
    }
    std::string Rest() { return std::string(std::exchange(rest_, {})); }
    // Leaves the line untouched unless the word comes next as a whole, so callers can try one word
    // after another. A prefix is not enough: for "once", Take("on") gets "once" from Next and
    // refuses.
    bool Take(std::string_view word) {
        if (!rest_.starts_with(word)) return false;
        Words after = *this;
        if (after.Next() != word) return false;
        *this = after;
        return true;
    }
    // type_identity_t keeps the limits out of the deduction of Number; otherwise a plain 1 as the
    // least value would make it int instead of uint16_t.
    template <class Number = uint16_t>
    Number TakeNumber(const char* what, std::type_identity_t<Number> least = 0,
                      std::type_identity_t<Number> most = std::numeric_limits<Number>::max()) {
        const std::string word = Next();
        Number number = 0;
        const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
        // An empty word, "12x" and "-1" are refused here, and so is a value that Number cannot
        // hold, such as 70000 for uint16_t.
        if (error != std::errc() || end != word.data() + word.size())
            throw Mistake(std::string("a number is missing: ") + what);
        if (number < least || number > most)
            throw Mistake(word + " is not " + std::to_string(least) + " to " + std::to_string(most) + ": " + what);
        return number;
    }

  private:
    static constexpr const char* kBlanks = " \t\r";
    void Trim() {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(kBlanks), rest_.size()));
        // If nothing is left, find_last_not_of gives npos, and npos + 1 is 0, so rest_ stays
        // empty.
        rest_ = rest_.substr(0, rest_.find_last_not_of(kBlanks) + 1);
    }
    std::string_view rest_;
};

// Builds systems_ line by line. A line applies to what came latest: a map joins the last system,
// options go to the last map, and words such as "delete" to the card that card_ points to. The
// Find methods come after the last line, as they judge all maps together.
class Reader {
  public:
    explicit Reader(std::string folder) : folder_(std::move(folder)) {}

    // Finds the method for the first word and lets it take what it understands. Words it leaves
    // are refused here, so the methods need no check of their own for a surplus.
    void Read(std::string_view line) {
        struct Keyword {
            const char* word;
            void (Reader::*read)(Words&);
        };
        constexpr Keyword kKeywords[] = {
            {"system", &Reader::System},     {"map", &Reader::Map},       {"on", &Reader::On},
            {"input", &Reader::Input},       {"output", &Reader::Output}, {"delete", &Reader::Delete},
            {"append", &Reader::Append},     {"backup", &Reader::Backup}, {"rollback", &Reader::Rollback},
            {"retry", &Reader::Retry},       {"every", &Reader::Every},   {"once", &Reader::Once},
            {"begin", &Reader::Begin},       {"skip", &Reader::Skip},     {"together", &Reader::Together},
            {"audit", &Reader::Audit},       {"work", &Reader::Work},     {"runs", &Reader::Runs},
            {"priority", &Reader::Priority}, {"delay", &Reader::Delay},   {"expire", &Reader::Expire},
            {"pause", &Reader::Pause},       {"fail", &Reader::FailOn},
        };
        Words words(line);
        if (words.AtEnd() || line[line.find_first_not_of(" \t")] == '#') return;
        const std::string first = words.Next();
        const auto* keyword = std::ranges::find(kKeywords, first, &Keyword::word);
        if (keyword == std::end(kKeywords)) throw Mistake("\"" + first + "\" is not known");
        (this->*keyword->read)(words);
        if (!words.AtEnd()) throw Mistake("too much behind \"" + first + "\": " + words.Rest());
        // The two lines may come in either order, so the check follows both and warns at the one
        // that completes the pair.
        if (first == "every" || first == "pause") CheckMarks();
    }
    /// What the latest line made of the watch and will surprise somebody; empty when it is all right.
    std::string TakeWarning() { return std::exchange(warning_, {}); }

    const std::vector<WatchedSystem>& Systems() const { return systems_; }
    /// Why the Launcher would refuse the maps; empty when it takes them all.
    std::string FindClash() const {
        std::vector<const WatchDefinition*> watches;
        for (const WatchedSystem& system : systems_)
            for (const WatchDefinition& watch : system.watches) watches.push_back(&watch);
        for (const WatchDefinition* watch : watches)
            if (const std::string name = FindOpenName(*watch); !name.empty())
                return watch->component + ": nothing stands for the \"*\" in " + name +
                       ", as no file with a \"*\" starts the map";
        // Compares each pair once, across systems too: of three maps these are 0 and 1, 0 and 2, 1
        // and 2.
        for (size_t i = 0; i < watches.size(); ++i)
            for (size_t earlier = 0; earlier < i; ++earlier)
                if (std::string why = WhyWatchesClash(*watches[earlier], *watches[i]); !why.empty()) return why;
        return {};
    }

    /// A map that would take ten nights for ten files; empty when there is none.
    std::string FindSlowMap() const {
        for (const WatchedSystem& system : systems_)
            for (const WatchDefinition& watch : system.watches)
                if (watch.schedule.interval != 0 && !watch.schedule.AllOrNone() &&
                    std::ranges::any_of(watch.cards, &WatchedCard::triggers))
                    return watch.component;
        return {};
    }

    /// A map that never runs; empty when there is none.
    std::string FindIdleMap() const {
        // "once" and "every" both set isOn, so a map with either is not idle even if none of its
        // cards triggers.
        for (const WatchedSystem& system : systems_)
            for (const WatchDefinition& watch : system.watches)
                if (!watch.schedule.isOn && std::ranges::none_of(watch.cards, &WatchedCard::triggers))
                    return watch.component;
        return {};
    }

  private:
    void System(Words& words) { systems_.push_back({words.Rest(), {}}); }

    /// The map's own cards and options hold wherever the text says nothing else.
    void Map(Words& words) {
        if (systems_.empty()) throw Mistake("a system comes first");
        // A relative path starts from the folder given to the constructor, which is that of the
        // text, not from the current one.
        const std::string path = AbsolutePath(words.Rest(), folder_);
        if (!FileExists(path)) throw Mistake("there is no compiled map " + path);
        CARDINFO* cards = nullptr;
        EXEOPTS options{};
        uint16_t count = 0, error = 0;
        if (!GetCardIOs(path.c_str(), &cards, &count, &options, &error))
            throw Mistake("the map cannot be read: " + path);
        // The guard holds the cards to the end of this method, also when something below throws.
        // Later lines still need the names, hence names_ has strings of its own.
        const Block guard = Block::Adopt(cards);
        const std::span all(cards, count);
        names_.clear();
        for (const CARDINFO& info : all) names_.emplace_back(TextView(info.szCardName));
        systems_.back().watches.push_back(WatchOfMap(path, all, options));
        // What was said of the map before must not reach this one: its card lines need a new "on",
        // "input" or "output" first.
        card_ = nullptr;
        saysRuns_ = false;
    }

    // Looks in the last system alone, so after a new "system" line options are refused until that
    // system has a map. Adding a map may move the watches, so the reference must not be kept
    // beyond that.
    WatchDefinition& Watch() {
        if (systems_.empty() || systems_.back().watches.empty()) throw Mistake("a map comes first");
        return systems_.back().watches.back();
    }
    WatchedCard& Card() {
        if (!card_) throw Mistake("a card comes first");
        return *card_;
    }

    // Makes the named card the current one and, if the line goes on, replaces the map's own source
    // or target by the file given. Name and direction both have to fit, and names_ has to be in
    // the order of the watch's cards. On a miss, others holds the cards of that direction for the
    // message, as in ", but Orders, Prices".
    void TakeCard(Words& words, bool isInput) {
        std::vector<WatchedCard>& cards = Watch().cards;
        const std::string name = words.Next();
        size_t place = 0;
        std::string others;
        for (; place < cards.size() && (cards[place].isInput != isInput || names_[place] != name); ++place)
            if (cards[place].isInput == isInput) others += (others.empty() ? ", but " : ", ") + names_[place];
        if (place == cards.size())
            throw Mistake("the map has no " + std::string(isInput ? "input" : "output") + " card " + name + others);
        card_ = &cards[place];
        if (words.AtEnd()) return;
        card_->text = words.Rest();
        const size_t blank = card_->text.find(' ');
        // True if a dash follows the first blank, as in "X -Y". In "my file -old.txt" the first
        // blank comes earlier, so that passes as a file name.
        const bool hasOption = blank != std::string::npos && blank == card_->text.find(" -");
        if (hasOption && GetAdptFromString(card_->text) != kAdapterUnknown)
            throw Mistake("here is the place of a file; what an adapter does stands in the map: " + card_->text);
        card_->adapter = CARD_ADAPTER_FILE;
        CheckName();
    }
    /// Names may have blanks, so a word too many would only make the Launcher wait for another file.
    void CheckName() {
        const std::string& name = card_->text;
        const std::string folder(SplitPath(std::string_view(Watch().map)).folder);
        // Without a blank, npos + 1 is 0 and last is the whole name, so a file called just
        // "delete" draws no warning. For "a.txt delete" last is "delete", which does.
        const std::string_view last = std::string_view(name).substr(name.rfind(' ') + 1);
        constexpr std::string_view kOwnLines[] = {"delete", "append", "rollback"};
        const bool hasMore = last != name && std::ranges::find(kOwnLines, last) != std::end(kOwnLines);
        // The check takes relative names from the folder of the map, not that of the text. The
        // card keeps the name as typed.
        if (name.ends_with('/') || FolderExists(Exactly(AbsolutePath(name, folder)))) {
            warning_ = name + " is a folder; its files are " + JoinPath(name, "*");
        } else if (hasMore || name.find(" #") != name.npos) {
            warning_ = "all of this is the file's name, the rest needs a line of its own: " + name;
        }
    }
    // TakeCard has to come first: a file name on the line changes the adapter, and the test is for
    // the adapter that will be in use.
    void On(Words& words) {
        TakeCard(words, true);
        if (!AdptTestCondition(card_->adapter, AdapterAbility::StartsRuns))
            throw Mistake(std::string(GetAdptString(card_->adapter, AdapterText::ShortName)) +
                          " tells nobody when something comes: \"every 10 seconds\" looks there, with \"input\" in "
                          "place of \"on\"");
        card_->triggers = true;
        // A query finds all that is new, also what a run before is still busy with: one run after the other.
        if (card_->adapter == CARD_ADAPTER_DATABASE && !saysRuns_) Watch().mostRuns = 1;
    }
    void Input(Words& words) { TakeCard(words, true); }
    void Output(Words& words) { TakeCard(words, false); }

    void Delete(Words& words) {
        Card().afterSuccess = words.Take("empty") ? AfterSuccess::DeleteIfEmpty : AfterSuccess::Delete;
    }
    void Append(Words&) { Card().appends = true; }
    void Rollback(Words&) { Card().rollback = true; }
    // "backup old/" sets kBackupAlways, and kBackupUnique for the slash at its end; "backup on
    // errors old/" leaves out kBackupAlways.
    void Backup(Words& words) {
        Card().backupFlags = kBackupOn | kBackupOwnFolder;
        if (!words.Take("on")) {
            Card().backupFlags |= kBackupAlways;
        } else if (!words.Take("errors")) {
            throw Mistake("only \"backup on errors\" is known");
        }
        Card().backup = words.Rest();
        if (Card().backup.ends_with('/')) Card().backupFlags |= kBackupUnique;
    }
    // "retry 5 every 10" gives retryCount 5 and retryInterval 10. "every" may be left out, the
    // second number may not.
    void Retry(Words& words) {
        Card().retryCount = words.TakeNumber("how often");
        words.Take("every");
        Card().retryInterval = words.TakeNumber("seconds");
    }

    // "every 2 days at 02:30 unless busy" sets interval 2, the unit, atHour 2, atMinute 30 and
    // skipsIfBusy; the parts have to come in this order. The least interval is 1, as FindSlowMap
    // and CheckMarks read 0 as no interval.
    void Every(Words& words) {
        WatchSchedule& schedule = Watch().schedule;
        schedule.isOn = true;
        schedule.interval = words.TakeNumber("how many minutes, hours or days", 1);
        schedule.unit = TakeUnit(words);
        if (words.Take("at")) TakeTime(words, kLastHour, schedule.atHour, schedule.atMinute, schedule.atSecond);
        schedule.skipsIfBusy = words.Take("unless") && words.Take("busy");
    }
    void Once(Words&) {
        Watch().schedule.isOn = true;
        Watch().schedule.options |= WatchSchedule::kOnlyOnce;
    }
    // This is a span, not a time of day, so hours may go beyond 23: "begin after 30:00" sets
    // startHour to 30.
    void Begin(Words& words) {
        words.Take("after");
        WatchSchedule& schedule = Watch().schedule;
        constexpr uint16_t kAnyHours = std::numeric_limits<uint16_t>::max();
        TakeTime(words, kAnyHours, schedule.startHour, schedule.startMinute, schedule.startSecond);
    }
    void Together(Words&) { Watch().schedule.options |= WatchSchedule::kAllOrNone; }
    // Days and hours may be mixed, and their bits add up over several lines. "skip Sunday hour 2"
    // sets bit 6 of skipDays, as Monday is bit 0, and bit 2 of skipHours.
    void Skip(Words& words) {
        constexpr const char* kDays[] = {"Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday", "Sunday"};
        while (!words.AtEnd()) {
            if (words.Take("hour")) {
                Watch().schedule.skipHours |= 1u << words.TakeNumber("the hour", 0, kLastHour);
                continue;
            }
            const std::string name = words.Next();
            const auto* day = std::ranges::find(kDays, name, [](const char* text) { return std::string_view(text); });
            if (day == std::end(kDays)) throw Mistake("\"" + name + "\" is no day");
            Watch().schedule.skipDays |= 1u << (day - std::begin(kDays));
        }
    }

    void Audit(Words& words) {
        EXEOPTS& options = Watch().options;
        options.bAuditOn = 1;
        options.dwAuditLog = AUDIT_ALWAYS;
        options.bAppendLog = words.Take("append");
        const std::string file = words.Rest();
        options.bUseQMCforAudit = options.bDefaultAuditFileName = file.empty();
        // szAuditDir has a fixed size. A count other than the name's length shows that the name
        // did not fit, and a shortened one would mean another file.
        if (CopyText(options.szAuditDir, sizeof options.szAuditDir, file) != file.size())
            throw Mistake("this name is too long");
    }
    // An unknown word chooses WORK_FILES_UNIQUE but stays on the line, so Read refuses it.
    void Work(Words& words) {
        EXEOPTS& options = Watch().options;
        options.nWorkFileType = words.Take("memory")   ? WORK_IN_MEMORY
                                : words.Take("shared") ? WORK_FILES_OF_MAP
                                                       : WORK_FILES_UNIQUE;
    }
    // saysRuns_ keeps a later "on" for a database from setting the limit to 1. If "on" came first,
    // this line overwrites its 1.
    void Runs(Words& words) {
        Watch().mostRuns = words.TakeNumber("how many at once");
        saysRuns_ = true;
    }
    void Priority(Words& words) { Watch().priority = words.TakeNumber("the priority", 1, 5); }
    void Delay(Words& words) { Watch().startDelay = words.TakeNumber<uint32_t>("milliseconds"); }
    // TakeUnit serves "every" as well and accepts days, so they have to be refused here.
    void Expire(Words& words) {
        Watch().expiry = words.TakeNumber("how long");
        const WatchSchedule::Unit unit = TakeUnit(words);
        if (unit == WatchSchedule::Unit::Days) throw Mistake("inputs expire after seconds, minutes or hours");
        Watch().expiryUnit = unit == WatchSchedule::Unit::Hours     ? WatchDefinition::Expiry::Hours
                             : unit == WatchSchedule::Unit::Minutes ? WatchDefinition::Expiry::Minutes
                                                                    : WatchDefinition::Expiry::Seconds;
    }
    // "pause at 100 20" sets pendingHigh to 100 and pendingLow to 20. Without the second number
    // pendingLow keeps its value.
    void Pause(Words& words) {
        words.Take("at");
        Watch().pendingHigh = words.TakeNumber<uint32_t>("how many wait");
        if (!words.AtEnd()) Watch().pendingLow = words.TakeNumber<uint32_t>("how few wait");
    }

    /// Triggers that pause tell of what is left only once runs have gone: too late for the due time.
    void CheckMarks() {
        const WatchDefinition& watch = Watch();
        if (watch.schedule.interval == 0 || watch.pendingHigh == 0) return;
        warning_ = "with \"pause at\" only about " + std::to_string(watch.pendingHigh) +
                   " files run each time; the others wait for the times after it";
    }

    void FailOn(Words& words) {
        constexpr uint32_t kAllWarnings = 0xFF;
        words.Take("on");
        if (!words.Take("warnings")) throw Mistake("only \"fail on warnings\" is known");
        Watch().options.dwFailFlags = kAllWarnings;
    }

    static WatchSchedule::Unit TakeUnit(Words& words) {
        constexpr std::pair<std::string_view, WatchSchedule::Unit> kUnits[] = {{"second", WatchSchedule::Unit::Seconds},
                                                                               {"minute", WatchSchedule::Unit::Minutes},
                                                                               {"hour", WatchSchedule::Unit::Hours},
                                                                               {"day", WatchSchedule::Unit::Days}};
        const std::string word = words.Next();
        for (const auto& [name, unit] : kUnits)
            if (word == name || word == std::string(name) + "s") return unit;
        throw Mistake("seconds, minutes, hours or days are missing");
    }
    /// "02:30" or "02:30:15".
    static void TakeTime(Words& words, uint16_t lastHour, uint16_t& hour, uint16_t& minute, uint16_t& second) {
        std::string time = words.Next();
        // With blanks for colons, Words can split the time: "02:30:15" gives 2, 30 and 15. parts
        // is a view of time, so time must not change from here on. Without seconds, second keeps
        // the value it had.
        std::ranges::replace(time, ':', ' ');
        Words parts(time);
        hour = parts.TakeNumber("the hour", 0, lastHour);
        minute = parts.TakeNumber("the minute", 0, kLastOfSixty);
        if (!parts.AtEnd()) second = parts.TakeNumber("the second", 0, kLastOfSixty);
    }

    static constexpr uint16_t kLastHour = 23, kLastOfSixty = 59;

    std::string folder_, warning_;
    std::vector<WatchedSystem> systems_;
    std::vector<std::string> names_;  ///< of the cards of the latest map
    // Points into the cards of a watch, so that vector must not grow while this is set. Null until
    // a map's first card line.
    WatchedCard* card_ = nullptr;
    bool saysRuns_ = false;  ///< of the latest map
};

int Fail(const std::string& text) {
    std::fprintf(stderr, "%s\n", text.c_str());
    return 1;
}

// The first mistake in the text returns 1 before WriteFileSafely is reached, so the target is not
// written. Warnings go to stderr and leave the exit code alone.
int Build(const std::string& source, const std::string& target) {
    std::error_code error;
    const std::optional<std::string> text = ReadTypedText(source, &error);
    if (!text) return Fail(source + ": " + error.message());
    Reader reader{std::string(SplitPath(std::string_view(source)).folder)};
    std::string_view rest = *text;
    for (int line = 1; !rest.empty(); ++line) {
        const size_t end = std::min(rest.find('\n'), rest.size());
        try {
            reader.Read(rest.substr(0, end));
            if (const std::string warning = reader.TakeWarning(); !warning.empty())
                std::fprintf(stderr, "%s:%d: warning: %s\n", source.c_str(), line, warning.c_str());
        } catch (const Mistake& mistake) {
            return Fail(source + ":" + std::to_string(line) + ": " + mistake.what());
        }
        // Takes the line break along: for "system A\nmap B" end is 8 and 9 characters go. A last
        // line without a break has end equal to the size, and the limit keeps the step within the
        // text.
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    if (const std::string clash = reader.FindClash(); !clash.empty()) return Fail(source + ": " + clash);
    if (const std::string slow = reader.FindSlowMap(); !slow.empty())
        std::fprintf(stderr,
                     "%s: warning: %s takes one arrival each time, the others wait for the times after it; with a line "
                     "\"together\" it takes all\n",
                     source.c_str(), slow.c_str());
    if (const std::string idle = reader.FindIdleMap(); !idle.empty())
        std::fprintf(stderr, "%s: warning: nothing starts %s: it needs a line \"on\" or \"every\"\n", source.c_str(),
                     idle.c_str());
    std::string tooLong;
    const std::vector<uint8_t> file = WriteSystemFile(reader.Systems(), &tooLong);
    // An empty result stands for two faults, and tooLong tells them apart.
    if (file.empty()) return Fail(source + ": " + (tooLong.empty() ? "it names no system" : "too long: " + tooLong));
    error = WriteFileSafely(target, file);
    return error ? Fail(target + ": " + error.message()) : 0;
}

}  // namespace

int main(int count, char** arguments) {
    if (count == 2 && std::string_view(arguments[1]) == "--help") {
        std::puts(kUsage);
        return 0;
    }
    if (count != 3) return Fail(kUsage);
    const auto path = [&](int i) { return AbsolutePath(arguments[i], CurrentFolder()); };
    return Build(path(1), path(2));
}
