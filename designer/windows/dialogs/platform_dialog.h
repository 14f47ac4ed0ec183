// For which machine maps are built, and where the compiled ones go.
#pragma once

#include <QDialog>

#include "designer/model/source/map_edit_doc.h"

class QCheckBox;
class QLineEdit;
class QListWidget;

namespace weft::designer {

class HintLine;

struct BuildTarget {
    int platform = 0;
    QString output;  ///< of a single map
    QString ending;  ///< of several, without its dot
    /// Of all maps of a source: those for the machine, those for the integration appliance.
    bool withEngineMaps = true, withApplianceMaps = true;
};

class PlatformDialog : public QDialog {
    Q_OBJECT
  public:
    /// `map`: the one that is built; None: several. The boxes for both runtimes are there only when asked for.
    PlatformDialog(const CMapEditDoc&, MapNumber map, bool asksRuntimes, QWidget* parent);
    BuildTarget Target() const;
    void accept() override;

  private:
    void Offer();
    void Follow();
    int Platform() const;

    const QString folder_, map_;
    QListWidget* platforms_;
    QLineEdit* output_;
    QCheckBox *engine_ = nullptr, *appliance_ = nullptr;
    HintLine* below_;
};

}  // namespace weft::designer
