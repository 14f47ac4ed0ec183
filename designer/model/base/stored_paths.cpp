#include "designer/model/base/stored_paths.h"

#include <QDir>
#include <QFileInfo>

#include "host/paths.h"

namespace weft::designer {

QString StoredPath(const QString& sourceFile, const QString& file) {
    if (file.contains('%') || QFileInfo(file).isRelative()) return file;
    return QFileInfo(sourceFile).absoluteDir().relativeFilePath(file);
}

QString FullPath(const QString& sourceFile, const QString& stored) {
    const std::string folder = QFileInfo(sourceFile).absolutePath().toStdString();
    return QString::fromStdString(ResolvePath(AbsolutePath(stored.toStdString(), folder)));
}

QString MovedPath(const QString& stored, const QString& fromSource, const QString& toSource) {
    const QString file = FullPath(fromSource, stored);
    const bool isLost = !QFileInfo::exists(FullPath(toSource, stored)) && QFileInfo::exists(file);
    return isLost ? StoredPath(toSource, file) : stored;
}

}  // namespace weft::designer
