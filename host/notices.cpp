/*
 * Sends notices, questions and the go-on check of long work to replaceable hooks, or to the
 * terminal and the interrupt state when none is set. The hooks are shared by the process's
 * threads; a caller takes a shared hold on the function and runs it unlocked. PumpOfThread objects
 * form a chain of their own on each thread, which Pump asks before the process's hook.
 */
#include "host/notices.h"

#include <atomic>
#include <cstdio>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "host/immortal.h"
#include "host/process.h"

namespace weft {
namespace {

/// A function that any thread may replace while others call it.
template <class Function>
class Hook {
  public:
    void Set(Function function) {
        auto next = std::make_shared<Function>(std::move(function));
        // `next` is declared before the guard and so destroyed after it: the old function, swapped
        // into `next`, is let go when the lock is free again.
        std::lock_guard guard(lock_);
        isSet_ = *next != nullptr;
        function_.swap(next);
    }
    /// Null when there is none. Called without the lock, so that a hook may set hooks.
    std::shared_ptr<Function> Get() {
        if (!isSet_) return nullptr;
        std::lock_guard guard(lock_);
        // Looked at again under the lock, as the function may have been replaced since isSet_ was
        // read. The shared pointer keeps it alive during the call even if Set swaps it out.
        return function_ && *function_ ? function_ : nullptr;
    }

  private:
    std::mutex lock_;
    std::shared_ptr<Function> function_;
    std::atomic<bool> isSet_ = false;  // so that many threads need not take turns to find none
};

struct Hooks {
    Hook<NoticeHook> notice;
    Hook<QuestionHook> question;
    Hook<PumpHook> pump;
};

Hooks& All() {
    static Immortal<Hooks> hooks;
    return *hooks;
}

/// Texts name files and data from outside. Control characters in them, also those of U+0080 to U+009F, could change
/// what a terminal shows.
void DisarmControls(std::string& text) {
    constexpr uint8_t kDelete = 0x7F, kLead = 0xC2, kFirstLong = 0x80, kLastLong = 0x9F;
    const auto at = [&text](size_t i) { return i < text.size() ? static_cast<uint8_t>(text[i]) : uint8_t{0}; };
    for (size_t i = 0; i < text.size(); ++i) {
        const uint8_t c = at(i), next = at(i + 1);
        // A "\r" without "\n" would return to the start of the line and let later text cover what
        // was written.
        const bool isLayout = c == '\n' || c == '\t' || (c == '\r' && next == '\n');
        const bool isLong = c == kLead && next >= kFirstLong && next <= kLastLong;
        // U+009B is the bytes C2 9B: the first is erased and the second, now at `i`, becomes "?",
        // so one character gives one mark.
        if (isLong) text.erase(i, 1);
        if (isLong || c == kDelete || (c < ' ' && !isLayout)) text[i] = '?';
    }
}

void WriteError(std::string_view caption, std::string_view text, std::string_view end) {
    std::string line(caption);
    if (!caption.empty()) line += ": ";
    line.append(text).append(end);
    DisarmControls(line);
    std::fwrite(line.data(), 1, line.size(), stderr);
}

}  // namespace

void SetNoticeHook(NoticeHook hook) {
    All().notice.Set(std::move(hook));
}
void SetQuestionHook(QuestionHook hook) {
    All().question.Set(std::move(hook));
}
void SetPumpHook(PumpHook hook) {
    All().pump.Set(std::move(hook));
}

void Notify(std::string_view caption, std::string_view text) {
    if (auto hook = All().notice.Get()) return (*hook)(caption, text);
    WriteNotice(caption, text);
}

void WriteNotice(std::string_view caption, std::string_view text) {
    WriteError(caption, text, "\n");
}

bool Ask(std::string_view caption, std::string_view text, bool otherwise) {
    if (auto hook = All().question.Get()) return (*hook)(caption, text, otherwise);
    if (!IsTerminal(StandardStream::Input) || !IsTerminal(StandardStream::Error)) return otherwise;
    WriteError(caption, text, otherwise ? " [Y/n] " : " [y/N] ");
    int answer = std::getchar();
    // Reads away the rest of the line, so that the "es" of "yes" does not answer the next
    // question. An empty line or the end of input leaves `otherwise`.
    for (int rest = answer; rest != '\n' && rest != EOF;) rest = std::getchar();
    if (answer == 'y' || answer == 'Y') return true;
    return answer == 'n' || answer == 'N' ? false : otherwise;
}

namespace {
thread_local const PumpOfThread* pumpOfThread = nullptr;
}

// Members are set in the order of their declaration, so outer_ still sees the previous object
// before the exchange puts this one in its place.
PumpOfThread::PumpOfThread(PumpHook goesOn)
    : goesOn_(std::move(goesOn)), outer_(pumpOfThread), before_(std::exchange(pumpOfThread, this)) {}
// Here outer_ belongs to another thread and must outlive this object, while before_ is what this
// thread had.
PumpOfThread::PumpOfThread(const PumpOfThread* other) : outer_(other), before_(std::exchange(pumpOfThread, this)) {}
PumpOfThread::~PumpOfThread() {
    // Puts back what was there before, so nested objects must end in reverse order, on the thread
    // that made them.
    pumpOfThread = before_;
}
const PumpOfThread* PumpOfThread::Current() {
    return pumpOfThread;
}

bool Pump() {
    if (pumpOfThread && !pumpOfThread->GoesOn()) return false;
    if (auto hook = All().pump.Get()) return (*hook)();
    return !Interrupted();
}

}  // namespace weft
