/*
 * Finds output files that would be written twice, and cards whose file name is missing or too
 * long. FilesOfRule reads a rule's records and collects the files that its PUT and RUN calls name
 * in plain literals. CheckCardFiles then walks the input and output cards of one map, noting which
 * card writes which file, and holds the collected files against those notes. Paths are made
 * absolute from the map's folder before they are compared, so different spellings of one place can
 * meet.
 */
#include "design/mapcheck/card_files.h"

#include <map>

#include "design/compiler/model/map_sources.h"
#include "formats/adapters.h"
#include "formats/calls/card_info.h"
#include "formats/rule_code.h"
#include "host/paths.h"
#include "host/system_codepage.h"

namespace weft::mapcheck {
namespace {

// Lives for one CheckCardFiles call: the map's name and the reporter are held by reference.
class CardFiles {
  public:
    // `folder_` is a string of its own because the path it is cut from is a temporary.
    CardFiles(const MapPlace& map, const std::u16string& name, const std::function<void(Finding)>& report)
        : folder_(SplitPath(std::string_view(ToUtf8(map.source->path))).folder), map_(name), report_(report) {}

    // The length is checked for any adapter, the rest for files alone. Inputs never enter
    // `writers_`, so reading a file that is also written is not reported.
    void Check(const SourceCardEx& card, bool isInput) {
        CheckRoom(card);
        if (card.byIOType != kAdapterFile) return;
        if (TextView(card.lpszFileName).empty()) {
            Report(Message::NoFile, card, FormatTemplate(Text("NoFile"), TextView(card.lpszName)));
        } else if (!isInput) {
            CheckWriters(card);
        }
    }

    /// Once all cards are checked.
    void Check(const FileOfRule& file) {
        // Looked up by the same absolute form under which CheckWriters entered the cards.
        const auto writer = writers_.find(AbsolutePath(ToUtf8(file.path), folder_));
        if (writer == writers_.end()) return;
        // The place must already name the map and the object, which the text below uses;
        // FilesOfRule fills in just the passage.
        Finding finding = file.place;
        finding.message = Message::RuleWritesTarget;
        finding.text = FormatTemplate(Text(Message::RuleWritesTarget), finding.map, finding.object, writer->second);
        finding.name = file.function;
        finding.reason = FormatTemplate(Text("RuleWritesTarget"), file.function, writer->second, file.path);
        report_(std::move(finding));
    }

  private:
    /// Whoever runs the map has its cards in records with so much room.
    void CheckRoom(const SourceCardEx& card) {
        // One less than the field, for the terminating zero.
        constexpr size_t kRoom = CARDINFO_FILE_NAME_SIZE - 1;
        // Measured in the system's code page and not in UTF-16 units, as one character may take
        // several bytes there.
        const size_t size = Utf16ToSystemText(TextView(card.lpszFileName)).size();
        if (size > kRoom) Report(Message::BadCard, card, FormatTemplate(Text("LongCommand"), size, kRoom));
    }

    /// What is appended, or written only where there are data, may be meant for one file.
    void CheckWriters(const SourceCardEx& card) {
        const std::u16string name(TextView(card.lpszName)), file(TextView(card.lpszFileName));
        // Files under /dev/ are no ordinary files, so several cards may name the same one.
        if (card.wMapSuccessAction != OnSuccess::Keep || file.starts_with(u"/dev/")) return;
        // emplace keeps the first card: when three write one file, the second and the third are
        // each reported against the first.
        const auto [writer, isFirst] = writers_.emplace(AbsolutePath(ToUtf8(file), folder_), name);
        if (!isFirst)
            Report(Message::SameFile, card, FormatTemplate(Text("SameFile"), writer->second, name, file),
                   writer->second);
    }

    // `values` fill the places of the message text after the map and the card.
    template <class... Values>
    void Report(Message message, const SourceCardEx& card, std::u16string reason, const Values&... values) {
        const std::u16string name(TextView(card.lpszName));
        report_({.message = message,
                 .text = FormatTemplate(Text(message), map_, name, values...),
                 .object = name,
                 .reason = std::move(reason)});
    }

    const std::string folder_;
    const std::u16string& map_;
    const std::function<void(Finding)>& report_;
    std::map<std::string, std::u16string> writers_;  ///< cards by the file that they write
};

/// Of a command line such as "-IE1 x -OF1 'day.txt'". What is appended is no matter.
std::vector<std::u16string> TargetsIn(std::u16string_view options) {
    constexpr std::u16string_view kTarget = u"-OF";
    std::vector<std::u16string> targets;
    for (size_t at = 0; (at = options.find(kTarget, at)) != options.npos;) {
        // Steps over the card's number. When the options end with it, the search gives npos, and
        // min turns that into the end of the text.
        at = std::min(options.find_first_not_of(u"0123456789", at + kTarget.size()), options.size());
        const size_t begin = options.find_first_not_of(u' ', at);
        // Nothing follows, or something other than a blank stands right behind the number, so this
        // is no plain target.
        if (begin == options.npos || begin == at) continue;
        const bool isQuoted = options[begin] == '\'' || options[begin] == '"';
        const std::u16string_view rest = options.substr(begin + isQuoted);
        // Runs to the same quote or, unquoted, to the next blank; without an end it takes the
        // rest. "-OF1 'day.txt' -OF2 b" gives day.txt and b.
        targets.emplace_back(rest.substr(0, rest.find(isQuoted ? options[begin] : u' ')));
    }
    return targets;
}

}  // namespace

std::vector<FileOfRule> FilesOfRule(const RuleText& rule) {
    std::vector<FileOfRule> files;
    const auto add = [&](const std::u16string& function, std::u16string path) {
        files.push_back({function, std::move(path), {.passage = rule.Find(function)}});
    };
    RuleReader in(rule.Value());
    while (const std::optional<RuleRecord> record = in.Next()) {
        if (!record->Is(Opcode::PutOp) && !record->Is(Opcode::RunOp)) continue;
        // A copy reads ahead, so the loop still comes to the records inside the arguments and
        // finds calls nested there.
        RuleReader arguments = in;
        const std::optional<RuleRecord> first = arguments.Next(), second = arguments.Peek();
        // Only two literals tell the file for sure; a name that is put together at run time is
        // passed over.
        if (!first || !first->Is(Opcode::StringLiteral) || !second || !second->Is(Opcode::StringLiteral)) continue;
        const std::u16string callee = WideRuleText(first->data), text = WideRuleText(second->data);
        if (record->Is(Opcode::RunOp)) {
            // Files lie beside the map that names them.
            const std::u16string_view folder = SplitPath(std::u16string_view(callee)).folder;
            // RUN of maps/x with "-OF1 out.txt" gives maps/out.txt; an absolute target stays as it
            // is.
            for (const std::u16string& target : TargetsIn(text))
                add(u"RUN", IsAbsolutePath(target) ? target : std::u16string(folder) + target);
        } else if (GetAdptFromString(ToUtf8(callee)) == kAdapterFile) {
            add(u"PUT", text);
        }
    }
    return files;
}

void CheckCardFiles(const MapPlace& map, const std::u16string& name, std::span<const FileOfRule> written,
                    const std::function<void(Finding)>& report) {
    CardFiles files(map, name, report);
    for (const bool isInput : {true, false}) {
        for (uint16_t i = 1;; ++i) {
            compiler::Owned<SourceCardEx> card;
            if (!(isInput ? GetInputCardEx : GetOutputCardEx)(map.source->handle, map.number, i, &card)) break;
            files.Check(card, isInput);
        }
    }
    // Has to come after both loops, when `writers_` holds all the output cards that count.
    for (const FileOfRule& file : written) files.Check(file);
}

}  // namespace weft::mapcheck
