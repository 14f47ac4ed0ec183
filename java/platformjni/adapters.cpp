#include "java/platformjni/adapters.h"

#include <utility>

#include "host/blocks.h"
#include "host/clock.h"
#include "host/per_thread.h"
#include "host/texts.h"
#include "java/platformjni/adapter_classes.h"
#include "java/platformjni/errors.h"
#include "java/platformjni/machine.h"
#include "java/platformjni/peers.h"
#include "java/platformjni/platformjni.h"
#include "platform/messages.h"
#include "platform/object_values.h"

#define VRXPI "Lcom/korvane/skyloom/vrx/vrxpi/"

namespace weft::binding {
namespace {

// ------------------------------------------------------------------------------------------------------------- Objects

jobject PeerOf(const CQpiBase& object) {
    return const_cast<CQpiBase&>(object).GetJavaInstance();
}

/// People hear what Java throws, unless it has put it into words of its own as the object's error.
template <class Body>
auto Explained(const CQpiBase& object, Body body) {
    auto* const told = const_cast<CQpiBase*>(&object);
    const std::string before = TextOf(told, QPI_ERROR_MSG);
    try {
        return body();
    } catch (const JavaError& error) {
        const std::string own = TextOf(told, QPI_ERROR_MSG);
        const bool hasWords = !own.empty() && own != before;
        qpiObjectSetError(told, error.Code(), hasWords ? own.c_str() : error.Words());
        Fail(error);
    }
}

template <class Result = void, class... Values>
Result CallPeer(const CQpiBase& object, const char* method, const char* signature, const Values&... values) {
    return Explained(object, [&] {
        return JavaFrame(QjpiThreadJniEnv(), qjpiFindClass).Call<Result>(PeerOf(object), method, signature, values...);
    });
}

/// The peer is known before its constructor runs: when that fails, whoever has got hold of it finds that it has ended.
template <class... Values>
void MakePeer(CQpiBase& object, JavaFrame& java, jclass type, const char* signature, const Values&... values) {
    const jmethodID constructor = java.Checked(java.Env()->GetMethodID(type, "<init>", signature));
    const jobject peer = java.Checked(java.Env()->AllocObject(type));
    object.SetJavaInstance(peer);
    try {
        java.Call(peer, constructor, values...);
    } catch (const JavaError& error) {
        if (error.Code() < 0) throw;
        throw JavaError(error.what());  // no warning: half an object is no use
    }
}

void TellEnd(CQpiBase& object) {
    if (object.HasJavaInstance()) Answer([&] { QjpiSendPrepareDestroy(object.GetJavaInstance()); });
}

thread_local QPIOBJ* callingAdapter = nullptr;

/// While the data of a card are fetched or sent.
struct Transfer {
    explicit Transfer(QPIOBJ& adapter) : outer(std::exchange(callingAdapter, &adapter)) {}
    ~Transfer() { callingAdapter = outer; }
    QPIOBJ* const outer;
};

class CQjpiAdapter final : public CQpiAdapter {
  public:
    explicit CQjpiAdapter(CQpiCard& card) : CQpiAdapter(card) {
        Explained(card, [&] {
            JavaFrame java(QjpiThreadJniEnv(), qjpiFindClass);
            const AdapterClasses classes(java.Env(), static_cast<uint16_t>(card.GetAdapterType()));
            const jclass type = java.Class(classes.adapter.c_str());
            const auto self = reinterpret_cast<jlong>(static_cast<CQpiBase*>(this));
            if (classes.kind == AdapterClasses::Kind::Ejb) {
                MakePeer(*this, java, type, "(" VRXPI "MCard;Ljava/lang/String;J)V", card.GetJavaInstance(),
                         classes.alias, self);
            } else {
                MakePeer(*this, java, type, "(" VRXPI "MCard;J)V", card.GetJavaInstance(), self);
            }
        });
    }
    ~CQjpiAdapter() override { TellEnd(*this); }

    void OnNotify(int event, int value, CQpiBase* object) override {
        CallPeer(*this, "onNotify", "(II" VRXPI "MBase;)V", event, value, object ? PeerOf(*object) : nullptr);
    }
    int CompareWatches(const CQpiAdapter& other) const override { return Compare("compareWatches", other); }
    int CompareResources(const CQpiAdapter& other) const override { return Compare("compareResources", other); }
    int Get(CQpiConnection& connection) override {
        const Transfer transfer(*this);
        return Ask("get", connection);
    }
    void Put(CQpiConnection& connection) override {
        const Transfer transfer(*this);
        CallPeer(*this, "put", kWithConnection, PeerOf(connection));
    }
    void BeginTransaction(CQpiConnection& connection) override {
        CallPeer(*this, "beginTransaction", kWithConnection, PeerOf(connection));
    }
    void EndTransaction(CQpiConnection& connection, int action) override {
        CallPeer(*this, "endTransaction", "(" VRXPI "MConnection;I)V", PeerOf(connection), action);
    }
    int Listen(CQpiConnection& connection) override { return Ask("listen", connection); }
    void ValidateProperties() override { CallPeer(*this, "validateProperties", "()V"); }
    int ValidateConnection(const CQpiConnection& connection) override { return Ask("validateConnection", connection); }
    int CompareConnection(const CQpiConnection& connection) const override {
        return Ask("compareConnection", connection);
    }

  private:
    static constexpr const char* kWithConnection = "(" VRXPI "MConnection;)V";

    int Compare(const char* method, const CQpiAdapter& other) const {
        return CallPeer<jint>(*this, method, "(" VRXPI "MAdapter;)I", PeerOf(other));
    }
    int Ask(const char* method, const CQpiConnection& connection) const {
        return CallPeer<jint>(*this, method, "(" VRXPI "MConnection;)I", PeerOf(connection));
    }
};

/// Gets its peer when it is connected, as only the adapter tells which class that is.
class CQjpiConnection final : public CQpiConnection {
  public:
    ~CQjpiConnection() override { TellEnd(*this); }

    void Connect(const CQpiAdapter& adapter) override {
        Explained(*this, [&] {
            JavaFrame java(QjpiThreadJniEnv(), qjpiFindClass);
            const AdapterClasses classes(java.Env(), static_cast<uint16_t>(adapter.Property(QPI_ADAPT_TYPE).GetInt()));
            const jclass type = java.Class(classes.connection.c_str());
            const auto self = reinterpret_cast<jlong>(static_cast<CQpiBase*>(this));
            if (classes.kind == AdapterClasses::Kind::Own) {
                MakePeer(*this, java, type, "(J)V", self);
            } else {
                MakePeer(*this, java, type, "(Ljava/lang/String;J)V", classes.alias, self);
            }
        });
        CallPeer(*this, "connect", "(" VRXPI "MAdapter;)V", PeerOf(adapter));
    }
    void Disconnect() override {
        if (HasJavaInstance()) CallPeer(*this, "disconnect", "()V");
    }
};

/// An object that the resource manager asked for.
template <class Make>
int Create(const char* what, QPIOBJ** out, Make make) {
    Trace().Printf("Creating %s instance...", what);
    return Answer([&] {
        if (!out) Fail(QPI_NULL_ARGUMENT, "Create");
        *out = make().release();
        Trace().Printf("%s instance created successfully.", what);
    });
}

int Destroy(const char* what, QPIOBJ* object, int kind) {
    Trace().Printf("Destroying %s instance...", what);
    return Answer([&] {
        if (const int code = QpiCheckObjectValid(object, kind)) Fail(code, "Destroy");
        std::unique_ptr<QPIOBJ>(object).reset();
        Trace().Printf("%s instance destroyed successfully.", what);
    });
}

// ------------------------------------------------------------------------------------------------------------ Settings

struct Getter {
    const char* name;
    int QPI_ADAPTER_CONFIG::*word;
};
constexpr Getter kGetters[] = {
    {"getTransMode", &QPI_ADAPTER_CONFIG::TransMode},
    {"getBurstType", &QPI_ADAPTER_CONFIG::BurstType},
    {"getListener", &QPI_ADAPTER_CONFIG::Listener},
    {"getListenerBlocks", &QPI_ADAPTER_CONFIG::ListenerBlocks},
    {"getListenerTrans", &QPI_ADAPTER_CONFIG::ListenerTrans},
    {"getRetries", &QPI_ADAPTER_CONFIG::Retries},
    {"getSourceManage", &QPI_ADAPTER_CONFIG::SourceManage},
    {"getSourceWarnings", &QPI_ADAPTER_CONFIG::SourceWarnings},
    {"getSourceScopes", &QPI_ADAPTER_CONFIG::SourceScopes},
    {"getSourceOnSuccess", &QPI_ADAPTER_CONFIG::SourceOnSuccess},
    {"getSourceOnFailure", &QPI_ADAPTER_CONFIG::SourceOnFailure},
    {"getDefSourceScope", &QPI_ADAPTER_CONFIG::DefSourceScope},
    {"getDefSourceOnSuccess", &QPI_ADAPTER_CONFIG::DefSourceOnSuccess},
    {"getDefSourceOnFailure", &QPI_ADAPTER_CONFIG::DefSourceOnFailure},
    {"getTargetManage", &QPI_ADAPTER_CONFIG::TargetManage},
    {"getTargetWarnings", &QPI_ADAPTER_CONFIG::TargetWarnings},
    {"getTargetScopes", &QPI_ADAPTER_CONFIG::TargetScopes},
    {"getTargetOnSuccess", &QPI_ADAPTER_CONFIG::TargetOnSuccess},
    {"getTargetOnFailure", &QPI_ADAPTER_CONFIG::TargetOnFailure},
    {"getDefTargetScope", &QPI_ADAPTER_CONFIG::DefTargetScope},
    {"getDefTargetOnSuccess", &QPI_ADAPTER_CONFIG::DefTargetOnSuccess},
    {"getDefTargetOnFailure", &QPI_ADAPTER_CONFIG::DefTargetOnFailure},
};

/// Why the thread's last platformjniGetConfig failed.
struct ConfigFailure {
    std::string why;
};
std::string& ConfigError() {
    return PerThread<ConfigFailure>::Get().why;
}

/// The template of commands, which an adapter may do without.
std::string ReadCommandMask(JavaFrame& java, jobject settings) {
    constexpr size_t kLongestMask = 1023;
    try {
        return std::string(
            CutText(java.Call<std::string>(settings, "getCommandMask", "()Ljava/lang/String;"), kLongestMask));
    } catch (const JavaError&) {
        return {};
    }
}

/// The record and the template of its commands, in one block.
Block ReadConfig(JNIEnv* env, const char* alias) {
    JavaFrame java(env, qjpiFindClass);
    const AdapterClasses classes(env, std::string(TextView(alias)));
    const jobject settings = java.New(java.Class(classes.settings.c_str()), "()V");
    const std::string mask = ReadCommandMask(java, settings);

    Block block(sizeof(QPI_ADAPTER_CONFIG) + mask.size() + 1);
    auto& config = *block.As<QPI_ADAPTER_CONFIG>();
    char* const text = block.As<char>() + sizeof config;
    mask.copy(text, mask.size());
    config = {
        .size = QPI_ADAPTER_CONFIG_LAYOUT,
        .InitializeLibrary = qjpiInitializeLibrary,
        .DestroyLibrary = qjpiDestroyLibrary,
        .CreateAdapterInstance = qjpiCreateAdapterInstance,
        .DestroyAdapterInstance = qjpiDestroyAdapterInstance,
        .CreateConnectionInstance = qjpiCreateConnectionInstance,
        .DestroyConnectionInstance = qjpiDestroyConnectionInstance,
        .CommandMask = text,
    };
    for (const Getter& getter : kGetters) config.*getter.word = java.Call<jint>(settings, getter.name, "()I");
    if (java.Call<jint>(settings, "getCombinedListener", "()I") != 0) config.CombinedListen = qjpiCombinedListen;
    return block;
}

}  // namespace
}  // namespace weft::binding

using namespace weft;
using namespace weft::binding;

QPIOBJ* qjpiGetCallingAdapter(void) {
    return callingAdapter;
}

int platformjniGetConfig(const char* alias, QPI_ADAPTER_CONFIG** config) {
    return Answer([&] {
        if (!alias || !config) Fail(QPI_NULL_ARGUMENT, "platformjniGetConfig");
        ConfigError() = "Java cannot be used";
        QjpiInitialize(nullptr);
        try {
            *config = static_cast<QPI_ADAPTER_CONFIG*>(ReadConfig(QjpiThreadJniEnv(), alias).Release());
        } catch (const JavaError& error) {
            ConfigError() = error.Words();
            throw;
        }
    });
}

const char* platformjniGetConfigError(void) {
    return ConfigError().c_str();
}

int qjpiInitializeLibrary(void) {
    Trace().Printf("Initializing Adapter Library...");
    Trace().Printf("Time stamp: %s", CalendarText(LocalNow()).c_str());
    Trace().Printf("Adapter Library initialized successfully.");
    return QPI_SUCCESS;
}

int qjpiDestroyLibrary(void) {
    Trace().Printf("Destroying library...");
    Trace().Printf("Library destroyed successfully.");
    return QPI_SUCCESS;
}

int qjpiCreateAdapterInstance(QPIOBJ** adapter, QPIOBJ* card) {
    return Create("Adapter", adapter, [&] {
        if (const int code = QpiCheckObjectValid(card, QPI_KIND_CARD)) Fail(code, "qjpiCreateAdapterInstance");
        return std::make_unique<CQjpiAdapter>(static_cast<CQpiCard&>(*card));
    });
}

int qjpiDestroyAdapterInstance(QPIOBJ* adapter) {
    return Destroy("Adapter", adapter, QPI_KIND_ADAPTER);
}

int qjpiCreateConnectionInstance(QPIOBJ** connection) {
    return Create("Connection", connection, [] { return std::make_unique<CQjpiConnection>(); });
}

int qjpiDestroyConnectionInstance(QPIOBJ* connection) {
    return Destroy("Connection", connection, QPI_KIND_CONNECTION);
}

int qjpiCombinedListen(QPIOBJ* adapters, QPIOBJ* connection) {
    Trace().Printf("Calling combined listen...");
    return Answer([&] {
        if (const int code = QpiCheckObjectValid(adapters, QPI_KIND_ADAPTER_COLLECTION))
            Fail(code, "qjpiCombinedListen");
        if (const int code = QpiCheckObjectValid(connection, QPI_KIND_CONNECTION)) Fail(code, "qjpiCombinedListen");
        auto& all = static_cast<CQpiAdaptColl&>(*adapters);
        all.GotoFirst();
        const CQpiAdapter* first = all.GetNext();
        try {
            JavaFrame java(QjpiThreadJniEnv(), qjpiFindClass);
            return java.CallStatic<jint>(java.Env()->GetObjectClass(PeerOf(*first)), "combinedListen",
                                         "(" VRXPI "MAdapterCollection;" VRXPI "MConnection;)I", PeerOf(*adapters),
                                         PeerOf(*connection));
        } catch (const JavaError& error) {
            for (all.GotoFirst(); !all.IsEnd();) qpiObjectSetError(all.GetNext(), error.Code(), error.Words());
            throw;
        }
    });
}
