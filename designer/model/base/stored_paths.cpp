#include "designer/model/base/stored_paths.h"

#include <QDir>
#include <QFileInfo>

#include "formats/resource_names.h"
#include "host/paths.h"

namespace weft::designer {
namespace {

std::unique_ptr<ResourceNames>& Names() {
    static std::unique_ptr<ResourceNames> names;
    return names;
}

}  // namespace

bool UseResourceNames(const QString& file) {
    Names() = file.isEmpty() ? nullptr : ResourceNames::Load(file.toStdString());
    return file.isEmpty() || Names();
}

QString StoredPath(const QString& sourceFile, const QString& file) {
    if (file.contains('%') || QFileInfo(file).isRelative()) return file;
    // New sources begin in the home folder. Where they are saved nobody knows yet, so their paths stay whole.
    const QFileInfo source(sourceFile);
    if (!source.exists() && source.absoluteDir() == QDir::home()) return file;
    return source.absoluteDir().relativeFilePath(file);
}

QString FullPath(const QString& sourceFile, const QString& stored) {
    const std::string folder = QFileInfo(sourceFile).absolutePath().toStdString(), path = stored.toStdString();
    const std::optional<std::string> named = Names() && stored.contains('%') ? Names()->Resolve(path) : std::nullopt;
    return QString::fromStdString(ResolvePath(AbsolutePath(named.value_or(path), folder)));
}

QString MovedPath(const QString& stored, const QString& fromSource, const QString& toSource) {
    const QString file = FullPath(fromSource, stored);
    const bool isLost = !QFileInfo::exists(FullPath(toSource, stored)) && QFileInfo::exists(file);
    return isLost ? StoredPath(toSource, file) : stored;
}

}  // namespace weft::designer
