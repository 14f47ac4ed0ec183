// Natives of MAdapter, MXDSAdapter, messages and collections.

#include "com_korvane_skyloom_vrx_vrxpi_MAdapter.h"
#include "com_korvane_skyloom_vrx_vrxpi_MAdapterCollection.h"
#include "com_korvane_skyloom_vrx_vrxpi_MMessage.h"
#include "com_korvane_skyloom_vrx_vrxpi_MMessageCollection.h"
#include "com_korvane_skyloom_vrx_vrxpi_MXDSAdapter.h"
#include "java/platformjni/natives/native.h"

using namespace weft;
using namespace weft::binding;

// ------------------------------------------------------------------------------------------------------------ Adapters

NATIVE(jobject, MAdapter_getCard) {
    return OnObject<CQpiAdapter>(env, self, [&](CQpiAdapter& adapter) { return PeerOf(env, adapter.GetCard()); });
}

NATIVE(jobject, MAdapter_getInputStream) {
    return OnObject<CQpiAdapter>(env, self,
                                 [&](CQpiAdapter& adapter) { return PeerOf(env, &adapter.GetInputStream()); });
}

NATIVE(jobject, MAdapter_getOutputStream) {
    return OnObject<CQpiAdapter>(env, self,
                                 [&](CQpiAdapter& adapter) { return PeerOf(env, &adapter.GetOutputStream()); });
}

NATIVE(jobject, MXDSAdapter_getExtDataHandler) {
    return OnObject<CQpiAdapter>(env, self, [&](CQpiAdapter& adapter) {
        const void* handler = adapter.GetExtDataHandlerInstance();
        return env->NewLocalRef(static_cast<jobject>(const_cast<void*>(handler)));
    });
}

NATIVE(void, MXDSAdapter_setExtDataHandler, jobject handler) {
    OnObject<CQpiAdapter>(env, self, [&](CQpiAdapter& adapter) {
        adapter.SetExtDataHandlerInstance(env, KeepWithObject(env, adapter, handler));
    });
}

// --------------------------------------------------------------------------------------------- Collections of adapters

NATIVE(void, MAdapterCollection_addAdapter, jobject adapter) {
    OnObject<CQpiAdaptColl>(env, self,
                            [&](CQpiAdaptColl& adapters) { adapters.AddAdapt(ObjectOf<CQpiAdapter>(env, adapter)); });
}

NATIVE(void, MAdapterCollection_empty) {
    OnObject<CQpiAdaptColl>(env, self, [](CQpiAdaptColl& adapters) { adapters.Empty(); });
}

NATIVE(void, MAdapterCollection_gotoFirst) {
    OnObject<CQpiAdaptColl>(env, self, [](CQpiAdaptColl& adapters) { adapters.GotoFirst(); });
}

NATIVE(jint, MAdapterCollection_getCount) {
    return OnObject<CQpiAdaptColl>(env, self, [](CQpiAdaptColl& adapters) { return jint(adapters.GetCount()); });
}

NATIVE(jobject, MAdapterCollection_getNext) {
    return OnObject<CQpiAdaptColl>(env, self, [&](CQpiAdaptColl& adapters) {
        return adapters.IsEnd() ? nullptr : PeerOf(env, adapters.GetNext());
    });
}

NATIVE(jboolean, MAdapterCollection_isEnd) {
    return OnObject<CQpiAdaptColl>(env, self,
                                   [](CQpiAdaptColl& adapters) -> jboolean { return adapters.IsEnd() != 0; });
}

// ------------------------------------------------------------------------------------------------------------ Messages

namespace {

/// What a message holds, as the platform API takes it.
struct Content {
    Content(JNIEnv* env, jbyteArray bytes, jstring text)
        : data(FromJavaBytes(env, bytes)), wildcard(FromJavaText(env, text)) {}
    template <class Take>
    void Give(Take take) const {
        take(data.data(), static_cast<unsigned>(data.size()), wildcard.data(), static_cast<unsigned>(wildcard.size()));
    }
    std::string data, wildcard;
};

}  // namespace

NATIVE(jbyteArray, MMessage_getResourceID) {
    return OnObject<CQpiMessage>(env, self, [&](CQpiMessage& message) {
        const void* data = nullptr;
        unsigned size = 0;
        message.GetData(&data, &size, nullptr, nullptr, nullptr, nullptr);
        return GiveBytes(env, {static_cast<const char*>(data), size});
    });
}

NATIVE(jstring, MMessage_getWildcard) {
    return OnObject<CQpiMessage>(env, self, [&](CQpiMessage& message) {
        const char* text = nullptr;
        unsigned length = 0;
        message.GetData(nullptr, nullptr, &text, &length, nullptr, nullptr);
        return GiveText(env, {text, length});
    });
}

NATIVE(void, MMessage_setResourceID, jbyteArray data, jstring wildcard) {
    OnObject<CQpiMessage>(env, self, [&](CQpiMessage& message) {
        Content(env, data, wildcard).Give([&](auto... values) { message.SetData(values..., nullptr, nullptr); });
    });
}

NATIVE(void, MMessageCollection_newMsg, jbyteArray data, jstring wildcard) {
    OnObject<CQpiMessageColl>(env, self, [&](CQpiMessageColl& messages) {
        Content(env, data, wildcard).Give([&](auto... values) { messages.NewMsg(values..., nullptr, nullptr); });
    });
}

NATIVE(void, MMessageCollection_empty) {
    OnObject<CQpiMessageColl>(env, self, [](CQpiMessageColl& messages) { messages.Empty(); });
}

NATIVE(void, MMessageCollection_gotoFirst) {
    OnObject<CQpiMessageColl>(env, self, [](CQpiMessageColl& messages) { messages.GotoFirst(); });
}

NATIVE(jint, MMessageCollection_getCount) {
    return OnObject<CQpiMessageColl>(env, self, [](CQpiMessageColl& messages) { return jint(messages.GetCount()); });
}

NATIVE(jint, MMessageCollection_getIndex) {
    return OnObject<CQpiMessageColl>(env, self, [](CQpiMessageColl& messages) { return messages.GetIndex(); });
}

NATIVE(jobject, MMessageCollection_getNext) {
    return OnObject<CQpiMessageColl>(env, self,
                                     [&](CQpiMessageColl& messages) { return PeerOf(env, messages.GetNext()); });
}

NATIVE(jboolean, MMessageCollection_isEnd) {
    return OnObject<CQpiMessageColl>(env, self,
                                     [](CQpiMessageColl& messages) -> jboolean { return messages.IsEnd() != 0; });
}
