/*
 * Calls the entries of the file adapter library through EXITPARAM blocks, whose fields carry the
 * launcher's own arguments. Open looks the entries up and passes the settings on; after that, runs
 * tell which files they read, remove or have placed. A Journal belongs to one run: Begin lists its
 * sources and new files in a record, and each later step passes that record again with an action.
 * Unless Begin has opened it, the later steps do nothing.
 */
#include "launcher/file_adapter.h"

#include <algorithm>

#include "host/clock.h"
#include "host/files.h"
#include "host/texts.h"
#include "launcher/trace.h"

namespace weft::launcher {
namespace {

EXITPARAM NewCall() {
    EXITPARAM call{};
    call.dwSize = EXITPARAM_SIZE;
    return call;
}

}  // namespace

bool FileAdapter::Open(const Settings& settings, const std::string& identifier) {
    library_ = Library("fileadapter");
    if (!library_) {
        error_ = library_.Error();
        return false;
    }
    remove_ = library_.Find<Entry>("FileDelete");
    Entry* extras = library_.Find<Entry>("SetFileAdapterExtras");
    noteRun_ = library_.Find<Entry>("NoteFileRun");
    if (!remove_ || !extras || !noteRun_) {
        error_ = "bad extras";
        return false;
    }
    // Without a journal folder journal_ stays null, so KeepsJournal is false and runs go on
    // unrecorded.
    if (!settings.journalFolder.empty()) {
        Entry* setFolder = library_.Find<Entry>("SetJournalDir");
        journal_ = library_.Find<Entry>("JournalFileTrigger");
        if (!setFolder || !journal_) {
            error_ = "bad journaling functions";
            return false;
        }
        std::string folder = settings.journalFolder;
        EXITPARAM call = NewCall();
        call.lpszMapDirectory = folder.data();
        setFolder(&call);
    }
    FileAdapterExtras block{};
    block.lpszTrace = settings.adapterTrace.c_str();
    block.lpszTraceId = identifier.c_str();
    block.dwListenCount = settings.listenCount;
    block.dwSleepMilliseconds = settings.listenSleep;
    block.dwSettleSeconds = settings.triggerTime;
    block.bWatchHidden = settings.watchesHidden;
    EXITPARAM call = NewCall();
    call.lpv = &block;
    extras(&call);
    return true;
}

std::error_code FileAdapter::Remove(const std::string& path, const FileState& read) const {
    // Without the adapter the file is removed by its path alone, and `read` is not compared.
    if (!remove_) return RemoveFile(path);
    std::string text = path;
    FileState state = read;
    EXITPARAM call = NewCall();
    call.lpszCmdLine = text.data();
    call.lpDataToApp = &state;
    if (remove_(&call) == 0) return {};
    return {call.nReturn, std::system_category()};
}

void FileAdapter::RunBegins(uint32_t watch, const std::string& path) const {
    NoteRun(FILE_RUN_BEGINS, watch, path, nullptr);
}

bool FileAdapter::RunOpens(uint32_t watch, const std::string& path, FileState file) const {
    return NoteRun(FILE_RUN_OPENS, watch, path, &file) != 0;
}

void FileAdapter::RunEnds(uint32_t watch, const std::string& path, bool isVoid) const {
    NoteRun(isVoid ? FILE_RUN_IS_VOID : FILE_RUN_ENDS, watch, path, nullptr);
}

void FileAdapter::IsPlaced(const std::string& path) const {
    NoteRun(FILE_IS_PLACED, 0, path, nullptr);
}

// The path comes by value because the entry takes a writable pointer. Without the adapter the
// answer is 0, so RunOpens reports no other run.
int FileAdapter::NoteRun(uint16_t phase, uint32_t watch, std::string path, void* data) const {
    if (!noteRun_) return 0;
    EXITPARAM call = NewCall();
    call.wScope = phase;
    call.dwToLen = watch;
    call.lpszCmdLine = path.data();
    call.lpDataToApp = data;
    return noteRun_(&call);
}

int Journal::Tell(uint16_t action, uint16_t card) {
    EXITPARAM call = NewCall();
    call.dwMapInstance = static_cast<uintptr_t>(instance_);
    call.wScope = action;
    // For JOURNAL_OPENS and JOURNAL_PLACES this is the place in inputs_ or outputs_, counted from
    // 0, not the number of the card in the map.
    call.wCardNum = card;
    call.lpDataToApp = &record_;
    return adapter_.journal_(&call);
}

bool Journal::Begin(const std::vector<std::string>& sources, const RunStart& run, const std::vector<uint16_t>& kinds) {
    if (!adapter_.KeepsJournal() || sources.empty()) return true;
    // The record refers to texts, so that none of them may move any more.
    const std::span<const HostFile> files(run.lpFiles, static_cast<size_t>(run.nFiles));
    // One text for each source and at most two for each file: two sources and three files reserve
    // 8. Growth beyond that would move the strings, and pointers that were given out before would
    // dangle.
    texts_.reserve(sources.size() + 2 * files.size());
    const auto keep = [this](std::string text) { return texts_.emplace_back(std::move(text)).c_str(); };
    for (const std::string& source : sources) {
        const FileInfo info = GetFileInfo(source).value_or(FileInfo());
        inputs_.push_back({keep(source),
                           static_cast<uint32_t>(info.size),
                           static_cast<uint32_t>(info.modified / kNanosecondsPerSecond),
                           {}});
    }
    for (const HostFile& file : files) {
        if (file.bInput || !file.lpszNew) continue;
        const size_t card = file.wCard;
        // Cards count from 1 and kinds from 0, so card 3 reads kinds[2]. A card beyond the list
        // keeps 0.
        uint16_t kind = card == 0 ? JOURNAL_KEEP_PART : 0;
        if (card != 0 && card <= kinds.size()) kind = kinds[card - 1];
        if (file.bAppends) kind |= JOURNAL_APPEND;
        outputs_.push_back({keep(file.lpszPath), keep(file.lpszNew), JOURNAL_NOT_WRITTEN, kind, 0});
        cards_.push_back(file.wCard);
    }
    // The record points into both vectors, so nothing may be added to them from here on.
    record_ = {-1, static_cast<uint16_t>(inputs_.size()), static_cast<uint16_t>(outputs_.size()), inputs_.data(),
               outputs_.data()};
    isOpen_ = Tell(JOURNAL_BEGINS) == 0;
    return isOpen_;
}

void Journal::Open(const std::string& source, const FileState& file) {
    // Goes on after a match, as the same source may stand in the list more than once.
    for (size_t i = 0; isOpen_ && i < inputs_.size(); ++i) {
        if (inputs_[i].lpszPath != source) continue;
        inputs_[i].read = file;
        Tell(JOURNAL_OPENS, static_cast<uint16_t>(i));
    }
}

void Journal::Place(uint16_t card, int32_t status) {
    // Cards that Begin left out, such as inputs, are not found and not told.
    const auto place = std::ranges::find(cards_, card);
    if (!isOpen_ || place == cards_.end()) return;
    const auto output = static_cast<uint16_t>(place - cards_.begin());
    outputs_[output].wStatus = static_cast<uint16_t>(status);
    Tell(JOURNAL_PLACES, output);
}

void Journal::Send(uint16_t action) {
    if (!isOpen_ || (action == JOURNAL_SENDS && isSending_)) return;  // told with the first burst
    // Another action ends the burst, so that the next JOURNAL_SENDS is told again.
    isSending_ = action == JOURNAL_SENDS;
    Tell(action);
}

void Journal::Reject() {
    if (isOpen_) Tell(JOURNAL_REJECTS);
}

void Journal::End() {
    if (isOpen_) Tell(JOURNAL_ENDS);
    // The destructor calls End as well; this keeps the end from being told twice.
    isOpen_ = false;
}

}  // namespace weft::launcher
