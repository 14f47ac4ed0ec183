// Objects that another writer than the engine puts into its form: an XML card, for example. The engine builds them as
// all others; an exit gives the texts around each one, and a copy of a value in which characters had to be escaped.
//
// What comes behind an object is held back, so that the next object may still replace its end: attributes grow into the
// start tag before them.

#include <cstring>

#include "engine/exits/exit_call.h"
#include "engine/output/card_builder.h"

namespace weft::engine {

void CardBuilder::AskOutside(const OutputType& type, uint16_t exit, std::string_view value, bool isDropped) {
    constexpr size_t kUsualRoom = 4096;
    OutsideTexts& texts = outside_;
    texts.start.resize(XML_EXIT_BUFFER_SIZE);
    texts.end.resize(XML_EXIT_BUFFER_SIZE);
    texts.escaped.resize(std::max(texts.escaped.size(), kUsualRoom));
    texts.isRefused = true;
    if (!run_.map.hook) {
        hasInvalid_ = true;
        return;
    }
    for (uint32_t wanted = 0;; texts.escaped.resize(wanted)) {
        texts.startLength = texts.endLength = texts.escapedLength = texts.takenBack = 0;
        auto valueLength = static_cast<uint32_t>(value.size());

        ExitCall call(run_, EXIT_CALL_XML);
        ServiceTable& table = call.About(card_, ExitFor(run_.map.file.Types()[type.input->number], exit));
        table.xml.wType = type.input->number;
        table.xml.bNewCard = isNewOutside_;
        table.xml.bDropped = isDropped;
        table.xml.lpStart = exit == XML_EXIT_GROUP_END ? nullptr : texts.start.data();
        table.xml.lpEnd = exit == XML_EXIT_GROUP_START ? nullptr : texts.end.data();
        table.xml.lpItem = value.data();
        table.xml.lpEscaped = value.empty() ? nullptr : texts.escaped.data();
        table.xml.dwEscapedRoom = static_cast<uint32_t>(std::min<size_t>(texts.escaped.size(), UINT32_MAX));
        table.xml.lpdwStartLength = &texts.startLength;
        table.xml.lpdwEndLength = &texts.endLength;
        table.xml.lpdwItemLength = &valueLength;
        table.xml.lpdwEscapedLength = &texts.escapedLength;
        table.xml.lpdwTakenBack = &texts.takenBack;
        texts.isRefused = !call.Send() || call.Parameters().nReturn < 0;
        wanted = table.xml.dwWantedRoom;
        if (wanted <= texts.escaped.size()) break;
    }
    isNewOutside_ = false;
    hasInvalid_ |= texts.isRefused;
    texts.startLength = std::min<uint32_t>(texts.startLength, XML_EXIT_BUFFER_SIZE);
    texts.endLength = std::min<uint32_t>(texts.endLength, XML_EXIT_BUFFER_SIZE);
    texts.escapedLength = std::min(texts.escapedLength, static_cast<uint32_t>(texts.escaped.size()));
}

bool CardBuilder::PlaceOutsideItem(const OutputType& type, std::string_view value) {
    const uint16_t known = KnownAs(type);
    AskOutside(type, XML_EXIT_ITEM_DATA, value);
    if (outside_.isRefused) fault_ = ObjectFault::WrongPresentation;
    TakeBack(outside_.takenBack);
    Hold(outside_.Start(), false);
    const bool isEscaped = outside_.escapedLength != 0;
    const std::string_view written =
        isEscaped ? std::string_view(outside_.escaped).substr(0, outside_.escapedLength) : value;
    Append(written);
    const auto length = static_cast<uint32_t>(written.size());
    Record(known, card_.data.Written() - length, length, isEscaped ? value : std::string_view());
    Hold(outside_.End(), true);
    return true;
}

}  // namespace weft::engine
