#include "design/mapcheck/card_files.h"

#include <map>

#include "design/compiler/model/map_sources.h"
#include "formats/adapters.h"
#include "formats/calls/card_info.h"
#include "host/paths.h"
#include "host/system_codepage.h"

namespace weft::mapcheck {
namespace {

class CardFiles {
  public:
    CardFiles(const MapPlace& map, const std::u16string& name, const std::function<void(Finding)>& report)
        : folder_(SplitPath(std::string_view(ToUtf8(map.source->path))).folder), map_(name), report_(report) {}

    void Check(const SourceCardEx& card, bool isInput) {
        CheckRoom(card);
        if (card.byIOType != kAdapterFile) return;
        if (TextView(card.lpszFileName).empty()) {
            Report(Message::NoFile, card, FormatTemplate(Text("NoFile"), TextView(card.lpszName)));
        } else if (!isInput) {
            CheckWriters(card);
        }
    }

  private:
    /// Whoever runs the map has its cards in records with so much room.
    void CheckRoom(const SourceCardEx& card) {
        constexpr size_t kRoom = CARDINFO_FILE_NAME_SIZE - 1;
        const size_t size = Utf16ToSystemText(TextView(card.lpszFileName)).size();
        if (size > kRoom) Report(Message::BadCard, card, FormatTemplate(Text("LongCommand"), size, kRoom));
    }

    /// What is appended, or written only where there are data, may be meant for one file.
    void CheckWriters(const SourceCardEx& card) {
        const std::u16string name(TextView(card.lpszName)), file(TextView(card.lpszFileName));
        if (card.wMapSuccessAction != OnSuccess::Keep || file.starts_with(u"/dev/")) return;
        const auto [writer, isFirst] = writers_.emplace(AbsolutePath(ToUtf8(file), folder_), name);
        if (!isFirst)
            Report(Message::SameFile, card, FormatTemplate(Text("SameFile"), writer->second, name, file),
                   writer->second);
    }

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

}  // namespace

void CheckCardFiles(const MapPlace& map, const std::u16string& name, const std::function<void(Finding)>& report) {
    CardFiles files(map, name, report);
    for (const bool isInput : {true, false}) {
        for (uint16_t i = 1;; ++i) {
            compiler::Owned<SourceCardEx> card;
            if (!(isInput ? GetInputCardEx : GetOutputCardEx)(map.source->handle, map.number, i, &card)) break;
            files.Check(card, isInput);
        }
    }
}

}  // namespace weft::mapcheck
