// A file that is read where it is looked at: never whole, never locked, so a run can write or replace it at any time.
// It is not mapped either: a file that is begun anew would end the program.
#pragma once

#include <QString>
#include <memory>

#include "host/files.h"

namespace weft::designer {

/// What its bytes are read as. Letters of EBCDIC come as those of windows-1252, each in its place.
enum class ByteCoding { AsTheyAre, Ebcdic };

class FileBytes {
  public:
    /// Null: `why` is a sentence. Folders and devices are refused, as a pipe would never answer.
    static std::shared_ptr<const FileBytes> Open(const QString& path, QString* why, ByteCoding = ByteCoding::AsTheyAre);

    const QString& Path() const { return path_; }
    quint64 Size() const;  ///< asked anew, as the file may grow or shrink
    /// Fewer bytes than asked for at the end, or when they cannot be read.
    QByteArray Read(quint64 from, quint64 to) const;

  private:
    FileBytes(File file, const QString& path, ByteCoding coding)
        : file_(std::move(file)), path_(path), coding_(coding) {}
    mutable File file_;
    QString path_;
    ByteCoding coding_;
};

}  // namespace weft::designer
