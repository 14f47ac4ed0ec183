#include "maprun/run_files.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <utility>

#include "formats/run_codes.h"
#include "host/clock.h"
#include "host/notices.h"
#include "host/texts.h"
#include "maprun/audit_log.h"
#include "maprun/open_file.h"
#include "maprun/run_names.h"

namespace weft::maprun {
namespace {

constexpr size_t kGathered = 64 * 1024;

bool IsCard(int32_t kind) {
    constexpr int32_t kCards[] = {CARD_ADAPTER_FILE,          CARD_ADAPTER_MEMORY, CARD_ADAPTER_DATABASE,
                                  CARD_ADAPTER_APPLICATION,   CARD_ADAPTER_HANDLE, CARD_ADAPTER_STREAM,
                                  CARD_ADAPTER_STREAM_ADAPTER};
    return kind >= CARD_ADAPTER_FIRST_BY_NUMBER || std::ranges::find(kCards, kind) != std::end(kCards);
}

}  // namespace

RunFiles::RunFiles(RunCall* call, MapRun* map) : call_(call), map_(map) {
    FillSlots();
    if (call && call->debug) FillDebugSlots();
}

RunFiles::~RunFiles() = default;

int32_t RunFiles::Add(OpenFile file) {
    files_.push_back(std::make_unique<OpenFile>(std::move(file)));
    return static_cast<int32_t>(files_.size());
}

OpenFile* RunFiles::Find(int32_t handle) const {
    return handle >= 1 && static_cast<size_t>(handle) <= files_.size() ? files_[handle - 1].get() : nullptr;
}

// ------------------------------------------------------------------------------------------------------------ opening

template <class TryOpen>
bool RunFiles::OpenPatiently(const CardOption::Retry& retry, TryOpen&& tryOpen) {
    constexpr auto kStep = std::chrono::milliseconds(100);
    for (int32_t attempt = 0;; ++attempt) {
        const std::error_code error = tryOpen();
        if (!error) return true;
        const bool isFinal = error == std::errc::no_such_file_or_directory || error == std::errc::is_a_directory ||
                             error == std::errc::permission_denied;
        if (isFinal || attempt >= retry.attempts) return false;
        const int64_t end = SteadyNanoseconds() + retry.interval * kNanosecondsPerSecond;
        while (SteadyNanoseconds() < end) {
            if (!Pump()) return false;
            Sleep(kStep);
        }
    }
}

int32_t RunFiles::Open(const char* name, int32_t kind, int32_t option, bool create) {
    if (IsCard(kind)) return OpenCard(name, kind, option);
    if (kind == ENV_KIND_COMPILED_MAP && !image_.empty()) {
        OpenFile image;
        image.place = OpenFile::Place::Given;
        image.given = image_;
        return Add(std::move(image));
    }
    OpenFile file;
    const auto TryOpen = [&] {
        if (create) {
            // Names of the run's own files need no search for other spellings.
            file.file = File(name, FileMode::CreateNew, FileLock::Exclusive);
            if (file.file.Error() == std::errc::file_exists)
                file.file = File(name, FileMode::Create, FileLock::Exclusive);
        } else if (option == ENV_OPEN_SHARED) {
            file.file = File(name, FileMode::Read, FileLock::Shared);
        } else if (FileExists(name)) {
            file.file = File(name, FileMode::ReadWrite, FileLock::Exclusive);
        } else {
            return make_error_code(std::errc::no_such_file_or_directory);
        }
        return file.file.Error();
    };
    std::error_code error;
    if (OpenPatiently(map_ ? map_->retry : CardOption::Retry(), [&] { return error = TryOpen(); }))
        return Add(std::move(file));
    if (map_ && (create || kind != ENV_KIND_WORK_FILE)) map_->NoteTrouble(name, error.message());
    return ENV_NO_HANDLE;
}

/// The engine opens every card once, in their order.
int32_t RunFiles::OpenCard(const char* name, int32_t kind, int32_t option) {
    if (!map_ || nextCard_ >= map_->cards.size()) return ENV_NO_HANDLE;
    RunCard& card = map_->cards[nextCard_++];
    card.isOpened = true;
    card.time = NanosecondsSince1970();
    OpenFile file;
    file.card = &card;
    if (kind == CARD_ADAPTER_MEMORY && card.memory) {
        file.place = card.input ? OpenFile::Place::Given : OpenFile::Place::Grown;
        file.given = card.memory->Data();
        file.grown = &card.memory->own;
        if (!card.input) card.memory->own.clear();
    } else if (kind == CARD_ADAPTER_HANDLE) {
        if (!OpenSegment(name, file)) return Fail(card, kFileNotAccessible, "AdptCantAccessFile", name);
    } else if (kind != CARD_ADAPTER_FILE) {
        return Fail(card, kAdapterNotFound, "AdptAdaptNotFound", {});
    } else if (std::error_code error;
               !OpenPatiently(card.retry, [&] { return error = OpenCardFile(card, file, option); })) {
        return Fail(card, kFileNotAccessible, "AdptCantAccessFile", error.message());
    }
    if (!card.input) file.sizeBefore = file.Size();
    return card.handle = Add(std::move(file));
}

int32_t RunFiles::Fail(RunCard& card, AdapterReturn result, const char* text, std::string_view reason) {
    card.code = card.input ? kMapOpenInputFailed : kMapOpenOutputFailed;
    card.adapterReturn = result;
    card.message = Text(text);
    map_->NoteTrouble(card.adapter == CARD_ADAPTER_FILE ? card.text : CardName(card.input, card.number),
                      reason.empty() ? std::string_view(card.message) : reason);
    return ENV_NO_HANDLE;
}

std::error_code RunFiles::OpenCardFile(RunCard& card, OpenFile& file, int32_t option) {
    const std::optional<FileInfo> info = GetFileInfo(card.text);
    if (info && info->isFolder) return make_error_code(std::errc::is_a_directory);
    const auto Use = [&file](File opened) {
        file.file = std::move(opened);
        return file.file.Error();
    };
    if (card.input && info && info->isDevice && option == ENV_OPEN_SHARED) {
        file.passed = File::CreateUnique(TemporaryFolder(), "Qil_");
        if (!file.passed) return file.passed.Error();
        RemoveExactly(file.passed.Path());
        return Use(File(card.text, FileMode::Read));
    }
    if (card.input && option == ENV_OPEN_SHARED) return Use(File(card.text, FileMode::Read, FileLock::Shared));
    if (card.input && !info) return make_error_code(std::errc::no_such_file_or_directory);
    if (info && info->isReadOnly) return make_error_code(std::errc::permission_denied);
    // Nothing can take the place of a device.
    if (info && info->isDevice) return Use(File(card.text, FileMode::Append));

    const std::string_view folder = SplitPath(std::string_view(card.text)).folder;
    File shadow;
    if (!card.shadow.empty()) {
        shadow = File(card.shadow, FileMode::Create);
    } else {
        for (uint32_t attempt = 0; !shadow; ++attempt) {
            const std::string name = std::string(folder) + ShadowName(*call_, *map_, card, attempt);
            shadow = File(name, FileMode::CreateNew);
            if (shadow) card.shadow = name;
            if (shadow.Error() != std::errc::file_exists) break;
        }
    }
    // A file that may be written in a folder that may not is written in place.
    if (!shadow && info && shadow.Error() == std::errc::permission_denied)
        return Use(
            File(card.text, card.input || card.appends ? FileMode::ReadWrite : FileMode::Create, FileLock::Exclusive));
    if (!shadow || !card.input) return Use(std::move(shadow));

    // Rules change the copy.
    shadow.Close();
    if (const std::error_code error = CopyFile(card.text, card.shadow)) return error;
    return Use(File(card.shadow, FileMode::ReadWrite));
}

/// The name is "handle.start.length", as the HANDLEIN function of the calling map gives it.
bool RunFiles::OpenSegment(const char* name, OpenFile& file) {
    if (!call_->parent) return false;
    uint64_t numbers[3] = {};
    const char* at = name;
    const char* const end = name + std::strlen(name);
    for (size_t i = 0; i < std::size(numbers); ++i) {
        const auto [next, error] = std::from_chars(at, end, numbers[i]);
        const bool isLast = i + 1 == std::size(numbers);
        if (error != std::errc() || (isLast ? next != end : next == end || *next != '.')) return false;
        at = next + 1;
    }
    const auto [handle, start, length] = numbers;
    OpenFile* owner = handle <= INT32_MAX ? call_->parent->Find(static_cast<int32_t>(handle)) : nullptr;
    if (!owner || (owner->place == OpenFile::Place::Disk && !owner->file)) return false;
    const uint64_t size = owner->Size(), from = owner->burstStart + start;
    if (start > size || from > size || length > size - from) return false;
    file.place = OpenFile::Place::Segment;
    file.owner = owner;
    file.start = from;
    file.length = length;
    return true;
}

// ----------------------------------------------------------------------------------------------- reading and writing

int64_t RunFiles::Seek(int32_t handle, int64_t offset, int32_t origin) {
    OpenFile* file = Find(handle);
    if (!file || !file->Flush()) return -1;
    const uint64_t from = origin == ENV_SEEK_START ? file->burstStart
                          : origin == ENV_SEEK_END ? file->Size()
                                                   : file->position;
    auto position = static_cast<int64_t>(from) + offset;
    if (file->place != OpenFile::Place::Disk)
        position = std::clamp<int64_t>(position, 0, static_cast<int64_t>(file->Size()));
    if (position < 0) return -1;
    file->position = static_cast<uint64_t>(position);
    return position - static_cast<int64_t>(file->burstStart);
}

int64_t RunFiles::Read(int32_t handle, void* buffer, uint32_t size) {
    OpenFile* file = Find(handle);
    if (!file || !file->Flush()) return -1;
    if (file->card && map_->audit) map_->audit->BeginBurst();
    auto* to = static_cast<char*>(buffer);
    const bool isOnDisk = file->place == OpenFile::Place::Disk;
    const size_t got = isOnDisk ? file->ReadNow(to, size) : file->ReadAt(file->position, to, size);
    if (isOnDisk && got < size && file->Error()) {
        NoteTrouble(*file);
        return -1;
    }
    file->atEnd |= got < size;
    file->position += got;
    return static_cast<int64_t>(got);
}

int64_t RunFiles::Write(int32_t handle, const void* data, uint32_t size) {
    OpenFile* file = Find(handle);
    if (!file) return -1;
    if (map_ && map_->audit && (file->card || handle == audit_)) map_->audit->BeginBurst();
    bool done = true;
    if (file->gathers) {
        file->gathered.append(static_cast<const char*>(data), size);
        done = file->gathered.size() <= kGathered || file->Flush();
    } else {
        done = file->WriteNow(data, size);
    }
    if (!done) NoteTrouble(*file);
    return done ? int64_t{size} : -1;
}

void RunFiles::NoteTrouble(const OpenFile& file) {
    if (!map_) return;
    const std::string& name = file.card ? file.card->text : file.file.Path();
    const std::string reason = file.Error().message();
    map_->NoteTrouble(name, reason);
    if (!file.card) return;
    file.card->adapterReturn = kFileNotAccessible;
    file.card->message = reason;
}

int32_t RunFiles::Close(int32_t handle, bool keepOpen) {
    if (handle == 0) return 0;
    OpenFile* file = Find(handle);
    if (!file) return -1;
    const bool flushed = file->Flush();
    if (keepOpen || (flushed && file->file.Close())) return flushed ? 0 : -1;
    NoteTrouble(*file);
    file->file.Close();
    return -1;
}

// ------------------------------------------------------------------------------------------------------------- bursts

void RunFiles::BeginRun() {
    nextCard_ = 0;
    if (!map_) return;
    map_->burstCount = map_->restarts = 0;
    for (RunCard& card : map_->cards) static_cast<CardCourse&>(card) = {};
}

int32_t RunFiles::CardDone(int32_t handle, uint32_t bytes, bool moreFollows, uint16_t code) {
    OpenFile* file = Find(handle);
    if (!file || !file->card) return -1;
    RunCard& card = *file->card;
    file->isDone = true;
    card.code = code;
    card.burstBytes = bytes;
    card.bytes += bytes;
    file->burstBytes = moreFollows ? bytes : 0;
    map_->object.Report(card.input ? MapEvent::InputCardDone : MapEvent::OutputCardDone, map_->burstCount + 1,
                        card.number);
    return card.input && file->atEnd;
}

/// A burst fails for good when the next one would fail as well, and when there were too many.
bool RunFiles::RestartsAfter(uint16_t code) {
    constexpr uint16_t kFaultsOfData[] = {kMapInputInvalid, kMapBuildOutputFailed, kMapFailFunction};
    const EXEOPTS& options = map_->options;
    const bool isFaultOfData = std::ranges::find(kFaultsOfData, code) != std::end(kFaultsOfData) ||
                               std::ranges::find(kWarningCodes, code) != std::end(kWarningCodes);
    if (!options.bBurstRestart || !map_->hasBursts || !isFaultOfData) return false;
    if (options.wBurstErrorLimit != 0 && map_->restarts + 1 >= options.wBurstErrorLimit) return false;
    ++map_->restarts;
    map_->NoteTrouble("burst " + std::to_string(map_->burstCount), ReturnText(code));
    return true;
}

uint16_t RunFiles::BurstDone(uint16_t code) {
    if (!map_) return code;
    ++map_->burstCount;
    map_->object.Report(MapEvent::BurstDone, map_->burstCount, static_cast<uint32_t>(map_->cards.size()));
    map_->object.EndBurst();
    if (map_->audit) map_->audit->EndBurst(code);
    const bool succeeded = Classify(code, map_->options.dwFailFlags).succeeded;
    const bool restarts = !succeeded && RestartsAfter(code);
    for (RunCard& card : map_->cards) {
        OpenFile* file = Find(card.handle);
        if (!file) continue;
        const bool isUndone = !succeeded && !card.input && (!file->isDone || (restarts && card.rollback));
        if (isUndone) {
            file->CutTo(file->sizeBefore + file->burstStart);
            card.bytes -= card.burstBytes;
            file->burstBytes = 0;
        }
        file->burstStart += std::exchange(file->burstBytes, 0);
        card.isDone |= std::exchange(file->isDone, false) && !isUndone;
        card.burstBytes = 0;
    }
    return restarts ? uint16_t{kMapOutputInvalid} : succeeded ? uint16_t{0} : code;
}

// ---------------------------------------------------------------------------------------------------------- audit log

bool RunFiles::OpenAudit() {
    OpenFile file;
    file.gathers = true;
    if (map_->AuditInMemory()) {
        file.place = OpenFile::Place::Grown;
        file.grown = &auditText_;
        audit_ = Add(std::move(file));
        return true;
    }
    const std::string& name = map_->temporaryAudit.empty() ? map_->auditFile : map_->temporaryAudit;
    const bool appends = map_->options.bAppendLog && map_->temporaryAudit.empty();
    const auto tryOpen = [&] {
        file.file = File(name, appends ? FileMode::ReadWrite : FileMode::Create, FileLock::Exclusive);
        return file.file.Error();
    };
    if (!OpenPatiently(map_->retry, tryOpen)) {
        map_->NoteTrouble(name, file.file.Error().message());
        return false;
    }
    if (appends) file.position = file.Size();
    audit_ = Add(std::move(file));
    return true;
}

void RunFiles::WriteAudit(std::string_view text) {
    OpenFile& file = *Find(audit_);
    file.gathered += text;
    if (file.gathered.size() <= kGathered || file.Flush()) return;
    auditFailed_ = true;
    NoteTrouble(file);
}

uint64_t RunFiles::AuditPosition() {
    const OpenFile& file = *Find(audit_);
    return file.position + file.gathered.size();
}

void RunFiles::CutAudit(uint64_t position) {
    OpenFile& file = *Find(audit_);
    if (position >= file.position) return file.gathered.resize(position - file.position);
    file.gathered.clear();
    file.position = position;
    file.CutTo(position);
}

bool RunFiles::CloseAudit() {
    const bool isClosed = Close(std::exchange(audit_, ENV_NO_HANDLE), false) == 0;
    return !std::exchange(auditFailed_, false) && isClosed;
}

// -------------------------------------------------------------------------------------------------------------- slots

void RunFiles::FillSlots() {
    slots_.openForReading = [](void* user, const char* name, int32_t kind, int32_t option) {
        return Of(user).Open(name, kind, option, false);
    };
    slots_.openForWriting = [](void* user, const char* name, int32_t kind, int32_t option) {
        return Of(user).Open(name, kind, option, true);
    };
    slots_.seek = [](void* user, int32_t handle, uint32_t offset, int32_t origin) {
        const int64_t distance = origin == ENV_SEEK_START ? int64_t{offset} : static_cast<int32_t>(offset);
        return static_cast<uint32_t>(Of(user).Seek(handle, distance, origin));
    };
    slots_.seek64 = [](void* user, int32_t handle, int64_t offset, int32_t origin) {
        return Of(user).Seek(handle, offset, origin);
    };
    slots_.read = [](void* user, int32_t handle, void* buffer, uint32_t size) {
        return Of(user).Read(handle, buffer, size);
    };
    slots_.write = [](void* user, int32_t handle, const void* data, uint32_t size) {
        return Of(user).Write(handle, data, size);
    };
    slots_.close = [](void* user, int32_t handle, int32_t keepOpen) { return Of(user).Close(handle, keepOpen != 0); };
    slots_.rename = [](void*, const char* from, const char* to, int32_t) { return RenameFile(from, to).value(); };
    slots_.remove = [](void*, const char* name, int32_t) { return RemoveExactly(name) ? 0 : RemoveFile(name).value(); };
    slots_.cardDone = [](void* user, int32_t card, uint32_t bytes, uint32_t moreFollows, uint16_t code) {
        return Of(user).CardDone(card, bytes, moreFollows != 0, code);
    };
    slots_.burstDone = [](void* user, uint16_t code, uint16_t) { return Of(user).BurstDone(code); };
    slots_.lock = [](void* user) { Of(user).Lock().lock(); };
    slots_.unlock = [](void* user) { Of(user).Lock().unlock(); };
    slots_.user = this;
    // Tasks belong to the Launcher; without its table none can be started.
    slots_.startTask = [](void*, int32_t (*)(int32_t), int32_t) { return 0; };
    slots_.taskDone = [](void*, int32_t) { return 0; };
    slots_.waitForTasks = [](void*, const int32_t*, int32_t count) { return int32_t{count <= 0}; };
    slots_.resetCardCount = [](void* user) { Of(user).BeginRun(); };
    slots_.messageText = [](void*, const char* key, char* buffer, int32_t size) {
        if (size > 0) CopyText(buffer, static_cast<size_t>(size), Text(key));
        return buffer;
    };
}

void RunFiles::FillDebugSlots() {
    static constexpr auto SessionOf = [](void* user) -> DebugSession& { return *Of(user).call_->debug; };
    static constexpr auto Wants = [](const DebugSession& session, int16_t event) {
        return event != -1 || session.nMode == DEBUG_MODE_EVERY_EVENT || session.nMode == DEBUG_MODE_TO_BREAKPOINT;
    };
    slots_.debugRule = [](void* user, uint16_t event, InstanceContext* instance, int32_t value) {
        const DebugSession& session = SessionOf(user);
        if (session.onRule) session.onRule(session.user, static_cast<int16_t>(event), instance, value);
        return 1;
    };
    slots_.debugValue = [](void* user, uint16_t value, uint16_t event, InstanceContext* instance) {
        const DebugSession& session = SessionOf(user);
        if (session.onValue) session.onValue(session.user, static_cast<int16_t>(event), value, instance);
        return 1;
    };
    slots_.debugCall = [](void* user, int16_t event, InstanceContext* instance) {
        const DebugSession& session = SessionOf(user);
        if (session.onCall && Wants(session, event)) session.onCall(session.user, -1, instance);
        return 1;
    };
    slots_.debugResult = [](void* user, uint16_t value, int16_t event, InstanceContext* instance) {
        const DebugSession& session = SessionOf(user);
        if (session.onResult && Wants(session, event)) session.onResult(session.user, -1, value, instance);
        return 1;
    };
    slots_.debugPlace = [](void*, InstanceContext*) { return 1; };
}

}  // namespace weft::maprun
