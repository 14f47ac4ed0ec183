// Another program as a child of this one: a list of arguments, data for it, its outputs apart, an end in any case.
//
//     std::string plain, messages;
//     ChildProcess gpg({"gpg", "--decrypt", "--command-fd", "3"},
//                      {.input = ChildText(secret), .commands = ChildText(passphrase + "\n"),
//                       .output = AppendTo(plain), .error = AppendTo(messages), .ownSession = true});
//     std::optional<int> status = gpg.Wait({.silence = 30s});        // null: gpg.Error() tells why
//
// No shell reads the arguments; who wants one names it: {"sh", "-c", text, "sh", value}.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

namespace weft {

/// Gives the next piece of what the child reads, an empty one at the end. A piece must hold until the next call.
using ChildSource = std::function<std::string_view()>;
/// Takes the next piece of what the child wrote.
using ChildSink = std::function<void(std::string_view)>;

/// The whole text, owned by the source.
ChildSource ChildText(std::string text);
ChildSink AppendTo(std::string& text);

struct ChildOptions {
    std::string folder;          ///< where it runs; empty: here
    ChildSource input;           ///< its standard input
    ChildSource commands;        ///< what it reads from descriptor 3
    ChildSink output, error;     ///< what it writes; may be called only while Wait or End runs
    bool joinsOutputs = false;   ///< its errors go where its output goes
    bool sharesStreams = false;  ///< streams without a function are those of this process; else nothing is there
    bool ownSession = false;     ///< it has no terminal to ask at, and programs that it started end with it
};

/// Unset limits do not hold.
struct ChildLimits {
    std::optional<std::chrono::milliseconds> time;     ///< from the call on
    std::optional<std::chrono::milliseconds> silence;  ///< while no byte moves in any direction
};

/// A started program, for one thread at a time. The child gets data and is read only while Wait runs. The object's end
/// is the end of a child that still runs.
class ChildProcess {
  public:
    /// The program's name, searched in PATH unless it holds "/", then its arguments as they are. When it cannot be
    /// started, the object is false and Error() tells why.
    explicit ChildProcess(const std::vector<std::string>& command, ChildOptions options = {});
    ChildProcess(ChildProcess&& other) noexcept;
    ~ChildProcess();

    explicit operator bool() const { return state_ != nullptr; }
    std::error_code Error() const { return error_; }
    /// 0 when it was not started.
    uint32_t Id() const { return id_; }

    /// Feeds the child and reads all that it writes until it has ended. Gives its exit status, 128 + n when signal n
    /// ended it. Null: Error() is std::errc::timed_out when a limit was reached and the child runs on, so that Wait may
    /// be called again; anything else when its exit status is lost.
    std::optional<int> Wait(ChildLimits limits = {});

    /// Asks it to end, and ends it when it has not done so within the time.
    void End(std::chrono::milliseconds patience = std::chrono::seconds(2));

    /// The child runs on by itself. It still gets its input, so the sources must own what they read; what it writes is
    /// dropped.
    void LetGo();

    struct State;

  private:
    std::unique_ptr<State> state_;
    std::error_code error_;
    uint32_t id_ = 0;
};

/// From now on each child has a session of its own, and nothing to read but what it is given. For programs that finish
/// their work when they are interrupted or their terminal is closed: that would end the children, too.
void KeepChildrenApart();

/// The words of a command text: blanks part them, either kind of quotes groups what holds blanks. Nothing else is
/// special.
std::vector<std::string> CommandWords(std::string_view text);

}  // namespace weft
