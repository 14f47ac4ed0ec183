// The Launcher as a whole: how it starts, what state it is in, and how it ends.
//
// The main thread starts everything, then waits for requests: from the control port, or a signal to end. A stop lets
// running maps finish, and those run whose messages were fetched, as nobody gives these again. When none ends for a
// minute, or with a second request, it cancels them; the program ends without those that do not answer. Files that have
// arrived stay where they are and come again with the next start.

#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>

#include "host/files.h"
#include "launcher/dispatcher.h"
#include "launcher/file_adapter.h"
#include "launcher/handovers.h"
#include "launcher/process_meter.h"
#include "launcher/resource_entries.h"
#include "launcher/sessions.h"
#include "launcher/settings.h"
#include "launcher/statistics.h"
#include "launcher/status_server.h"
#include "launcher/summary_log.h"
#include "launcher/trace.h"
#include "launcher/triggers.h"
#include "launcher/watch.h"

namespace weft::launcher {

class Launcher {
  public:
    explicit Launcher(const Settings& settings);
    ~Launcher();

    /// Until it is stopped. False when it could not start or had to give up.
    bool Run();
    /// Any thread; it is carried out soon.
    void Ask(Request request);

  private:
    void OpenTrace();
    bool Start();
    bool Load();
    bool TakeSystems();
    void Serve();
    void Pause();
    void Continue();
    std::optional<int32_t> StopTriggers(std::chrono::milliseconds patience);
    void Stop();
    bool FinishRuns();
    void TellConflicts();
    void TellWaiting() const;
    void TellRunning();
    void TellDropped(int32_t messages);
    /// Whoever is responsible, wherever they look.
    void Tell(LauncherEvent event, const std::string& text);
    std::optional<Request> NextRequest();
    StatusSources Sources();

    const Settings& settings_;
    std::unique_ptr<ResourceNames> names_;
    StartErrors errors_;
    Statistics statistics_;
    SummaryLog summary_;
    FileAdapter files_;
    ResourceEntries entries_;
    Handovers handovers_;
    Watches watches_;
    std::vector<File> taken_;  ///< locked, so that no other Launcher maps the same files or empties the trace
    Triggers triggers_;
    RunServices services_;
    Dispatcher dispatcher_;
    ProcessMeter meter_;  ///< asked by the server's thread
    StatusSources sources_;
    std::unique_ptr<StatusServer> server_;
    std::atomic<bool> hasFailed_ = false;

    std::mutex lock_;  ///< of the requests
    std::condition_variable asked_;
    std::deque<Request> requests_;
};

}  // namespace weft::launcher
