// Recording what maps read and what their exits answer, and playing it back where none of that can be had.
//
// The variable VRX_DUMP_EXIT_INI names a text of settings, "key=value" a line:
//
//     DumpExitLocation=/data/dump     a folder that exists; DumpExit.log in it tells everything
//     CreateDumpFiles=1               records; or
//     PlaybackDumpFiles=1             plays back, for the command server only, the files of these two numbers:
//     PlaybackMapInstance=1
//     PlaybackRunInstance=0
//     DumpAll=0                       1: every map; else those named by DumpMap1, DumpMap2, ...
//
// A recording holds the compiled maps, the input cards, and the data of each call of an exit, numbered in the order in
// which a run needs them. Played back, maps and inputs come from there, calls are answered from there, and what the run
// puts or writes goes to files of the folder that begin with "Playback".

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>

namespace weft::maprun {

/// Where a run stands in its recording.
struct DumpPosition {
    std::string map;  ///< its name
    int32_t mapInstance = 0, runInstance = 0;
    int32_t sent = 0, received = 0;  ///< files so far
};

class DumpExit {
  public:
    /// What is in force in this process, read with the first call; null when nothing is to be recorded or played back.
    static std::shared_ptr<DumpExit> Find(bool isCommandServer);
    /// The variable is looked at again by the next run.
    static void Forget();

    explicit DumpExit(std::string location) : location_(std::move(location)) {}
    ~DumpExit();

    bool IsSelected(std::string_view map) const { return dumpsAll_ || maps_.contains(map); }
    bool PlaysBack() const { return playsBack_; }
    /// How often RUN has called the map before.
    int32_t NextRunInstance(std::string_view mapPath);

    // ---- Recording; failures are logged and change nothing for the run.

    void KeepMap(const std::string& path);
    void KeepMapImage(const std::string& path, std::string_view image);
    /// A schema, with those that it names.
    void KeepMetadata(const std::string& path, const std::string& mapFolder);
    void KeepInput(DumpPosition& position, const std::string& path);
    /// For data that are written by someone else: the name of the file.
    std::string NameForInput(DumpPosition& position);
    void KeepSent(DumpPosition& position, uint16_t callType, std::string_view data);
    void KeepReceived(DumpPosition& position, uint16_t callType, std::string_view data);
    void TellCall(const DumpPosition& position, uint16_t callType, std::string_view command, std::string_view message,
                  int32_t code);

    // ---- Playing back. Null when the recording lacks the file: then the real thing is used.

    std::optional<std::string> FindMap(const std::string& path);
    std::optional<std::string> FindInput(DumpPosition& position);
    std::optional<std::string> FindAnswer(DumpPosition& position, uint16_t callType);
    std::string NameForOutput(DumpPosition& position);
    void TakePut(DumpPosition& position, std::string_view data);

  private:
    enum class Level { Information, Warning, Error };

    static std::shared_ptr<DumpExit> Read(const std::string& settings, bool isCommandServer);
    bool Configure(const std::string& path, const std::string& text, bool isCommandServer);
    void Log(Level level, const std::string& text);
    std::string InFolder(const std::string& name) const;
    std::string NameOf(const char* kind, const DumpPosition& position, std::string_view callType, int32_t number,
                       const char* direction) const;
    /// The file of what the run gets next.
    std::string NextRecorded(DumpPosition& position, std::string_view callType) const;
    void Write(const std::string& path, std::string_view data, std::string_view kind = "Dump Exit file");
    std::string BaseName(std::string_view path);

    const std::string location_;
    bool playsBack_ = false, dumpsAll_ = false;
    int32_t playedMapInstance_ = 0, playedRunInstance_ = 0;
    std::set<std::string, std::less<>> maps_;

    std::mutex lock_;
    std::map<std::string, int32_t, std::less<>> runInstances_;
    std::set<std::string, std::less<>> copied_;  // paths
};

}  // namespace weft::maprun
