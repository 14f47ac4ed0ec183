// The files that a card names. Whoever moves cards or asks whether something is old goes by this list.
#pragma once

#include <functional>

#include "designer/model/base/stored_paths.h"
#include "designer/model/settings/card.h"
#include "designer/model/source/map_records.h"

namespace weft::designer {

enum class CardFile {
    ReadByBuilds,  ///< the type tree, the query file
    Schema,        ///< where documents find theirs
    Data           ///< seen from the compiled map
};
/// With each path that is not empty, to look at or to change.
void ForEachFile(CCard&, const std::function<void(CardFile, QString& path)>&);

/// For a card that comes into another source: its paths lead to the same files. See MovedPath.
void MoveFiles(CCard&, const QString& fromSource, const QString& toSource, PathKeeper keep = StoredPath);
/// The same for rules, which name query files in their texts.
void MoveFiles(QList<RuleRecord>&, const QString& fromSource, const QString& toSource, PathKeeper keep = StoredPath);

}  // namespace weft::designer
