// What the system wants to tell or ask a person, and how long work stays interruptible.
//
// Each hook belongs to the process. An empty function brings back what holds without one.
#pragma once

#include <functional>
#include <string_view>

namespace weft {

/// Without a hook a notice is a line on standard error. Never waits for anyone.
using NoticeHook = std::function<void(std::string_view caption, std::string_view text)>;
void SetNoticeHook(NoticeHook hook);
void Notify(std::string_view caption, std::string_view text);
/// What Notify does without a hook.
void WriteNotice(std::string_view caption, std::string_view text);

/// Without a hook the question goes to the terminal; where there is none, the answer is `otherwise`.
using QuestionHook = std::function<bool(std::string_view caption, std::string_view text, bool otherwise)>;
void SetQuestionHook(QuestionHook hook);
bool Ask(std::string_view caption, std::string_view text, bool otherwise);

/// Long work calls Pump between its steps, so that a user interface stays alive, and stops when it gives false.
/// Without a hook it goes on until the program was interrupted (see WatchInterrupts).
using PumpHook = std::function<bool()>;
void SetPumpHook(PumpHook hook);
bool Pump();

/// While it lives, Pump also gives false on this thread when `goesOn` does: what belongs to one job ends with it.
class PumpOfThread {
  public:
    explicit PumpOfThread(PumpHook goesOn);
    /// For work that another thread waits for: its Current().
    explicit PumpOfThread(const PumpOfThread* other);
    PumpOfThread(const PumpOfThread&) = delete;
    ~PumpOfThread();

    static const PumpOfThread* Current();
    bool GoesOn() const { return (!goesOn_ || goesOn_()) && (!outer_ || outer_->GoesOn()); }

  private:
    const PumpHook goesOn_;
    const PumpOfThread* const outer_;
    const PumpOfThread* const before_;
};

}  // namespace weft
