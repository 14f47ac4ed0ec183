// How the settings tree paints a row and edits its value.
#pragma once

#include "designer/kit/picture_rows.h"
#include "designer/model/settings/settings_model.h"

namespace weft::designer {

class SettingEditors : public PictureRows {
    Q_OBJECT
  public:
    SettingEditors(const SettingsModel& model, QObject* parent) : PictureRows(parent), model_(model) {}

    QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem&, const QModelIndex&) const override;
    void setEditorData(QWidget* editor, const QModelIndex&) const override;
    void setModelData(QWidget* editor, QAbstractItemModel*, const QModelIndex&) const override;
    void updateEditorGeometry(QWidget* editor, const QStyleOptionViewItem&, const QModelIndex&) const override;
    QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex&) const override;
  signals:
    /// The button in the field: the editor is closed, the tree asks the person.
    void PickAsked(const QModelIndex&) const;

  protected:
    void initStyleOption(QStyleOptionViewItem*, const QModelIndex&) const override;

  private:
    QWidget* MakeList(QWidget* parent, const SettingRow&) const;
    QWidget* MakeField(QWidget* parent, const SettingRow&, const QModelIndex&) const;

    const SettingsModel& model_;
};

}  // namespace weft::designer
