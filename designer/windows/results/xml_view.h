// Shows an XML file as a tree, open throughout, and reads on as the person scrolls.
#pragma once

#include <QTreeView>

#include "designer/kit/edit_target.h"
#include "designer/windows/results/xml_tree.h"

namespace weft::designer {

class XmlView : public QTreeView, public EditTarget {
    Q_OBJECT
  public:
    explicit XmlView(QWidget* parent = nullptr);
    static constexpr int kReadAtFirst = 10'000;      ///< rows
    void SetFile(std::shared_ptr<const FileBytes>);  ///< null: it is let go

    bool Offers(EditCommand) const override;
    void Do(EditCommand) override;

  private:
    void ReadOn();
    void Open(const QModelIndex&);

    std::shared_ptr<const FileBytes> file_;
    std::unique_ptr<XmlTree> tree_;
};

}  // namespace weft::designer
