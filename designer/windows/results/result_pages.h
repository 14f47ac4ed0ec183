// The pages of a map's results in the order of their tabs: its lists, what builds and runs have left, and the data of
// its cards, of which there may be many.
#pragma once

#include <QIcon>
#include <QWidget>
#include <optional>

#include "designer/model/source/map_focus.h"

namespace weft::designer {

enum class PageKind { CardData, Unresolved, Remarks, Audits, Trace, AuditLog, Build, Faults, Profile, XmlLog };

struct ResultPageKey {
    PageKind kind = PageKind::CardData;
    std::optional<Side> side = {};  ///< of card data
    QString card = {};
    bool operator==(const ResultPageKey&) const = default;
};

/// Empty: there is no such map.
QList<ResultPageKey> PagesOf(const CMapEditDoc&, MapNumber);
QString TabOf(const ResultPageKey&, const CMapEditDoc&, MapNumber);
QIcon IconOf(const ResultPageKey&);
/// Lives no longer than the source is open.
QWidget* MakePage(const ResultPageKey&, MapFocus& focus, CMapEditDoc&, MapNumber);

}  // namespace weft::designer
