#include "designer/model/base/file_watcher.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <utility>

#include "designer/model/base/long_work.h"

namespace weft::designer {

FileWatcher::FileWatcher() {
    constexpr int kSettling = 100;  // milliseconds: a file may be written in several steps
    settling_.setSingleShot(true);
    settling_.setInterval(kSettling);
    connect(&settling_, &QTimer::timeout, this, [this] { LongWork::WhenFree(this, [this] { Tell(); }); });
}

void FileWatcher::Watch(const QString& path) {
    if (path.isEmpty() || !QCoreApplication::instance()) return;
    if (!watcher_) {
        watcher_ = std::make_unique<QFileSystemWatcher>();
        connect(watcher_.get(), &QFileSystemWatcher::fileChanged, this, &FileWatcher::Note);
        connect(watcher_.get(), &QFileSystemWatcher::directoryChanged, this, [this](const QString& folder) {
            for (const QString& file : std::as_const(watched_))
                if (QFileInfo(file).path() == folder && !watcher_->files().contains(file) && QFileInfo::exists(file))
                    Note(file);
        });
    }
    watched_.insert(path);
    Arm(path);
}

/// A file that is replaced has to be watched anew; of one that is gone, the folder tells when it is back.
void FileWatcher::Arm(const QString& path) {
    watcher_->removePath(path);
    if (!QFileInfo::exists(path) || !watcher_->addPath(path)) watcher_->addPath(QFileInfo(path).path());
}

void FileWatcher::Note(const QString& path) {
    written_.insert(path);
    settling_.start();
}

void FileWatcher::Tell() {
    for (const QString& path : std::exchange(written_, {})) {
        Arm(path);
        Q_EMIT Written(path);
    }
}

}  // namespace weft::designer

#include "moc_file_watcher.cpp"
