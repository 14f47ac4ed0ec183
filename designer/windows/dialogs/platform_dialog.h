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

/// What is built for a platform. Both: there are maps of both runtimes, so that it is asked which of them.
enum class PlatformBuild { Chosen, All, AllOfBothRuntimes };

class PlatformDialog : public QDialog {
    Q_OBJECT
  public:
    /// `map`: the one that is built; None: several.
    PlatformDialog(const CMapEditDoc&, MapNumber map, PlatformBuild, QWidget* parent);
    BuildTarget Target() const;
    void accept() override;

  private:
    void Offer();
    void Follow();
    int Platform() const;

    const QString folder_, map_;
    const bool isAll_;
    QListWidget* platforms_;
    QLineEdit* output_;
    QCheckBox *engine_ = nullptr, *appliance_ = nullptr;
    HintLine* below_;
};

}  // namespace weft::designer
