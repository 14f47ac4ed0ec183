// Lets a person choose a file of an FTP server.
#pragma once

#include <QDialog>
#include <QTreeWidget>
#include <optional>

#include "designer/model/debug/remote_files.h"

namespace weft::designer {

class HintLine;

class RemoteBrowser : public QDialog {
    Q_OBJECT
  public:
    RemoteBrowser(const FtpLogin&, QWidget* parent);
    QString Path() const;  ///< of the chosen file; empty: a folder is chosen
    void accept() override;

  private:
    void Read(QTreeWidgetItem* folder);
    void Fill(const QString& folder, const Outcome&, const QStringList& names);
    static QString PathOf(const QTreeWidgetItem*);

    const FtpLogin login_;
    QTreeWidget* files_;
    HintLine* below_;
};

std::optional<QString> AskRemoteFile(QWidget* parent, const FtpLogin&);

}  // namespace weft::designer
