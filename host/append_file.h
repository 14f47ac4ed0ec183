// Adding to a file that others add to as well: a log, a file that gathers what many runs write.
//
//     if (std::error_code error = AppendFile("/data/day.txt", "/data/day.txt.tmp")) ...
//
// While the bytes are copied, a note beside the file says how long it was before and what is being added. A process
// that is killed meanwhile leaves the note; whoever adds next takes that part out first. What was added whole stays, as
// does what other programs wrote behind it.
#pragma once

#include <string_view>
#include <system_error>

#include "host/files.h"

namespace weft {

/// Adds the bytes of a finished file to the end of another one, or puts it there when there is none; the finished file
/// is gone then. Waits while others add to the same file. When it fails, both files are as they were; so it is, too,
/// when a part of somebody's addition is left that this process may not take out. For an addition
/// that is to be durable, the finished file is on the disk before: after a failure of power only that tells what was
/// added. Where the last record there lacks its end, `recordEnd`, it gets that first.
std::error_code AppendFile(const PathArg& path, const PathArg& addition, Durable durable = Durable::Yes,
                           std::string_view recordEnd = {});

/// What has to come before more records are added to a file: their end where it has none, nor any other line end.
std::string_view LackingEnd(File& file, std::string_view recordEnd);

/// Takes away the notes that a process left which was killed when it had added all.
void TidyAfterAppending(const PathArg& path);

/// Takes out what a process that is gone wrote of an addition, which began when the file had `sizeBefore` bytes. One
/// that was written whole stays, and the finished file goes.
std::error_code SettleAppending(const PathArg& path, uint64_t sizeBefore, const PathArg& addition);

}  // namespace weft
