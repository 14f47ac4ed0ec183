// The settings of a map that the Launcher runs by itself, as rows: which map, how it runs, when, and with which cards.
#pragma once

#include "designer/model/launcher/event_trigger.h"
#include "designer/model/settings/setting_row.h"

namespace weft::designer {

/// Of a card's row: its settings become those that the compiled map has.
inline constexpr char kDefaultsOfCard[] = "card.defaults";
/// Of the compiled map's row: all cards begin anew, as the map has them now.
inline constexpr char kTakeCards[] = "cards.take";

QList<SettingRow> LauncherRows(CEventTrigger&, const CompiledCards& ofMap);
QList<SettingRow> LauncherRows(const CEventTrigger&, const CompiledCards& ofMap);

/// Where a system has a map that it runs as one of its members.
struct SystemPlace {
    QStringList servers;
    int server = 0;  ///< among these
    bool isEventDriven = false;
};
/// The place, and the map's cards.
QList<SettingRow> MemberRows(SystemPlace&, CEventTrigger&, const CompiledCards& ofMap);

/// What the commands above do. `keys` lead to the row.
void DoWithCards(CEventTrigger&, const CompiledCards& ofMap, const QString& command, const QStringList& keys);

/// In a few words: "when Orders arrives", "every 10 minutes". Empty: nothing does.
QString WhatStarts(const WatchDefinition&, const CompiledCards&);

}  // namespace weft::designer
