// The settings of one card in a window that stays open while the person works elsewhere; one for each card. A new card
// has its own.
#pragma once

#include <functional>

#include "designer/model/source/map_focus.h"

class QWidget;

namespace weft::designer {

class SettingsDialog;

enum class CardUse { Edit, Look };
/// Brings the dialog of the card forward, or opens it. Cards of a referenced map can only be looked at.
void ShowCard(MapFocus&, const MapPlace& card, QWidget* parent, CardUse = CardUse::Edit);
/// `card`: what is known of it already, for example the type that was dropped.
void AddNewCard(MapFocus&, const MapPlace& map, Side, const CCard& card, QWidget* parent);

/// A card that is not edited where it lives: somebody else keeps its settings, or it is only looked at.
struct KeptCard {
    QString source, map;  ///< a file that is opened to look at
    Side side = Side::Input;
    QString name;                 ///< empty: a new card
    std::optional<CCard> record;  ///< what to show in place of the card as it is stored
    bool isReadOnly = false;
    QString title, where;  ///< empty: as for other cards
};
/// `keep` gets the card after OK. A card without tree or type is taken. Not shown yet; null: there is no such source,
/// map or card, or a new one would be read-only.
SettingsDialog* MakeKeptCardDialog(const KeptCard&, std::function<void(const CCard&)> keep, QWidget* parent);

}  // namespace weft::designer
