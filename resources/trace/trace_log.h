// Numbered lines of traces: of the Launcher, of the resource manager and of the table that processes share.
//
//     TraceLog log;
//     log.SetLevels(ReadTraceLevels(settings));
//     log.Open("/var/log/vrxconn.log", FileMode::Append);
//     log.Write(2511, "5 sec", kNoInstance, "sesmgr", 80);
//
// writes
//
//     VRXCM2511I - Wed Jan 02 02:03:55 1980 - tid:  4711 inst:    -1 - Idle connections : 5 sec (sesmgr:80)
//
// The number tells level and component by its first two digits (0511 is a trace line). Its text comes from the bundle
// "lumores"; a number without one is not written.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

#include "host/files.h"
#include "host/settings.h"

namespace weft {

/// The second digit of a message's number.
enum class TraceComponent : uint8_t { Launcher = 1, Resources = 3, Connections = 5 };
constexpr TraceComponent kTraceComponents[] = {TraceComponent::Launcher, TraceComponent::Resources,
                                               TraceComponent::Connections};

/// Which levels are on, for each of kTraceComponents. Bits: 1 trace, 2 debug, 4 info, 8 warning, 16 error, 32 fatal.
using TraceLevels = std::array<uint16_t, std::size(kTraceComponents)>;

/// The keys LogTrace to LogFatal of the component's section.
uint16_t ReadTraceLevels(const IniFile& settings, TraceComponent component);

/// For a value in a log: names of files may hold line ends, and begin lines of their own.
std::string InOneLine(std::string_view text);

constexpr int32_t kNoInstance = -1;

/// Any thread may write.
class TraceLog {
  public:
    /// Nothing is written before. False when the file cannot be had.
    bool Open(const PathArg& path, FileMode mode);
    void Close();

    /// Tells by a line each level that goes off before it does, and each that comes on once it has.
    void SetLevels(const TraceLevels& levels);
    TraceLevels Levels() const;
    /// Whether a line of this number would be written: worth asking before a text is put together.
    bool Wants(int32_t number) const;

    /// One line, whatever the text holds.
    bool Write(int32_t number, std::string_view text, int32_t instance, std::string_view module, int32_t line);

  private:
    void Announce(const TraceLevels& levels, uint16_t onOrOff);

    std::array<std::atomic<uint16_t>, std::size(kTraceComponents)> levels_{};
    std::mutex lock_;
    File file_;
    std::atomic<bool> isOpen_ = false;
};

}  // namespace weft
