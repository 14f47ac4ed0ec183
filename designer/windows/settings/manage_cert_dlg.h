// The certificates that Java trusts: list, show, add, replace, delete and create them.
#pragma once

#include <QDialog>

#include "designer/model/settings/certificates.h"

class QComboBox;
class QLineEdit;
class QPlainTextEdit;
class QPushButton;

namespace weft::designer {

class ManageCertDlg : public QDialog {
    Q_OBJECT
  public:
    /// `host`: the name that a new certificate is for, unless the person says another.
    ManageCertDlg(const QString& host, QWidget* parent);

  private:
    void ShowHint();
    void RunChosen();
    std::optional<CertificateTask> Asked(CertificateTask);

    QString host_;
    QLineEdit *store_, *password_, *file_, *alias_;
    QComboBox* action_;
    QPlainTextEdit* output_;
    QPushButton* run_;
};

}  // namespace weft::designer
