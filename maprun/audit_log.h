// The audit log of a run: who ran the map when, how each burst and each card ended, and under which settings.
//
// The text looks like XML but values stand in it as they are. The engine adds the data of each burst itself, through
// the same file. Parts that nobody wants in the end are cut off again.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "host/texts.h"
#include "maprun/audit_file.h"

namespace weft::maprun {

class AuditLog {
  public:
    explicit AuditLog(RunFiles& files) : call_(*files.Call()), map_(*files.Map()), file_(files) {}

    /// False when it cannot be written.
    bool Begin();
    /// By which the engine adds to it.
    int32_t Handle() const { return file_.Handle(); }
    /// The element of a burst is opened once, by whatever happens first in it.
    void BeginBurst() {
        if (!inBurst_ && WantsBursts()) OpenBurst();
    }
    void EndBurst(uint16_t code);
    /// What is left of the log when the process dies while new files take their places: they get them later.
    void Draft(uint16_t code, int64_t elapsed);
    /// Reports and settings, as far as the outcome asks for them; then the log gets its place.
    void Finish(uint16_t code, int64_t elapsed);
    /// Of a log in memory.
    std::string TakeText() { return file_.TakeText(); }

    /// What reports tell of the cards' files: their time, their size, and whether they are there.
    static void ExamineCards(MapRun& map);

  private:
    bool WantsBursts() const { return BurstData() != 0 || map_.options.dwBurstAudit != 0; }
    uint32_t BurstData() const { return map_.options.dwDataLog & DATA_AUDIT; }
    void OpenBurst();
    void CloseBurst();
    void Put(std::string_view text) { file_.Write(text); }
    template <class... Values>
    void Print(std::string_view text, const Values&... values) {
        Put(FormatTemplate(text, values...));
    }
    void WriteSummary(uint16_t code, int64_t elapsed, std::span<const RunCard> cards);
    void WriteCardReport(const RunCard& card);
    void WriteWorkArea();
    void WriteMapSettings();
    void WriteAuditSettings();
    void WriteTraceSettings();
    void WriteWorkSpaceSettings();
    void WriteWarningSettings();
    void WriteCardSettings();
    void Close();

    const RunCall& call_;
    MapRun& map_;
    AuditFile file_;
    bool inBurst_ = false;
    bool isWorthKeeping_ = false;
    uint64_t burstAt_ = 0, burstDataAt_ = 0;  ///< places in the log
    std::optional<uint64_t> draftAt_;
    int64_t lastBurstEnd_ = 0;
};

}  // namespace weft::maprun
