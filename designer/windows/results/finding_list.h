// Findings as rows that are copied and printed: those of a build, and those of a run.
#pragma once

#include <QTreeWidget>

#include "designer/kit/edit_target.h"

namespace weft::designer {

class FindingList : public QTreeWidget, public EditTarget {
    Q_OBJECT
  public:
    /// `path`: of the file that the page is about, for its printed head.
    FindingList(const QString& title, const QString& path, const QStringList& columns);

    bool Offers(EditCommand) const override;
    void Do(EditCommand) override;

  protected:
    void contextMenuEvent(QContextMenuEvent*) override;

  private:
    QString title_, path_;
};

}  // namespace weft::designer
