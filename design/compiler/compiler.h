// The map compiler: turns a map of a map source, every map that its rules call, and the type trees of their cards into
// one compiled map (formats/compiled_map.h), for one row of the table of target platforms.
//
//     char16_t object[500];
//     uint16_t status = CompileMap(u"trade.qms", u"MakeInvoices", u"MakeInvoices.qmc", nullptr, object, 23, 500, 0);
//     if (status != kCompiled) ... `object` names what could not be compiled ...
//
// One thread at a time may use the library, as the rule parser and the stores that it asks allow no more.

#pragma once

#include <unicode/ucnv.h>

#include <cstdint>

#include "design/sourcestore/sourcestore.h"
#include "design/treestore/treestore.h"
#include "host/export.h"

enum CompileStatus : uint16_t {
    kCompiled = 0,
    kCompileCancelled = 1,  ///< also an audit whose object does not exist; then its text is there
    kCompileNoMemory = 2,
    kCompileNoMapSource = 3,
    kCompileNoMap = 4,
    kCompileMapTableFull = 5,  ///< also two maps of one name, from different map sources
    kCompileTreeNotOpen = 6,   ///< a card of a called map has a type tree that no card of the compiled map has
    kCompileBadType = 7,
    kCompileNoInputTree = 8,
    kCompileNoOutputTree = 9,
    kCompileNoInputType = 10,
    kCompileNoOutputType = 11,
    kCompileInputDatabase = 12,
    kCompileOutputDatabase = 13,
    kCompileBadRule = 16,
    kCompileNoCard = 17,    ///< the card of a rule's object
    kCompileNoObject = 18,  ///< a rule's object
    kCompileBadReference = 19,
    kCompileNoOutputFile = 20,
    kCompileWriteFailed = 21,
    // Database cards and rules: no such query file; nothing of that name in it; 12, 13 and 25 are all else.
    kCompileRuleQueryFile = 23,
    kCompileNoRuleDatabase = 24,
    kCompileRuleDatabase = 25,
    kCompileInputQueryFile = 26,
    kCompileNoQuery = 27,
    kCompileOutputQueryFile = 28,
    kCompileNoTable = 29,
    kCompileBadTree = 30,
};

extern "C" {

/// The output path may be relative to the map source's folder. `cancel` is read before each map; null: nobody cancels.
/// The object's name is cut to the buffer. With `diagnostics`, "<map>.qdg" beside the map source lists the rules.
WEFT_EXPORT uint16_t CompileMap(const char16_t* sourcePath, const char16_t* mapName, const char16_t* outputPath,
                                const volatile int32_t* cancel, char16_t* object, uint32_t platform,
                                uint32_t objectSize, int32_t diagnostics);

/// For a map source that is open already; it is closed, whatever the result.
WEFT_EXPORT uint16_t CompileDynamicMap(MapSourceHandle source, const char16_t* mapName, const char16_t* outputPath,
                                       uint32_t platform, const volatile int32_t* cancel, char16_t* object,
                                       uint32_t objectSize);

/// Whether an audit setting, its card's name last, names objects below the card's type.
WEFT_EXPORT uint16_t IsAuditValid(TypeTreeHandle tree, uint16_t cardType, const char16_t* setting);

/// Fills in the extension of compiled maps, at most three characters. 0 when maps for the platform have the character
/// set, byte order and line ends of platform 0. Numbers above 26 mean platform 0.
WEFT_EXPORT int32_t GetPlatformInfo(char16_t* extension, uint32_t platform);

/// From-Unicode callbacks for converters: characters that Latin-1 lacks are taken from windows-1252; those that EBCDIC
/// lacks become a question mark for each byte of their UTF-8 form.
WEFT_EXPORT void lumo_cnvCallback(const void* context, UConverterFromUnicodeArgs* arguments, const char16_t* units,
                                  int32_t length, UChar32 character, UConverterCallbackReason reason,
                                  UErrorCode* error);
WEFT_EXPORT void lumo_cnvEBCDICCallback(const void* context, UConverterFromUnicodeArgs* arguments,
                                        const char16_t* units, int32_t length, UChar32 character,
                                        UConverterCallbackReason reason, UErrorCode* error);

}  // extern "C"
