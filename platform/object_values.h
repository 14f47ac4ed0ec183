// Properties of the platform's objects as plain values.
#pragma once

#include <string>

#include "host/texts.h"
#include "platform/platform.h"

namespace weft {

inline int IntegerOf(QPIOBJ* object, int property, int otherwise = 0) {
    int value = otherwise;
    return object && qpiPropertyGetInteger(object, property, 0, &value) == QPI_SUCCESS ? value : otherwise;
}
inline void SetInteger(QPIOBJ* object, int property, int value) {
    qpiPropertySetInteger(object, property, 0, value);
}

inline std::string TextOf(QPIOBJ* object, int property) {
    const char* text = nullptr;
    if (!object || qpiPropertyGetText(object, property, 0, &text, nullptr) != QPI_SUCCESS) return {};
    return std::string(TextView(text));
}
inline void SetText(QPIOBJ* object, int property, const std::string& text) {
    qpiPropertySetText(object, property, 0, text.c_str(), 0);
}

/// Null once the card has gone.
inline QPIOBJ* CardOf(QPIOBJ* adapter) {
    QPIOBJ* card = nullptr;
    return adapter && qpiAdaptGetCardObject(adapter, &card) == QPI_SUCCESS ? card : nullptr;
}
inline QPIOBJ* MapOf(QPIOBJ* adapter) {
    QPIOBJ *card = CardOf(adapter), *map = nullptr;
    return card && qpiCardGetMapObject(card, &map) == QPI_SUCCESS ? map : nullptr;
}

/// Values of an adapter's Context.
enum AdapterContext { kSourceCard = 14, kListeningCard = 15, kTargetCard = 16, kGetOfRule = 17, kPutOfRule = 18 };
/// Of OnFailure.
enum { kRollBack = 1, kCommit = 2 };
/// What the resource manager tells by OnNotify: adapters of their calls, connections of the end of a run.
enum Notification {
    kGetBegins = 1,
    kGetEnds,
    kPutBegins,
    kPutEnds,
    kListeningBegins,
    kListeningEnds,
    kRunEnds,
};

}  // namespace weft
