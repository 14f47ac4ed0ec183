// System files (.qsl): the maps that the Launcher runs by itself, and what makes each of them run.
//
// A file holds systems, a system watches: a compiled map with its cards, its options, the inputs whose arrival starts
// it, and a schedule.
//
//   std::vector<WatchedSystem> systems;
//   if (ReadSystemFile(bytes, systems) != SystemFileFault::None) ...
//   std::string tooLong;
//   std::vector<uint8_t> bytes = WriteSystemFile(systems, &tooLong);
//
// Versions 22 to 25 are read, 25 is written. Texts are UTF-8 here and in the system code page there.

#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "formats/calls/card_info.h"
#include "formats/calls/exec_options.h"
#include "host/bytes.h"

namespace weft {

/// What becomes of a card's file after a run that succeeded: a source is deleted, a target not created.
enum class AfterSuccess : uint16_t { Keep = 0, Delete = 1, DeleteIfEmpty = 2 };

/// Bits of WatchedCard::backupFlags.
enum : uint16_t {
    kBackupAlways = 0x1,  ///< else only when the run failed
    kBackupAppends = 0x2,
    kBackupOn = 0x4,
    kBackupOwnFolder = 0x10,  ///< the backup goes to the folder of its name, else to the map's
    kBackupUnique = 0x20      ///< a new name for each run
};

struct WatchedCard {
    bool isInput = false;
    uint16_t adapter = CARD_ADAPTER_FILE;
    std::string text;             ///< a path, which may hold "*" and "?", or the adapter's command: watched_cards.h
    bool triggers = false;        ///< an input whose arrival starts the map
    bool reusesWorkFile = false;  ///< an input
    bool appends = false;         ///< an output
    bool rollback = false;        ///< after a failed run nothing has happened
    AfterSuccess afterSuccess = AfterSuccess::Keep;
    uint32_t retryCount = 0, retryInterval = 0;  ///< seconds
    uint32_t fetchUnit = 0;
    bool inBursts = false;
    bool heedsWarnings = false;  ///< those of its adapter
    int16_t scope = 1;           ///< 1 map, 2 burst, 4 card
    uint16_t backupFlags = 0;
    std::string backup;  ///< file or folder
    uint8_t verification = 0;
    std::string metaData;  ///< where the schema of an XML card lies; empty: where the map says
};

/// When a map runs by the clock. All fields are stored as they are.
struct WatchSchedule {
    enum class Unit : uint16_t { Minutes = 1, Hours = 2, Days = 3, Seconds = 4 };
    static constexpr uint32_t kOnlyOnce = 0x1, kAllOrNone = 0x10;

    uint32_t skipHours = 0;  ///< bit 0 to 23: no run in that hour of the day
    uint32_t skipDays = 0;   ///< bit 0 Monday to 6 Sunday
    bool skipsIfBusy = false;
    bool isOn = false;
    uint32_t options = 0;  ///< kOnlyOnce, kAllOrNone
    uint16_t interval = 0;
    Unit unit = Unit::Minutes;
    uint16_t startHour = 0, startMinute = 0, startSecond = 0;  ///< the first run, counted from the start
    uint16_t atHour = 0, atMinute = 0, atSecond = 0;           ///< the time of the day, of the hour, of the minute

    bool OnlyOnce() const { return options & kOnlyOnce; }
    bool AllOrNone() const { return options & kAllOrNone; }
};

struct WatchDefinition {
    enum class Expiry : uint16_t { Hours = 0, Minutes = 1, Seconds = 2 };

    std::string map;          ///< path of the compiled map, as stored
    std::string component;    ///< its name, for people
    uint32_t startDelay = 0;  ///< milliseconds
    uint16_t expiry = 0;      ///< after that long a run no longer waits for its other inputs; 0: for ever
    Expiry expiryUnit = Expiry::Hours;
    uint16_t priority = 3;     ///< 1 lowest to 5 highest
    uint16_t mostRuns = 0;     ///< at once; 0: as the Launcher's settings say
    uint32_t pendingHigh = 0;  ///< so many waiting runs pause its triggers, 0 never
    uint32_t pendingLow = 0;   ///< so few let them go on
    WatchSchedule schedule;
    EXEOPTS options{};
    std::vector<WatchedCard> cards;  ///< inputs first

    uint16_t InputCount() const;
    uint32_t ExpirySeconds() const;
};

inline constexpr uint16_t kSystemFileVersion = 25;  ///< of what is written

struct WatchedSystem {
    std::string name;
    std::vector<WatchDefinition> watches;
    uint16_t version = kSystemFileVersion;  ///< in which it was read
};

enum class SystemFileFault { None, NotASystemFile, WrongVersion, Damaged };

/// Adds the file's systems; with a fault `systems` stays as it was.
SystemFileFault ReadSystemFile(ByteView file, std::vector<WatchedSystem>& systems);

/// Empty, with the text and how long it may be, when one does not fit into its field.
std::vector<uint8_t> WriteSystemFile(std::span<const WatchedSystem> systems, std::string* tooLong = nullptr);

}  // namespace weft
