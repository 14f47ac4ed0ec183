// An output card may replace the source of an input card. The map source keeps such a link as the number of the other
// card, on both sides. Numbers change whenever cards come, go or change places, so whoever writes a list of cards takes
// the links by name before, and writes them back after.
#pragma once

#include "designer/model/source/source_writer.h"

namespace weft::designer {

class CardLinks {
  public:
    CardLinks(const StoredSource&, MapNumber);
    /// The card on the other side; empty: none.
    QString PartnerOf(Side, const QString& card) const;
    void Rename(Side, const QString& old, const QString& now);
    void Drop(Side, const QString& card);
    void Join(const QString& output, const QString& input);
    /// Numbers of both sides. An output card whose partner is gone creates its target again.
    bool Write(SourceWriter&) const;

  private:
    struct Link {
        QString input, output;
    };
    MapNumber map_;
    QList<Link> links_;
};

}  // namespace weft::designer
