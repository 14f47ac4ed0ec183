// Maps that rules call and that are not there yet, as the calls imply them: a name, an output card, and an input card
// for each argument. A person may change the cards; each change is looked at at once.
#pragma once

#include <memory>

#include "designer/model/source/map_edit_doc.h"

namespace weft::designer {

struct ProposedCard {
    QString name, tree, type;  ///< as cards have them
    QString problem;           ///< what is to be corrected, a few lines; empty: nothing
    bool operator==(const ProposedCard&) const = default;
};
struct ProposedMap {
    QString name;
    QList<ProposedCard> cards;  ///< the output card first
    bool IsRight() const;
};

class MapProposals {
  public:
    /// For the stored rules of these objects, in a map of its own source. Null: `why` is a sentence.
    static std::unique_ptr<MapProposals> For(CMapEditDoc&, MapNumber, const QStringList& objects, QString* why);
    ~MapProposals();

    const QList<ProposedMap>& Maps() const { return maps_; }
    /// The type trees that its cards may have: those of the calling map.
    const QStringList& Trees() const { return trees_; }
    void Change(int map, int card, const ProposedCard& now);
    void Revert(int map, int card);
    bool IsChanged(int map, int card) const;
    /// Makes the map with its cards, and takes it off the list. The rules that call it stay as they are.
    Outcome Create(int map);
    /// Takes off the list what is there by now.
    void DropMade();

  private:
    struct Query;
    MapProposals(CMapEditDoc&, std::unique_ptr<Query>, const QStringList& trees);
    void Read();

    CMapEditDoc& doc_;
    std::unique_ptr<Query> query_;
    QList<int> places_;  ///< of `maps_` in the analyzer's list, which keeps those that were made
    QList<ProposedMap> maps_, first_;
    QStringList trees_;
};

}  // namespace weft::designer
