#include "host/run_note.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <ranges>

#include "host/append_file.h"
#include "host/doubtful_files.h"
#include "host/notices.h"
#include "host/own_files.h"
#include "host/source_file.h"

namespace weft {
namespace {

/// A failure of power may have kept the note and lost the files that were put in place before, but not what was sent.
const std::string& ThisStart() {
    static const std::string id = ReadTextFile("/proc/sys/kernel/random/boot_id").value_or("");
    return id;
}

constexpr size_t kStates = 2;

struct Note {
    RunNote::State state = RunNote::State::Begun;  ///< written twice: the second one is for other starts of the machine
    std::vector<std::string> sources;
    std::vector<RunNote::Target> targets;

    std::string Write() const {
        return std::string(kStates, static_cast<char>(state)) + ThisStart() + '\0' + Entries();
    }
    std::string Entries() const {
        std::string text;
        const auto add = [&text](std::string_view part) { text.append(part).push_back('\0'); };
        for (const std::string& source : sources) add("-" + source);
        for (const RunNote::Target& target : targets) {
            add((target.appends ? "+" : "=") + target.path);
            add(target.newData);
        }
        return text;
    }

    /// Nothing has happened when it was not written whole.
    static Note Read(std::string_view text) {
        Note note;
        if (text.size() < kStates) return note;
        std::vector<std::string> parts;
        for (const auto part : text.substr(kStates) | std::views::split('\0'))
            parts.emplace_back(part.begin(), part.end());
        for (size_t i = 1; i + 1 < parts.size(); ++i) {
            const char kind = parts[i].empty() ? ' ' : parts[i][0];
            if (kind == '-') note.sources.push_back(parts[i].substr(1));
            if (kind != '+' && kind != '=') continue;
            note.targets.push_back({parts[i].substr(1), parts[i + 1], kind == '+'});
            ++i;
        }
        note.state = static_cast<RunNote::State>(text[parts[0] == ThisStart() ? 0 : 1]);
        return note;
    }
};

bool HasFiles(const std::vector<std::string>& sources) {
    return std::ranges::any_of(sources, [](const std::string& path) { return FileExists(Exactly(path)); });
}

std::error_code Complete(const RunNote::Target& target) {
    if (!GetFileInfo(Exactly(target.newData))) {  // it was put in place
        if (target.appends) TidyAfterAppending(Exactly(target.path));
        return {};
    }
    return target.appends ? AppendFile(Exactly(target.path), Exactly(target.newData))
                          : ReplaceFile(target.path, target.newData);
}

/// False when the sources have to stay where they are.
bool Settle(const Note& note, std::vector<std::string>& completed) {
    const bool hasFiles = HasFiles(note.sources);
    if (note.state == RunNote::State::Done) {
        for (const RunNote::Target& target : note.targets) {
            const bool isNew = !hasFiles && FileExists(Exactly(target.newData));
            const std::error_code error = Complete(target);
            if (!error && isNew) completed.push_back(target.path);
            if (!error) continue;
            Notify("weftmaker", "A killed run cannot be completed: " + target.path + ": " + error.message());
            return false;
        }
        for (const std::string& source : note.sources) RemoveExactly(source);
        return true;
    }
    // Else they may be all that is left.
    if (hasFiles)
        for (const RunNote::Target& target : note.targets) RemoveExactly(target.newData);
    for (std::string path : note.sources) {
        GiveBack(path);
        if (note.state != RunNote::State::Sending) continue;
        if (const std::optional<FileState> file = GetFileState(Exactly(path))) NoteDoubt(path, *file);
    }
    return true;
}

}  // namespace

void RunNote::Add(const std::vector<std::string>& taken, const std::vector<Target>& targets) {
    hasFiles_ |= HasFiles(taken);
    Note added{.targets = targets};
    const size_t known = names_.size();
    for (const std::string& source : taken) {
        const std::string name = NoteOf(source);
        if (std::ranges::find(names_, name) != names_.end()) continue;
        names_.push_back(name);
        added.sources.push_back(source);
    }
    if (names_.empty()) return;
    if (!file_) {
        file_ = File::Adopt(open(names_[0].c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR));
        if (file_ && !file_.Lock(FileLock::Exclusive)) return Remove();
    }
    if (!file_ || !file_.Write(known == 0 ? added.Write() : added.Entries())) return Remove();
    for (size_t i = std::max<size_t>(known, 1); i < names_.size(); ++i)
        (void)!symlink(names_[0].c_str(), names_[i].c_str());
}

void RunNote::Remove() {
    if (file_)
        for (const std::string& name : names_ | std::views::reverse) unlink(name.c_str());
    names_.clear();
    file_.Close();
}

void RunNote::Tell(State state) {
    const std::string letters(state == State::Done && hasFiles_ ? 1 : kStates, static_cast<char>(state));
    if (!file_) return;
    (void)file_.WriteAt(0, letters.data(), letters.size());  // over bytes that are there, so it needs no room
}

std::vector<std::string> SettleLeftRuns(const std::string& folder) {
    std::vector<LeftSource> sources = FindLeftSources(folder);
    // Where links cannot be made, only one of a run's sources has a note, and that settles the others.
    std::ranges::stable_partition(sources,
                                  [](const LeftSource& left) { return FileExists(Exactly(NoteOf(left.path))); });
    std::vector<std::string> waiting, completed;
    for (LeftSource& left : sources) {
        if (std::ranges::find(waiting, left.path) != waiting.end()) continue;
        const std::string name = NoteOf(left.path);
        // Others could put one there to have any file replaced or removed.
        File file = OpenOwnFile(Exactly(name));
        if (file && !file.Lock(FileLock::Exclusive)) continue;  // somebody else settles it, or his own run
        const Note note = file ? Note::Read(ReadWhole(file)) : Note();
        if (std::ranges::find(note.sources, left.path) == note.sources.end()) {
            GiveBack(left.path);
            unlink(name.c_str());
        } else if (Settle(note, completed)) {
            for (const std::string& source : note.sources) unlink(NoteOf(source).c_str());
        } else {
            waiting.insert(waiting.end(), note.sources.begin(), note.sources.end());
        }
    }
    return completed;
}

}  // namespace weft
