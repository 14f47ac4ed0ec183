// An XML file as rows, read as far as the person looks: one row an element, with its attributes and its text. Nothing
// that the file names outside itself is loaded.
#pragma once

#include <QAbstractItemModel>
#include <QXmlStreamReader>
#include <memory>
#include <vector>

#include "designer/kit/file_view/file_bytes.h"

namespace weft::designer {

class XmlTree : public QAbstractItemModel {
    Q_OBJECT
  public:
    explicit XmlTree(std::shared_ptr<const FileBytes>, QObject* parent = nullptr);
    ~XmlTree() override;

    /// So many rows more, as far as there are any; fewer when they are long.
    void ReadMore(int rows);
    /// Why it cannot be read further, with the line; that is the last row, too. Empty: it can.
    const QString& Error() const { return error_; }

    QModelIndex index(int row, int column, const QModelIndex& parent = {}) const override;
    QModelIndex parent(const QModelIndex&) const override;
    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex&, int role) const override;
    QVariant headerData(int section, Qt::Orientation, int role) const override;

  private:
    struct Node {
        Node* parent = nullptr;
        int row = 0;
        int reading = 0;  ///< in which call of ReadMore it came
        QString name, text;
        std::vector<std::unique_ptr<Node>> parts;
        std::vector<std::unique_ptr<Node>> untold;  ///< parts that views do not know yet
    };
    Node& NodeAt(const QModelIndex&) const;
    QModelIndex IndexOf(const Node&, int column = 0) const;
    bool ReadToken();
    bool ReadOnFromFile();
    bool Fail(const QString& why);
    Node& Add(const QString& name, const QString& text);
    void AddText(const QString&);

    std::shared_ptr<const FileBytes> file_;
    QXmlStreamReader reader_;
    quint64 read_ = 0;   ///< bytes
    quint64 whole_ = 0;  ///< of these, when the last element or text was complete
    QString error_;
    std::unique_ptr<Node> root_;
    Node* open_;  ///< the element whose parts are read now
    int depth_ = 0, reading_ = 0, added_ = 0;
    std::vector<Node*> grown_;  ///< have untold parts
};

}  // namespace weft::designer
