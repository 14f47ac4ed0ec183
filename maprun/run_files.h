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

    int32_t Open(const char* name, int32_t kind, int32_t option, bool create);
    int64_t Seek(int32_t handle, int64_t offset, int32_t origin);
    int64_t Read(int32_t handle, void* buffer, uint32_t size);
    int64_t Write(int32_t handle, const void* data, uint32_t size);
    int32_t Close(int32_t handle, bool keepOpen);

    /// Null for a handle that was not given.
    OpenFile* Find(int32_t handle) const;
    int32_t Add(OpenFile file);
    /// Why something could not be read or written.
    void NoteTrouble(const OpenFile& file);

  private:
    int32_t OpenMap(std::string name);
    int32_t OpenKeptWorkFile(const std::string& name, int32_t option);
    int32_t CreateWorkFile(const std::string& name);
    int32_t CreateOther(const std::string& name, int32_t kind, std::error_code& error);
    int32_t OpenExisting(const std::string& name, int32_t option, std::error_code& error);
    /// A file of the run's own, by whatever opens it.
    template <class TryOpen>
    int32_t OpenOwn(std::string name, std::error_code& error, TryOpen tryOpen);
    int32_t OpenCard(const char* name, int32_t kind, int32_t option);
    std::unique_ptr<CardFile> OpenPart(const char* name);
    void TellUnopened(const std::string& name, const std::error_code& error);
    void TraceUnopened(std::string_view name, const std::error_code& error, bool isCard) const;
    bool IsWorkFileCurrent(const std::string& name) const;
    int32_t Fail(RunCard& card, AdapterReturn result, const char* text, std::string_view reason);
    bool BeginOutput(int32_t handle, std::string_view recordEnd, bool isBetween);
    int32_t CardDone(int32_t handle, uint32_t bytes, bool moreFollows, uint16_t code);
    void NoteUnread(OpenFile& file);
    void NoteInvalid(int32_t card, std::span<const NotedObject> first, uint32_t count);
    void NoteLosses(int32_t card, std::span<const NotedObject> first, uint32_t count);
    uint16_t BurstDone(uint16_t code);
    std::vector<std::string> DescribeBursts() const;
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
};

}  // namespace weft::maprun
