// Files of which nobody knows whether what a killed run made of them has arrived at its database or server, or of which
// only a part has. Who maps files by himself leaves them alone until somebody writes or touches them.
//
//     NoteDoubt("/in/order.txt", state);                   // beside the file, so that each later start knows it, too
//     if (IsInDoubt("/in/order.txt", state)) return;
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "host/file_state.h"

namespace weft {

/// Of what was made of a file.
enum class StoredPart : uint8_t { Unknown, Known };
/// Also tells people. `file`: as the run had opened it, of which the device does not count.
void NoteDoubt(const std::string& path, const FileState& file, StoredPart part = StoredPart::Unknown);
/// Whether that was noted of this very file, as it is.
bool IsInDoubt(const std::string& path, const FileState& file);
/// Clears away the notes of files that are gone. `names`: all that is in the folder, sorted.
void ForgetOldDoubts(const std::string& folder, const std::vector<std::string>& names);

}  // namespace weft
