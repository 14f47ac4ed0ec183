/*
 * Turns message numbers into texts, writes them to the log, counts them and tells a listener.
 * Report and its siblings go through Write, which ends in Tell. The listener is shared by all logs
 * of the process, while the counts belong to one log.
 */
#include "design/treesmith/maker/messages.h"

#include "host/files.h"
#include "host/immortal.h"
#include "host/process.h"
#include "textcodec/bundle.h"

namespace weft::treesmith {

namespace {

struct Listener {
    TreeMakerCallback callback = nullptr;
    void* data = nullptr;
};
Listener listener;

// Stops at 65535. If the counts wrapped to 0, Write would take the next message for the first and
// start the log anew.
void CountUp(uint16_t& count) {
    if (count != UINT16_MAX) ++count;
}

}  // namespace

std::string MessageText(const std::string& key) {
    static Immortal<TextSource> texts(std::string("ttmakerres"));
    return texts->GetUtf8(key);
}

MessageLog::MessageLog() : path_(JoinPath(HomeFolder(), "ttmaker.log")) {}

void MessageLog::Report(Message message, std::string_view what) {
    const std::string text = FormatTemplate(MessageText(std::to_string(message)), what.empty() ? field : what);
    // The first letter of a text gives its severity, W for a warning, and is cut off below. An
    // empty text counts as an error.
    const bool isError = !text.starts_with('W');
    Write(isError, FormatTemplate(MessageText(isError ? "ErrorReference" : "WarningReference"), message, line,
                                  std::string_view(text).substr(!text.empty())));
}

void MessageLog::ReportUnread(std::string_view text) {
    Write(true, std::string(text) + '\n');
}

void MessageLog::ReportForeignScript() {
    Write(true, "Invalid Type Tree Maker script!\n");
}

/// The first message of a run begins the log anew. It counts also when the log cannot be written.
void MessageLog::Write(bool isError, const std::string& text) {
    File(path_, errors_ == 0 && warnings_ == 0 ? FileMode::Create : FileMode::Append).Write(text);
    CountUp(isError ? errors_ : warnings_);
    Tell(text.c_str());
}

void MessageLog::Tell(const char* message) const {
    const TreeMakerProgress progress = {line, errors_, warnings_, message};
    if (listener.callback) listener.callback(&progress, listener.data);
}

}  // namespace weft::treesmith

void SetTreeMakerCallback(TreeMakerCallback callback, void* data) {
    weft::treesmith::listener = {callback, data};
}
