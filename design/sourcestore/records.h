// The records of a map source, as its file holds them and as they live in memory.
//
// Texts are ids of the source's pools, 0 none. Numbers of records count from 0 unless it is said otherwise. What the
// file keeps in its area of lists are vectors here, and so is the chain of a map's audits.

#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "formats/flags.h"
#include "formats/record_fields.h"

namespace weft::sourcestore {

/// The pools of texts, in the order of the file.
enum class Pool : uint8_t { MapNames, CardNames, TypeNames, Texts, Rules, Database, Remarks };
inline constexpr size_t kPoolCount = 7;

/// Cards by their record numbers, or rules and remarks by their ids.
struct ItemList {
    std::vector<uint16_t> items;
    /// Where the file has the list, while nobody changed it. A count without items is a list that the file lost.
    uint16_t count = 0, place = 0;
};

enum class MapFlag : uint8_t {
    InUse = 0x01,
    Changed = 0x02,  ///< since the last save
    External = 0x08,
    Runtime1 = 0x10,
    Runtime2 = 0x20,
};

struct MapRecord {
    static constexpr size_t kSize = 32;

    uint16_t name = 0;
    Flags<MapFlag> flags;
    uint8_t auditList = 0;  ///< 1-based, 0 none
    ItemList inputs, outputs, rules, remarks;
    uint32_t savedAt = 0;    ///< seconds since 1970
    uint16_t options = 0;    ///< 1-based, 0: the defaults
    uint16_t reference = 0;  ///< path of the map source that an external map lives in
    uint32_t spare = 0;

    std::vector<uint16_t> audits;

    static constexpr ItemList MapRecord::*kLists[] = {&MapRecord::inputs, &MapRecord::outputs, &MapRecord::rules,
                                                      &MapRecord::remarks};

    bool InUse() const { return flags.Has(MapFlag::InUse); }
    bool IsExternal() const { return flags.Has(MapFlag::External); }

    template <class Self, class Io>
    static void Fields(Self& map, Io&& field) {
        field(0, map.name);
        field(2, map.flags);
        field(3, map.auditList);
        for (size_t i = 0; i < std::size(kLists); ++i) {
            field(4 + 4 * i, (map.*kLists[i]).count);
            field(6 + 4 * i, (map.*kLists[i]).place);
        }
        field(20, map.savedAt);
        field(24, map.options);
        field(26, map.reference);
        field(28, map.spare);
    }
};

enum class CardFlag : uint8_t { Input = 0x01, Output = 0x02, Older = 0x40, Free = 0x80 };

struct CardRecord {
    static constexpr size_t kSize = 60;

    uint16_t name = 0;  ///< the text begins with the 1-based number of the map, two bytes
    uint16_t type = 0, tree = 0;
    uint16_t fileLocation = 0, backupFile = 0, nameSpaces = 0, metaData = 0, file = 0;
    uint16_t query = 0, table = 0, command = 0;
    Flags<CardFlag> flags;
    uint8_t modes = 0, outcomes = 0;  ///< six and three switches of the callers' record, see cards.cpp
    uint16_t onSuccess = 0, scope = 0, retryAttempts = 0, retryInterval = 0;
    uint8_t adapter = 0, updateNumber = 0, documentCheck = 0, uniqueBackup = 0, backupAdapter = 0;
    uint32_t fetchUnit = 0;
    std::array<uint16_t, 3> spares = {};
    std::array<uint32_t, 3> wideSpares = {};

    bool InUse() const { return !flags.Has(CardFlag::Free); }

    template <class Self, class Io>
    static void Fields(Self& card, Io&& field) {
        field(0, card.name);
        field(2, card.type);
        field(4, card.spares[0]);
        field(6, card.tree);
        field(8, card.fileLocation);
        field(10, card.backupFile);
        field(12, card.nameSpaces);
        field(14, card.metaData);
        field(16, card.flags);
        field(17, card.modes);
        field(18, card.onSuccess);
        field(20, card.scope);
        field(22, card.retryAttempts);
        field(24, card.retryInterval);
        field(26, card.spares[1]);
        field(28, card.file);
        field(30, card.query);
        field(32, card.table);
        field(34, card.adapter);
        field(35, card.updateNumber);
        field(36, card.outcomes);
        field(37, card.documentCheck);
        field(38, card.command);
        field(40, card.uniqueBackup);
        field(41, card.backupAdapter);
        field(42, card.spares[2]);
        field(44, card.fetchUnit);
        for (size_t i = 0; i < card.wideSpares.size(); ++i) field(48 + 4 * i, card.wideSpares[i]);
    }
};

/// The texts of a card but its name, and how the file encodes them.
struct CardText {
    uint16_t CardRecord::*id;
    Pool pool;
    bool isUtf8;  ///< else in the system code page
};
inline constexpr CardText kCardTexts[] = {
    {&CardRecord::type, Pool::TypeNames, true},      {&CardRecord::tree, Pool::Texts, true},
    {&CardRecord::fileLocation, Pool::Texts, false}, {&CardRecord::backupFile, Pool::Texts, false},
    {&CardRecord::file, Pool::Texts, false},         {&CardRecord::query, Pool::Database, false},
    {&CardRecord::table, Pool::Database, false},     {&CardRecord::command, Pool::Database, false},
    {&CardRecord::nameSpaces, Pool::Texts, false},   {&CardRecord::metaData, Pool::Texts, false},
};

struct OptionsRecord {
    static constexpr size_t kSize = 64;
    static constexpr uint8_t kInUse = 0x40;  ///< in the second byte of switches

    uint32_t traceFlags = 0, traceInStart = 0, traceInEnd = 0, failFlags = 0, workFileType = 0;
    std::array<uint32_t, 2> wideSpares = {};
    /// wDateResolution and the seven words behind it in EXEOPTS.
    std::array<uint16_t, 8> words = {};
    std::array<uint16_t, 3> folders = {};  ///< of the audit, the trace and the work files
    uint8_t dataLogSizes = 0;
    std::array<uint8_t, 2> spares = {};
    uint8_t substitute = 0, auditLog = 0, burstAudit = 0;
    std::array<uint8_t, 4> switches = {};  ///< see options.cpp
    uint8_t restrictions = 0, dataLog = 0, mapAudit = 0, cardAudit = 0;

    bool InUse() const { return (switches[1] & kInUse) != 0; }

    template <class Self, class Io>
    static void Fields(Self& options, Io&& field) {
        field(0, options.traceFlags);
        field(4, options.traceInStart);
        field(8, options.traceInEnd);
        field(12, options.failFlags);
        field(16, options.workFileType);
        for (size_t i = 0; i < options.wideSpares.size(); ++i) field(20 + 4 * i, options.wideSpares[i]);
        for (size_t i = 0; i < options.words.size(); ++i) field(28 + 2 * i, options.words[i]);
        for (size_t i = 0; i < options.folders.size(); ++i) field(44 + 2 * i, options.folders[i]);
        field(50, options.dataLogSizes);
        for (size_t i = 0; i < options.spares.size(); ++i) field(51 + i, options.spares[i]);
        field(53, options.substitute);
        field(54, options.auditLog);
        field(55, options.burstAudit);
        for (size_t i = 0; i < options.switches.size(); ++i) field(56 + i, options.switches[i]);
        field(60, options.restrictions);
        field(61, options.dataLog);
        field(62, options.mapAudit);
        field(63, options.cardAudit);
    }
};

struct AuditList {
    static constexpr size_t kSize = 4;

    uint16_t count = 0, first = 0;

    template <class Self, class Io>
    static void Fields(Self& list, Io&& field) {
        field(0, list.count);
        field(2, list.first);
    }
};

struct AuditEntry {
    static constexpr size_t kSize = 8;

    uint16_t type = 0, spare = 0;
    uint8_t forEach = 0;
    uint8_t details = 0;  ///< wItemData in the low four bits, wDetail above
    uint16_t next = 0;

    template <class Self, class Io>
    static void Fields(Self& entry, Io&& field) {
        field(0, entry.type);
        field(2, entry.spare);
        field(4, entry.forEach);
        field(5, entry.details);
        field(6, entry.next);
    }
};

}  // namespace weft::sourcestore
