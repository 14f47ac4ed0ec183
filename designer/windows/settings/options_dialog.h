// The designer's options: a list of pages, beside it the settings of the chosen one. All are checked and stored at OK.
#pragma once

#include <QDialog>

#include "designer/kit/settings_tree.h"
#include "designer/model/settings/designer_options.h"

class QListWidget;

namespace weft::designer {

class HintLine;

class OptionsDialog : public QDialog {
    Q_OBJECT
  public:
    explicit OptionsDialog(QWidget* parent);
    void accept() override;
    void reject() override;

  private:
    void ShowPage();
    void ShowProblem(const QStringList& keys);

    DesignerOptions options_;  ///< a copy of all, so that Cancel leaves all
    QListWidget* pages_;
    SettingsTree* tree_;
    HintLine* below_;
};

}  // namespace weft::designer
