// A window that shows how far a run is, for callers who have none: the program lumowindow, beside this library.
//
//     const std::unique_ptr<ProgressWindow> window = ProgressWindow::Open("Orders.qmc");   // null: nobody would see it
//     window->Show("", status);                     // as often as one likes
//     if (window->IsCancelled()) ...
//     window->End("Map completed successfully", false);
//
// It is told in lines. Of a status: what the run does, which input card of how many, which output card of how many,
// objects read, objects built; of the end: "end", its text, and "close" when nobody has to see it. Tabs part the
// fields. The window's answer is the line "cancel".
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <thread>

#include "formats/calls/map_status.h"

namespace weft::maprun {

class ProgressWindow {
  public:
    static std::unique_ptr<ProgressWindow> Open(std::string title);
    /// The window stays until the person closes it.
    ~ProgressWindow();
    ProgressWindow(const ProgressWindow&) = delete;

    /// What stands there while a status has no text.
    void Name(std::string title) { title_ = std::move(title); }
    /// Never waits for the window.
    void Show(std::string_view text, const MAPSTATUS& status);
    bool IsCancelled() const;
    void End(std::string_view text, bool closes);

  private:
    struct Shared;
    ProgressWindow(std::string title, std::string program);
    void Send(std::string line, bool isLast);

    std::string title_;
    const std::shared_ptr<Shared> shared_;
    std::thread thread_;
};

}  // namespace weft::maprun
