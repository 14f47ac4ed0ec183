// Makes a type tree of a script.
#pragma once

#include <QList>
#include <QString>

#include "designer/model/base/long_work.h"
#include "designer/model/base/outcome.h"

namespace weft::designer {

struct ScriptMessage {
    int line = 0;  ///< of the script, from 1
    bool isError = true;
    QString text;
};

struct TreeImport {
    QString tree;  ///< the file; empty: none was made
    int errors = 0, warnings = 0;
    QList<ScriptMessage> messages;
    bool isStopped = false;  ///< by the person; what was made until then is saved
    bool isOldKept = false;  ///< the tree that was there has no errors, and stays in place of this one
};

/// What a person chose; `why` is a sentence when it cannot be.
Outcome MayImport(const QString& script, const QString& tree);
/// The tree is saved also when statements of the script are wrong, but never in place of one without errors.
TreeImport ImportTree(const QString& script, const QString& tree, LongWork&);

}  // namespace weft::designer
