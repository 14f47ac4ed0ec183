#include "designer/shell/written_sources.h"

#include <QApplication>
#include <QDateTime>
#include <QFileInfo>
#include <algorithm>

#include "designer/kit/ask.h"
#include "designer/kit/command.h"
#include "designer/model/source/stored_source.h"
#include "designer/model/source/waiting_rules.h"
#include "designer/shell/run_control.h"

namespace weft::designer {
namespace {

constexpr char kOwnEdits[] = "edits count, not the file of";  ///< property of the document: the file's time

bool HasEdits(CMapEditDoc& source) {
    return source.IsChanged() || !TextOfWaiting(source).isEmpty();
}

void SayRead(QWidget* window, const CMapEditDoc& source) {
    Say(window, QString("Another program has written %1. It was read again.").arg(source.Name()), "information");
}

bool ReadOne(CMapEditDoc& source, QWidget* parent) {
    if (!source.IsFileNewer()) return true;
    if (HasEdits(source)) {
        const QDateTime written = QFileInfo(source.Source().Path()).lastModified();
        if (source.property(kOwnEdits) == written) return true;
        const QString question = QString(
            "Another program has written %1, and you have edits that are not saved. Go on with your edits, or lose "
            "them and read the file?");
        const std::optional<bool> isOwn =
            ChooseWay(parent, question.arg(source.Name()), QString("Keep my edits"), QString("Read the file"));
        if (!isOwn) return false;
        if (*isOwn) {
            source.setProperty(kOwnEdits, written);
            return true;
        }
    }
    if (!Tell(parent, source.Reload())) return false;
    SayRead(parent, source);
    return true;
}

}  // namespace

void FollowWrittenSources(MapFocus& focus, QWidget* window) {
    QObject::connect(&focus.Sources(), &MapSources::Written, window, [&focus, window](CMapEditDoc* source) {
        // Else it waits for the next build or run.
        const bool isBusy = HasEdits(*source) || focus.Typed().IsAny() || QApplication::activeModalWidget() ||
                            RunControl::Of(window).IsRunning();
        if (source->IsFileNewer() && !isBusy && source->Reload()) SayRead(window, *source);
    });
}

bool ReadWritten(MapFocus& focus, CMapEditDoc& source, QWidget* parent) {
    focus.Sources().ReadReferences();
    if (!ReadOne(source, parent)) return false;
    const QList<CMapEditDoc*> called = focus.Sources().CalledBy(source);
    return std::ranges::all_of(called, [&](CMapEditDoc* open) { return ReadOne(*open, parent); });
}

}  // namespace weft::designer
