// Edits the names of maps and cards where they stand. A name that cannot be keeps the editor open, and a tool tip below
// it says why.
#pragma once

#include "designer/kit/picture_rows.h"
#include "designer/model/base/typed_text.h"
#include "designer/model/source/map_focus.h"
#include "designer/model/source/maps.h"

namespace weft::designer {

/// Why this place cannot have a name typed at all; empty: it can.
QString WhyNotRename(const MapPlace&);

/// Whether the rules that call the map follow its new name; not asked when there are none. Null: cancelled.
std::optional<RulesFollow> AskRulesFollow(QWidget* parent, const CMapEditDoc&, const QString& map);

class NameEditor : public PictureRows {
  public:
    using PlaceOf = std::function<MapPlace(const QModelIndex&)>;
    NameEditor(TypedText& typed, PlaceOf placeOf, QWidget* parent)
        : PictureRows(parent), typed_(typed), placeOf_(std::move(placeOf)), window_(parent) {}

    QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem&, const QModelIndex&) const override;
    void setModelData(QWidget* editor, QAbstractItemModel*, const QModelIndex&) const override;
    void destroyEditor(QWidget* editor, const QModelIndex&) const override;

  private:
    TypedText& typed_;
    PlaceOf placeOf_;
    QWidget* window_;
};

}  // namespace weft::designer
