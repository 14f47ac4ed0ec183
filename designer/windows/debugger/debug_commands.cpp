#include "designer/windows/debugger/debug_commands.h"

#include "designer/kit/ask.h"
#include "designer/model/debug/breakpoints.h"
#include "designer/model/debug/run_plan.h"
#include "designer/model/rows/rule_table.h"
#include "designer/model/settings/workspace.h"
#include "designer/model/source/stored_source.h"

namespace weft::designer {
namespace {

QString WhyNoBreakpoint(const MapFocus& focus) {
    const MapPlace& place = focus.Place();
    const bool isObject = place.source && place.side == Side::Output && !place.object.isEmpty();
    return isObject ? QString() : Commands::tr("Select an object of an output card.");
}

/// Runs are held at rules.
QString WhyNoRule(const MapPlace& place) {
    COutputCardTreeInfo* const card = CRuleTable::Of(*place.source).Card(place.Card());
    const auto object = ObjectName::Of(place.object);
    return card && object ? TextOf(card->WhyNoRule(card->Find(*object))) : QString();
}

void Toggle(MapFocus& focus, QWidget* parent) {
    const MapPlace place = focus.Place();
    CMapEditDoc& source = *place.source;
    const int at = FindBreakpoint(source, place.Map(), place.object);
    if (at >= 0) return RemoveBreakpoints(source, {at});
    if (const QString why = WhyNoRule(place); !why.isEmpty()) return Say(parent, why, "information");
    if (!Tell(parent, AddBreakpoint(source, place.Map(), place.object, int(source.State().breakpoints.size())))) return;
    if (ChosenKind(source) != RunKind::Debug)
        Say(parent, Commands::tr("A breakpoint is set. Runs are held there while the debugger is on (Ctrl+F9)."),
            "breakpoint");
}

QString WhyNoKind(const MapFocus& focus) {
    const MapPlace& place = focus.Place();
    if (!place.source) return Commands::tr("No map source is open.");
    const bool isAppliance = place.source->Source().Runtime(place.source->CurrentMap()) != MapRuntime::Engine;
    return isAppliance ? Commands::tr("The integration appliance runs this map.") : QString();
}

template <RunKind kKind>
bool IsChosen(const MapFocus& focus) {
    return WhyNoKind(focus).isEmpty() && ChosenKind(*focus.Place().source) == kKind;
}

bool IsAnyProfiled() {
    const DesignerOptions& options = CMapEditWorkSpace::GetItsInstance().Options();
    return options.profiledFunctions.isOn || options.profiledTypes.isOn;
}

QString WhatRunsDo(const CMapEditDoc& source) {
    switch (ChosenKind(source)) {
        case RunKind::Debug:
            return source.State().breakpoints.isEmpty()
                       ? Commands::tr("The debugger is on. Runs are held once there is a breakpoint (F9).")
                       : Commands::tr("The debugger is on: runs are held at breakpoints.");
        case RunKind::Profile:
            return IsAnyProfiled()
                       ? Commands::tr("The profiler is on: runs write a profile.")
                       : Commands::tr("The profiler is on. The options, page Profile, say what it lists: nothing yet.");
        case RunKind::Plain:
            break;
    }
    return Commands::tr("Debugger and profiler are off.");
}

/// One switches the other off.
template <RunKind kKind>
void Choose(MapFocus& focus, QWidget* parent) {
    CMapEditDoc& source = *focus.Place().source;
    ChooseKind(source, IsChosen<kKind>(focus) ? RunKind::Plain : kKind);
    Say(parent, WhatRunsDo(source), "information");
}

#define T(text) QT_TRANSLATE_NOOP("weft::designer::Commands", text)
constexpr Command kCommands[] = {
    {.name = "debug.breakpoint", .text = T("Brea&kpoint"), .keys = "F9", .whyNot = WhyNoBreakpoint, .run = Toggle},
    {.name = "debug.on",
     .text = T("&Debugger"),
     .keys = "Ctrl+F9",
     .whyNot = WhyNoKind,
     .run = Choose<RunKind::Debug>,
     .isOn = IsChosen<RunKind::Debug>},
    {.name = "debug.profile",
     .text = T("Pro&filer"),
     .keys = nullptr,
     .whyNot = WhyNoKind,
     .run = Choose<RunKind::Profile>,
     .isOn = IsChosen<RunKind::Profile>},
};
#undef T

}  // namespace

std::span<const Command> DebugCommands() {
    return kCommands;
}

}  // namespace weft::designer
