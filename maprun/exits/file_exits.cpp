// GET and PUT of rules: whole files, and data of adapters.

#include <limits>

#include "formats/adapters.h"
#include "host/blocks.h"
#include "host/files.h"
#include "host/paths.h"
#include "maprun/exits/outside_call.h"

namespace weft::maprun {
namespace {

constexpr size_t kLongestName = 260;

/// Names are relative to the map's folder. Empty when there is none, or too long a one.
std::string PathOf(const OutsideCall& call) {
    // An empty result stands for a name that cannot be used; GetFile and PutFile both turn it into
    // NotFound. A name of exactly 260 bytes still passes.
    if (call.name.empty() || call.name.size() > kLongestName) return {};
    return IsAbsolutePath(call.name) ? call.name : JoinPath(call.map.folder, call.name);
}

bool GetFile(OutsideCall& call) {
    const std::string path = PathOf(call);
    File file = path.empty() ? File() : File(path, FileMode::Read, FileLock::Shared);
    const std::optional<uint64_t> size = file ? file.Size() : std::nullopt;
    // dwFromLen has 32 bits, so a file of 4 GiB or more is refused rather than handed over with a
    // length cut short.
    if (!size || *size > std::numeric_limits<uint32_t>::max()) return NotFound(call);
    // An empty file counts as a success without a block: the answer fields stay as the caller set
    // them.
    if (*size == 0) return true;
    Block content(*size);
    if (file.Read(content.Data(), *size) != *size) return NotFound(call);
    call.parameters.dwFromLen = static_cast<uint32_t>(*size);
    call.parameters.lpDataFromApp = content.Release();
    return true;
}

bool PutFile(OutsideCall& call) {
    const std::string path = PathOf(call);
    return (!path.empty() && !WriteFileSafely(path, call.Data())) || NotFound(call);
}

bool UseAdapter(OutsideCall& call, bool (*useFile)(OutsideCall&)) {
    const uint16_t adapter = GetAdptFromString(call.command);
    // An unknown adapter answers false with the parameters untouched, while a known one that is no
    // file goes through NotFound.
    if (adapter == kAdapterUnknown) return false;
    return PlaceOfData(adapter) == DataPlace::File ? useFile(call) : NotFound(call);
}

}  // namespace

bool GetForRule(OutsideCall& call) {
    return UseAdapter(call, GetFile);
}

bool PutForRule(OutsideCall& call) {
    return UseAdapter(call, PutFile);
}

}  // namespace weft::maprun
