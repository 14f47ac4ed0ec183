#include "designer/model/source/carried.h"

#include "designer/model/base/stored_paths.h"

namespace weft::designer {

std::optional<CCard> CardOfDroppedType(const QMimeData& data, const QString& sourceFile) {
    const QStringList parts = QString::fromUtf8(data.data(kCardTypeFormat)).split('\n');
    if (parts.size() != 2 || parts[0].isEmpty() || parts[1].isEmpty()) return {};
    CCard card;
    card.tree = StoredPath(sourceFile, parts[0]);
    card.type = parts[1];
    return card;
}

}  // namespace weft::designer

#include "moc_carried.cpp"
