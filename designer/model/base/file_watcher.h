// Tells of files that were written, also when they were replaced, or are back after they were gone. Needs an event
// loop; without one nobody is told.
#pragma once

#include <QFileSystemWatcher>
#include <QObject>
#include <QSet>
#include <QTimer>
#include <memory>

namespace weft::designer {

class FileWatcher : public QObject {
    Q_OBJECT
  public:
    FileWatcher();
    /// By full path, from now on.
    void Watch(const QString& path);
  signals:
    /// Nothing more is written to it, and no long work runs.
    void Written(const QString& path);

  private:
    void Arm(const QString& path);
    void Note(const QString& path);
    void Tell();

    std::unique_ptr<QFileSystemWatcher> watcher_;  ///< null in a program without an event loop
    QSet<QString> watched_, written_;              ///< written_: since they were told
    QTimer settling_;
};

}  // namespace weft::designer
