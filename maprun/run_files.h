// The MapEnvironment of one run: opens, reads and writes its files, and its cards wherever their data lie.
//
//     RunFiles files(&call, &map);
//     PerformMapping(path, status, &settings, &files.Slots(), ExitHook, &fail);
//
// Without a map it serves calls that only look into a compiled map. Reads and writes go straight to the file. The
// target of an output card is never touched while the map runs: its data go to a new file beside it, which takes the
// target's place when the run is settled (settlement.h); a run that is killed leaves the target as it was.

#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "host/files.h"
#include "maprun/outcome.h"
#include "maprun/run_records.h"

namespace weft::maprun {

class CardFile;
struct OpenFile;

class RunFiles {
  public:
    RunFiles() : RunFiles(nullptr, nullptr) {}
    RunFiles(RunCall* call, MapRun* map);
    RunFiles(const RunFiles&) = delete;
    RunFiles& operator=(const RunFiles&) = delete;
    ~RunFiles();

    MapEnvironment& Slots() { return slots_; }
    static RunFiles& Of(void* user) { return *static_cast<RunFiles*>(user); }
    MapRun* Map() const { return map_; }
    RunCall* Call() const { return call_; }
    /// Of the map whose rules led here.
    RunFiles& Outermost() { return call_ && call_->parent ? call_->parent->Outermost() : *this; }

    /// The compiled map is this, whatever its name.
    void UseImage(std::string_view image) { image_ = image; }
    /// The cards will be opened from the first on again.
    void BeginRun();
    /// Commits or rolls back what adapters have left open, as a burst or the run went; the code to go on with.
    uint16_t SettleAdapters(uint16_t code, bool isOver);
    /// Nothing is open any more, and no adapter calls back.
    void LetGo();

    // The audit log, which may lie in memory. Small pieces are gathered.
    bool OpenAudit();
    int32_t AuditHandle() const { return audit_; }
    void WriteAudit(std::string_view text);
    void FlushAudit();
    uint64_t AuditPosition();
    void CutAudit(uint64_t position);
    /// False when something could not be written.
    bool CloseAudit();
    std::string TakeAuditText() { return std::move(auditText_); }

    int32_t Open(const char* name, int32_t kind, int32_t option, bool create);
    int64_t Seek(int32_t handle, int64_t offset, int32_t origin);
    int64_t Read(int32_t handle, void* buffer, uint32_t size);
    int64_t Write(int32_t handle, const void* data, uint32_t size);
    int32_t Close(int32_t handle, bool keepOpen);

  private:
    OpenFile* Find(int32_t handle) const;
    int32_t Add(OpenFile file);
    int32_t OpenCard(const char* name, int32_t kind, int32_t option);
    bool IsSource(const std::string& name) const;
    /// To the host, for its trace.
    void TellUnopened(std::string_view name, const std::error_code& error, bool isCard) const;
    bool IsWorkFileCurrent(const char* name) const;
    std::unique_ptr<CardFile> OpenPart(const char* name);
    /// Opens it, again and again where the settings ask for that while the file is in use.
    template <class TryOpen>
    bool OpenPatiently(const std::string& name, const CardOption::Retry& retry, TryOpen&& tryOpen);
    int32_t Fail(RunCard& card, AdapterReturn result, const char* text, std::string_view reason);
    void NoteTrouble(const OpenFile& file);
    /// Where the run writes its log: beside the place that it gets in the end, where it has such a name.
    std::error_code CreateAudit(std::unique_ptr<CardFile>& bytes) const;
    int32_t CardDone(int32_t handle, uint32_t bytes, bool moreFollows, uint16_t code);
    void NoteUnread(OpenFile& file);
    void NoteInvalid(int32_t card, std::span<const NotedObject> first, uint32_t count);
    void NoteLosses(int32_t card, std::span<const NotedObject> first, uint32_t count);
    uint16_t BurstDone(uint16_t code);
    bool RestartsAfter(uint16_t code) const;
    void TellRestart(bool restarts) const;
    CriticalSection& Lock() { return call_ && call_->lock ? *call_->lock : LibraryLock(); }
    void FillSlots();
    void FillDebugSlots();

    RunCall* const call_;
    MapRun* const map_;
    MapEnvironment slots_{};
    std::vector<std::unique_ptr<OpenFile>> files_;
    std::string_view image_;
    size_t nextCard_ = 0;
    int32_t audit_ = ENV_NO_HANDLE;
    bool auditFailed_ = false;  // something of the audit log could not be written
    std::string auditText_;
};

}  // namespace weft::maprun
