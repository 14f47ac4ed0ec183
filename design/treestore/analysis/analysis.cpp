/*
 * Drives one analysis of a tree: it tells the caller's callback of progress and findings, and
 * writes the findings to a report file that opens at the first message. Tasks, items and messages
 * fill in one shared state record before each call. During the checks an answer of 0, or a failed
 * write, throws Stopped, which leaves the running check. Finish can still be called then: it adds
 * the last line, ignores a further stop and closes the report.
 */
#include "design/treestore/analysis/analysis.h"

#include <algorithm>

#include "design/treestore/tree/names.h"
#include "host/notices.h"
#include "host/paths.h"

namespace weft::treestore {

namespace {

enum Message : uint32_t {
    kUntitled = 1001,
    kNoReport = 1002,
    kNothingFound = 1100,
    kSomethingFound = 1101,
    kWasStopped = 1102,
    kTitleStopped = 1402,
    kTitleDone = 1403,
};

/// Longer lines are cut; their end stays.
constexpr size_t kMaxLine = 511;

uint16_t ToWord(size_t count) {
    return static_cast<uint16_t>(std::min<size_t>(count, UINT16_MAX));
}

std::string ReportPath(const Tree& tree) {
    constexpr std::string_view kExtension = ".dbe";
    if (tree.fileName.empty()) return MessageText(kUntitled) += kExtension;
    return WithExtension(tree.fileName, kExtension);
}

}  // namespace

Analysis::Analysis(Tree& analyzed, AnalyzeCallback callback, void* callbackData, uint16_t taskCount)
    : tree(analyzed), callback_(callback) {
    state_.pCallbackData = callbackData;
    state_.wTaskCount = taskCount;
    // Holds for the life of this object; the destructor ends it also when a check is left by an
    // exception.
    tree.isAnalyzing = true;
}

Analysis::~Analysis() {
    tree.isAnalyzing = false;
}

bool Analysis::Call() {
    return !callback_ || callback_(&state_) != 0;
}

void Analysis::Announce(uint32_t title) {
    // The state holds only a pointer, so the text must live in a member.
    title_ = WideMessageText(title);
    state_.lpszCurrentTask = title_.c_str();
    Call();
}

void Analysis::BeginTask(uint32_t title, size_t itemCount) {
    const bool isFirst = !state_.lpszCurrentTask;
    // The first task has number 0. It is known by the title still being null, so an Announce
    // before it makes it 1.
    state_.wCurTask += isFirst ? 0 : 1;
    state_.wCurItem = 0;
    state_.wItemCount = ToWord(itemCount);
    title_ = WideMessageText(title);
    state_.lpszCurrentTask = title_.c_str();
    if (!Call()) throw Stopped{};
}

void Analysis::ReachItem(size_t item) {
    state_.wCurItem = ToWord(item);
    if (!Call()) throw Stopped{};
}

std::vector<uint16_t> Analysis::TypesInOrder() const {
    std::vector<uint16_t> types, left = {0};
    std::vector<bool> visited(tree.types.Size());
    while (!left.empty()) {
        const uint16_t type = left.back();
        left.pop_back();
        // Keeps links that form a ring from being followed forever.
        if (visited[type]) continue;
        visited[type] = true;
        if (type != 0) types.push_back(type);
        const std::vector<uint16_t> children = tree.ChildrenOf(type);
        // Pushed backwards, so that the first child is taken next: a root with 1 and 2, where 1
        // has 3, gives 1, 3, 2.
        left.insert(left.end(), children.rbegin(), children.rend());
    }
    return types;
}

std::string Analysis::TypeName(Subject subject) const {
    return subject.typeHandle == 0 ? std::string() : ReversePathName(tree, subject.typeHandle - 1);
}

void Analysis::OpenReport() {
    const std::string path = ReportPath(tree);
    file_ = File(path, FileMode::Create);
    report_ = file_ ? Report::Open : Report::Failed;
    if (!file_) Notify(path, MessageText(kNoReport));
}

void Analysis::Write(uint32_t message, Subject subject, std::u16string text) {
    // One character is left for the line end, so 600 characters become 510 and the line feed.
    if (text.size() > kMaxLine) text = std::u16string(CutText(std::u16string_view(text), kMaxLine - 1)) + u'\n';
    if (report_ == Report::NotOpen) OpenReport();
    if (report_ == Report::Open && !file_.Write(ToUtf8(text))) {
        tree.lastError = kTreeErrorWrite;
        file_.Close();
        // A later Write, such as that of Finish, then passes the file by and only calls the
        // callback.
        report_ = Report::Failed;
        throw Stopped{};
    }
    state_.hType = subject.typeHandle;
    state_.wCompIndex = subject.componentHandle;
    state_.lpszError = text.c_str();
    state_.bError = IsAnalysisError(message);
    const bool goesOn = Call();
    // The text goes away with this call, so the pointer must not stay behind.
    state_.lpszError = nullptr;
    state_.hType = state_.wCompIndex = 0;
    if (!goesOn) throw Stopped{};
}

void Analysis::Finish(bool isStopped) {
    if (!isStopped) {
        state_.wCurTask = state_.wTaskCount;
        state_.wCurItem = state_.wItemCount;
    }
    Announce(isStopped ? kTitleStopped : kTitleDone);
    std::u16string end = WideMessageText(HasFindings() ? kSomethingFound : kNothingFound);
    if (isStopped) end.insert(0, WideMessageText(kWasStopped));
    try {
        Write(0, {}, std::move(end));
    } catch (const Stopped&) {
        // Nothing is left to stop.
    }
    if (report_ == Report::Open && !file_.Close()) tree.lastError = kTreeErrorWrite;
}

}  // namespace weft::treestore
