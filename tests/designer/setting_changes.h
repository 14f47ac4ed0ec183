// Changes every setting of a record, one after the other, whatever its rows are.
#pragma once

#include <QSet>
#include <string>

#include "designer/model/settings/setting_row.h"

namespace weft::designer {

/// Keys and values of rows that the others do not show.
inline std::string Differences(const QList<SettingRow>& rows, const QList<SettingRow>& others,
                               const QString& around = {}) {
    std::string found;
    for (const SettingRow& row : rows) {
        const QString key = around + row.key;
        const SettingRow* const other = FindRow(others, {row.key});
        if (!other || other->value != row.value) {
            const QString now = other ? other->value.toString() : QString("gone");
            found += (key + " '" + row.value.toString() + "' is '" + now + "'; ").toStdString();
        }
        if (other) found += Differences(row.children, other->children, key + "/");
    }
    return found;
}

/// Sets each row that people can change to each other value, also rows that only come with a choice, and hands over the
/// record whenever nothing in it is wrong. Returns the number of rows.
template <class Record, class RowsOf, class Check>
int ForEachChange(const Record& first, RowsOf rowsOf, Check check) {
    QSet<QString> seen;
    QList<Record> left{first};
    const auto change = [&](const Record& from, const QStringList& keys, const QVariant& value) {
        Record changed = from;
        const QList<SettingRow> rows = rowsOf(changed);
        FindRow(rows, keys)->set(value);
        if (FirstProblem(rowsOf(changed)).isEmpty()) check(changed, keys.join('/') + "=" + value.toString());
        left.append(changed);
    };
    const auto visit = [&](auto& self, const Record& record, const QList<SettingRow>& rows,
                           const QStringList& around) -> void {
        for (const SettingRow& row : rows) {
            const QStringList keys = around + QStringList(row.key);
            self(self, record, row.children, keys);
            if (!row.set || row.isReadOnly || seen.contains(keys.join('/'))) continue;
            seen.insert(keys.join('/'));
            if (row.editor == SettingEditor::Choice) {
                for (const SettingChoice& choice : row.choices())
                    if (choice.value != row.value) change(record, keys, choice.value);
            } else if (row.editor == SettingEditor::Number) {
                change(record, keys, row.value.toLongLong() == row.most ? row.least : row.value.toLongLong() + 1);
            } else {
                change(record, keys, "other");
            }
        }
    };
    while (!left.isEmpty()) {
        Record record = left.takeFirst();
        visit(visit, record, rowsOf(record), {});
    }
    return static_cast<int>(seen.size());
}

}  // namespace weft::designer
