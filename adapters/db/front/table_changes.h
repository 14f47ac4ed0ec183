// A card whose map is started by changes in tables, from both sides: the card that waits for them, and the run that
// they start.

#pragma once

#include <string>

#include "adapters/db/database_adapter.h"
#include "host/libraries.h"

namespace weft::db {

class TableChanges {
  public:
    explicit TableChanges(QPIOBJ* adapter) { trigger_.hAdapter = adapter; }
    TableChanges(const TableChanges&) = delete;
    ~TableChanges() { End(); }

    /// Waits for the next message, as long as the adapter's listening time says. `text`: what to wait for. Answers 0, 1
    /// when nothing came, or a failure.
    int Wait(const Library& library, const std::string& text);
    /// From another thread.
    void Interrupt();
    void End();

    /// What the messages say that started this run, for DBSETTINGS; null when none did.
    const char* Take();
    void Settled() { taken_.clear(); }

  private:
    DBTRIGGER trigger_{};
    decltype(&DBS_BuildTrigger) build_ = nullptr;
    decltype(&DBS_WaitForTrigger) wait_ = nullptr;
    decltype(&DBS_InterruptTrigger) interrupt_ = nullptr;
    std::string text_, taken_;
};

}  // namespace weft::db
