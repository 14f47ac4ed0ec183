// The type-tree maker: builds type trees from scripts, which people write and the type-tree store exports (MakeMTS).
//
//     uint16_t errors, warnings;
//     char tree[4096] = "";
//     ImportMts("'/home/me/trade.qts' -a", &errors, &warnings, tree);
//
// A script is a row of statements, one a line. It names the tree's file and defines types below others:
//
//     <PI>UTF-8,ANALYZE
//     <NEWTREE>trade.qtt,[<ROOT>Trade,DEFAULT,DELETE,Orders and invoices,,ASCENDING]
//     <ITEM>Trade,OrderId,,,,,NO,ASCENDING
//     <CharTextWestern>[<SIZE>1,8],[<CHARSIZE>1,8],[<Western>ASCII]
//
// Lines end in CR LF or in LF alone. Whatever is wrong is reported by number and line, the statement goes
// on with what it has, and the tree is saved. Messages also come into ttmaker.log of the home folder, where that can be
// written. One run at a time in a process.
//
// A command line is the path of the script, in quotes (' or ", doubled inside) when it holds blanks, then options: -a
// analyses the tree, as the word ANALYZE of a script does. -b, -h and -n, which choose among windows, change nothing.

#pragma once

#include <cstdint>

#include "host/export.h"

/// What a run tells while it goes on: after each statement, and of each message.
struct TreeMakerProgress {
    uint32_t line;
    uint16_t errors, warnings;
    const char* message;  ///< null after a statement
};
using TreeMakerCallback = void (*)(const TreeMakerProgress*, void* data);

extern "C" {

/// Always 1; the counts tell how it went. treeName holds at least 261 bytes. In: the name that the tree's file gets in
/// place of the script's, or an empty text; out: the tree's file.
WEFT_EXPORT int32_t ImportMts(const char* commandLine, uint16_t* errors, uint16_t* warnings, char* treeName);
/// The same, but a tree without errors that is there under the name stays until the new one is whole, and for good when
/// that one has errors or the run was cancelled: `isOldKept` is 1 then.
WEFT_EXPORT int32_t ImportMtsInPlace(const char* commandLine, uint16_t* errors, uint16_t* warnings, char* treeName,
                                     int32_t* isOldKept);
/// From any thread: the run ends after its present statement, and saves what there is.
WEFT_EXPORT void CancelImportMts(void);

/// For programs with windows of their own; there are none here, so each run saves and closes its tree.
WEFT_EXPORT int32_t TypeTreeMaker(void* window, const char* commandLine);  ///< always 1
/// 1 when a tree was saved.
WEFT_EXPORT int32_t RunTypeTreeMaker(void* window, const char* commandLine, int32_t left, int32_t top, int32_t right,
                                     int32_t bottom, uint16_t* errors, uint16_t* warnings);
WEFT_EXPORT void DestroyTree(void);  ///< closes the tree that a window shows: does nothing

/// For the runs to come; null: none.
WEFT_EXPORT void SetTreeMakerCallback(TreeMakerCallback, void* data);

}  // extern "C"
