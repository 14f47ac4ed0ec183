// The map analyzer: checks a map with all that it calls, tells what is wrong, and has the compiler build it.
//
//     SetAnalyzerCallback(Listen, nullptr);
//     int32_t end = MapAnalyzeA(nullptr, "trade.qms", "MakeInvoices", 1, 0, 23, "MakeInvoices.qmc", 0);
//     if (end != kBuilt && end != kBuiltWithWarnings) ... Listen got every finding, in the order to mend them ...
//
// The findings also come into the build error file, "<map>.qme" beside the map source. Entries whose names end in A
// take UTF-8, the others UTF-16. Texts and records that an entry hands out are blocks; each has an entry that frees it.
// One thread at a time may use the library.

#pragma once

#include <cstdint>

#include "host/export.h"

enum BuildEnd : int32_t {
    kBuilt = 0,
    kBuiltWithWarnings = 10,
    kBuildFailed = 100,
    kBuildCancelled = -1,  ///< also when somebody declined to build over type trees that have errors
};

struct AnalyzerFinding {
    const char* number;  ///< as in "M105"
    int32_t isError;
    int32_t follows;  ///< mending another finding of the rule mends this one
    const char* map;
    const char* object;      ///< the object of the rule, or the card
    const char* rule;        ///< with its "="; empty when the finding is not about one
    uint32_t place, length;  ///< of what is wrong in the rule, in UTF-16 units from 1; 0: nowhere in particular
    const char* name;        ///< what is wrong
    const char* reason;      ///< a sentence for people
    const char* text;        ///< as the build error file has it
};

struct AnalyzerProgress {
    const char* map;  ///< the one that is looked at
    const char* step;
    uint32_t errors, warnings;
    const AnalyzerFinding* finding;  ///< null when only the progress is told
};
/// Answers 0 to cancel the build.
using AnalyzerCallback = int32_t (*)(const AnalyzerProgress*, void* data);

/// One map to build; the texts end with a zero or with their field.
struct BuildRequest {
    uint32_t hmsf;  ///< the open map source, or 0: the analyzer opens pMapFile
    uint32_t nPlatform;
    char16_t pCompMap[260];  ///< the compiled map; empty: "<map>.qmc" beside the map source
    int32_t bDebuggerMode;   ///< also lists the rules in "<map>.qdg"
    char16_t pMapFile[260];
    char16_t pMapName[34];
    int16_t wRet;  ///< BuildEnd
    uint16_t unused;
};
static_assert(sizeof(BuildRequest) == 1124);

struct BuildRequestA {
    uint32_t hmsf, nPlatform;
    char pCompMap[260];
    int32_t bDebuggerMode;
    char pMapFile[260];
    char pMapName[34];
    int16_t wRet;
};
static_assert(sizeof(BuildRequestA) == 568);

// ---- What designers ask. One layout for both text forms; the wide one is what the entries fill.

enum RulePropertyKind : uint16_t {
    kRuleNamesOther = 0,
    kRuleNamesObject = 1,
    kRuleNamesMap = 2,
    kRuleNamesFunction = 3
};

template <class Char>
struct RulePropertyOf {
    Char* lpszName;
    Char* lpszTree;    ///< of an object: the file of its type tree
    uint16_t htype;    ///< of an object: its type there
    uint16_t wRPtype;  ///< RulePropertyKind
};
template <class Char>
struct RulePropertiesOf {
    RulePropertyOf<Char>* entries;
    uint32_t count;
};
using RuleProperties = RulePropertiesOf<char16_t>;
using RulePropertiesA = RulePropertiesOf<char>;

/// A rule of the map: the object that it fills, and its text.
template <class Char>
struct RuleRequestOf {
    Char *lpszLeft, *lpszRight;
};
using RuleRequest = RuleRequestOf<char16_t>;
using RuleRequestA = RuleRequestOf<char>;

/// States of a functional map that is proposed, and of its cards.
enum ProposalState : uint8_t { kProposalCorrect = 0, kProposalNeedsCorrection = 1, kProposalInvalidArgument = 2 };

template <class Char>
struct FunctionalCardOf {
    Char *strCardName, *strTypeName, *strTreeName;
};
/// A map that rules call and that is not there yet: its output card, then a card for each argument.
template <class Char>
struct FunctionalMapOf {
    Char* lpszMap;
    FunctionalCardOf<Char>* cards;
    Char** lpszStat;   ///< for each card what is still to be corrected
    uint8_t* pbyStat;  ///< for each card a ProposalState
    int32_t bexists;   ///< a map of this name is there by now
    uint16_t wCards;
    uint8_t byMapStat;
};
template <class Char>
struct FunctionalMapsOf {
    FunctionalMapOf<Char>* entries;
    void* context;  ///< what the query found out; copies share it
    uint32_t count;
};
using FunctionalMaps = FunctionalMapsOf<char16_t>;
using FunctionalMapsA = FunctionalMapsOf<char>;

/// Objects that one side of a rule names.
struct RuleObjectItem {
    uint16_t hType;                              ///< in the target tree where one was given; 0 for what is unknown
    char16_t *lpszCard, *lpszTree, *lpszObject;  ///< the first two are empty for a name that begins with no card
    uint16_t *types, *indexes;                   ///< along the object's path, with the numbers in brackets
    uint32_t pathLength;
};
struct RuleObjectList {
    RuleObjectItem* items;
    uint32_t count, capacity;
};
struct CardRuleEntry {
    uint32_t tag, card, rule;
    uint16_t type;  ///< of the rule's object
    RuleObjectList left, right;
};
struct CardRuleList {
    CardRuleEntry* entries;
    uint32_t count, capacity;
};

extern "C" {

/// For the builds to come; null: none.
WEFT_EXPORT void SetAnalyzerCallback(AnalyzerCallback, void* data);

/// With a window, type trees that have errors are asked about first. closeWhenDone changes nothing: the call returns
/// when the build has ended. Answers a BuildEnd.
WEFT_EXPORT int32_t MapAnalyze(void* window, const char16_t* sourcePath, const char16_t* mapName, int32_t closeWhenDone,
                               int32_t suppressWarnings, uint32_t platform, const char16_t* compiledPath,
                               int32_t debuggerMode);
WEFT_EXPORT int32_t MapAnalyzeA(void* window, const char* sourcePath, const char* mapName, int32_t closeWhenDone,
                                int32_t suppressWarnings, uint32_t platform, const char* compiledPath,
                                int32_t debuggerMode);
/// One build after the other; each request gets its own end. Always 1, but 0 without memory.
WEFT_EXPORT int32_t MultiMapAnalyze(void* window, BuildRequest* requests, int32_t count, int32_t closeWhenDone,
                                    int32_t suppressWarnings);
WEFT_EXPORT int32_t MultiMapAnalyzeA(void* window, BuildRequestA* requests, int32_t count, int32_t closeWhenDone,
                                     int32_t suppressWarnings, void* statusCallback, void* callbackValue);

/// Writes the type and all below it, type 1 the whole tree, as a script that the type-tree maker reads. 0 on failure.
WEFT_EXPORT int32_t WriteTreeScript(uint32_t tree, const char* path, uint16_t type);

// ---- Questions. Null when there is no answer.

enum ExecutableMapFlags : uint32_t { kOnlyApplianceMaps = 2, kNoApplianceMaps = 4 };

/// Names of the maps that can run on their own, in entries of 34 characters; one entry more is empty.
WEFT_EXPORT char16_t (*GetExecutableMapNames(const char16_t* sourcePath, uint16_t* count, uint32_t flags))[34];
WEFT_EXPORT char (*GetExecutableMapNamesA(const char* sourcePath, uint16_t* count, uint32_t flags))[34];

/// The maps, objects and functions that the rule names, in its order.
WEFT_EXPORT RuleProperties* GetRuleProperties(void* window, const char16_t* sourcePath, const char16_t* mapName,
                                              const char16_t* object, const char16_t* rule);
WEFT_EXPORT RuleProperties* GetRulePropertiesA(void* window, const char* sourcePath, const char* mapName,
                                               const char* object, const char* rule);
WEFT_EXPORT RulePropertiesA* ConvertRulePropertiesA(const RuleProperties*);
WEFT_EXPORT int32_t FreeRuleProperties(RuleProperties*);
WEFT_EXPORT int32_t FreeRulePropertiesA(RulePropertiesA*);

/// Proposes the maps that these rules call and that are not there.
WEFT_EXPORT FunctionalMaps* GetFunctionalMaps(const char16_t* sourcePath, const char16_t* mapName,
                                              const RuleRequest* rules, int32_t count);
WEFT_EXPORT FunctionalMaps* GetFunctionalMapsA(const char* sourcePath, const char* mapName, const RuleRequestA* rules,
                                               int32_t count);
/// Looks at the cards again after the caller has changed their texts.
WEFT_EXPORT int32_t EvaluateFunctionalMaps(FunctionalMaps*);
WEFT_EXPORT FunctionalMaps* CopyFunctionalMaps(const FunctionalMaps*);
WEFT_EXPORT FunctionalMapsA* ConvertFunctionalMapsA(const FunctionalMaps*);
WEFT_EXPORT int32_t FreeFunctionalMaps(FunctionalMaps*);
WEFT_EXPORT int32_t FreeFunctionalMapsA(FunctionalMapsA*);

/// Adds the rules of an output card, counted from 0, to the list: what they fill and what they read.
WEFT_EXPORT int32_t GetCardRuleList(const char16_t* sourcePath, const char16_t* mapName, uint32_t tag, uint32_t card,
                                    CardRuleList*, uint32_t targetTree);
WEFT_EXPORT int32_t FreeCardRuleList(CardRuleList*);

}  // extern "C"
