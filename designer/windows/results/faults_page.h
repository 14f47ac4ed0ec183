// What the last run has found wrong in its data. Enter or a double click goes to the line.
#pragma once

#include "designer/model/debug/run_faults.h"
#include "designer/windows/results/finding_list.h"

namespace weft::designer {

class FaultsPage : public FindingList {
    Q_OBJECT
  public:
    FaultsPage(const QString& source, const QList<RunFault>&);
  signals:
    void Chosen(const weft::designer::RunFault&);
};

}  // namespace weft::designer
