// Edits rules and other long texts of trees and grids where they stand: in a small window that begins at the row, as
// wide as the view and four rows high. Enter and Tab end the edit, Escape drops it, Ctrl+Enter begins a new line.
//
//     const auto store = [this](const QModelIndex& index, const QString& text) { return ChangeRules(...); };
//     view->setItemDelegateForColumn(kRule, new RuleDelegate(focus.Typed(), store, view));
#pragma once

#include <functional>

#include "designer/kit/rule_cells.h"
#include "designer/kit/rule_edit.h"
#include "designer/model/base/typed_text.h"

class QAbstractItemView;

namespace weft::designer {

/// The text that is edited is that of Qt::EditRole. What was typed passes the gate, as in the rule bar: when it is
/// refused, it stays in the editor with the reason below, until it is mended or dropped. Untouched text is not stored.
class RuleDelegate : public RuleCells {
    Q_OBJECT
  public:
    using Store = std::function<Outcome(const QModelIndex&, const QString&)>;
    RuleDelegate(TypedText& typed, Store store, QAbstractItemView* view,
                 RuleEdit::Tokens tokens = RuleEdit::Tokens::Coloured);

    void paint(QPainter*, const QStyleOptionViewItem&, const QModelIndex&) const override;
    QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem&, const QModelIndex&) const override;
    void destroyEditor(QWidget* editor, const QModelIndex&) const override;
    void setEditorData(QWidget* editor, const QModelIndex&) const override;
    void setModelData(QWidget* editor, QAbstractItemModel*, const QModelIndex&) const override;
    void updateEditorGeometry(QWidget* editor, const QStyleOptionViewItem&, const QModelIndex&) const override;

  protected:
    bool eventFilter(QObject* editor, QEvent*) override;

  private:
    Outcome Take(RuleEdit&, const QPersistentModelIndex&) const;

    TypedText& typed_;
    Store store_;
    QAbstractItemView* view_;
    RuleEdit::Tokens tokens_;
};

}  // namespace weft::designer
