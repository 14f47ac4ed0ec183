// Breakpoints of a map source. They belong to its state, so changing them is no edit.
#pragma once

#include <QString>

#include "designer/model/base/outcome.h"
#include "designer/model/debug/debugged_rule.h"
#include "designer/model/source/map_edit_doc.h"

namespace weft::designer {

/// Of a breakpoint or a rule: "Item [2]:Out", however it was written.
QString PlainObject(const QString& object);

/// Its place among the breakpoints; -1: there is none.
int FindBreakpoint(const CMapEditDoc&, MapNumber, const QString& object);
/// Refused: the object has one, or is not of an output card.
Outcome AddBreakpoint(CMapEditDoc&, MapNumber, const QString& object, int at);
void RemoveBreakpoints(CMapEditDoc&, const QList<int>& places);
/// `hit` as in Breakpoint. It keeps its place.
void ChangeBreakpoint(CMapEditDoc&, int at, int hit);

/// Where a run of a map source is held, for those who show its rules.
class HeldPlace : public QObject {
    Q_OBJECT
  public:
    static HeldPlace& Of(CMapEditDoc&);
    bool Is(MapNumber map, const QString& object) const {
        return map_ != MapNumber::None && map == map_ && PlainObject(object) == object_;
    }
    void Set(MapNumber, const QString& object);  ///< None: it goes on
  signals:
    void Changed();

  private:
    explicit HeldPlace(CMapEditDoc& doc) : QObject(&doc) {}
    MapNumber map_ = MapNumber::None;
    QString object_;
};

/// Why a run is never held there; empty: it is.
QString WhyNoStop(const CMapEditDoc&, const Breakpoint&);
/// As a run knows them.
QList<DebugStop> StopsOf(const CMapEditDoc&);

}  // namespace weft::designer
