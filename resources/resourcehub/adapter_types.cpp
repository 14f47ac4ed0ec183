#include "resources/resourcehub/adapter_types.h"

#include <stdexcept>

#include "formats/adapters.h"
#include "platform/messages.h"
#include "resources/resourcehub/hub.h"
#include "resources/resourcehub/old_adapters.h"
#include "resources/resourcehub/plugin_calls.h"

namespace weft::resources {
namespace {

constexpr const char* kModule = "rmadpt";

/// For adapters that need none.
int CreateEmptyConnection(QPIOBJ** connection) {
    static const QPI_CONNECTION_VTABLE kNothingToDo = {.size = QPI_CONNECTION_VTABLE_LAYOUT,
                                                       .Connect = [](QPIOBJ*, QPIOBJ*) -> int { return QPI_SUCCESS; },
                                                       .Disconnect = [](QPIOBJ*) -> int { return QPI_SUCCESS; }};
    return qpiConnectionCreate(connection, &kNothingToDo);
}

/// Adapters with objects and operations of their own.
class ObjectAdapterType final : public AdapterType {
  public:
    using AdapterType::AdapterType;
    ~ObjectAdapterType() override {
        if (isStarted_ && config_.DestroyLibrary) config_.DestroyLibrary();
    }

    int Start() override {
        const int result = config_.InitializeLibrary ? config_.InitializeLibrary() : QPI_SUCCESS;
        isStarted_ = result >= 0;
        return result;
    }
    int CreateAdapter(QPIOBJ*& adapter, QPIOBJ* card) override { return config_.CreateAdapterInstance(&adapter, card); }
    int DestroyAdapter(QPIOBJ* adapter) override {
        return config_.DestroyAdapterInstance ? config_.DestroyAdapterInstance(adapter)
                                              : static_cast<int>(QPI_ILLEGAL_CALL);
    }
    int CreateConnection(QPIOBJ*& connection) override {
        return config_.CreateConnectionInstance ? config_.CreateConnectionInstance(&connection)
                                                : CreateEmptyConnection(&connection);
    }
    int DestroyConnection(QPIOBJ* connection) override {
        if (!config_.CreateConnectionInstance) return qpiObjectDestroy(connection);
        return config_.DestroyConnectionInstance ? config_.DestroyConnectionInstance(connection)
                                                 : static_cast<int>(QPI_ILLEGAL_CALL);
    }
    int Get(QPIOBJ* adapter, QPIOBJ* connection, bool) override { return qpiAdaptGet(adapter, connection); }
    int Put(QPIOBJ* adapter, QPIOBJ* connection, bool) override { return qpiAdaptPut(adapter, connection); }
    bool IsOpen(QPIOBJ*) const override { return true; }

    int CombinedListen(QPIOBJ* adapters, QPIOBJ* connection) override {
        if (config_.CombinedListen) return config_.CombinedListen(adapters, connection);
        QPIOBJ* first = nullptr;
        qpiAdaptCollGotoFirst(adapters);
        const int result = qpiAdaptCollGetNext(adapters, &first);
        return result < 0 ? result : qpiAdaptListen(first, connection);
    }

  private:
    bool isStarted_ = false;
};

/// Throws a text for people when it cannot be used.
std::shared_ptr<AdapterType> LoadPlugin(uint16_t id) {
    constexpr const char* kJavaLibrary = "platformjni";
    const std::string name(GetAdptString(id, AdapterText::ShortName)), java(GetAdptString(id, AdapterText::JavaAlias));
    const std::string path = java.empty() ? std::string(GetAdptString(id, AdapterText::Library)) : kJavaLibrary;
    if (path.empty()) throw std::runtime_error("there is no adapter " + std::to_string(id));
    Library library(path);
    if (!library) throw std::runtime_error(library.Error());

    const QPI_ADAPTER_CONFIG* config = nullptr;
    const std::string record = PluginRecordName(path);
    if (!java.empty()) {
        QPI_ADAPTER_CONFIG* made = nullptr;
        auto* make = library.Find<int(const char*, QPI_ADAPTER_CONFIG**)>("platformjniGetConfig");
        if (make && make(java.c_str(), &made) == QPI_SUCCESS) config = made;
        auto* why = library.Find<const char*()>("platformjniGetConfigError");
        if (!config) throw std::runtime_error(why ? why() : "Java cannot be used");
    } else {
        config = static_cast<const QPI_ADAPTER_CONFIG*>(library.Find(record + "_config"));
        if (!config) throw std::runtime_error(path + " has no " + record + "_config");
    }
    if (config->size != QPI_ADAPTER_CONFIG_LAYOUT)
        throw std::runtime_error(path + ": the size in " + record + "_config is not " +
                                 std::to_string(QPI_ADAPTER_CONFIG_LAYOUT));

    std::shared_ptr<AdapterType> type;
    if (config->CreateAdapterInstance) {
        type = std::make_shared<ObjectAdapterType>(id, name, *config, !java.empty());
    } else {
        type = LoadOldAdapters(id, name, *config, library, record);
        if (!type) throw std::runtime_error(path + " lacks functions of an adapter");
    }
    library.Detach();
    return type;
}

}  // namespace

AdapterType::AdapterType(uint16_t id, std::string name, const QPI_ADAPTER_CONFIG& config, bool isJava)
    : config_(config), id_(id), name_(std::move(name)), isJava_(isJava) {}

std::shared_ptr<AdapterType> AdapterTypes::Get(uint16_t id, int& result) {
    const std::lock_guard guard(lock_);
    result = QPI_SUCCESS;
    if (const auto found = types_.find(id); found != types_.end()) return found->second;
    std::shared_ptr<AdapterType> type;
    try {
        type = LoadPlugin(id);
        result = CallPlugin(hub_, PluginCall::Init, {*type}, [&] { return type->Start(); });
        if (result < 0) SetLastError(type->Name() + ": " + qpiErrorGetText(result));
    } catch (const std::runtime_error& error) {
        result = QPI_LIBRARY_LOAD_FAILED;
        const std::string_view name = GetAdptString(id, AdapterText::ShortName);
        SetLastError(std::string(name).append(name.empty() ? "" : ": ").append(error.what()));
    }
    if (result < 0) {
        hub_.Trace({kModule, 4522}, "**RMLoadAdapter %d rc=%d: ", id, result);
        return nullptr;
    }
    if (type->HasIgnoredSettings())
        hub_.Trace({kModule, 2503}, "ListenerTrans and ListenerBlocks of %s have no effect here", type->Name());
    types_.emplace(id, type);
    return type;
}

}  // namespace weft::resources
