// Copies for emergencies. Whatever ends the designer, edits that were not saved are there at its next start: a copy of
// the source with them lies beside it ("trade.qms.unsaved"), and what waits at its rows beside that. A source without a
// file, or in a folder that cannot be written, has it in a folder beside the settings; so has the second of two
// designers that work on one source. A save, or closing without one, removes it.
//
// Nobody else may take a copy while its designer lives: it keeps the file locked. Nor does anybody write over one that
// was left.
#pragma once

#include <map>

#include "designer/model/source/map_sources.h"
#include "designer/model/source/waiting_rules.h"
#include "host/files.h"

namespace weft::designer {

/// What a designer that has ended has left.
struct LeftCopy {
    QString source;  ///< where the source lies, or would
    QString copy;
    bool hasFile = true;
    bool operator==(const LeftCopy&) const = default;
};

class UnsavedCopies : public QObject {
    Q_OBJECT
  public:
    /// Asked for first before a source is opened.
    static UnsavedCopies& Of(MapSources&);
    /// The program ends in order: the person has been asked.
    ~UnsavedCopies() override;

    /// Of each source whose edits are not all in its copy. The person may have switched it off.
    void Write();

    static QList<LeftCopy> AllLeft();
    static QList<LeftCopy> LeftFor(const QString& source);
    /// Whether the source was written after it.
    static bool IsOld(const LeftCopy&);
    /// Into the source, as edits that are not saved.
    Outcome Take(CMapEditDoc&, const LeftCopy&);
    static void Remove(const LeftCopy&);
    /// Empty: it has none.
    QString CopyOf(CMapEditDoc&) const;

  signals:
    void Failed(const QString& sentence);

  private:
    explicit UnsavedCopies(MapSources&);
    struct Copy {
        LeftCopy place;
        std::optional<quint64> edit;  ///< the last one that it holds; null: the source was read anew since
        QList<WaitingRule> waiting;
        File lock;
    };
    void Follow(CMapEditDoc&);
    bool WriteOne(CMapEditDoc&);
    void Drop(CMapEditDoc*);

    MapSources& sources_;
    std::map<CMapEditDoc*, Copy> copies_;
};

}  // namespace weft::designer
