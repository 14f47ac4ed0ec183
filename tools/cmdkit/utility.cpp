/*
 * Reads the command line of a console tool in two passes. CollectOptions first notes which known
 * options are given, then ParseCommandOptions applies them from left to right, so that a rule
 * about two options holds whichever comes first. Both passes share words_ and given_, and next_
 * lets StartLog take the log's name out of the words still to be read. A tool supplies its texts,
 * its test of the source and, if need be, more options through virtual methods.
 */
#include "tools/cmdkit/utility.h"

#include <algorithm>
#include <cstdio>

#include "host/paths.h"
#include "host/process.h"
#include "host/product.h"
#include "host/texts.h"
#include "textcodec/bundle.h"

using namespace weft;

namespace {

/// Options that say nothing without a log, and the text that tells so.
constexpr struct {
    unsigned id;
    const char* fault;
} kLogDetails[] = {{kOptionFail, "OptionNotValidFail"},
                   {kOptionVerbose, "OptionNotValidVerbose"},
                   {kOptionAppend, "OptionNotValidAppend"}};

void Print(const std::string& text) {
    std::printf("\n%s\n", text.c_str());
}

}  // namespace

std::string CUtility::GetStringFromID(const std::string& key) {
    // Made at the first call and kept, so later texts come from the same source.
    static const TextSource texts("cmdkitRes");
    return texts.GetUtf8(key);
}

// Help also gives 1, as any result but 0 ends the tool. The options have to be loaded before
// CollectOptions, which looks them up.
int CUtility::InitalizeUtility(const std::vector<std::string>& words) {
    if (words.empty() || words[0] == "--help") {
        Print(FormatTemplate(UsageText(), kProductFullLabel));
        return 1;
    }
    LoadAllCommandOptions();
    source_ = AbsolutePath(std::string_view(words[0]), CurrentFolder());
    if (!IsValidSourceFile(source_)) {
        std::printf("%s\n", InvalidSourceText().c_str());
        return 1;
    }
    return CollectOptions(words) && ParseCommandOptions() ? 0 : 1;
}

void CUtility::LoadAllCommandOptions() {
    AddOption("-LOG", kOptionLog);
    AddOption("-FAIL", kOptionFail);
    AddOption("-VERBOSE", kOptionVerbose);
    AddOption("-APPEND", kOptionAppend);
    AddOption("-NOLOG", kOptionNoLog);
}

const CCommandInfo* CUtility::FindKnown(std::string_view word) const {
    const auto found =
        std::ranges::find_if(known_, [word](const CCommandInfo& option) { return EqualFolded(option.text, word); });
    return found == known_.end() ? nullptr : &*found;
}

bool CUtility::IsGiven(unsigned id) const {
    return std::ranges::find(given_, id, &CCommandInfo::id) != given_.end();
}

int CUtility::GetCommandInfoValue(unsigned id) const {
    const auto found = std::ranges::find(given_, id, &CCommandInfo::id);
    return found == given_.end() ? 0 : found->value;
}

// Passes over unknown words, since one may be the name of the log; ParseCommandOptions refuses
// those that are left. Repeats are found by id, so two names of one option clash as well.
bool CUtility::CollectOptions(const std::vector<std::string>& words) {
    words_.assign(words.begin() + 1, words.end());
    for (const std::string& word : words_) {
        const CCommandInfo* option = FindKnown(word);
        if (!option) continue;
        if (IsGiven(option->id)) {
            Print(FormatTemplate(GetStringFromID("MultiCommandError"), option->text));
            return false;
        }
        given_.push_back(*option);
    }
    return true;
}

bool CUtility::ParseCommandOptions() {
    while (next_ < words_.size()) {
        const std::string& word = words_[next_++];
        const CCommandInfo* option = FindKnown(word);
        if (!option) {
            Print(FormatTemplate(GetStringFromID("OptionNotValid"), word));
            return false;
        }
        // The search cannot miss: CollectOptions has put each known word of the line into given_.
        if (!SetCommandOptionInfo(*std::ranges::find(given_, option->id, &CCommandInfo::id))) return false;
    }
    return true;
}

// "-FAIL", "-VERBOSE" and "-APPEND" need "-LOG" somewhere on the line, and "-NOLOG" bears none of
// the four. An option that passes gets the value 1, except "-LOG", which returns with StartLog's
// result.
bool CUtility::SetCommandOptionInfo(CCommandInfo& option) {
    if (option.id == kOptionLog) return StartLog();
    if (option.id == kOptionNoLog) {
        log_.EnableLogging(false);
        for (unsigned other : {kOptionLog, kOptionFail, kOptionVerbose, kOptionAppend}) {
            if (!IsGiven(other)) continue;
            PrintErrorMsg("OptionNotValidNoLog");
            return false;
        }
    }
    for (const auto& detail : kLogDetails) {
        if (option.id != detail.id || IsGiven(kOptionLog)) continue;
        PrintErrorMsg(detail.fault);
        return false;
    }
    option.value = 1;
    return true;
}

bool CUtility::StartLog() {
    if (IsGiven(kOptionNoLog)) {
        PrintErrorMsg("OptionNotValidLogCommand");
        return false;
    }
    // The next word is the log's name unless it starts with a dash. Moving next_ past it keeps
    // ParseCommandOptions from refusing it as an unknown option.
    const bool isNamed = next_ < words_.size() && !words_[next_].starts_with('-');
    if (log_.CreateLogFile(LogPath(isNamed ? words_[next_++] : std::string()), IsGiven(kOptionAppend))) return true;
    PrintErrorMsg("OptionNotValidLog");
    return false;
}

std::string CUtility::LogPath(const std::string& given) const {
    const PathParts source = SplitPath(std::string_view(source_));
    const std::string base(source.base);
    if (given.empty()) return std::string(source.folder) + base + LogSuffix();
    if (given == ".") return JoinPath(CurrentFolder(), base + LogSuffix());
    std::string path = AbsolutePath(std::string_view(given), CurrentFolder());
    if (FolderExists(path)) return JoinPath(path, base + LogSuffix());
    const size_t star = path.rfind('*');
    return star == path.npos ? path : path.replace(star, 1, base) + LogSuffix();
}

void CUtility::PrintErrorMsg(const std::string& key) const {
    Print(GetStringFromID(key));
}

std::string CUtility::GetHeaderString(const std::string& toolName) const {
    return GetStringFromID("OptionUtility") + toolName + GetStringFromID("OptionVersion") + kProductFullLabel;
}
