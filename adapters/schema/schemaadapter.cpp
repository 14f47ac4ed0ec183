// The adapter of cards whose data a program gives or takes as the parts of a document. It moves nothing itself: it
// names the card's data handler (formats/calls/data_handler.h) to schemahandler, which tells it the parts or listens to
// it.

#include <cstdint>
#include <cstdlib>
#include <new>

#include "adapters/common/object_entries.h"
#include "formats/calls/data_handler.h"
#include "host/libraries.h"
#include "platform/adapters.h"
#include "platform/object_values.h"
#include "platform/results.h"

using namespace weft;

namespace {

[[noreturn]] void Fail(int code, const char* method) {
    throw CQpiException(code, method);
}

/// What leads to the run that the adapter serves right now. The run library gives it as a text.
EXITPARAM& ParametersOf(CQpiAdapter& adapter, const char* method) {
    constexpr int kHexadecimal = 16;
    const std::string address = TextOf(&adapter, QPI_ADAPT_EXIT_PARAM);
    const uint64_t value = std::strtoull(address.c_str(), nullptr, kHexadecimal);
    if (value == 0) Fail(QPI_INVALID_ARGUMENT, method);
    return *reinterpret_cast<EXITPARAM*>(value);
}

/// A function of schemahandler. That library stays loaded.
template <class Function>
Function* Find(const std::string& name, const char* method) {
    static const Library* const library = new Library("schemahandler");
    Function* function = *library ? library->Find<Function>(name) : nullptr;
    if (!function) Fail(QPI_LIBRARY_LOAD_FAILED, method);
    return function;
}

/// Names the card's handler to schemahandler; `direction` is Input or Output.
void Initiate(CQpiAdapter& adapter, const std::string& direction, const char* method) {
    EXITPARAM& parameters = ParametersOf(adapter, method);
    void* handler = const_cast<void*>(adapter.GetExtDataHandler());
    if (!handler) {
        qpiObjectSetError(&adapter, QPI_INVALID_ARGUMENT, "a program has to run the map and handle the card's data");
        Fail(QPI_INVALID_ARGUMENT, method);
    }
    // Objects of Java come with the environment in which they were attached.
    const bool isJava = adapter.Property(QPI_ADAPT_HANDLER_CONTEXT).GetPtr() != nullptr;
    int32_t result = 0;
    if (isJava) {
        const auto initiate =
            Find<decltype(InitiateJavaInputTraversal)>("InitiateJava" + direction + "Traversal", method);
        result = initiate(&parameters, &adapter, handler);
    } else {
        const auto initiate = Find<decltype(InitiateInputTraversal)>("Initiate" + direction + "Traversal", method);
        result = initiate(&parameters, static_cast<const DataHandler*>(handler));
    }
    if (result < 0) Fail(result, method);
}

/// Refuses what is not of its kind, which stays as it is.
template <int kKind>
int Destroy(QPIOBJ* object) {
    const int result = QpiCheckObjectValid(object, kKind);
    return result < 0 ? result : qpiObjectDestroy(object);
}

class SchemaConnection final : public CQpiConnection {
  public:
    void Connect(const CQpiAdapter&) override {}
    void Disconnect() override {}
};

class SchemaAdapter final : public CQpiAdapter {
  public:
    explicit SchemaAdapter(CQpiCard& card) : CQpiAdapter(card) {}

    int Get(CQpiConnection&) override {
        Initiate(*this, "Input", "CQxdsAdapter::Get");
        Property(QPI_ADAPT_NUM_MESSAGES) = 1;
        return QPI_SUCCESS;
    }
    void Put(CQpiConnection&) override { Initiate(*this, "Output", "CQxdsAdapter::Put"); }

    void OnNotify(int, int, CQpiBase*) override {}
    int CompareWatches(const CQpiAdapter&) const override { return 0; }
    int CompareConnection(const CQpiConnection&) const override { return 0; }
    void BeginTransaction(CQpiConnection&) override {}
    void EndTransaction(CQpiConnection&, int) override {}
    void ValidateProperties() override {}
    int CompareResources(const CQpiAdapter&) const override {
        Fail(QPI_ILLEGAL_CALL, "CQxdsAdapter::CompareResources");
    }
    int ValidateConnection(const CQpiConnection&) override {
        Fail(QPI_ILLEGAL_CALL, "CQxdsAdapter::ValidateConnection");
    }
    int Listen(CQpiConnection&) override { Fail(QPI_ILLEGAL_CALL, "CQxdsAdapter::Listen"); }
};

}  // namespace

extern "C" {

WEFT_EXPORT QPI_ADAPTER_CONFIG schemaadapter_config = {
    .size = QPI_ADAPTER_CONFIG_LAYOUT,
    .InitializeLibrary = DoNothing,
    .DestroyLibrary = DoNothing,
    .CreateAdapterInstance =
        [](QPIOBJ** adapter, QPIOBJ* card) {
            if (const int result = QpiCheckObjectValid(card, QPI_KIND_CARD); result < 0) return result;
            return CreateObject(adapter, [card] { return new SchemaAdapter(static_cast<CQpiCard&>(*card)); });
        },
    .DestroyAdapterInstance = Destroy<QPI_KIND_ADAPTER>,
    .CreateConnectionInstance =
        [](QPIOBJ** connection) { return CreateObject(connection, [] { return new SchemaConnection(); }); },
    .DestroyConnectionInstance = Destroy<QPI_KIND_CONNECTION>,
    .CommandMask = "",
    .TransMode = 27,
    .BurstType = 29,
    .Listener = 1,
    .Retries = 1,
    .SourceWarnings = 1,
    .SourceScopes = 4,
    .SourceOnSuccess = 1,
    .SourceOnFailure = 2,
    .DefSourceScope = 4,
    .DefSourceOnSuccess = 1,
    .DefSourceOnFailure = 2,
    .TargetWarnings = 1,
    .TargetScopes = 7,
    .TargetOnSuccess = 7,
    .TargetOnFailure = 3,
    .DefTargetScope = 2,
    .DefTargetOnSuccess = 1,
    .DefTargetOnFailure = 1};
}
