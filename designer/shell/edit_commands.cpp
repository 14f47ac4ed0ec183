#include "designer/shell/edit_commands.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QMetaMethod>

#include "designer/kit/edit_target.h"
#include "designer/kit/find_dialog.h"
#include "designer/model/source/stored_source.h"
#include "designer/windows/dialogs/print_dialog.h"

namespace weft::designer {
namespace {

/// Slots that text fields of Qt have; null: they have none for it.
constexpr const char* SlotOf(EditCommand command) {
    switch (command) {
        case EditCommand::Cut:
            return "cut()";
        case EditCommand::Copy:
            return "copy()";
        case EditCommand::Paste:
            return "paste()";
        case EditCommand::SelectAll:
            return "selectAll()";
        default:
            return nullptr;
    }
}

/// The field itself, when it does this by its own slot.
QWidget* FieldFor(EditCommand command) {
    QWidget* const focus = QApplication::focusWidget();
    const char* const slot = SlotOf(command);
    // Item views have a slot selectAll, too, but know better as targets, and some take one row at a time.
    const auto* const rows = qobject_cast<const QAbstractItemView*>(focus);
    const bool takesOneRow = rows && rows->selectionMode() == QAbstractItemView::SingleSelection;
    const bool isField = focus && slot && !takesOneRow && !dynamic_cast<EditTarget*>(focus) &&
                         focus->metaObject()->indexOfSlot(slot) >= 0;
    return isField ? focus : nullptr;
}

template <EditCommand kCommand>
QString WhyNot(const MapFocus&) {
    if (FieldFor(kCommand)) return {};
    const EditTarget* const target = EditTarget::Of(QApplication::focusWidget());
    if (target && target->Offers(kCommand)) return {};
    const QString instead = target ? target->Instead(kCommand) : QString();
    return instead.isEmpty() ? QString("There is nothing here to do this with.") : instead;
}

template <EditCommand kCommand>
void Do(MapFocus& focus, QWidget*) {
    if (QWidget* const field = FieldFor(kCommand)) {
        field->metaObject()->method(field->metaObject()->indexOfSlot(SlotOf(kCommand))).invoke(field);
        return;
    }
    // A row or a map is no place where text is typed.
    if (SlotOf(kCommand) && !focus.Typed().Leave()) return;
    if (EditTarget* const target = EditTarget::Of(QApplication::focusWidget())) target->Do(kCommand);
}

/// Searching goes on in what is being typed; whoever leaves the field for a hit asks by himself.
constexpr bool LeavesTypedText(EditCommand command) {
    return SlotOf(command) || command == EditCommand::Find || command == EditCommand::FindNext ||
           command == EditCommand::Replace;
}

template <EditCommand kCommand>
constexpr Command Line(const char* name, const char* text, const char* keys) {
    return {.name = name,
            .text = text,
            .keys = keys,
            .whyNot = WhyNot<kCommand>,
            .run = Do<kCommand>,
            .leavesTypedText = LeavesTypedText(kCommand)};
}

const EditTarget* PrintingView() {
    const EditTarget* const target = EditTarget::Of(QApplication::focusWidget());
    return target && target->Offers(EditCommand::Print) ? target : nullptr;
}

QString WhyNotPrint(const MapFocus& focus) {
    const MapPlace& place = focus.Place();
    const bool isAny = PrintingView() || (place.source && !place.source->Source().Maps().isEmpty());
    return isAny ? QString() : QString("There is nothing here to print.");
}

/// What the view with the focus shows, or parts of the maps that are selected.
void PrintView(MapFocus& focus, QWidget* window) {
    if (PrintingView()) return Do<EditCommand::Print>(focus, window);
    PrintPlace(focus.Place(), window);
}

constexpr Command kCommands[] = {
    Line<EditCommand::Cut>("edit.cut", "Cu&t", "Ctrl+X"),
    Line<EditCommand::Copy>("edit.copy", "&Copy", "Ctrl+C"),
    Line<EditCommand::Paste>("edit.paste", "&Paste", "Ctrl+V"),
    Line<EditCommand::Insert>("edit.insert", "&Insert", "Ins"),
    Line<EditCommand::Delete>("edit.delete", "&Delete", "Del"),
    Line<EditCommand::SelectAll>("edit.selectAll", "Select &all", "Ctrl+A"),
    Line<EditCommand::Find>("edit.find", "&Find...", "Ctrl+F"),
    Line<EditCommand::FindNext>("edit.findNext", "Find &next", "F3"),
    Line<EditCommand::Replace>("edit.replace", "&Replace...", "Ctrl+H"),
    {"file.print", "&Print...", "Ctrl+P", WhyNotPrint, PrintView},
};

}  // namespace

std::span<const Command> EditCommands() {
    return kCommands;
}

}  // namespace weft::designer
