// A compiled map that the Launcher runs by itself, as its settings dialog edits it. Taken from a system file and put
// back; what has no row there stays as it was.
#pragma once

#include <QStringList>
#include <optional>

#include "designer/model/settings/card.h"
#include "designer/model/settings/exec_options.h"
#include "formats/watched_cards.h"

namespace weft::designer {

struct CLauncherCardInfo {
    QString name;  ///< that of the map's card: the file has none
    Side side = Side::Input;
    CardAccess access;
    bool isSourceEvent = false;  ///< its data start the map
    QString metaData;            ///< where the schema lies; empty: where the map says
    WatchedCard stored;          ///< in the file

    static CLauncherCardInfo From(const WatchedCard&, const QString& name);
    WatchedCard Pack() const;
};

/// What the compiled map says of its cards now.
struct CompiledCards {
    bool isRead = false;  ///< else the map is not here, or no compiled map
    QStringList names;
    WatchDefinition built;  ///< as if the map came into the file now
    static CompiledCards Of(const QString& map);

    /// Empty: these cards are the map's, as far as the file tells. Else the Launcher would refuse to start.
    QString WhyNot(const std::vector<WatchedCard>&) const;
};

struct CEventTrigger {
    WatchDefinition watch;  ///< without options and cards
    CDGExecOptions options;
    QList<CLauncherCardInfo> cards;  ///< inputs first

    static CEventTrigger From(const WatchDefinition&, const CompiledCards&);
    /// Null when a text of the options does not fit.
    std::optional<WatchDefinition> Pack() const;
};

}  // namespace weft::designer
