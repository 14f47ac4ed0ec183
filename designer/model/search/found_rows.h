// What a search has found, as a list for a view. Each line has a box that says whether it takes part in replacing. The
// list follows the map source: it shows present names and texts, also after Undo.
#pragma once

#include <QAbstractTableModel>
#include <QPointer>
#include <span>

#include "designer/model/search/search.h"

namespace weft::designer {

struct SearchRequest {
    SearchKind kind = SearchKind::Rules;
    SearchScope scope = SearchScope::ThisMap;
    QString find;
    TextPattern::Options options;
};

/// Where a person can replace after a search of this kind, the usual place first; empty: nowhere.
std::span<const SearchKind> PlacesToReplace(SearchKind);

class FoundRows : public QAbstractTableModel {
    Q_OBJECT
  public:
    void Find(CMapEditDoc&, const SearchRequest&);
    /// Empty, with the columns of this kind.
    void Clear(SearchKind);
    CMapEditDoc* Source() const { return source_; }  ///< the one that was searched; null: none, or it is closed

    QList<SearchHit> Chosen() const;
    void ChooseAll();
    void Choose(const QModelIndexList& rows, bool isChosen);
    MapPlace Place(const QModelIndex&) const;
    Passage Words(const QModelIndex&) const;  ///< the first that was found, of a rule

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex&, int role = Qt::DisplayRole) const override;
    bool setData(const QModelIndex&, const QVariant&, int role = Qt::EditRole) override;
    QVariant headerData(int section, Qt::Orientation, int role = Qt::DisplayRole) const override;
    Qt::ItemFlags flags(const QModelIndex&) const override;
  signals:
    void Counted();  ///< other lines, or other boxes
    /// The map whose calls are listed has another name.
    void MapRenamed(const QString& name);

  private:
    struct Row {
        SearchHit hit;
        bool isChosen = true;
    };
    void Follow(const SourceChanges&);
    void FollowCalls(const SourceChanges&);
    void Read(CMapEditDoc*, const SearchRequest&);
    QList<SearchHit> Hits() const;
    void TellBoxes();

    QPointer<CMapEditDoc> source_;
    SearchRequest request_;
    QList<Row> rows_;
};

}  // namespace weft::designer
