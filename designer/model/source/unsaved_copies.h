// Copies for emergencies. Whatever ends the designer, edits that were not saved are there at its next start: a copy of
// the source with them lies beside it ("trade.qms.unsaved"). A source without a file, or in a folder that cannot be
// written, has it in a folder beside the settings. A save, or closing without one, removes it.
//
// Nobody else may take a copy while its designer lives: it keeps the file locked.
#pragma once

#include <map>

#include "designer/model/source/map_sources.h"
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

    /// Only what is newer than its source.
    static QList<LeftCopy> AllLeft();
    static std::optional<LeftCopy> LeftFor(const QString& source);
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
        quint64 edit = 0;  ///< the last one that it holds
        File lock;
    };
    bool WriteOne(CMapEditDoc&);
    void Drop(CMapEditDoc*);

    MapSources& sources_;
    std::map<CMapEditDoc*, Copy> copies_;
};

}  // namespace weft::designer
