// What the object is where the person is: its type, its place as a component with the rule, and the values that it may
// have. All of it is only to look at; text can be copied, and values dragged into rules.
#pragma once

#include <QWidget>

#include "designer/kit/edit_target.h"
#include "designer/model/rows/type_rows.h"
#include "designer/model/source/map_focus.h"

class QLabel;
class QPlainTextEdit;
class QTabWidget;

namespace weft::designer {

class SettingsTree;

class AttributeBar : public QWidget, public EditTarget {
    Q_OBJECT
  public:
    explicit AttributeBar(MapFocus&);
    bool Offers(EditCommand) const override;
    void Do(EditCommand) override;
    /// While MapFocus is at `card`: a comment is no object, so no place names it. Its outermost name is that of the
    /// comment type.
    void ShowComment(const MapPlace& card, const ObjectName& comment);

  protected:
    void showEvent(QShowEvent*) override;

  private:
    void Refresh();
    /// Finds the object; answers what stands above the tabs.
    QString Find();
    void FillTab();  ///< the one in sight
    SettingsTree* AddTree(SettingsTree*, const char* name, const QString& title);

    MapFocus& focus_;
    MapPlace place_;  ///< of what is shown
    std::shared_ptr<const TypeTree> tree_;
    ObjectType object_;
    MapPlace commented_;
    std::optional<ObjectName> comment_;
    QLabel* path_;
    QTabWidget* tabs_;
    SettingsTree *type_, *component_, *values_;
    QPlainTextEdit* rule_;
};

}  // namespace weft::designer
