// Asks whom a new certificate is about and where its files go.
#pragma once

#include <QDialog>

#include "designer/model/settings/certificates.h"

class QFormLayout;
class QLineEdit;
class QSpinBox;

namespace weft::designer {

class HintLine;

class NewCertDlg : public QDialog {
    Q_OBJECT
  public:
    NewCertDlg(const CertificateTask&, QWidget* parent);
    /// The task with all that was typed.
    CertificateTask Task() const;
    void accept() override;

  private:
    CertificateTask task_;
    QLineEdit *file_, *alias_, *name_, *organisation_, *unit_, *locality_, *state_, *country_, *keyStore_;
    QSpinBox* days_;
    HintLine* below_;
};

/// A field for a path, with a button that asks for it.
QLineEdit* AddPath(QFormLayout&, const QString& label, const QString& path, const QString& filters, bool isNew);

}  // namespace weft::designer
