#include "designer/shell/source_commands.h"

#include <QFileInfo>

#include "designer/kit/ask.h"
#include "designer/kit/settings_dialog.h"
#include "designer/model/source/source_control.h"
#include "designer/model/source/stored_source.h"

namespace weft::designer {
namespace {

QString WhyNotExport(const MapFocus& focus) {
    const CMapEditDoc* const source = focus.Place().source;
    if (!source) return Commands::tr("No map source is open.");
    return source->Source().Maps().isEmpty() ? Commands::tr("%1 has no maps yet.").arg(source->Name()) : QString();
}

void Export(MapFocus& focus, QWidget* parent) {
    const CMapEditDoc& source = *focus.Place().source;
    const QFileInfo file(source.Source().Path());
    const auto path = AskFile(parent, {.want = FileQuestion::Want::Save,
                                       .title = Commands::tr("Export map source"),
                                       .path = file.path() + '/' + file.completeBaseName() + ".xml",
                                       .filters = Commands::tr("XML documents (*.xml)"),
                                       .ending = "xml"});
    if (path && Tell(parent, source.Source().WriteXml(*path)))
        Say(parent, Commands::tr("%1 is written.").arg(*path), "ok");
}

// ---- Source control

template <ControlStep kStep>
QString WhyNotStep(const MapFocus& focus) {
    const CMapEditDoc* const source = focus.Place().source;
    return source ? WhyNot(kStep, *source) : Commands::tr("No map source is open.");
}

template <ControlStep kStep>
void Take(MapFocus& focus, CMapEditDoc& source, QWidget* parent) {
    if (!OpenDialogs::Of(focus.Sources()).MayClose(&source)) return;
    const QString question = Commands::tr("%1 is read again after this. Lose the edits that are not saved?");
    if (DropsEdits(kStep) && source.IsChanged() &&
        !ConfirmLoss(parent, question.arg(source.Name()), Commands::tr("Lose them")))
        return;
    if (!Tell(parent, TakeStep(source, kStep))) return;
    const QString other = Commands::tr(
        "The latest version of %1 is another one than you have changed. Read it, and lose your edits?");
    if (kStep == ControlStep::CheckOut && source.IsChanged() && source.IsFileNewer() &&
        ConfirmLoss(parent, other.arg(source.Name()), Commands::tr("Lose them")) && !Tell(parent, source.Reload()))
        return;
    const char* const done = [] {
        switch (kStep) {
            case ControlStep::GetLatest:
                return QT_TRANSLATE_NOOP("weft::designer::Commands", "%1 is the latest version.");
            case ControlStep::CheckOut:
                return QT_TRANSLATE_NOOP("weft::designer::Commands", "%1 is checked out.");
            case ControlStep::CheckIn:
                return QT_TRANSLATE_NOOP("weft::designer::Commands", "%1 is checked in.");
            case ControlStep::UndoCheckOut:
                return QT_TRANSLATE_NOOP("weft::designer::Commands", "%1 is as it was before it was checked out.");
            case ControlStep::Add:
                return QT_TRANSLATE_NOOP("weft::designer::Commands", "%1 is under source control.");
            case ControlStep::Remove:
                return QT_TRANSLATE_NOOP("weft::designer::Commands", "%1 is no longer under source control.");
        }
        return "";
    }();
    Say(parent, Commands::tr(done).arg(source.Name()), "ok");
}

template <ControlStep kStep>
void TakeHere(MapFocus& focus, QWidget* parent) {
    Take<kStep>(focus, *focus.Place().source, parent);
}

QString WhyNoHistoryHere(const MapFocus& focus) {
    return WhyNotStep<ControlStep::Remove>(focus);
}
void ShowHistory(MapFocus& focus, QWidget* parent) {
    const CMapEditDoc& source = *focus.Place().source;
    ShowText(parent, Commands::tr("History of %1").arg(source.Name()), HistoryOf(source));
}
void ShowProperties(MapFocus& focus, QWidget* parent) {
    const CMapEditDoc& source = *focus.Place().source;
    ShowText(parent, Commands::tr("Source control of %1").arg(source.Name()), PropertiesOf(source));
}
void AskAgain(MapFocus&, QWidget* parent) {
    ForgetControlStates();
    Say(parent, Commands::tr("The state of source control was read again."));
}

template <ControlStep kStep>
constexpr Command StepCommand(const char* name, const char* text) {
    return {.name = name, .text = text, .whyNot = WhyNotStep<kStep>, .run = TakeHere<kStep>};
}

constexpr Command kCommands[] = {
    {.name = "source.export",
     .text = QT_TRANSLATE_NOOP("weft::designer::Commands", "&Export as XML..."),
     .whyNot = WhyNotExport,
     .run = Export},
    StepCommand<ControlStep::GetLatest>("control.getLatest",
                                        QT_TRANSLATE_NOOP("weft::designer::Commands", "&Get latest version")),
    StepCommand<ControlStep::CheckOut>("control.checkOut", QT_TRANSLATE_NOOP("weft::designer::Commands", "Check &out")),
    StepCommand<ControlStep::CheckIn>("control.checkIn", QT_TRANSLATE_NOOP("weft::designer::Commands", "Check &in")),
    StepCommand<ControlStep::UndoCheckOut>("control.undoCheckOut",
                                           QT_TRANSLATE_NOOP("weft::designer::Commands", "&Undo check out")),
    StepCommand<ControlStep::Add>("control.add", QT_TRANSLATE_NOOP("weft::designer::Commands", "&Add")),
    StepCommand<ControlStep::Remove>("control.remove", QT_TRANSLATE_NOOP("weft::designer::Commands", "&Remove")),
    {.name = "control.history",
     .text = QT_TRANSLATE_NOOP("weft::designer::Commands", "Show &history"),
     .whyNot = WhyNoHistoryHere,
     .run = ShowHistory},
    {.name = "control.properties",
     .text = QT_TRANSLATE_NOOP("weft::designer::Commands", "Show &properties"),
     .whyNot = WhyNoHistoryHere,
     .run = ShowProperties},
    {.name = "control.refresh",
     .text = QT_TRANSLATE_NOOP("weft::designer::Commands", "Re&fresh state"),
     .run = AskAgain},
};

}  // namespace

bool OfferCheckOut(MapFocus& focus, CMapEditDoc& source, QWidget* parent) {
    if (!source.IsReadOnly() || !WhyNot(ControlStep::CheckOut, source).isEmpty()) return false;
    const QString question = Commands::tr("%1 is under source control. Check it out, so that your edits can be saved?");
    if (!Confirm(parent, question.arg(source.Name()), Commands::tr("Check out"))) return false;
    Take<ControlStep::CheckOut>(focus, source, parent);
    return !source.IsReadOnly();
}

std::span<const Command> SourceCommands() {
    return kCommands;
}

}  // namespace weft::designer
