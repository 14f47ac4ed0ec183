#include "designer/windows/settings/map_settings_dialog.h"

#include <memory>

#include "designer/kit/settings_dialog.h"
#include "designer/model/source/maps.h"
#include "designer/model/source/stored_source.h"

namespace weft::designer {
namespace {

struct Edited {
    CDGExecOptions options;
    MapRuntime runtime = MapRuntime::Engine;
    std::optional<QString> reference;
};

Edited StoredSettings(const MapPlace& place) {
    const StoredSource& source = place.source->Source();
    return {source.Settings(place.Map()), source.Runtime(place.Map()), source.Reference(place.Map())};
}

SettingRow RuntimeRow(Edited& edited) {
    const QList<SettingChoice> choices = {{int(MapRuntime::Engine), Commands::tr("Engine")},
                                          {int(MapRuntime::Appliance), Commands::tr("Appliance")}};
    const bool isEngine = edited.runtime == MapRuntime::Engine;
    // The older value of the appliance is shown like the newer one, and stays until the person chooses.
    return {.key = "runtime",
            .label = Commands::tr("Runtime"),
            .help = Commands::tr("What the map is built for."),
            .editor = SettingEditor::Choice,
            .value = int(isEngine ? MapRuntime::Engine : MapRuntime::Appliance),
            .text = choices[isEngine ? 0 : 1].text,
            .choices = [choices] { return choices; },
            .set = [&edited](const QVariant& value) { edited.runtime = MapRuntime(value.toInt()); }};
}

QList<SettingRow> RowsOf(Edited& edited) {
    QList<SettingRow> rows = MapSettingRows(edited.options);
    if (edited.reference)
        rows.append({.key = "reference",
                     .label = Commands::tr("Lives in"),
                     .help = Commands::tr("The map source that the map is taken from."),
                     .value = *edited.reference,
                     .text = *edited.reference,
                     .isReadOnly = true});
    rows.append(RuntimeRow(edited));
    return rows;
}

SettingsDialog* MakeDialog(const MapPlace& place, QWidget* parent) {
    const auto edited = std::make_shared<Edited>(StoredSettings(place));
    const QString name = place.source->Source().Name(place.Map());
    const SettingsTask task{.title = Commands::tr("Settings of %1").arg(name),
                            .where = place.source->Name(),
                            .rows = [edited] { return RowsOf(*edited); },
                            .stored =
                                [](const MapPlace& now) {
                                    Edited stored = StoredSettings(now);
                                    return RowsOf(stored);
                                },
                            .store =
                                [edited](const MapPlace& now) {
                                    return SetMapSettings(*now.source, now.Map(), edited->options, edited->runtime);
                                },
                            .isReadOnly = edited->reference.has_value() || place.source->IsReadOnly(),
                            .name = "map settings"};
    constexpr int kShareOfNames = 65;
    auto* const dialog = new SettingsDialog(task, place, parent);
    dialog->Tree().SetShare(kShareOfNames);
    return dialog;
}

QString WhyNotOneMap(const MapFocus& focus) {
    const MapPlace& place = focus.Place();
    return place.source && place.Map() != MapNumber::None ? QString() : Commands::tr("Select one map.");
}

constexpr Command kCommands[] = {
    {"map.settings", QT_TRANSLATE_NOOP("weft::designer::Commands", "&Settings..."), nullptr, WhyNotOneMap,
     [](MapFocus& focus, QWidget* parent) { ShowMapSettings(focus, focus.Place(), parent); }},
};

}  // namespace

void ShowMapSettings(MapFocus& focus, const MapPlace& place, QWidget* parent) {
    const MapPlace map{.source = place.source, .maps = {place.Map()}};
    OpenDialogs::Of(focus.Sources()).Show(map, [&] { return MakeDialog(map, parent); });
}

std::span<const Command> MapSettingsCommands() {
    return kCommands;
}

}  // namespace weft::designer
