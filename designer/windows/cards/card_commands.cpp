#include "designer/windows/cards/card_commands.h"

#include "designer/kit/ask.h"
#include "designer/model/base/outside_program.h"
#include "designer/model/base/stored_paths.h"
#include "designer/model/settings/card_rows.h"
#include "designer/model/settings/workspace.h"
#include "designer/model/source/cards.h"
#include "designer/model/source/stored_source.h"
#include "designer/windows/cards/own_windows.h"
#include "designer/windows/dialogs/card_dialog.h"
#include "designer/windows/dialogs/copy_dlg.h"
#include "designer/windows/dialogs/go_to_card.h"
#include "designer/windows/dialogs/renumber_cards_dlg.h"
#include "formats/adapters.h"

namespace weft::designer {
namespace {

QString WhyNoMap(const MapFocus& focus) {
    const MapPlace& place = focus.Place();
    if (!place.source || place.Map() == MapNumber::None) return Commands::tr("Select one map.");
    const bool isReference = place.source->Source().Reference(place.Map()).has_value();
    return isReference ? Commands::tr("This map lives in another map source.") : QString();
}

QString WhyNoCard(const MapFocus& focus) {
    const MapPlace& place = focus.Place();
    return place.source && place.side && !place.cards.isEmpty() ? QString() : Commands::tr("Select a card.");
}
QString WhyNotOneCard(const MapFocus& focus) {
    return focus.Place().Card().isEmpty() ? Commands::tr("Select one card.") : WhyNoCard(focus);
}
QString WhyNotOwnCards(const MapFocus& focus) {
    const QString why = WhyNoCard(focus);
    return why.isEmpty() ? WhyNoMap(focus) : why;
}

QString WhyNotEdit(const MapFocus& focus) {
    const QString why = WhyNotOneCard(focus);
    return why.isEmpty() ? WhyNoMap(focus) : why;
}

template <Side kSide>
QString WhyNotAdd(const MapFocus& focus) {
    const QString why = WhyNoMap(focus);
    return why.isEmpty() ? MayAddCards(*focus.Place().source, focus.Place().Map(), kSide, 1).Why() : why;
}
QString WhyNotConvert(const MapFocus& focus) {
    if (const QString why = WhyNotOwnCards(focus); !why.isEmpty()) return why;
    const MapPlace& place = focus.Place();
    const Side to = place.side == Side::Input ? Side::Output : Side::Input;
    return MayAddCards(*place.source, place.Map(), to, place.cards.size()).Why();
}

QString WhyNotRenumber(const MapFocus& focus) {
    const QString why = WhyNoMap(focus);
    if (!why.isEmpty()) return why;
    const MapPlace& place = focus.Place();
    const bool hasOrder = place.side && place.source->Source().CardNames(place.Map(), *place.side).size() > 1;
    return hasOrder ? QString() : Commands::tr("Select the input or output cards of a map that has several.");
}

QString Named(const MapFocus& focus) {
    const MapPlace& place = focus.Place();
    return place.cards.size() > 1 ? Commands::tr("%n cards", nullptr, int(place.cards.size())) : place.Card();
}

template <Side kSide>
void Add(MapFocus& focus, QWidget* parent) {
    AddNewCard(focus, focus.Place(), kSide, {}, parent);
}

void Edit(MapFocus& focus, QWidget* parent) {
    ShowCard(focus, focus.Place(), parent);
}

void View(MapFocus& focus, QWidget* parent) {
    ShowCard(focus, focus.Place(), parent, CardUse::Look);
}

void CopyTo(MapFocus& focus, QWidget* parent) {
    CopyElsewhere(focus, focus.Place(), CopyWhat::Card, parent);
}

std::optional<CCard> CardAt(const MapPlace& place) {
    if (!place.source || !place.side) return {};
    return place.source->Source().Card(place.Map(), *place.side, place.Card());
}

QString WhyNotQueryFile(const MapFocus& focus) {
    const std::optional<CCard> card = CardAt(focus.Place());
    const bool hasFile =
        card && AccessTextOf(card->access.adapter.id) == AccessText::Query && !card->access.adapter.file.isEmpty();
    return hasFile ? QString() : Commands::tr("Select a card that names a query file.");
}

void OpenQueryFile(MapFocus& focus, QWidget* parent) {
    const MapPlace& place = focus.Place();
    const CAdapter adapter = CardAt(place)->access.adapter;
    QStringList arguments{FullPath(place.source->Source().Path(), adapter.file)};
    const bool isInput = place.side == Side::Input;
    if (!adapter.table.isEmpty() && !adapter.query.isEmpty())
        arguments += {adapter.table, isInput ? "Input" : "Output", adapter.query};
    Tell(parent, Start(OutsideProgram::QueryDesigner, arguments));
}

void Delete(MapFocus& focus, QWidget* parent) {
    const MapPlace place = focus.Place();
    const bool isAsked = CMapEditWorkSpace::GetItsInstance().Options().asks.deleteCard;
    const QString question = Commands::tr("Delete %1? Rules that use it stay and will not build.").arg(Named(focus));
    if (isAsked && !Confirm(parent, question, Commands::tr("Delete"))) return;
    Tell(parent, DeleteCards(*place.source, place.Map(), *place.side, place.cards));
}

void Renumber(MapFocus& focus, QWidget* parent) {
    const MapPlace group = focus.Place();  // it changes while the dialog is open
    RenumberCards(group, parent);
}

void Convert(MapFocus& focus, QWidget* parent) {
    const MapPlace place = focus.Place();
    const bool isOutput = place.side == Side::Output;
    const QString question =
        isOutput ? Commands::tr("Make %1 an input card? Its rules are lost.") : Commands::tr("Make %1 an output card?");
    const bool isAsked = CMapEditWorkSpace::GetItsInstance().Options().asks.convertCard;
    if (isAsked && !Confirm(parent, question.arg(Named(focus)), Commands::tr("Convert"))) return;
    for (const QString& card : place.cards) {
        const QString linked = isOutput ? QString() : LinkedCard(*place.source, place.Map(), Side::Input, card);
        const QString loss = Commands::tr("%1 updates %2. Converted, they are linked no more.").arg(linked, card);
        if (!linked.isEmpty() && !Confirm(parent, loss, Commands::tr("Convert"))) return;
    }
    if (!Tell(parent, ConvertCards(*place.source, place.Map(), *place.side, place.cards))) return;
    focus.Ask({.source = place.source,
               .maps = place.maps,
               .side = isOutput ? Side::Input : Side::Output,
               .cards = place.cards});
}

QString WhyNotGoTo(const MapFocus& focus) {
    const MapPlace& place = focus.Place();
    const bool isMap = place.source && place.Map() != MapNumber::None;
    return isMap ? QString() : Commands::tr("Select one map.");
}

QString WhyNotOwnWindow(const MapFocus& focus) {
    if (const QString why = WhyNotOneCard(focus); !why.isEmpty()) return why;
    const MapPlace& place = focus.Place();
    const bool isSeen = place.source == focus.Shown() && place.Map() == place.source->CurrentMap();
    return isSeen ? QString() : Commands::tr("Show the map of this card first.");
}

void OpenIt(MapFocus& focus, QWidget* parent) {
    OpenOwnWindow(focus, *WorkArea::Of(parent), *focus.Place().side, focus.Place().Card());
}

#define T(text) QT_TRANSLATE_NOOP("weft::designer::Commands", text)
constexpr Command kCommands[] = {
    {"card.addInput", T("Add &input card..."), nullptr, WhyNotAdd<Side::Input>, Add<Side::Input>},
    {"card.addOutput", T("Add &output card..."), nullptr, WhyNotAdd<Side::Output>, Add<Side::Output>},
    {"card.edit", T("&Edit..."), "Ctrl+E", WhyNotEdit, Edit, false, Named},
    {"card.view", T("Loo&k at..."), "Ctrl+Shift+E", WhyNotOneCard, View, false, Named},
    {"card.queryFile", T("Open &query file"), nullptr, WhyNotQueryFile, OpenQueryFile},
    {"card.convert", T("Con&vert"), nullptr, WhyNotConvert, Convert, false, Named},
    {"card.copyTo", T("&Copy to..."), nullptr, WhyNotOneCard, CopyTo},
    {"card.renumber", T("O&rder..."), nullptr, WhyNotRenumber, Renumber},
    {"card.delete", T("&Delete"), nullptr, WhyNotOwnCards, Delete, false, Named},
    {"card.goTo", T("&Go to..."), "Ctrl+K", WhyNotGoTo, GoToCard},
    {"card.ownWindow", T("Open in own &window"), nullptr, WhyNotOwnWindow, OpenIt},
};
#undef T

}  // namespace

std::span<const Command> CardCommands() {
    return kCommands;
}

}  // namespace weft::designer
