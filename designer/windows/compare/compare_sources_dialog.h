// The command that compares two map sources, and its question which ones.
#pragma once

#include <QDialog>
#include <span>

#include "designer/kit/command.h"

class QLineEdit;
class QPushButton;

namespace weft::designer {

class HintLine;

class CompareSourcesDialog : public QDialog {
    Q_OBJECT
  public:
    CompareSourcesDialog(const QString& first, QWidget* parent);
    QString First() const;
    QString Second() const;

  private:
    QLineEdit* AddFile(const QString& label, const QString& path, const char* name);
    void Check();

    QLineEdit *first_, *second_;
    HintLine* problem_;
    QPushButton* compare_ = nullptr;
};

std::span<const Command> ComparisonCommands();

}  // namespace weft::designer
