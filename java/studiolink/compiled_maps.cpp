// Natives of Lumopi: settings of compiled maps, which the platform API keeps. Results are its codes.

#include <string>
#include <vector>

#include "com_korvane_skyloom_vrx_mapsdb_Lumopi.h"
#include "host/immortal.h"
#include "java/studiolink/exec_options.h"
#include "java/studiolink/native.h"
#include "java/studiolink/records.h"
#include "platform/api.h"
#include "platform/maps.h"
#include "platform/results.h"

using namespace weft;
using namespace weft::studio;

// Lets Java load compiled maps, read and change their settings and unload them, with a number
// standing for each map. qpiMapLoadFile puts a map in the table of Maps() and returns its number;
// calls that read or change the map hand this number to OnMap, which finds the map, locks it and
// runs the platform call. Settings travel as C records, copied to and from Java objects by tables
// of fields. An update first reads the present record and lays the Java object over it.
#define NATIVE(name) Java_com_korvane_skyloom_vrx_mapsdb_Lumopi_##name

namespace {

// Owns one map object of the platform and unloads it when the last shared_ptr goes. A thread
// inside OnMap holds such a pointer, so a map removed from Maps() meanwhile stays loaded until
// that thread is done.
struct LoadedMap {
    explicit LoadedMap(QPIOBJ* loaded) : object(loaded) {}
    // A copy would unload the same object a second time.
    LoadedMap(const LoadedMap&) = delete;
    ~LoadedMap() { qpiMapUnload(object); }

    QPIOBJ* const object;
    std::mutex lock;  ///< one thread at a time uses a map object
};

Numbered<LoadedMap>& Maps() {
    static Immortal<Numbered<LoadedMap>> maps;
    return *maps;
}

template <class Body>
jint ResultOf(Body body) {
    // A C++ exception must not leave a native function for the Java machine, so it becomes a
    // result code here.
    try {
        return body();
    } catch (const std::exception&) {
        return QPI_EXCEPTION;
    }
}

/// The body gets null for a number that is none, as the platform API has an answer to that.
template <class Body>
jint OnMap(jlong number, Body body) {
    return ResultOf([&]() -> jint {
        const std::shared_ptr<LoadedMap> map = Maps().Find(number);
        if (!map) return body(nullptr);
        // Declared after map, the guard unlocks before the pointer is dropped, which may destroy
        // the mutex. The mutex is not recursive, so a body must not call OnMap for the same map.
        const std::lock_guard guard(map->lock);
        return body(map->object);
    });
}

constexpr RecordField kCard[] = {
    INLINE_TEXT(CARDINFO, szCardName),
    INLINE_TEXT(CARDINFO, szFileName),
    INLINE_TEXT(CARDINFO, szBackupFile),
    NUMBER(CARDINFO, wCard),
    BYTE(CARDINFO, byFlag),
    BYTE(CARDINFO, wIOType),
    FLAG(CARDINFO, bIntegralMode),
    FLAG(CARDINFO, bSourceEvent),
    FLAG(CARDINFO, bBackupSwitch),
    FLAG(CARDINFO, bBackupAlways),
    FLAG(CARDINFO, bMapDirectory),
    FLAG(CARDINFO, bAppendBackup),
    FLAG(CARDINFO, bRollBackOnFailure),
    FLAG(CARDINFO, bRetrySwitch),
    FLAG(CARDINFO, bIgnoreAdapterWarnings),
    NUMBER(CARDINFO, wMapSuccessAction),
    NUMBER(CARDINFO, wScope),
    NUMBER(CARDINFO, wRetryAttempts),
    NUMBER(CARDINFO, wRetryInterval),
    FLAG(CARDINFO, bUniqueBackup),
    NUMBER(CARDINFO, wBackupIOType),
    BYTE(CARDINFO, byDocVer),
    INLINE_TEXT(CARDINFO, szMetaDataLocation),
};

}  // namespace

jint NATIVE(qpiInitAPI)(JNIEnv*, jclass, jint) {
    return qpiInitAPI(nullptr);
}

jint NATIVE(qpiTermAPI)(JNIEnv*, jclass) {
    return qpiTermAPI();
}

jlong NATIVE(qpiMapLoadFile)(JNIEnv* env, jclass, jstring path) {
    return WithoutLock([&]() -> jlong {
        QPIOBJ* map = nullptr;
        if (qpiMapLoadFile(&map, JavaTextArgument(env, path)) < 0) return 0;
        return Maps().Add(std::make_shared<LoadedMap>(map));
    });
}

jint NATIVE(qpiMapUnload)(JNIEnv*, jclass, jlong map) {
    // A number that is not in the table, such as one already unloaded, gets the platform's own
    // answer to a null map.
    return ResultOf([&] { return Maps().Remove(map) ? QPI_SUCCESS : qpiMapUnload(nullptr); });
}

// ---------------------------------------------------------------------------------------------------------- Properties

jstring NATIVE(qpiPropertyGetAllPropertiesXML)(JNIEnv* env, jclass, jlong number) {
    constexpr unsigned kMost = 131'072;
    return WithoutLock([&]() -> jstring {
        // Zero-filled, so that the text has an end wherever the platform stops writing; c_str()
        // below cuts it there.
        std::string text(kMost, '\0');
        unsigned size = kMost;
        const jint result =
            OnMap(number, [&](QPIOBJ* map) { return qpiPropertyGetAllPropertiesXML(map, text.data(), &size, true); });
        return result < 0 ? nullptr : ToJavaText(env, std::string_view(text.c_str()));
    });
}

void NATIVE(qpiPropertySetPropertiesXML)(JNIEnv* env, jclass, jlong number, jstring xml) {
    OnMap(number, [&](QPIOBJ* map) { return qpiPropertySetPropertiesXML(map, JavaTextArgument(env, xml)); });
}

// --------------------------------------------------------------------------------------------------------------- Cards

namespace {

/// 0 when the map is none.
jint CountCards(jlong number, int (*count)(QPIOBJ*, int*)) {
    int cards = 0;
    OnMap(number, [&](QPIOBJ* map) { return count(map, &cards); });
    return cards;
}

using GetCard = int(QPIOBJ* map, int number, QPIOBJ** card);

int GetRecord(QPIOBJ* map, int number, GetCard* getCard, CARDINFO& record) {
    QPIOBJ* card = nullptr;
    const int result = getCard(map, number, &card);
    // Without a card object there is nothing to ask, so the first failure is the answer and record
    // stays as it was.
    return result < 0 ? result : qpiCardGetCardInfo(card, &record);
}

jint TellCard(JNIEnv* env, jlong number, jint card, GetCard* getCard, jobject options) {
    return OnMap(number, [&](QPIOBJ* map) {
        CARDINFO record = {};
        const int result = GetRecord(map, card, getCard, record);
        if (result < 0 || !options) return result;
        JavaFrame java(env);
        RecordTexts::Write(java, options, &record, kCard);
        return result;
    });
}

/// The present records, input cards first.
int GetRecords(QPIOBJ* map, std::vector<CARDINFO>& records) {
    int inputs = 0, outputs = 0;
    int result = qpiMapGetInputCardNumber(map, &inputs);
    if (result >= 0) result = qpiMapGetOutputCardNumber(map, &outputs);
    for (int i = 0; i < inputs + outputs && result >= 0; ++i) {
        const bool isInput = i < inputs;
        // Both kinds are numbered from 1. With two inputs and one output, i = 0 and 1 ask for
        // inputs 1 and 2, and i = 2 asks for output 2 - 2 + 1 = 1.
        result = GetRecord(map, isInput ? i + 1 : i - inputs + 1,
                           isInput ? qpiMapGetInputCardObject : qpiMapGetOutputCardObject, records.emplace_back());
    }
    return result;
}

}  // namespace

jint NATIVE(qpiMapGetInputCardNumber)(JNIEnv*, jclass, jlong map) {
    return CountCards(map, qpiMapGetInputCardNumber);
}

jint NATIVE(qpiMapGetOutputCardNumber)(JNIEnv*, jclass, jlong map) {
    return CountCards(map, qpiMapGetOutputCardNumber);
}

jint NATIVE(qpiMapGetInputCardObject)(JNIEnv* env, jclass, jlong map, jint card, jobject options) {
    return TellCard(env, map, card, qpiMapGetInputCardObject, options);
}

jint NATIVE(qpiMapGetOutputCardObject)(JNIEnv* env, jclass, jlong map, jint card, jobject options) {
    return TellCard(env, map, card, qpiMapGetOutputCardObject, options);
}

/// Java's list is asked while the map is free for others: it may be any code.
jint NATIVE(qpiUpdateCardOptionsFunc)(JNIEnv* env, jclass, jlong number, jobject list) {
    return ResultOf([&]() -> jint {
        JavaFrame java(env);
        jmethodID size, get;
        try {
            size = java.Method(list, "size", "()I");
            get = java.Method(list, "get", "(I)Ljava/lang/Object;");
        } catch (const JavaError&) {
            return QPI_SUCCESS;  // what is no list tells nothing
        }
        const jint count = java.Call<jint>(list, size);
        if (count <= 0) return QPI_SUCCESS;
        std::vector<CARDINFO> cards;
        // The map is locked for this reading and again for the update below, but not in between,
        // while the code of the list runs.
        const jint result = OnMap(number, [&](QPIOBJ* map) { return GetRecords(map, cards); });
        if (result < 0) return result;
        // Item i belongs to card i. A shorter list is fine, as the cards behind its end keep the
        // records just read; a longer one is refused before anything changes.
        if (static_cast<size_t>(count) > cards.size()) return QPI_INVALID_CARD_NUMBER;
        for (jint i = 0; i < count; ++i) {
            JavaFrame each(env);
            const auto card = each.Call<jobject>(list, get, i);
            if (card && !RecordTexts().Read(each, card, &cards[static_cast<size_t>(i)], kCard, TextLengths::OfTexts))
                return QPI_NOT_RESIZABLE;
        }
        // Reached only when no item failed, so a bad one leaves the map untouched. The call gets
        // no count; cards holds a record for every card of the map, however short the list is.
        return OnMap(number, [&](QPIOBJ* map) { return qpiMapUpdateCardInfos(map, cards.data()); });
    });
}

// -------------------------------------------------------------------------------------------------- Options of the map

jint NATIVE(qpiMapGetMapOptions)(JNIEnv* env, jclass, jlong number, jint, jobject options) {
    return OnMap(number, [&](QPIOBJ* map) {
        EXEOPTS record = {};
        const int result = qpiMapGetMapOptions(map, &record);
        if (result < 0 || !options) return result;
        JavaFrame java(env);
        RecordTexts::Write(java, options, &record, kExecOptions);
        return result;
    });
}

jint NATIVE(qpiUpdateMapOptionsFunc)(JNIEnv* env, jclass, jlong number, jobject options) {
    return OnMap(number, [&](QPIOBJ* map) -> int {
        EXEOPTS record = {};
        // Reading, overlaying and updating share one OnMap call, so no other thread that goes
        // through OnMap can change the options in between.
        const int result = qpiMapGetMapOptions(map, &record);
        if (result < 0 || !options) return result;
        JavaFrame java(env);
        if (!RecordTexts().Read(java, options, &record, kExecOptions, TextLengths::OfTexts)) return QPI_NOT_RESIZABLE;
        return qpiUpdateMapOptions(map, &record);
    });
}
