/*
 * Waits for a database trigger through functions of a library and gathers the text that its
 * messages bring. The first Wait looks up the functions and builds the trigger; later ones reuse
 * it for as long as trigger_.lpWatch is set. Interrupt and End test the same field, so they do
 * nothing before there is a trigger.
 */
#include "adapters/db/front/table_changes.h"

#include <string_view>

#include "adapters/db/framework/properties.h"
#include "platform/messages.h"

namespace weft::db {

int TableChanges::Wait(const Library& library, const std::string& text) {
    constexpr int kUsualSeconds = 10;
    if (!trigger_.lpWatch) {
        build_ = library.Find<decltype(DBS_BuildTrigger)>("DBS_BuildTrigger");
        wait_ = library.Find<decltype(DBS_WaitForTrigger)>("DBS_WaitForTrigger");
        interrupt_ = library.Find<decltype(DBS_InterruptTrigger)>("DBS_InterruptTrigger");
        if (!build_ || !wait_ || !interrupt_) return DB_NO_TRIGGERS;
        // The trigger points into this copy, so text_ must not change while the trigger is in use.
        // Later calls ignore their text argument.
        text_ = text;
        trigger_.lpszTrigger = text_.c_str();
        QPIOBJ *card = nullptr, *map = nullptr;
        if (qpiAdaptGetCardObject(trigger_.hAdapter, &card) == 0 && qpiCardGetMapObject(card, &map) == 0) {
            trigger_.wWatch = static_cast<uint16_t>(IntegerOf(map, QPI_MAP_WATCH_NUMBER));
            trigger_.wCard = static_cast<uint16_t>(IntegerOf(card, QPI_CARD_NUMBER));
        }
        if (const int code = build_(&trigger_, 1)) return code;
    }
    const int seconds = IntegerOf(trigger_.hAdapter, QPI_ADAPT_LISTEN_TIME);
    // Read anew for each wait; 0 or a negative time becomes 10 seconds.
    trigger_.nSeconds = seconds > 0 ? seconds : kUsualSeconds;
    return wait_(&trigger_);
}

void TableChanges::Interrupt() {
    if (trigger_.lpWatch) interrupt_(&trigger_);
}

void TableChanges::End() {
    if (trigger_.lpWatch) build_(&trigger_, 0);
}

const char* TableChanges::Take() {
    constexpr std::string_view kMark = "TRIGGER_MSG_COLL_ID";
    QPIOBJ* messages = nullptr;
    qpiPropertyGetObject(trigger_.hAdapter, QPI_ADAPT_MESSAGES, 0, &messages);
    if (!messages) return taken_.empty() ? nullptr : taken_.c_str();
    int isEnd = 0;
    while (qpiMsgCollIsEnd(messages, &isEnd) == 0 && !isEnd) {
        const void *data = nullptr, *user = nullptr;
        unsigned size = 0;
        if (qpiMsgCollGetNext(messages, &data, &size, nullptr, nullptr, &user, nullptr) != 0) break;
        const bool isOurs = std::string_view(static_cast<const char*>(data), size).starts_with(kMark);
        // Texts are joined without a separator and add up over calls, as taken_ is not emptied
        // here.
        if (isOurs && user) taken_ += static_cast<const char*>(user);
    }
    // Null stands for no text at all. The pointer belongs to taken_ and may dangle once a later
    // Take appends to it.
    return taken_.empty() ? nullptr : taken_.c_str();
}

}  // namespace weft::db
