#include "adapters/common/options.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <set>

#include "adapters/common/trace_log.h"
#include "formats/adapter_words.h"
#include "host/texts.h"

namespace weft::adapters {
namespace {

using Table = std::vector<OptionEntry>;

constexpr std::string_view kAttached = "~~~";
constexpr std::string_view kEndOfSubOptions = "-i";

/// False when a tag has no end, which ends the reading.
bool ReadTags(std::string_view text, std::vector<std::string>& words) {
    for (size_t open = 0; (open = text.find('<', open)) != text.npos;) {
        const size_t close = text.find('>', open);
        if (close == text.npos) return false;
        std::string_view name = text.substr(open + 1, close - open - 1);
        open = close + 1;
        const bool isEmpty = name.ends_with('/');
        if (isEmpty) name.remove_suffix(1);
        words.push_back("-" + std::string(name));
        if (isEmpty) continue;

        const std::string endTag = "</" + std::string(name) + ">";
        const size_t end = FindFolded(text, endTag, open);
        if (end == text.npos) return false;
        const std::string_view content = text.substr(open, end - open);
        if (content.find('<') == content.npos) {
            if (!content.empty()) words.emplace_back(content);
        } else if (!ReadTags(content, words)) {
            return false;
        }
        open = end + endTag.size();
    }
    return true;
}

std::string_view WithoutDash(std::string_view name) {
    return name.starts_with('-') ? name.substr(1) : name;
}

struct Match {
    std::optional<std::string> attached;
    std::vector<const OptionEntry*> subOptions;
};

std::optional<std::string> AttachedValue(std::string_view word, std::string_view name) {
    if (!name.ends_with(kAttached)) return std::nullopt;
    name.remove_suffix(kAttached.size());
    if (word.size() <= name.size() || !EqualFolded(word.substr(0, name.size()), name)) return std::nullopt;
    return std::string(word.substr(name.size()));
}

/// The option's name with names of its sub-options behind it, taken off from the end: "-tv9".
std::optional<Match> MatchCombined(std::string_view word, const OptionEntry& entry) {
    Match match;
    const auto endsIn = [&word](std::string_view name) {
        name = WithoutDash(name);
        if (name.empty() || word.size() <= name.size()) return false;
        return EqualFolded(word.substr(word.size() - name.size()), name);
    };
    while (!EqualFolded(word, entry.name) && !EqualFolded(word, entry.shortName)) {
        const auto sub = std::ranges::find_if(entry.subOptions, [&](const OptionEntry& option) {
            return endsIn(option.name) || endsIn(option.shortName);
        });
        if (sub == entry.subOptions.end()) return std::nullopt;
        match.subOptions.push_back(&*sub);
        word.remove_suffix(WithoutDash(endsIn(sub->name) ? sub->name : sub->shortName).size());
    }
    return match;
}

std::optional<Match> MatchEntry(std::string_view word, const OptionEntry& entry) {
    if (EqualFolded(word, entry.name)) return Match{};
    if (!entry.shortName.empty() && EqualFolded(word, entry.shortName)) return Match{};
    for (std::string_view name : {entry.name, entry.shortName})
        if (std::optional<std::string> value = AttachedValue(word, name)) return Match{std::move(value), {}};
    return entry.subOptions.empty() ? std::nullopt : MatchCombined(word, entry);
}

int32_t NumberOf(const std::string& value, const OptionEntry& entry) {
    for (const OptionChoice& choice : entry.choices)
        if (EqualFolded(choice.name, value)) return choice.number;
    int32_t number = 0;
    if (entry.choices.empty()) std::from_chars(value.data(), value.data() + value.size(), number);
    return number;
}

class Parser {
  public:
    Parser(std::vector<std::string> words, const Table& table) : words_(std::move(words)), table_(table) {}

    void Parse() {
        while (next_ < words_.size())
            if (!TakeOption(table_)) TakePositional();
    }

    void Store(const OptionEntry& entry, const std::string& value) {
        const bool isFirst = seen_.insert(&entry).second;
        if (auto* text = std::get_if<std::string*>(&entry.value)) **text = value;
        if (auto* number = std::get_if<int32_t*>(&entry.value)) **number = NumberOf(value, entry);
        if (auto* list = std::get_if<std::vector<std::string>*>(&entry.value)) {
            if (isFirst) (*list)->clear();
            (*list)->push_back(value);
        }
    }

  private:
    bool TakeOption(const Table& options) {
        const std::string& word = words_[next_];
        if (word.size() < 2 || word[0] != '-') return false;
        for (const OptionEntry& entry : options) {
            std::optional<Match> match = MatchEntry(word, entry);
            if (!match) continue;
            ++next_;
            for (const OptionEntry* sub : match->subOptions)
                if (sub->given) *sub->given = true;
            TakeSubOptions(entry);
            if (entry.given) *entry.given = true;
            TakeValue(entry, match->attached);
            return true;
        }
        return false;
    }

    void TakeSubOptions(const OptionEntry& entry) {
        if (entry.subOptions.empty()) return;
        while (next_ < words_.size() && !EqualFolded(words_[next_], kEndOfSubOptions))
            if (!TakeOption(entry.subOptions)) return;
    }

    void TakeValue(const OptionEntry& entry, const std::optional<std::string>& attached) {
        if (std::holds_alternative<std::monostate>(entry.value)) return;
        if (attached) return Store(entry, *attached);
        if (next_ == words_.size() || words_[next_].empty()) return;
        if (entry.given && words_[next_][0] == '-') return;
        Store(entry, words_[next_++]);
    }

    void TakePositional() {
        const std::string& word = words_[next_++];
        const auto entry = std::ranges::find(table_, kPositionalWords, &OptionEntry::name);
        if (entry == table_.end()) return;
        if (entry->given) *entry->given = true;
        auto* text = std::get_if<std::string*>(&entry->value);
        const bool isFirst = !seen_.contains(&*entry);
        Store(*entry, text && !isFirst ? **text + " " + word : word);
    }

    std::vector<std::string> words_;
    const Table& table_;
    size_t next_ = 0;
    std::set<const OptionEntry*> seen_;
};

struct RestOption {
    const OptionEntry* entry = nullptr;
    size_t start = 0, valueStart = 0;
};

/// The first option that takes the rest of the text; it stands between blanks, outside quotes.
RestOption FindRest(std::string_view text, const Table& table) {
    for (size_t at = 0; (at = text.find_first_not_of(' ', at)) != text.npos;) {
        if (IsQuote(text[at])) {
            at = ReadQuoted(text, at).end;
            continue;
        }
        const size_t end = text.find(' ', at);
        if (end == text.npos) break;
        const std::string_view word = text.substr(at, end - at);
        for (const OptionEntry& entry : table)
            if (entry.takesRest && (word == entry.name || (word.size() > 1 && word == entry.shortName)))
                return {&entry, at, end + 1};
        at = end;
    }
    return {};
}

/// The one before it writes to the same places, as "-debug" does behind "-trace".
bool IsAlias(const Table& table, size_t index) {
    return index > 0 && table[index].given == table[index - 1].given && table[index].value == table[index - 1].value;
}

std::string_view ListedName(std::string_view name) {
    return WithoutDash(name.substr(0, name.find(kAttached)));
}

/// An option without a flag is given when it has a value.
bool IsGiven(const OptionEntry& entry) {
    if (entry.given) return *entry.given;
    if (auto* text = std::get_if<std::string*>(&entry.value)) return !(*text)->empty();
    if (auto* list = std::get_if<std::vector<std::string>*>(&entry.value)) return !(*list)->empty();
    if (auto* number = std::get_if<int32_t*>(&entry.value)) return **number != 0;
    return false;
}

/// `option` is that of a table of sub-options.
void CollectGiven(const Table& table, std::vector<std::string_view>& names, const OptionEntry* option = nullptr) {
    for (size_t i = 0; i < table.size(); ++i) {
        const OptionEntry& entry = table[i];
        if (!IsGiven(entry) || entry.name == kPositionalWords || IsAlias(table, i)) continue;
        if (option && !entry.given && entry.value == option->value) continue;  // the option's own value
        names.push_back(ListedName(entry.name));
        CollectGiven(entry.subOptions, names, &entry);
    }
}

constexpr size_t kHelpColumn = 20;

std::string Padded(std::string text) {
    text.resize(std::max(text.size(), kHelpColumn), ' ');
    return text;
}

}  // namespace

void ResetOptions(const Table& table) {
    for (const OptionEntry& entry : table) {
        if (entry.given) *entry.given = false;
        if (auto* text = std::get_if<std::string*>(&entry.value)) (*text)->clear();
        if (auto* list = std::get_if<std::vector<std::string>*>(&entry.value)) (*list)->clear();
        if (auto* number = std::get_if<int32_t*>(&entry.value)) **number = 0;
        ResetOptions(entry.subOptions);
    }
}

size_t ParseOptions(std::string_view text, const Table& table) {
    const RestOption rest = FindRest(text, table);
    const std::string restValue(rest.entry ? text.substr(rest.valueStart) : std::string_view());
    if (rest.entry) text = text.substr(0, rest.start);

    std::vector<std::string> words;
    const size_t first = text.find_first_not_of(' ');
    if (first != text.npos && text[first] == '<') {
        ReadTags(text, words);
    } else {
        words = AdapterWords(text);
    }
    const size_t count = words.size();
    Parser parser(std::move(words), table);
    parser.Parse();
    if (rest.entry) {
        if (rest.entry->given) *rest.entry->given = true;
        parser.Store(*rest.entry, restValue);
    }
    return count;
}

std::string BuildHelpText(const Table& table) {
    constexpr int kFirstLine = 39, kNextLine = 36, kBrackets = 3;
    std::string text;
    for (const OptionEntry& entry : table) {
        if (entry.help.empty()) continue;
        std::string shortForms(entry.shortName.empty() ? entry.name : entry.shortName);
        std::string help(entry.help);
        int room = kFirstLine - static_cast<int>(entry.help.size());
        for (const OptionEntry& sub : entry.subOptions) {
            if (sub.help.empty()) continue;
            shortForms.append("[").append(WithoutDash(sub.shortName.empty() ? sub.name : sub.shortName)).append("]");
            room -= static_cast<int>(sub.help.size()) + kBrackets;
            if (room <= 0) {
                help.append("\n").append(kFirstLine, ' ');
                room = kNextLine - static_cast<int>(sub.help.size());
            }
            help.append(" [").append(sub.help).append("]");
        }
        text += Padded(std::string(ListedName(entry.name).substr(0, kHelpColumn))) + Padded(std::move(shortForms)) +
                help + "\n";
    }
    return text;
}

void TraceOptionsUsed(TraceLog& trace, const Table& table) {
    constexpr size_t kLineRoom = 512;
    std::vector<std::string_view> names;
    CollectGiven(table, names);
    std::string line = "Options used: ";
    for (size_t i = 0; i < names.size(); ++i) {
        if (line.size() + names[i].size() + 1 > kLineRoom) {
            trace.Write(TraceLevel::Normal, line);
            line = " ";
        }
        line += names[i];
        if (i + 1 < names.size()) line += ",";
    }
    trace.Write(TraceLevel::Normal, line);
}

}  // namespace weft::adapters
