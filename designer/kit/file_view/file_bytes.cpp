#include "designer/kit/file_view/file_bytes.h"

#include <QCoreApplication>

namespace weft::designer {
namespace {}  // namespace

std::shared_ptr<const FileBytes> FileBytes::Open(const QString& path, QString* why) {
    const std::string name = path.toStdString();
    const std::optional<FileInfo> info = GetFileInfo(name);
    if (!info) {
        *why = QString("%1 does not exist.").arg(path);
        return nullptr;
    }
    if (info->isFolder || info->isDevice) {
        *why = QString("%1 is no file.").arg(path);
        return nullptr;
    }
    File file(name, FileMode::Read);
    if (!file) {
        *why = QString("%1 cannot be read: %2.").arg(path, QString::fromStdString(file.Error().message()));
        return nullptr;
    }
    return std::shared_ptr<const FileBytes>(new FileBytes(std::move(file), path));
}

quint64 FileBytes::Size() const {
    return file_.Size().value_or(0);
}

QByteArray FileBytes::Read(quint64 from, quint64 to) const {
    if (to <= from) return {};
    QByteArray bytes(qsizetype(to - from), Qt::Uninitialized);
    bytes.truncate(qsizetype(file_.ReadAt(from, bytes.data(), size_t(bytes.size()))));
    return bytes;
}

}  // namespace weft::designer
