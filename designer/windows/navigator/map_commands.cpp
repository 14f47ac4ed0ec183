#include "designer/windows/navigator/map_commands.h"

#include "designer/kit/ask.h"
#include "designer/model/settings/workspace.h"
#include "designer/model/source/map_calls.h"
#include "designer/model/source/map_transfer.h"
#include "designer/model/source/maps.h"
#include "designer/model/source/stored_source.h"

namespace weft::designer {
namespace {

QString WhyNoSource(const MapFocus& focus) {
    return focus.Place().source ? QString() : Commands::tr("No map source is open.");
}
QString WhyNoMap(const MapFocus& focus) {
    const MapPlace& place = focus.Place();
    const bool isThere = !place.maps.isEmpty() && !place.maps.contains(MapNumber::None);
    return place.source && isThere ? QString() : Commands::tr("Select a map.");
}
QString WhyNotOneMap(const MapFocus& focus) {
    return focus.Place().Map() == MapNumber::None ? Commands::tr("Select one map.") : WhyNoMap(focus);
}
QString WhyNotReference(const MapFocus& focus) {
    const QString why = WhyNotOneMap(focus);
    if (!why.isEmpty()) return why;
    const bool isReference = focus.Place().source->Source().Reference(focus.Place().Map()).has_value();
    return isReference ? QString() : Commands::tr("This map is here already.");
}

QString Named(const MapFocus& focus) {
    const MapPlace& place = focus.Place();
    if (!place.source || place.maps.isEmpty()) return {};
    return place.maps.size() > 1 ? Commands::tr("%n maps", nullptr, int(place.maps.size()))
                                 : place.source->Source().Name(place.Map());
}

void New(MapFocus& focus, QWidget* parent) {
    CMapEditDoc& source = *focus.Place().source;
    const auto name = AskName(parent, Commands::tr("New map"), {},
                              [&](const QString& typed) { return WhyNotMapName(source, typed); });
    if (!name || !Tell(parent, CreateNewMap(source, *name))) return;
    focus.Ask({.source = &source, .maps = {source.Source().Find(*name)}});
}

void Rename(MapFocus& focus, QWidget* parent) {
    CMapEditDoc& source = *focus.Place().source;
    const MapNumber map = focus.Place().Map();
    const QString old = source.Source().Name(map);
    const auto name = AskName(parent, Commands::tr("Rename %1").arg(old), old,
                              [&](const QString& typed) { return WhyNotMapName(source, typed, map); });
    if (!name || *name == old) return;
    const bool isCalled = !source.Calls().CallsOf(old).isEmpty();
    const bool follow = isCalled && Confirm(parent, Commands::tr("Rules call %1. Change them, too?").arg(old),
                                            Commands::tr("Change the rules"));
    Tell(parent, RenameMap(source, map, *name, follow ? RulesFollow::Yes : RulesFollow::No));
}

void Delete(MapFocus& focus, QWidget* parent) {
    const MapPlace place = focus.Place();
    const bool isAsked = CMapEditWorkSpace::GetItsInstance().Options().asks.deleteMap;
    if (isAsked && !Confirm(parent, Commands::tr("Delete %1?").arg(Named(focus)), Commands::tr("Delete"))) return;
    Tell(parent, DeleteMaps(*place.source, place.maps));
}

void MakeLocal(MapFocus& focus, QWidget* parent) {
    Tell(parent, ConvertMapToLocal(*focus.Place().source, focus.Place().Map()));
}

/// What a drag onto another map source does, for keys. That source is opened, so the person sees what came and can take
/// it back.
template <MapTransfer::Way kWay>
void Send(MapFocus& focus, QWidget* parent) {
    MapTransfer transfer{.what = Carried::What::Maps, .way = kWay, .from = focus.Place()};
    const auto path = AskFile(parent, {.title = Commands::tr("Map source that gets %1").arg(Named(focus)),
                                       .path = transfer.from.source->Source().Path(),
                                       .filters = Commands::tr("Map sources (*.qms)")});
    if (!path) return;
    QString why;
    transfer.to.source = focus.Sources().Open(*path, &why);
    if (why.isEmpty()) why = WhyNot(transfer);
    if (!why.isEmpty()) {
        Tell(parent, Refused(why));
        return;
    }
    const QString question = QuestionOf(transfer);
    if (!question.isEmpty() && !Confirm(parent, question, ButtonOf(transfer))) return;
    if (Tell(parent, Run(transfer))) Say(parent, Commands::tr("%1 has changed.").arg(transfer.to.source->Name()), "ok");
}

#define T(text) QT_TRANSLATE_NOOP("weft::designer::Commands", text)
constexpr Command kCommands[] = {
    {"map.new", T("&New..."), nullptr, WhyNoSource, New},
    {"map.rename", T("Rena&me..."), nullptr, WhyNotOneMap, Rename, false, Named},
    {"map.makeLocal", T("Make &local"), nullptr, WhyNotReference, MakeLocal, false, Named},
    {"map.copyTo", T("&Copy to..."), nullptr, WhyNoMap, Send<MapTransfer::Way::Copy>},
    {"map.mergeInto", T("Mer&ge into..."), nullptr, WhyNoMap, Send<MapTransfer::Way::Merge>},
    {"map.referIn", T("Re&fer to it in..."), nullptr, WhyNoMap, Send<MapTransfer::Way::Refer>},
    {"map.delete", T("&Delete"), nullptr, WhyNoMap, Delete, false, Named},
};
#undef T

}  // namespace

std::span<const Command> MapCommands() {
    return kCommands;
}

}  // namespace weft::designer
