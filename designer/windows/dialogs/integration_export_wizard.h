// Exports a map for a real-time integration service: where to, which cards, and what is wrong with them.
#pragma once

#include <QWizard>
#include <span>

#include "designer/kit/command.h"
#include "designer/model/export/integration_export.h"

class QLabel;
class QLineEdit;
class QPlainTextEdit;
class QTreeView;
class QTreeWidget;
class QTreeWidgetItem;

namespace weft::designer {

class CInputCardTreeInfo;
class SettingsTree;

class IntegrationExportWizard : public QWizard {
    Q_OBJECT
  public:
    IntegrationExportWizard(const StoredSource&, MapNumber, QWidget* parent);

    const StoredSource& Source() const { return source_; }
    IntegrationExport& Export() { return export_; }
    void accept() override;

  private:
    const StoredSource& source_;
    IntegrationExport export_;
};

std::span<const Command> IntegrationExportCommands();

}  // namespace weft::designer
