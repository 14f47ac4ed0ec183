#include "designer/model/source/maps.h"

#include <algorithm>

#include "designer/model/source/source_writer.h"
#include "designer/model/source/stored_source.h"
#include "formats/adapters.h"

namespace weft::designer {
namespace {

bool HasFileCardsOnly(const StoredSource& source, MapNumber map) {
    const auto isFile = [](const CCard& card) { return card.access.adapter.id == kAdapterFile; };
    const QList<CCard> inputs = source.Cards(map, Side::Input), outputs = source.Cards(map, Side::Output);
    return std::all_of(inputs.begin(), inputs.end(), isFile) && std::all_of(outputs.begin(), outputs.end(), isFile);
}

}  // namespace

Outcome SetMapSettings(CMapEditDoc& doc, MapNumber map, const CDGExecOptions& settings, MapRuntime runtime) {
    const StoredSource& source = doc.Source();
    if (source.Reference(map))
        return Refused(
            CMapEditDoc::tr("%1 lives in another map source; its settings are changed there.").arg(source.Name(map)));
    const bool isNewRuntime = runtime != source.Runtime(map);
    if (isNewRuntime && runtime != MapRuntime::Engine && !HasFileCardsOnly(source, map))
        return Refused(CMapEditDoc::tr("The appliance runs maps only whose cards are all files."));
    if (!settings.Pack()) return Refused(CMapEditDoc::tr("A path in the settings is too long to be stored."));
    return doc.Edit(CMapEditDoc::tr("settings of %1").arg(source.Name(map)), [&](SourceWriter& writer) {
        if (settings != source.Settings(map) && !writer.SetSettings(map, settings))
            return Refused(CMapEditDoc::tr("The settings could not be stored."));
        if (isNewRuntime && !writer.SetRuntime(map, runtime))
            return Refused(CMapEditDoc::tr("The runtime could not be stored."));
        return Done();
    });
}

}  // namespace weft::designer
