// The maps and cards of one side of a comparison, each marked and with a tool tip that tells what differs.
#pragma once

#include "designer/model/compare/comparison.h"
#include "designer/model/rows/map_tree.h"

namespace weft::designer {

class ComparedTree : public MapTree {
  public:
    /// `own`: which side this is. After the comparison has changed, Refresh.
    ComparedTree(const Comparison&, int Paired::*own);

    /// Null for the source and for groups of cards.
    std::optional<ComparedPlace> PlaceAt(const QModelIndex&) const;
    QModelIndex IndexOf(const ComparedPlace&);  ///< invalid when this side has no such thing
    QVariant data(const QModelIndex&, int role) const override;

  private:
    const Comparison& comparison_;
    int Paired::*own_;
};

const SourceCopy& SourceOf(const Comparison&, int Paired::*side);
/// Null: that side has no such thing.
const MapCopy* MapAt(const Comparison&, const ComparedPlace&, int Paired::*side);
const CardCopy* CardAt(const Comparison&, const ComparedPlace&, int Paired::*side);
/// A sentence: "MakeInvoice differs in: remarks, card InvoiceOut."
QString DifferenceAt(const Comparison&, const ComparedPlace&);

}  // namespace weft::designer
