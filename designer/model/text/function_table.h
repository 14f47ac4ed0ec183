// The functions of the rule language, for lists to choose from and for the properties of a rule.
#pragma once

#include <QList>
#include <QString>

namespace weft::designer {

struct RuleFunction {
    QString name;
    QString result;          ///< what it gives
    QStringList parameters;  ///< what each argument is
    QString help;            ///< one sentence
};

/// By name; made once. Functions of libraries are not in it.
const QList<RuleFunction>& FunctionTable();

}  // namespace weft::designer
