// What a run needs, as values: made on the window's thread from the map source, or from a command line. Edits that come
// later change nothing in it.
#pragma once

#include <QStringList>
#include <memory>
#include <optional>

#include "designer/model/base/outcome.h"
#include "designer/model/debug/debugged_rule.h"
#include "designer/model/settings/designer_options.h"
#include "designer/model/source/map_edit_doc.h"

struct RunCallerRecord;

namespace weft::designer {

enum class RunKind { Plain, Profile, Debug };

/// A compiled map on another machine, and the debug server there.
struct RemoteTarget {
    QString host;
    int port = 0;
    QString map;
};

struct RunPlan {
    RunKind kind = RunKind::Plain;
    QStringList commandLines;  ///< one a map, as lumo takes them
    /// In place of those, all arguments of lumo: they may name several maps.
    QStringList arguments;
    QString settingsFile;  ///< of the resource manager; empty: the system's own
    /// Its map runs with the cards and options that the record has now, when the arguments name it by its full path.
    std::shared_ptr<RunCallerRecord> prepared;
    QString resourceNames;
    /// Each map runs so often between one load and one unload, 0: once. Above 0 every run is followed by
    /// MapRun::Paused.
    int runs = 0;
    int refreshRate = 2;  ///< tenths of a second between two updates

    // Profile
    QStringList profiles;  ///< the report's file, one a map
    ProfileList functions, types;
    bool hasCommas = false;

    // Debug
    QList<DebuggedRules> rules;  ///< one list a map
    QList<DebugStop> breakpoints;
    int shownBytes = 32;
    std::optional<RemoteTarget> remote;  ///< the map runs there; it has the first list of rules
};

/// Which kind of run the person has chosen for a source. All begin with plain ones.
RunKind ChosenKind(const CMapEditDoc&);
void ChooseKind(CMapEditDoc&, RunKind);
/// Without a breakpoint a run to debug is a plain one.
RunKind NextKind(const CMapEditDoc&);

/// For the native engine. Refused: a map is not built. `doubts` are sentences to ask about before the run.
Outcome PlanRun(const CMapEditDoc&, const QList<MapNumber>& maps, RunKind, RunPlan*, QStringList* doubts);
/// The rules of a built map and of all that it calls. Null: its list of rules is missing.
std::optional<DebuggedRules> ReadDebuggedRules(const CMapEditDoc&, MapNumber);

}  // namespace weft::designer
