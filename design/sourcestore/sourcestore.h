// The map source store: the maps that people write, with their cards, rules and settings, kept in files.
//
//     MapSourceHandle source = OpenMapFile("trade.qms", kSourceRead);
//     uint16_t map = GetMapNumber(source, "MakeInvoices");
//     SourceCardEx card = {};
//     for (uint16_t i = 1; GetInputCardEx(source, map, i, &card); ++i) {
//         ... card.lpszTypeName ...
//         FreeTexts(card);
//     }
//     CloseMapFile(source);
//
// A handle is a number that the store hands out and looks up at every call; 0 is no map source. Maps count from 1, and
// a deleted map leaves its number unused: GetMapCount tells how many maps there are, not the highest number. Cards,
// rules, audits and remarks count from 1 within their map, without gaps. A map can be external, that is live in another
// map source under the same name: all that reads works on the map there, all that changes refuses it.
//
// Entries whose names end in Ex take and give UTF-16 texts, the others UTF-8; texts end with a zero. Entries answer 0
// or null when they refuse. Texts that an entry hands out are blocks of the caller (host/blocks.h). One thread at a
// time may use the store.

#pragma once

#include <cstdint>

#include "formats/calls/exec_options.h"
#include "host/blocks.h"
#include "host/export.h"

using MapSourceHandle = uint32_t;

enum SourceAccess : int { kSourceRead = 1, kSourceWrite = 2, kSourceReadWrite = 3, kSourceExclusive = 4 };

/// What a save does with the previous file.
enum SourceBackup : uint16_t { kSourceInPlace = 0, kSourceKeepBak = 1, kSourceKeepOqm = 2 };

// ---- Records of the callers -------------------------------------------------------------------------------------
// One layout for both text forms; the wide form has the ending Ex, as the entries that take it. A null text is an
// empty one. kTexts lists the fields that hold texts.

namespace weft::sourcestore {

template <class Char>
struct Card {
    Char* lpszName;
    Char* lpszTypeName;  ///< names from the type up to the root, divided by blanks
    Char* lpszTreeName;  ///< the type tree's file
    Char* lpszFileLocation;
    Char* lpszBackupFileName;
    Char* lpszFileName;  ///< the file, or the adapter's command line
    Char* lpszDBQName;   ///< input: the query; output: the connection
    Char* lpszDBTable;   ///< input: the connection; output: the table
    Char* lpszDBCommand;
    uint32_t dwFetchUnit;  ///< objects of a burst, 0 all
    uint8_t bIntegralMode, bReuseWorkArea, bBackupSwitch, bBackupAlways;
    uint8_t bMapDirectory;  ///< lpszBackupFileName begins with a folder; else the backup goes to the map's folder
    uint8_t bAppendBackup;
    uint8_t bRollbackOnFailure, bRetrySwitch, bIgnoreAdapterWarnings;
    uint8_t byDocVer;            ///< document verification: 0 never, 1 always, 2 on failure, 3 on success, 4 form only
    uint16_t wMapSuccessAction;  ///< OnSuccess::Action
    uint16_t wScope;             ///< CardScope::End
    uint16_t wRetryAttempts, wRetryInterval;
    uint8_t byIOType;  ///< the adapter (formats/adapters.h): 0 file, 5 database
    uint8_t byUpdateNo;
    uint8_t byBackupIOType, bUniqueBackup;
    Char* lpszXmlNameSpacePairs;  ///< for each name space its URL, "&", its prefix and a blank
    Char* lpszMetaDataLocation;

    static constexpr Char* Card::*kTexts[] = {
        &Card::lpszName,           &Card::lpszTypeName,          &Card::lpszTreeName,         &Card::lpszFileLocation,
        &Card::lpszBackupFileName, &Card::lpszFileName,          &Card::lpszDBQName,          &Card::lpszDBTable,
        &Card::lpszDBCommand,      &Card::lpszXmlNameSpacePairs, &Card::lpszMetaDataLocation,
    };
};

template <class Char>
struct Rule {
    Char* lpszLValue;  ///< the object that the rule builds, its card last
    Char* lpszRValue;  ///< the rule with its "="

    static constexpr Char* Rule::*kTexts[] = {&Rule::lpszLValue, &Rule::lpszRValue};
};

template <class Char>
struct Audit {
    Char* lpszType;  ///< the audited object
    uint16_t wForEach, wDetail, wItemData;

    static constexpr Char* Audit::*kTexts[] = {&Audit::lpszType};
};

template <class Char>
struct Remark {
    Char *lpszTopic, *lpszRemark;

    static constexpr Char* Remark::*kTexts[] = {&Remark::lpszTopic, &Remark::lpszRemark};
};

}  // namespace weft::sourcestore

using SourceCard = weft::sourcestore::Card<char>;
using SourceCardEx = weft::sourcestore::Card<char16_t>;
using SourceRule = weft::sourcestore::Rule<char>;
using SourceRuleEx = weft::sourcestore::Rule<char16_t>;
using SourceAudit = weft::sourcestore::Audit<char>;
using SourceAuditEx = weft::sourcestore::Audit<char16_t>;
using SourceRemark = weft::sourcestore::Remark<char>;
using SourceRemarkEx = weft::sourcestore::Remark<char16_t>;

/// Frees the texts of a record that the store filled, and makes them null.
template <class Record>
void FreeTexts(Record& record) {
    for (auto text : Record::kTexts) {
        BlockFree(record.*text);
        record.*text = nullptr;
    }
}

extern "C" {

// ---- Files ------------------------------------------------------------------------------------------------------

/// SourceAccess bits. A map source that is open already gets one more handle, unless one of them is exclusive or both
/// want to write.
WEFT_EXPORT MapSourceHandle OpenMapFileEx(const char16_t* path, int access);
WEFT_EXPORT MapSourceHandle OpenMapFile(const char* path, int access);
/// A new, empty map source. The file comes with the first save.
WEFT_EXPORT MapSourceHandle CreateMapFileEx(const char16_t* path);
WEFT_EXPORT MapSourceHandle CreateMapFile(const char* path);
/// An empty path stands for the present one; a new path becomes the map source's. When a save fails, the file and the
/// map source stay as they were.
WEFT_EXPORT uint16_t SaveMapFileEx(MapSourceHandle, const char16_t* path, uint16_t backup);
WEFT_EXPORT uint16_t SaveMapFile(MapSourceHandle, const char* path, uint16_t backup);
/// What was not saved is lost with the last handle.
WEFT_EXPORT uint16_t CloseMapFile(MapSourceHandle);
/// The present content into another file. The source keeps its own, and what is not saved stays so.
WEFT_EXPORT uint16_t WriteMapFileCopy(MapSourceHandle, const char16_t* path);
/// Such a copy in place of the present content; it is not saved yet.
WEFT_EXPORT uint16_t TakeMapFileCopy(MapSourceHandle, const char16_t* path);
WEFT_EXPORT uint16_t GetMSFChangedFlag(MapSourceHandle);
WEFT_EXPORT uint16_t IsSameMapFile(MapSourceHandle, MapSourceHandle);

/// The maps of a source as an XML document, which mapintake reads. Takes over the file (host/files.h, Detach) and
/// closes it, whatever the result.
WEFT_EXPORT int ExportMap(int file, MapSourceHandle);
/// Looks for broken links within the map source and mends them in memory; the findings go into a report beside the map
/// source's file, with the extension ".QSE".
WEFT_EXPORT int CheckMapStructure(MapSourceHandle);

/// The path of a file that a map source names. Both as stored; the result is one more stored path.
WEFT_EXPORT char16_t* GetFullPathEx(const char16_t* sourcePath, const char16_t* filePath);
WEFT_EXPORT char* GetFullPath(const char* sourcePath, const char* filePath);
/// Makes the card's lpszTreeName, a block as the store hands them out, a full path.
WEFT_EXPORT int ResolveTreePaths(MapSourceHandle, uint16_t map, SourceCardEx*);
WEFT_EXPORT int ResolveTreePathsX(MapSourceHandle, uint16_t map, SourceCard*);

/// Names in paths, between "%", stand for the values that this file gives them.
WEFT_EXPORT int InitResourceAliasesEx(const char16_t* path);
WEFT_EXPORT int InitResourceAliases(const char* path);
WEFT_EXPORT int ExitResourceAliases(void);

// ---- Maps -------------------------------------------------------------------------------------------------------

constexpr uint16_t kMostMaps = 2032;  ///< of one map source

WEFT_EXPORT uint16_t GetMapCount(MapSourceHandle);
WEFT_EXPORT char16_t* GetMapNameEx(MapSourceHandle, uint16_t map);
WEFT_EXPORT char* GetMapName(MapSourceHandle, uint16_t map);
WEFT_EXPORT uint16_t GetMapNumberEx(MapSourceHandle, const char16_t* name);
WEFT_EXPORT uint16_t GetMapNumber(MapSourceHandle, const char* name);
WEFT_EXPORT uint16_t CreateMapEx(MapSourceHandle, const char16_t* name);
WEFT_EXPORT uint16_t CreateMap(MapSourceHandle, const char* name);
/// An external map: the one of this name in the map source at `reference`.
WEFT_EXPORT uint16_t InsertMapEx(MapSourceHandle, const char16_t* name, const char16_t* reference);
WEFT_EXPORT uint16_t InsertMap(MapSourceHandle, const char* name, const char* reference);
WEFT_EXPORT uint16_t RenameMapEx(MapSourceHandle, uint16_t map, const char16_t* name);
WEFT_EXPORT uint16_t RenameMap(MapSourceHandle, uint16_t map, const char* name);
/// 1 when copied; GetMapNumber tells the number.
WEFT_EXPORT uint16_t CopyMapEx(MapSourceHandle, uint16_t map, MapSourceHandle target, const char16_t* name);
WEFT_EXPORT uint16_t CopyMap(MapSourceHandle, uint16_t map, MapSourceHandle target, const char* name);
WEFT_EXPORT uint16_t DeleteMap(MapSourceHandle, uint16_t map);

WEFT_EXPORT uint16_t GetLastMapUsed(MapSourceHandle);
WEFT_EXPORT uint16_t SetLastMapUsed(MapSourceHandle, uint16_t map);
/// Seconds since 1970 of the last save at which the map had changed.
WEFT_EXPORT uint32_t GetMapTimeStamp(MapSourceHandle, uint16_t map);
WEFT_EXPORT uint16_t IsMapValid(MapSourceHandle, uint16_t map);  ///< 0 when an external map cannot be reached
WEFT_EXPORT uint16_t IsQMSInternational(MapSourceHandle);

/// 1 and 2 are runtimes of the integration appliance, 0 is the standard one.
WEFT_EXPORT uint16_t GetMapRuntime(MapSourceHandle, uint16_t map);
WEFT_EXPORT uint16_t SetMapRuntime(MapSourceHandle, uint16_t map, uint16_t runtime);
WEFT_EXPORT uint16_t IsQRMMap(MapSourceHandle, uint16_t map);  ///< 1 for runtimes 1 and 2

WEFT_EXPORT uint16_t IsMapExternal(MapSourceHandle, uint16_t map);
WEFT_EXPORT char16_t* GetReferenceFileEx(MapSourceHandle, uint16_t map);
WEFT_EXPORT char* GetReferenceFile(MapSourceHandle, uint16_t map);
WEFT_EXPORT uint16_t SetReferenceFileEx(MapSourceHandle, uint16_t map, const char16_t* path);
WEFT_EXPORT uint16_t SetReferenceFile(MapSourceHandle, uint16_t map, const char* path);
/// Reads the map source at this path again for the external maps that refer to it.
WEFT_EXPORT uint16_t RefreshReferenceFileEx(MapSourceHandle, const char16_t* path);
WEFT_EXPORT uint16_t RefreshReferenceFile(MapSourceHandle, const char* path);

/// A map source in memory with one map, named like the path, that copies a file of the type.
WEFT_EXPORT MapSourceHandle CreateDynamicMap(const char16_t* path, const char16_t* tree, const char16_t* type);

/// See EXEOPTS; a map without options of its own has the defaults.
WEFT_EXPORT uint16_t GetExecOptions(MapSourceHandle, uint16_t map, EXEOPTS*);
WEFT_EXPORT uint16_t SetExecOptions(MapSourceHandle, uint16_t map, const EXEOPTS*);

// ---- What maps hold ---------------------------------------------------------------------------------------------
// Create... answers the new number. Get...Ex fills a record with new texts, null for empty ones. The narrow Get entries
// of cards make texts where the record has null; those of rules, audits and remarks leave a null text alone. A text
// that the record has already is a buffer of the caller: a block is filled as far as it goes, any other memory must be
// large enough.

WEFT_EXPORT uint16_t GetInputCardCount(MapSourceHandle, uint16_t map);
WEFT_EXPORT uint16_t GetInputCardEx(MapSourceHandle, uint16_t map, uint16_t card, SourceCardEx*);
WEFT_EXPORT uint16_t GetInputCard(MapSourceHandle, uint16_t map, uint16_t card, SourceCard*);
WEFT_EXPORT uint16_t CreateInputCardEx(MapSourceHandle, uint16_t map, const SourceCardEx*);
WEFT_EXPORT uint16_t CreateInputCard(MapSourceHandle, uint16_t map, const SourceCard*);
WEFT_EXPORT uint16_t SetInputCardEx(MapSourceHandle, uint16_t map, uint16_t card, const SourceCardEx*);
WEFT_EXPORT uint16_t SetInputCard(MapSourceHandle, uint16_t map, uint16_t card, const SourceCard*);
WEFT_EXPORT uint16_t DeleteInputCard(MapSourceHandle, uint16_t map, uint16_t card);

WEFT_EXPORT uint16_t GetOutputCardCount(MapSourceHandle, uint16_t map);
WEFT_EXPORT uint16_t GetOutputCardEx(MapSourceHandle, uint16_t map, uint16_t card, SourceCardEx*);
WEFT_EXPORT uint16_t GetOutputCard(MapSourceHandle, uint16_t map, uint16_t card, SourceCard*);
WEFT_EXPORT uint16_t CreateOutputCardEx(MapSourceHandle, uint16_t map, const SourceCardEx*);
WEFT_EXPORT uint16_t CreateOutputCard(MapSourceHandle, uint16_t map, const SourceCard*);
WEFT_EXPORT uint16_t SetOutputCardEx(MapSourceHandle, uint16_t map, uint16_t card, const SourceCardEx*);
WEFT_EXPORT uint16_t SetOutputCard(MapSourceHandle, uint16_t map, uint16_t card, const SourceCard*);
WEFT_EXPORT uint16_t DeleteOutputCard(MapSourceHandle, uint16_t map, uint16_t card);

WEFT_EXPORT uint16_t GetRuleCount(MapSourceHandle, uint16_t map);
WEFT_EXPORT uint16_t GetRuleEx(MapSourceHandle, uint16_t map, uint16_t rule, SourceRuleEx*);
WEFT_EXPORT uint16_t GetRule(MapSourceHandle, uint16_t map, uint16_t rule, SourceRule*);
WEFT_EXPORT uint16_t CreateRuleEx(MapSourceHandle, uint16_t map, const SourceRuleEx*);
WEFT_EXPORT uint16_t CreateRule(MapSourceHandle, uint16_t map, const SourceRule*);
WEFT_EXPORT uint16_t SetRuleEx(MapSourceHandle, uint16_t map, uint16_t rule, const SourceRuleEx*);
WEFT_EXPORT uint16_t SetRule(MapSourceHandle, uint16_t map, uint16_t rule, const SourceRule*);
WEFT_EXPORT uint16_t DeleteRule(MapSourceHandle, uint16_t map, uint16_t rule);

WEFT_EXPORT uint16_t GetAuditCount(MapSourceHandle, uint16_t map);
WEFT_EXPORT uint16_t GetAuditEx(MapSourceHandle, uint16_t map, uint16_t audit, SourceAuditEx*);
WEFT_EXPORT uint16_t GetAudit(MapSourceHandle, uint16_t map, uint16_t audit, SourceAudit*);
WEFT_EXPORT uint16_t CreateAuditEx(MapSourceHandle, uint16_t map, const SourceAuditEx*);
WEFT_EXPORT uint16_t CreateAudit(MapSourceHandle, uint16_t map, const SourceAudit*);
WEFT_EXPORT uint16_t SetAuditEx(MapSourceHandle, uint16_t map, uint16_t audit, const SourceAuditEx*);
WEFT_EXPORT uint16_t SetAudit(MapSourceHandle, uint16_t map, uint16_t audit, const SourceAudit*);
WEFT_EXPORT uint16_t DeleteAudit(MapSourceHandle, uint16_t map, uint16_t audit);

WEFT_EXPORT uint16_t GetRemarkCount(MapSourceHandle, uint16_t map);
WEFT_EXPORT uint16_t GetRemarkEx(MapSourceHandle, uint16_t map, uint16_t remark, SourceRemarkEx*);
WEFT_EXPORT uint16_t GetRemark(MapSourceHandle, uint16_t map, uint16_t remark, SourceRemark*);
WEFT_EXPORT uint16_t CreateRemarkEx(MapSourceHandle, uint16_t map, const SourceRemarkEx*);
WEFT_EXPORT uint16_t CreateRemark(MapSourceHandle, uint16_t map, const SourceRemark*);
WEFT_EXPORT uint16_t SetRemarkEx(MapSourceHandle, uint16_t map, uint16_t remark, const SourceRemarkEx*);
WEFT_EXPORT uint16_t SetRemark(MapSourceHandle, uint16_t map, uint16_t remark, const SourceRemark*);
WEFT_EXPORT uint16_t DeleteRemark(MapSourceHandle, uint16_t map, uint16_t remark);

/// Copies a card from one text form to the other. Texts come into new blocks where the target has null, else into the
/// target's buffers, as above. Always 1.
WEFT_EXPORT int CopyOldCardToExCard(const SourceCard* from, SourceCardEx* to);
WEFT_EXPORT int CopyExCardToOldCard(const SourceCardEx* from, SourceCard* to);

}  // extern "C"
