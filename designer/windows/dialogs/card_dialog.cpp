#include "designer/windows/dialogs/card_dialog.h"

#include <QFileInfo>

#include "designer/kit/ask.h"
#include "designer/kit/settings_dialog.h"
#include "designer/model/base/stored_paths.h"
#include "designer/model/settings/card_rows.h"
#include "designer/model/settings/name_spaces.h"
#include "designer/model/settings/query_files.h"
#include "designer/model/source/cards.h"
#include "designer/model/source/maps.h"
#include "designer/model/source/stored_source.h"
#include "designer/windows/dialogs/choose_type.h"

namespace weft::designer {
namespace {

QString Tr(const char* text) {
    return SettingsDialog::tr(text);
}

QueryFiles& Files() {
    static QueryFiles files;
    return files;
}

CardSurroundings Around(const MapPlace& place, Side side, const QString& own) {
    const StoredSource& source = place.source->Source();
    CardSurroundings around{
        .folder = QFileInfo(source.Path()).absolutePath(),
        .takenNames = source.CardNames(place.Map(), Side::Input) + source.CardNames(place.Map(), Side::Output),
        .inputCards = source.Cards(place.Map(), Side::Input),
        .isAppliance = source.Runtime(place.Map()) != MapRuntime::Engine,
        .isExecutable = IsExecutable(source, place.Map()),
        .queryFiles = &Files()};
    if (side == Side::Output || !own.isEmpty()) around.takenNames.removeOne(own);
    return around;
}

/// Commands of the rows; the tree reads its rows again after them.
void DoWithNameSpaces(CCard& card, const QString& command, const QStringList& keys, const QString& folder,
                      QWidget* dialog) {
    QList<NameSpace> spaces = ReadNameSpaces(card.nameSpaces);
    if (command == "nameSpaces.load") {
        const auto read = NameSpacesOfSchema(FullPath(folder + "/source.qms", card.metaData));
        if (!read) return void(Tell(dialog, Refused(Tr("The schema cannot be read: %1").arg(card.metaData))));
        spaces = *read;
    }
    if (command == "nameSpaces.add") {
        const auto address =
            AskName(dialog, Tr("Name space"), {}, [&](const QString& typed) { return WhyNotNameSpace(spaces, typed); });
        if (address) spaces.append({*address, {}});
    }
    if (command == "nameSpaces.delete")
        spaces.removeIf([&](const NameSpace& space) { return space.address == keys.back(); });
    card.nameSpaces = WriteNameSpaces(spaces);
}

/// What windows ask before a card is stored.
std::optional<TreeScope> AskScope(const MapPlace& place, Side side, const QString& card, const CCard& now,
                                  QWidget* dialog) {
    const CMapEditDoc& source = *place.source;
    const std::optional<CCard> before = source.Source().Card(place.Map(), side, card);
    if (!before || before->tree == now.tree || now.tree.isEmpty()) return TreeScope::ThisCard;
    const int others = OtherCardsWithTree(source, place.Map(), side, card);
    if (others == 0) return TreeScope::ThisCard;
    const bool all = Confirm(
        dialog,
        SettingsDialog::tr("%n other cards have the type tree %1, too. Change it there as well?", nullptr, others)
            .arg(before->tree),
        Tr("Change all"));
    return all ? TreeScope::AllCards : TreeScope::ThisCard;
}

struct Edited {
    CCard card;
    QString folder;
};

SettingsDialog* MakeDialog(const MapPlace& place, Side side, const CCard& card, SettingsTask task, QWidget* parent,
                           const std::shared_ptr<Edited>& edited) {
    edited->card = card;
    edited->folder = QFileInfo(place.source->Source().Path()).absolutePath();
    task.where = QString("%1, %2").arg(place.source->Name(), place.source->Source().Name(place.Map()));
    task.name = "card";
    auto* const dialog = new SettingsDialog(task, place, parent);
    SettingsTree& tree = dialog->Tree();
    tree.SetPicker("type", [edited, dialog](const SettingRow&) {
        return ChooseType(dialog, FullPath(edited->folder + "/source.qms", edited->card.tree), edited->card.type);
    });
    QObject::connect(&tree, &SettingsTree::CommandChosen, dialog,
                     [edited, dialog, &tree](const QString& command, const QStringList& keys) {
                         DoWithNameSpaces(edited->card, command, keys, edited->folder, dialog);
                         tree.Settings().Refresh();
                     });
    QObject::connect(&tree.Settings(), &SettingsModel::Edited, dialog, [edited, dialog, side] {
        const char* const title = side == Side::Input ? QT_TR_NOOP("Input card %1") : QT_TR_NOOP("Output card %1");
        dialog->setWindowTitle(Tr(title).arg(edited->card.name));
    });
    return dialog;
}

}  // namespace

void ShowCard(MapFocus& focus, const MapPlace& place, QWidget* parent) {
    const Side side = *place.side;
    const QString name = place.Card();
    const std::optional<CCard> stored = place.source->Source().Card(place.Map(), side, name);
    if (!stored) return;
    const MapPlace card{.source = place.source, .maps = place.maps, .side = side, .cards = {name}};
    OpenDialogs::Of(focus.Sources()).Show(card, [&] {
        const auto edited = std::make_shared<Edited>();
        CCard fitted = *stored;
        FitAdapter(fitted.access.adapter, side);
        edited->card = fitted;
        const auto rows = [side](const MapPlace& at, CCard& of) {
            return CardRows(of, side, Around(at, side, at.Card()));
        };
        const SettingsTask task{.title = (side == Side::Input ? Tr("Input card %1") : Tr("Output card %1")).arg(name),
                                .where = {},
                                .rows = [edited, rows, card] { return rows(card, edited->card); },
                                .stored =
                                    [side](const MapPlace& at) {
                                        const CCard now =
                                            at.source->Source().Card(at.Map(), side, at.Card()).value_or(CCard());
                                        return CardRows(now, side, Around(at, side, at.Card()));
                                    },
                                .store =
                                    [edited, side, parent](const MapPlace& at) {
                                        const auto scope = AskScope(at, side, at.Card(), edited->card, parent);
                                        return ChangeCard(*at.source, at.Map(), side, at.Card(), edited->card, *scope);
                                    },
                                .isReadOnly = place.source->Source().Reference(place.Map()).has_value()};
        return MakeDialog(card, side, fitted, task, parent, edited);
    });
}

void AddNewCard(MapFocus& focus, const MapPlace& place, Side side, const CCard& card, QWidget* parent) {
    const MapPlace map{.source = place.source, .maps = place.maps, .side = side};
    const auto edited = std::make_shared<Edited>();
    edited->card = card;
    const SettingsTask task{
        .title = side == Side::Input ? Tr("New input card") : Tr("New output card"),
        .where = {},
        .rows =
            [edited, map, side] {
                CardSurroundings around = Around(map, side, {});
                around.isExecutable = false;  // a map without this card runs nowhere
                return CardRows(edited->card, side, around);
            },
        .stored = {},
        .store =
            [edited, side, &focus](const MapPlace& at) {
                const Outcome end = AddCard(*at.source, at.Map(), side, edited->card);
                if (end) focus.Ask({.source = at.source, .maps = at.maps, .side = side, .cards = {edited->card.name}});
                return end;
            }};
    OpenDialogs::Of(focus.Sources()).Show(map, [&] { return MakeDialog(map, side, card, task, parent, edited); });
}

}  // namespace weft::designer
