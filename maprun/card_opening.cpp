/*
 * Opens the bytes behind a card and hands them back as a CardFile, while the card remembers what
 * settling it will need: the file's state, the handle held open, the writer's turn and the name of
 * the shadow. Sources are either read where they are or, when opened unshared, held and worked on
 * as a copy. Targets other than devices get their new content in another file first, so the old
 * content is still there while the run goes on. Playback may put recorded files in place of both.
 */
#include "maprun/card_opening.h"

#include <algorithm>

#include "formats/adapters.h"
#include "formats/run_codes.h"
#include "host/foreign_file.h"
#include "host/links.h"
#include "host/own_files.h"
#include "host/process.h"
#include "host/remarks.h"
#include "host/writers_turn.h"
#include "maprun/host_calls.h"
#include "maprun/outcome.h"
#include "maprun/run_names.h"
#include "maprun/source_taking.h"

namespace weft::maprun {
namespace {

/// Whoever opens a card's file goes on with the name that was found.
void TakeFoundName(RunCard& card, const PathArg& path) {
    // Later steps take the card's text literally through Exactly, so a name that resolved to
    // something else must be stored before they run.
    if (std::string found = ResolvePath(path); found != NativePath(path)) card.text = std::move(found);
}

/// The new data of a card, under the name that they are to have or another one.
File CreateBeside(const RunCall& call, const MapRun& map, RunCard& card) {
    ChooseShadowName(call, map, card);
    card.shadow = card.shadowName;
    // A file that already has the shadow's name is no obstacle: it is opened instead. Other errors
    // stay in the returned File for the caller to check.
    File shadow = File::CreateLike(card.shadow, Exactly(card.text));
    return shadow.Error() == std::errc::file_exists ? File(card.shadow, FileMode::Create) : std::move(shadow);
}

/// Whether it matters what others do with a source while it is read.
bool IsFollowed(const MapRun& map, const RunCard& source) {
    // Following matters when the source will be changed or removed after success, when it has
    // arrived from elsewhere, or when a warning about the input makes the run fail.
    return source.success != OnSuccess::Keep || source.hasArrived || FailsForWriters(map);
}

}  // namespace

// Calls tryOpen until it succeeds, the error is final or the retries are used up, and returns the
// last error. The first try is not counted: with 3 attempts it runs at most 4 times, with 0 just
// once.
std::error_code OpenPatiently(const std::string& name, const CardOption::Retry& retry,
                              const std::function<std::error_code()>& tryOpen) {
    for (int32_t attempt = 0;; ++attempt) {
        const std::error_code error = tryOpen();
        if (!error) return error;
        // A folder may come back, as those of other machines do, and somebody may give a permission.
        const std::string folder(SplitPath(std::string_view(name)).folder);
        // A missing file in a folder that exists is final, but a missing folder is worth another
        // try.
        const bool isMissing = error == std::errc::no_such_file_or_directory && FolderExists(folder);
        const bool isFinal = isMissing || error == std::errc::is_a_directory || error == std::errc::file_exists;
        if (isFinal || attempt >= retry.attempts) return error;
        if (!WaitToRetry(std::chrono::seconds(retry.interval), name + ": " + error.message())) return error;
    }
}

bool FailsForWriters(const MapRun& map) {
    return !Classify(kMapInContainsErrWarn, map.options.dwFailFlags).succeeded;
}

bool IsSource(const MapRun& map, const std::string& name) {
    return std::ranges::any_of(map.cards, [&name](const RunCard& card) {
        return card.input && card.IsFile() && IsSameFile(Exactly(name), card.text);
    });
}

std::error_code OpenSource(RunCall& call, MapRun& map, RunCard& card, int32_t option,
                           std::unique_ptr<CardFile>& bytes) {
    const PathArg path = call.TextsAreFinal() ? Exactly(card.text) : PathArg(card.text);
    if (card.success != OnSuccess::Keep) SettleLeftRunsBefore(card.text);
    const std::optional<FileInfo> info = GetFileInfo(path);
    // A card may be opened again, and the state of an earlier try must not outlive a failure here.
    card.source.reset();
    if (!info) return make_error_code(std::errc::no_such_file_or_directory);
    if (info->isFolder) return make_error_code(std::errc::is_a_directory);
    TakeFoundName(card, path);
    // Without a limit found by OpenBetweenAppends, reading goes to the end of the file.
    uint64_t end = UINT64_MAX;
    // With retries set, OpenPatiently does the waiting between tries, so a single try does not
    // wait as well.
    if (option == ENV_OPEN_SHARED) {
        // Who wants to wait longer says so.
        const std::chrono::seconds patience = card.retry.attempts == 0 ? kPatienceWithWriters : std::chrono::seconds(0);
        File file;
        std::error_code error;
        if (card.hasArrived) {
            file = OpenForeignFile(card.text, patience, error);
        } else if (info->isDevice) {
            // A device may give its data only once and has no size to rely on, so a nameless file
            // goes along to take them.
            File passed = NamelessFile();
            if (!passed) return passed.Error();
            return Use(File(path, FileMode::Read), bytes, std::move(passed));
        } else {
            file = OpenBetweenAppends(path, patience, end, error);
        }
        if (error) return error;
        card.source = file.State();
        if (card.source && IsFollowed(map, card)) {
            const auto changes = call.host ? SourceFile::Changes::ByEvents : SourceFile::Changes::ByTime;
            // The SourceFile takes over the handle, so both the state and the handle for reading
            // have to come from it afterwards.
            card.followed =
                std::make_shared<SourceFile>(ResolvePath(Exactly(card.text)), std::move(file), changes, end);
            card.source = card.followed->State();
            file = card.followed->Reader();
        }
        TellOpened(call, map, card);
        bytes = std::make_unique<DiskFile>(std::move(file), File(), end);
        return {};
    }
    if (card.hasArrived && IsLink(path)) return make_error_code(std::errc::permission_denied);
    if (info->isReadOnly) return make_error_code(std::errc::permission_denied);
    // Nothing can take the place of a device.
    if (info->isDevice) return Use(File(card.text, FileMode::Append), bytes);
    constexpr std::chrono::seconds kPatience(10);
    std::error_code error;
    // Links are followed first, so that the turn and the held handle belong to the real file and
    // not to a link to it. The card gets the turn only once the file is open; on an error the turn
    // ends with this function.
    const auto turn = std::make_shared<WritersTurn>(FollowLinks(ResolvePath(path), error), kPatience);
    if (!error) card.held = turn->Open(error);
    if (error) return error;
    card.turn = turn;
    card.source = card.held.State();
    TellOpened(call, map, card);
    // Rules change a copy.
    File copy = CreateBeside(call, map, card);
    if (!copy) return copy.Error();
    if (const std::error_code error = CopyContent(card.held, copy)) return error;
    // Copying leaves the position at the end, and the copy is read from its start.
    if (!copy.Seek(0)) return copy.Error();
    return Use(std::move(copy), bytes);
}

// Apart from devices, the target itself is not written here: bytes leads to a nameless file in its
// folder, else to a named shadow beside it, else to one in the temporary folder.
std::error_code OpenTarget(const RunCall& call, const MapRun& map, RunCard& card, std::unique_ptr<CardFile>& bytes) {
    TakeFoundName(card, Exactly(card.text));
    const PathArg path = Exactly(card.text);
    const std::optional<FileInfo> info = GetFileInfo(path);
    if (info && info->isFolder) return make_error_code(std::errc::is_a_directory);
    if (info && info->isReadOnly) return make_error_code(std::errc::permission_denied);
    // Nothing can take the place of a device.
    if (info && info->isDevice) {
        File device(card.text, FileMode::Append);
        if (!device) return device.Error();
        bytes = std::make_unique<DeviceTarget>(std::move(device), NamelessFile());
        return {};
    }
    // Of an earlier run of the same call, which nobody has settled.
    if (!card.shadow.empty()) return Use(File(card.shadow, FileMode::Create), bytes);
    // Two handles lead to the same nameless file: card.held keeps it alive, and the one opened
    // through its path does the writing. If either cannot be had, held is cleared and a named
    // shadow is used.
    card.held = File::CreateNameless(SplitPath(std::string_view(card.text)).folder, path);
    if (File nameless = card.held ? File(card.held.Path(), FileMode::Create) : File()) {
        card.shadow = card.held.Path();
        bytes = std::make_unique<TargetFile>(std::move(nameless));
        return {};
    }
    card.held = File();
    File shadow = CreateBeside(call, map, card);
    // A file may be writable in a folder that is not; it gets the new data in the end.
    if (!shadow && info && shadow.Error() == std::errc::permission_denied) {
        // This needs an existing target: a new one could not be created in a folder that refuses
        // the shadow.
        shadow = File::CreateUnique(TemporaryFolder(), "Qil_", ".tmp");
        if (shadow) card.shadow = shadow.Path();
    }
    return Use(std::move(shadow), bytes);
}

// True means that bytes is open and the usual opening must be skipped. False covers cards that
// playback does not concern as well as recorded files that are missing or cannot be opened. The
// call must have a dump, as it is used unchecked.
bool OpenPlayback(const RunCall& call, MapRun& map, RunCard& card, std::unique_ptr<CardFile>& bytes) {
    const DataPlace place = PlaceOfData(card.adapter);
    DumpExit& dump = *call.dump;
    if (place == DataPlace::Memory || place == DataPlace::PartOfFile) return false;
    if (!dump.PlaysBack()) {
        // When nothing is played back, this is where an input file is handed to the dump to be
        // kept.
        if (card.input && place == DataPlace::File) dump.KeepInput(map.dump, card.text);
        return false;
    }
    if (!card.input) {
        // The card's own target is replaced by a name from the dump, so playing back leaves the
        // real one alone.
        card.text = dump.NameForOutput(map.dump);
        return !Use(File(card.text, FileMode::Create), bytes);
    }
    const std::optional<std::string> recorded = dump.FindInput(map.dump);
    return recorded && !Use(File(*recorded, FileMode::Read), bytes);
}

std::string WhyClosed(const MapRun& map, const RunCard& card, std::error_code error) {
    const std::string reason = error.message();
    const std::string beside = map.folder + '/';
    if (error != std::errc::no_such_file_or_directory) return reason;
    if (!card.input) {
        const std::string folder(SplitPath(std::string_view(card.text)).folder);
        return FolderExists(folder) ? reason : "There is no folder " + folder;
    }
    if (!card.text.starts_with(beside)) return reason;
    // With the map in /maps, the text /maps/in.txt and the current folder /work, this looks for
    // /work/in.txt and suggests it if it is there.
    const std::string elsewhere = AbsolutePath(card.text.substr(beside.size()), CurrentFolder());
    return FileExists(elsewhere) ? reason + ". Names count from the map's folder: write " + elsewhere : reason;
}

}  // namespace weft::maprun
