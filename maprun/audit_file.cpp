#include "maprun/audit_file.h"

#include <optional>

#include "host/lock_holders.h"
#include "maprun/card_opening.h"
#include "maprun/open_file.h"

namespace weft::maprun {

/// Beside the place that it gets in the end, where the log has such a name.
std::error_code AuditFile::Create(std::unique_ptr<CardFile>& bytes) const {
    const PathArg log = Exactly(map_.auditFile);
    std::string& aside = map_.temporaryAudit;
    if (IsSource(map_, map_.auditFile)) return make_error_code(std::errc::file_exists);
    const std::optional<FileInfo> info = GetFileInfo(log);
    if (info && info->isFolder) return make_error_code(std::errc::is_a_directory);
    if (info && info->isReadOnly) return make_error_code(std::errc::permission_denied);
    if (info && info->isDevice) {  // nothing can take its place
        aside.clear();
        return Use(File(log, FileMode::Append), bytes);
    }
    if (aside.empty()) return Use(OpenPastReaders(log, FileMode::Create, FileLock::Exclusive), bytes);
    File file = File::CreateLike(aside, log);
    if (file.Error() == std::errc::file_exists) file = File(Exactly(aside), FileMode::Create);
    // A log may be writable in a folder that is not.
    if (info && file.Error() == std::errc::permission_denied) {
        file = File::CreateUnique(TemporaryFolder(), "Qil_", ".log.tmp");
        if (file) aside = file.Path();
    }
    return Use(std::move(file), bytes);
}

bool AuditFile::Open() {
    OpenFile file;
    file.isAuditLog = true;
    if (map_.AuditInMemory()) {
        file.bytes = std::make_unique<GrownData>(text_);
        handle_ = files_.Add(std::move(file));
        return true;
    }
    if (const std::error_code error = OpenPatiently(map_.auditFile, map_.retry, [&] { return Create(file.bytes); })) {
        map_.NoteTrouble(map_.auditFile, error.message());
        return false;
    }
    file.ownName = map_.temporaryAudit.empty() ? map_.auditFile : map_.temporaryAudit;
    handle_ = files_.Add(std::move(file));
    return true;
}

OpenFile& AuditFile::Opened() const {
    return *files_.Find(handle_);
}

void AuditFile::Write(std::string_view text) {
    OpenFile& file = Opened();
    file.gathered += text;
    if (file.gathered.size() > kGatheredBytes) Flush();
}

void AuditFile::Flush() {
    if (Opened().Flush()) return;
    hasFailed_ = true;
    files_.NoteTrouble(Opened());
}

uint64_t AuditFile::Position() const {
    const OpenFile& file = Opened();
    return file.position + file.gathered.size();
}

void AuditFile::CutTo(uint64_t position) {
    OpenFile& file = Opened();
    if (position >= file.position) return file.gathered.resize(position - file.position);
    file.gathered.clear();
    file.position = position;
    file.bytes->CutTo(position);
}

bool AuditFile::Close() {
    const bool isClosed = files_.Close(std::exchange(handle_, ENV_NO_HANDLE), false) == 0;
    return !std::exchange(hasFailed_, false) && isClosed;
}

}  // namespace weft::maprun
