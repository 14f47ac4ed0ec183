// Source control for designers: old revisions of files, kept by the tools of the package rcs.
//
//     const char16_t* const files[] = {u"/maps/Trade.qms", u"/maps/trade.qtt"};
//     if (InitSourcectl(0)) CheckOut(files, 2);
//
// A file's revisions lie in an archive of its own, "Trade.qms,v" beside it or in a folder RCS there; there are no
// projects. A file that is checked out belongs to whoever did it and may be written by nobody else. Answers are 1 for
// done and yes, else 0; why something was not done is told as a notice. Lists are done when all their files are.

#pragma once

#include <cstdint>

#include "host/export.h"

extern "C" {

/// 1 when the tools are there.
WEFT_EXPORT int32_t InitSourcectl(int32_t unused);
WEFT_EXPORT int32_t UnInitSourcectl();

/// A copy that nobody may write. What is checked out stays as it is, and is not done.
WEFT_EXPORT int32_t GetLatestVersion(const char16_t* const* files, int32_t count);
WEFT_EXPORT int32_t CheckOut(const char16_t* const* files, int32_t count);
WEFT_EXPORT int32_t CheckIn(const char16_t* const* files, int32_t count);
/// Brings back what was checked out.
WEFT_EXPORT int32_t UndoCheckOut(const char16_t* const* files, int32_t count);
/// The files stay. Their archives do, too, with the ending ".removed".
WEFT_EXPORT int32_t RemoveFiles(const char16_t* const* files, int32_t count);
WEFT_EXPORT int32_t AddFiles(const char16_t* const* files, int32_t count);

/// As notices.
WEFT_EXPORT int32_t ShowProperties(const char16_t* file);
WEFT_EXPORT int32_t ShowHistory(const char16_t* file);
/// The file with its archive; the caller may have renamed the file before.
WEFT_EXPORT int32_t Rename(const char16_t* file, const char16_t* newName);

/// By this user.
WEFT_EXPORT int32_t IsFileCheckedOut(const char16_t* file);
WEFT_EXPORT int32_t IsFileControlled(const char16_t* file);
/// 2 checked out by this user, 1 controlled, 0 neither.
WEFT_EXPORT int32_t GetFileCheckOutStatus(const char16_t* file);
/// Known and yet not controlled, which no file is.
WEFT_EXPORT int32_t IsStatusInvalid(const char16_t* file);

/// Both from InitSourcectl to UnInitSourcectl.
WEFT_EXPORT int32_t IsSourcectlInit();
WEFT_EXPORT int32_t IsProjectOpened();
/// Of projects; 0, as are the answers of the others below.
WEFT_EXPORT int32_t IsOperationsSupported();
WEFT_EXPORT int32_t GetProjectVersion();
WEFT_EXPORT int32_t SetProject(const char16_t* project);
WEFT_EXPORT int32_t CreateProject(const char16_t* project);
WEFT_EXPORT int32_t OpenSCCProject(const char16_t* project);
WEFT_EXPORT int32_t AddWorkFiles();
WEFT_EXPORT int32_t ShowWorkFiles();
/// Null: there is no window to choose in.
WEFT_EXPORT const char16_t* ShowFileDialog(const char16_t* title, const char16_t* folder, const char16_t* filter);
}
