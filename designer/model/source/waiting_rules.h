// Rules that a person has begun and that are not stored yet. Each waits at its object beside the rule that is stored
// there, in nobody's way, until it is finished or dropped. They go with their objects, and come back with them.
#pragma once

#include <functional>

#include "designer/model/source/map_edit_doc.h"

namespace weft::designer {

struct WaitingRule {
    MapNumber map;
    QString object, text;
    bool operator==(const WaitingRule&) const = default;
};

class WaitingRules : public QObject {
    Q_OBJECT
  public:
    static WaitingRules& Of(CMapEditDoc&);
    const QList<WaitingRule>& All() const { return rules_; }
    /// Null: none waits there.
    const WaitingRule* At(MapNumber, const QString& object) const;
    void Put(const WaitingRule&);
    void Drop(MapNumber, const QString& object);
    /// An edit by which the person replaces all that stands at these objects. What waits there goes, too, and waits
    /// again once the edit is undone.
    Outcome Replace(MapNumber, const QString& label, const QStringList& objects, const std::function<Outcome()>& edit);
  signals:
    void Changed();                                    ///< one more, or one less
    void Renewed(const weft::designer::WaitingRule&);  ///< it went with a rule that was replaced, or is back with it
    /// With an object that an undo took away, so nothing brings it back.
    void Lost(const weft::designer::WaitingRule&);

  private:
    explicit WaitingRules(CMapEditDoc&);
    void Follow(const SourceChanges&);
    CMapEditDoc& source_;
    QList<WaitingRule> rules_;
};

/// "the rule of Total:InvoiceOut in MakeInvoice", or how many there are; empty: none waits.
QString TextOfWaiting(const CMapEditDoc&, const QList<WaitingRule>&);
QString TextOfWaiting(CMapEditDoc&);  ///< of all

}  // namespace weft::designer
