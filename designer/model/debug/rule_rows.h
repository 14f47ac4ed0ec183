// What the debugger shows of a rule: objects, functions and called maps, as deep as they are nested.
//
// The parser's code of a rule and its compiled code have the same operations in the same order, so the n-th of one is
// the n-th of the other. That leads from a place in the compiled rule, which the engine tells, to its row; and it tells
// whether a compiled rule can still be that of a text.
#pragma once

#include <QByteArray>
#include <QList>
#include <QString>
#include <optional>

namespace weft::designer {

struct RuleRow {
    QString text;
    int place = 0;    ///< in the compiled rule
    int parent = -1;  ///< row of the function around it; -1: none
    bool operator==(const RuleRow&) const = default;
};

/// `parsed` as RuleScan gives it. Null: the compiled rule is another one.
std::optional<QList<RuleRow>> RowsOf(const QByteArray& parsed, const QByteArray& compiled);

}  // namespace weft::designer
