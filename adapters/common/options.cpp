#include "adapters/common/options.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <set>
#include <utility>

#include "adapters/common/trace_log.h"
#include "formats/adapter_words.h"
#include "formats/adapters.h"
#include "formats/sealed_values.h"
#include "host/similar_names.h"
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

/// What would end a URL, begin its type or stand for several names is a part of the value. So is "%20" in a name:
/// server and login may come encoded.
std::string OpenedUrl(std::string_view word) {
    return Opened(word, [](const std::string& value, std::string_view before) {
        constexpr std::string_view kEncoded = " #;*?[{%", kDigits = "0123456789ABCDEF", kScheme = "://";
        constexpr char kDelete = 0x7F;
        const size_t scheme = before.find(kScheme);
        const bool isName = scheme != before.npos && before.find('/', scheme + kScheme.size()) != before.npos;
        std::string url;
        for (const char c : value) {
            const auto byte = static_cast<uint8_t>(c);
            const bool isOwn = c == '%' && !isName;
            if (!isOwn && (byte < ' ' || c == kDelete || kEncoded.find(c) != kEncoded.npos)) {
                url.append({'%', kDigits[byte >> 4], kDigits[byte & 0xF]});
            } else {
                url += c;
            }
        }
        return url;
    });
}

int32_t NumberOf(const std::string& value, const OptionEntry& entry) {
    for (const OptionChoice& choice : entry.choices)
        if (EqualFolded(choice.name, value)) return choice.number;
    int32_t number = 0;
    if (entry.choices.empty()) std::from_chars(value.data(), value.data() + value.size(), number);
    return number;
}

std::string_view ListedName(std::string_view name) {
    return WithoutDash(name.substr(0, name.find(kAttached)));
}

/// The options that the word may have been meant to be, also those that name a second adapter.
std::string OptionsLike(std::string_view word, const Table& table) {
    constexpr size_t kShortest = 4;
    std::vector<std::string_view> known = {"-ENCODE PGP(...)", "-DECODE PGP(...)", "-TRANSPORT FTP(...)"};
    for (const OptionEntry& entry : table) known.push_back(entry.name.substr(0, entry.name.find(kAttached)));
    std::string names;
    for (const std::string_view name : known) {
        const std::string_view option = name.substr(0, name.find(' '));
        if (option.size() >= kShortest && word.size() >= kShortest && IsLike(word, option))
            names.append(names.empty() ? "" : ", ").append(name);
    }
    return names;
}

class Parser {
  public:
    Parser(std::vector<std::string> words, const Table& table) : words_(std::move(words)), table_(table) {}

    /// Why not all words were taken, of the first such word; empty when they were.
    std::string Parse() {
        std::string fault;
        while (next_ < words_.size()) {
            if (TakeOption(table_) || (behind_ && TakeOption(behind_->subOptions)) || TakePositional()) continue;
            const bool isNothing = IsEmptyValue(words_[next_]) && next_ != missingNumber_;
            if (fault.empty() && !isNothing) fault = WhyNot(next_);
            ++next_;
        }
        const bool isExtra = positional_ && positional_->unless && !positional_->unless->empty();
        return isExtra ? WhyNot(firstPositional_) : fault;
    }

    void Store(const OptionEntry& entry, const std::string& word) {
        const std::string value = entry.form == ValueForm::Command ? word
                                  : entry.form == ValueForm::Url   ? OpenedUrl(word)
                                                                   : Opened(word);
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
            if (&options == &table_) behind_ = &entry;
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
        const bool isNumber = std::holds_alternative<int32_t*>(entry.value);
        if (isNumber && Opened(words_[next_]).empty()) {  // a value that is missing is told, and not 0
            missingNumber_ = next_;
            return;
        }
        if (entry.given && words_[next_][0] == '-') return;
        Store(entry, words_[next_++]);
    }

    bool TakePositional() {
        const auto entry = std::ranges::find(table_, kPositionalWords, &OptionEntry::name);
        if (entry == table_.end()) return false;
        if (!positional_ && !IsEmptyValue(words_[next_])) {
            positional_ = &*entry;
            firstPositional_ = next_;
        }
        behind_ = nullptr;
        const std::string& word = words_[next_++];
        if (entry->given) *entry->given = true;
        auto* text = std::get_if<std::string*>(&entry->value);
        const bool isFirst = !seen_.contains(&*entry);
        Store(*entry, text && !isFirst ? **text + " " + word : word);
        return true;
    }

    /// Short enough for callers with little room. A word behind a password may be its rest.
    std::string WhyNot(size_t at) const {
        constexpr size_t kLongestShown = 30;
        const std::string& word = words_[at];
        const std::string before = at > 1 ? words_[at - 2] + " " + words_[at - 1] : "", whole = Opened(word);
        const bool endsLogin = whole.find('@') != whole.npos && whole.find("//") == whole.npos;
        const std::string masked = endsLogin || EndsInSecret(before) ? "***" : GetAdptMaskedCmd(whole);
        const std::string shown(CutText(masked, kLongestShown));
        if (SealedBeginning(word) != 0 && whole.starts_with('-'))
            return "'" + shown + "' is a value: options in a value stand in front of the command";
        if (word.size() > 1 && word[0] == '-') {
            const std::string others = OptionsLike(word, table_);
            if (!others.empty()) return "There is no option " + shown + ", but " + others;
        }
        return "No option takes '" + shown + "'. Values with blanks stand in quotes: \"a b\"";
    }

    std::vector<std::string> words_;
    const Table& table_;
    size_t next_ = 0, firstPositional_ = 0;
    std::optional<size_t> missingNumber_;
    const OptionEntry* positional_ = nullptr;
    const OptionEntry* behind_ = nullptr;  ///< the option that the next word follows
    std::set<const OptionEntry*> seen_;
};

struct RestOption {
    const OptionEntry* entry = nullptr;
    size_t start = 0, valueStart = 0;
};

/// The first option that takes the rest of the text; it stands outside quotes.
RestOption FindRest(std::string_view text, const Table& table) {
    for (std::optional<AdapterWord> word; (word = NextAdapterWord(text, word ? word->end : 0));) {
        if (word->isQuoted || word->end == text.size()) continue;
        for (const OptionEntry& entry : table)
            if (entry.takesRest &&
                (word->text == entry.name || (word->text.size() > 1 && word->text == entry.shortName)))
                return {&entry, word->begin, word->end + 1};
    }
    return {};
}

/// The one before it writes to the same places, as "-debug" does behind "-trace".
bool IsAlias(const Table& table, size_t index) {
    return index > 0 && table[index].given == table[index - 1].given && table[index].value == table[index - 1].value;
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

std::string ParseOptions(std::string_view text, const Table& table) {
    const RestOption rest = FindRest(text, table);
    const std::string restValue(rest.entry ? text.substr(rest.valueStart) : std::string_view());
    if (rest.entry) text = text.substr(0, rest.start);

    std::vector<std::string> words;
    const size_t first = text.find_first_not_of(kCommandBlanks);
    if (first != text.npos && text[first] == '<') {
        ReadTags(text, words);
    } else {
        words = AdapterWords(text);
    }
    Parser parser(std::move(words), table);
    std::string fault = parser.Parse();
    if (rest.entry) {
        if (rest.entry->given) *rest.entry->given = true;
        parser.Store(*rest.entry, restValue);
    }
    return fault;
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
