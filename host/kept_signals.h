// Foreign code that takes over the signals of the process, as a Java machine does when it starts.
#pragma once

#include <memory>

namespace weft {

/// When it ends, requests to end the program, interrupts and broken pipes are answered as they were when it began.
class KeptSignals {
  public:
    KeptSignals();
    ~KeptSignals();
    KeptSignals(const KeptSignals&) = delete;

  private:
    struct Actions;
    std::unique_ptr<Actions> actions_;
};

}  // namespace weft
