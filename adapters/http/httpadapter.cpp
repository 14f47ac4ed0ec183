// The HTTP adapter: cards and rules get their data from a web server and send their data to one, and maps start when a
// URL has something new.

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <utility>

#include "adapters/common/object_entries.h"
#include "adapters/http/http_exchange.h"
#include "formats/sealed_values.h"
#include "host/remarks.h"
#include "platform/adapters.h"
#include "platform/cards.h"
#include "platform/messages.h"
#include "platform/object_values.h"
#include "platform/results.h"

using namespace weft;
using namespace weft::http;

namespace {

using adapters::CloseMode;
using adapters::TraceLevel;

/// Up to the number of attempts that the card allows.
template <class Attempt>
bool TryRepeatedly(HttpRun& run, HttpLink& link, Attempt&& attempt) {
    const adapters::CallFacts& facts = run.facts;
    for (uint32_t number = 1;; ++number) {
        const bool isDone = attempt();
        run.trace->Print(TraceLevel::Debug, "Result = %d.", static_cast<int>(isDone));
        if (isDone) return true;
        const bool isKeptOut = link.Failure().isKeptOut;
        if (isKeptOut && MakeRoom()) {
            run.trace->Write(TraceLevel::Normal, "An idle connection was closed for this one.");
            --number;
            continue;
        }
        if (number >= facts.retryCount) break;
        run.trace->Print(TraceLevel::Normal, "Attempt #%d failed, will retry after %d second delay.", number,
                         facts.retryInterval);
        const std::string why = link.Failure().text.empty() ? "no answer" : link.Failure().text;
        if (!WaitForRetry(run, run.settings.target.host + ": " + why, isKeptOut)) return false;
    }
    if (facts.retryCount > 0)
        run.trace->Print(TraceLevel::Normal, "Attempt #%d failed, no more retries allowed.", facts.retryCount);
    return false;
}

/// Puts the outcome, or a worse one that is remembered, on the object. The code that holds.
int32_t Report(QPIOBJ* object, int32_t code, const std::string& message) {
    const adapters::AdapterError worst = adapters::WorstError(code, message);
    qpiObjectSetError(object, worst.code, worst.message.c_str());
    return worst.code;
}

std::string MessageOf(const HttpFailure& failure, const char* otherwise) {
    constexpr size_t kMost = 200;
    return std::string(CutText(failure.text.empty() ? otherwise : std::string_view(failure.text), kMost));
}

/// The whole source, behind what the target holds.
void Append(CQpiStream& source, CQpiStream& target) {
    std::array<char, 16'384> block;
    source.Seek(0, QPI_SEEK_START);
    while (const uint32_t size = source.Read(block.data(), static_cast<uint32_t>(block.size())))
        target.Write(block.data(), size);
}

/// A message's data, which the platform destroys with it.
struct DestroyStream {
    void operator()(CQpiStream* stream) const { qpiStreamDestroy(stream); }
};
using OwnStream = std::unique_ptr<CQpiStream, DestroyStream>;

OwnStream NewStream() {
    constexpr int kMostInMemory = 1 << 20;
    return OwnStream(new CQpiStream(kMostInMemory, nullptr, nullptr, 0));
}

constexpr std::string_view kEndOfHeader = "\r\n\r\n";
constexpr int32_t kNothing = 204;  ///< the code of an answer without content

/// What the command says behind -echo. A line end in a value does not end a line of the header, which is refused then.
std::string EchoText(const HttpRun& run) {
    return Opened(run.echoData, [&run](std::string value, std::string_view before) {
        const bool isInHeader = run.settings.hasHeader && before.find(kEndOfHeader) == before.npos;
        const auto endsLine = [](char c) { return c == '\r' || c == '\n'; };
        if (isInHeader) std::ranges::replace_if(value, endsLine, '\0');
        return value;
    });
}

/// Belongs to the adapter that connected it, and serves all whose settings lead the same way.
class HttpConnection final : public CQpiConnection {
  public:
    void Connect(const CQpiAdapter& adapter) override;
    void Disconnect() override;

    HttpLink link;
    std::shared_ptr<HttpRun> run;  ///< of that adapter; null unless connected
    HttpSettings settings;         ///< as they were then
};

class HttpAdapter final : public CQpiAdapter {
  public:
    explicit HttpAdapter(CQpiCard& card);

    void ValidateProperties() override;
    int Get(CQpiConnection& connection) override;
    void Put(CQpiConnection& connection) override;
    void EndTransaction(CQpiConnection& connection, int action) override;
    int CompareConnection(const CQpiConnection& connection) const override;
    void OnNotify(int code, int value, CQpiBase* object) override;
    /// Asks the server for something new. False when there is nothing.
    bool ListenTo(HttpConnection& connection, CQpiStream& output);

    // Each URL is polled by itself.
    int CompareWatches(const CQpiAdapter&) const override { return 0; }
    void BeginTransaction(CQpiConnection&) override {}

    int CompareResources(const CQpiAdapter&) const override { throw NotOffered("CompareResources"); }
    int ValidateConnection(const CQpiConnection&) override { throw NotOffered("ValidateConnection"); }
    int Listen(CQpiConnection&) override { throw NotOffered("Listen"); }

    const std::shared_ptr<HttpRun>& Run() const { return run_; }

  private:
    static CQpiException NotOffered(const char* method) { return CQpiException(QPI_ILLEGAL_CALL, method); }

    void TellProperties();
    void HearProperties();
    bool GiveHelp();
    bool TakeMessages();
    void Send(CQpiConnection& connection);
    /// The code of the last reply. A failure throws.
    int32_t Exchange(HttpConnection& connection, const char* usualMethod, CQpiStream& output);
    void ResumeTrace();
    void EndRun(CloseMode mode);

    std::shared_ptr<HttpRun> run_;  ///< of the last command that was sound
    bool isTraceEnded_ = false;
    bool isPending_ = false;  ///< data wait for the end of the transaction
    std::atomic<bool> isStopped_ = false;
};

// ---------------------------------------------------------------------------------------------------------- Properties

// What all adapters of this kind tell, with the numbers that others ask for.
enum { kFirstCommonProperty = 1000, kTraceFile = 1001, kAuditFile = 1004, kKeepsLocal = 1006, kBorrows = 1007 };

HttpAdapter::HttpAdapter(CQpiCard& card) : CQpiAdapter(card) {
    constexpr int kCommon[] = {QPI_INTEGER, QPI_TEXT,    QPI_INTEGER, QPI_INTEGER,
                               QPI_TEXT,    QPI_INTEGER, QPI_INTEGER, QPI_INTEGER};
    NewPropertySet(kFirstCommonProperty, std::size(kCommon), kCommon);
    HttpSettings settings;
    std::vector<int> types;
    for (const HttpProperty& property : HttpProperties(settings))
        types.push_back(std::holds_alternative<std::string*>(property) ? QPI_TEXT : QPI_INTEGER);
    NewPropertySet(kFirstHttpProperty, static_cast<int>(types.size()), types.data());
}

void HttpAdapter::TellProperties() {
    SetText(this, kTraceFile, run_->traceFile);
    SetText(this, kAuditFile, run_->auditFile);
    SetInteger(this, kKeepsLocal, run_->keepsLocal);
    int id = kFirstHttpProperty;
    for (const HttpProperty& property : HttpProperties(run_->settings)) {
        if (auto* text = std::get_if<std::string*>(&property)) SetText(this, id, **text);
        std::visit(
            [&]<typename Field>(Field* field) {
                if constexpr (!std::is_same_v<Field, std::string>) SetInteger(this, id, int(*field));
            },
            property);
        ++id;
    }
}

void HttpAdapter::HearProperties() {
    int id = kFirstHttpProperty;
    for (const HttpProperty& property : HttpProperties(run_->settings)) {
        std::visit(
            [&]<typename Field>(Field* field) {
                if constexpr (std::is_same_v<Field, std::string>) {
                    *field = TextOf(this, id);
                } else {
                    *field = Field(IntegerOf(this, id));
                }
            },
            property);
        ++id;
    }
}

void HttpAdapter::ValidateProperties() {
    run_.reset();
    isPending_ = isTraceEnded_ = false;
    auto run = std::make_shared<HttpRun>(adapters::FactsOf(this));
    if (!run->ReadCommand()) {
        Report(this, -1, "Invalid command");
        adapters::CloseAdapterLog(*run, CloseMode::Terminated);
        throw CQpiException(QPI_INVALID_ARGUMENT, "ValidateHttpProperties");
    }
    run_ = std::move(run);
    TellProperties();
    SetText(this, QPI_ADAPT_WILDCARD, run_->settings.sessionId);
    Report(this, QPI_SUCCESS, "OK");
}

// ------------------------------------------------------------------------------------------------------------ Requests

/// Another request of a run whose trace has ended goes on in it.
void HttpAdapter::ResumeTrace() {
    if (!std::exchange(isTraceEnded_, false)) return;
    adapters::TraceOptions options = run_->trace->Options();
    options.isNew = false;
    run_->trace->Open(run_->traceFile, options);
}

void HttpAdapter::EndRun(CloseMode mode) {
    isTraceEnded_ = mode != CloseMode::Deferred && run_->trace->IsOpen();
    adapters::CloseAdapterLog(*run_, mode);
}

int32_t HttpAdapter::Exchange(HttpConnection& connection, const char* usualMethod, CQpiStream& output) {
    const char* const kName = "HttpAdapter::Exchange";
    if (!run_) throw CQpiException(QPI_ILLEGAL_CALL, kName);
    if (!connection.run) throw CQpiException(QPI_CONNECTION_FAILED, kName);
    ResumeTrace();
    HearProperties();
    HttpSettings& settings = run_->settings;
    if (settings.method.empty()) settings.method = usualMethod;
    const bool isBorrowed = connection.run != run_;
    SetInteger(this, kBorrows, isBorrowed);

    // A text of the command takes the place of the card's data, but for header lines alone: they stand in front of
    // them.
    OwnStream text;
    if (std::string echo = EchoText(*run_); !echo.empty()) {
        const bool isHeader = settings.hasHeader && echo.find(kEndOfHeader) == echo.npos;
        if (isHeader) echo += kEndOfHeader;
        text = NewStream();
        text->Write(echo.data(), static_cast<uint32_t>(echo.size()));
        if (isHeader) Append(GetInputStream(), *text);
    }
    HttpLink& link = connection.link;
    HttpExchange exchange{
        *run_, link, text ? *text : GetInputStream(), output, IntegerOf(this, QPI_ADAPT_LISTEN_TIME), &isStopped_};
    const uint32_t start = output.GetSize();
    const bool isDone = TryRepeatedly(*run_, link, [&] {
        output.SetSize(start);  // the attempt before may have left a refused answer
        return doHTTP(exchange);
    });
    SetText(this, kReceivedSessionId, settings.receivedSessionId);
    const HttpFailure& failure = link.Failure();
    SetInteger(this, QPI_ADAPT_PROVIDER_CODE, failure.code);
    SetText(this, QPI_ADAPT_PROVIDER_MSG, failure.text);
    const bool isIgnored = !isDone && settings.Ignores(failure.code);
    if (isDone || isIgnored) {
        EndRun(isBorrowed ? CloseMode::Completed : CloseMode::Deferred);
        SetInteger(this, QPI_ADAPT_NUM_MESSAGES, 1);
        adapters::ClearThreadError();
        Report(this, QPI_SUCCESS, isIgnored ? MessageOf(failure, "OK") : "OK");
        return exchange.lastCode;
    }
    SetInteger(this, QPI_ADAPT_NUM_MESSAGES, 0);
    EndRun(CloseMode::Terminated);
    const int32_t code = failure.code ? -failure.code : -1;
    throw CQpiException(Report(this, code, MessageOf(failure, "doHTTP() failed.")), kName);
}

/// What a listener has got for this run. Once that is taken, nothing new is asked for: it belongs to the next event.
bool HttpAdapter::TakeMessages() {
    QPIOBJ* messages = nullptr;
    int count = 0, index = 0, isEnd = 0, taken = 0;
    qpiPropertyGetObject(this, QPI_ADAPT_MESSAGES, 0, &messages);
    if (!messages) return false;
    qpiMsgCollGetCount(messages, &count);
    qpiMsgCollGetIndex(messages, &index);
    if (count == 0 && index == 0) return false;
    const int unit = run_ && run_->facts.inBursts ? static_cast<int>(run_->facts.fetchUnit) : 0;
    std::vector<SourcePart> parts;
    for (; (unit == 0 || taken < unit) && qpiMsgCollIsEnd(messages, &isEnd) == QPI_SUCCESS && !isEnd; ++taken) {
        const void* user = nullptr;
        qpiMsgCollGetNext(messages, nullptr, nullptr, nullptr, nullptr, &user, nullptr);
        if (!user) continue;
        auto& message = *static_cast<CQpiStream*>(const_cast<void*>(user));
        Append(message, GetOutputStream());
        parts.push_back({{}, message.GetSize()});
    }
    TellParts(std::move(parts));
    SetInteger(this, QPI_ADAPT_NUM_MESSAGES, taken);
    Report(this, QPI_SUCCESS, "OK");
    return true;
}

/// In place of all work, when the command asks for it.
bool HttpAdapter::GiveHelp() {
    if (!run_ || !run_->wantsHelp) return false;
    GetOutputStream().SetSize(0);
    GetOutputStream().Write(run_->helpText.data(), static_cast<uint32_t>(run_->helpText.size()));
    SetInteger(this, QPI_ADAPT_NUM_MESSAGES, 1);
    Report(this, QPI_SUCCESS, "OK");
    return true;
}

int HttpAdapter::Get(CQpiConnection& connection) {
    if (GiveHelp() || TakeMessages()) return QPI_SUCCESS;
    CQpiStream& output = GetOutputStream();
    const uint32_t start = output.GetSize();
    const int32_t code = Exchange(static_cast<HttpConnection&>(connection), "GET", output);
    // To a source that waits for messages or counts them, this is none.
    const bool listens = IntegerOf(this, QPI_ADAPT_LISTEN_TIME) > 0 || IntegerOf(this, QPI_ADAPT_QUANTITY) != 1;
    if (code == kNothing && listens) {
        output.SetSize(start);
        SetInteger(this, QPI_ADAPT_NUM_MESSAGES, 0);
    }
    return QPI_SUCCESS;
}

void HttpAdapter::Put(CQpiConnection& connection) {
    if (GiveHelp()) return;
    const bool waits =
        IntegerOf(this, QPI_ADAPT_ON_FAILURE) == kRollBack && IntegerOf(this, QPI_ADAPT_CONTEXT) != kPutOfRule;
    if (waits && !isPending_ && run_) {
        isPending_ = true;
        run_->trace->Write(TraceLevel::Normal, "Rollback specified; transmission pending.");
        Report(this, QPI_SUCCESS, "Rollback specified; transmission pending");
        return;
    }
    isPending_ = false;
    Send(connection);
}

void HttpAdapter::Send(CQpiConnection& connection) {
    GetOutputStream().SetSize(0);  // answers to several puts do not add up
    Exchange(static_cast<HttpConnection&>(connection), "POST", GetOutputStream());
}

void HttpAdapter::EndTransaction(CQpiConnection& connection, int action) {
    constexpr int kCommits = 0;
    if (!std::exchange(isPending_, false)) return;
    if (action == kCommits) {
        run_->trace->Write(TraceLevel::Normal, "Rollback specified; commit issued; sending data.");
        return Send(connection);
    }
    run_->trace->Write(TraceLevel::Normal, "Rollback specified; rollback issued; data not sent.");
    Report(this, QPI_SUCCESS, "OK");
}

void HttpAdapter::OnNotify(int code, int, CQpiBase*) {
    if (code == kListeningEnds) isStopped_ = true;
}

bool HttpAdapter::ListenTo(HttpConnection& connection, CQpiStream& output) {
    isStopped_ = false;                    // whoever stops it says so again until it ends
    if (run_) run_->facts.retryCount = 0;  // the resource manager tries again by itself
    return Exchange(connection, "GET", output) != kNothing;
}

// --------------------------------------------------------------------------------------------------------- Connections

int HttpAdapter::CompareConnection(const CQpiConnection& other) const {
    const auto& connection = static_cast<const HttpConnection&>(other);
    if (!run_ || !connection.run) return 0;
    if (run_->settings.SharesConnectionWith(connection.settings)) return 1;
    return run_->settings.FirstServer().HasAddressOf(connection.settings.FirstServer()) ? -1 : 0;
}

void HttpConnection::Connect(const CQpiAdapter& adapter) {
    constexpr const char* kName = "ConnectHttp";
    const std::shared_ptr<HttpRun>& its = static_cast<const HttpAdapter&>(adapter).Run();
    if (!its) throw CQpiException(QPI_ILLEGAL_CALL, kName);
    if (!its->wantsHelp && !TryRepeatedly(*its, link, [&] { return link.Open(its->settings.target, *its); })) {
        const int32_t code = Report(this, -1, MessageOf(link.Failure(), "HTTP connect failed."));
        adapters::CloseAdapterLog(*its, CloseMode::Terminated);
        throw CQpiException(code, kName);
    }
    run = its;
    settings = its->settings;
    Report(this, QPI_SUCCESS, "OK");
}

void HttpConnection::Disconnect() {
    link.Close();
    if (run) adapters::CloseAdapterLog(*run, CloseMode::Completed);
    run.reset();
}

// --------------------------------------------------------------------------------------------------------- The plug-in

OwnStream CopyOf(CQpiStream& stream) {
    OwnStream copy = NewStream();
    Append(stream, *copy);
    return copy;
}

int ListenHttp(QPIOBJ* adapters, QPIOBJ* connection) {
    QPIOBJ *first = nullptr, *adapter = nullptr;
    int isEnd = 0;
    qpiAdaptCollGotoFirst(adapters);
    if (qpiAdaptCollGetNext(adapters, &first) < 0 || !first) return QPI_INVALID_ARGUMENT;
    try {
        const OwnStream data = NewStream();
        auto& listener = static_cast<HttpAdapter&>(*first);
        if (!listener.ListenTo(static_cast<HttpConnection&>(*connection), *data)) return QPI_SUCCESS;
        const std::string key = TextOf(first, kReceivedSessionId);
        qpiAdaptCollGotoFirst(adapters);
        while (qpiAdaptCollIsEnd(adapters, &isEnd) == QPI_SUCCESS && !isEnd) {
            qpiAdaptCollGetNext(adapters, &adapter);
            QPIOBJ* messages = nullptr;
            qpiPropertyGetObject(adapter, QPI_ADAPT_MESSAGES, 0, &messages);
            if (!messages) return QPI_INVALID_ARGUMENT;
            OwnStream copy = CopyOf(*data);
            const int result = qpiMsgCollNewMsg(
                messages, nullptr, 0, key.data(), static_cast<int>(key.size()), copy.get(),
                [](const void* stream) { DestroyStream()(static_cast<CQpiStream*>(const_cast<void*>(stream))); });
            if (result < 0) return result;
            copy.release();
        }
        return QPI_SUCCESS;
    } catch (const CQpiException& exception) {
        return exception.GetRC();
    } catch (const std::bad_alloc&) {
        return QPI_NO_MEMORY;
    }
}

}  // namespace

extern "C" {

WEFT_EXPORT QPI_ADAPTER_CONFIG httpadapter_config = {
    .size = QPI_ADAPTER_CONFIG_LAYOUT,
    .InitializeLibrary = DoNothing,
    .DestroyLibrary = DoNothing,
    .CreateAdapterInstance =
        [](QPIOBJ** adapter, QPIOBJ* card) {
            return CreateObject(adapter, [card] { return new HttpAdapter(static_cast<CQpiCard&>(*card)); });
        },
    .DestroyAdapterInstance = qpiObjectDestroy,
    .CreateConnectionInstance =
        [](QPIOBJ** connection) { return CreateObject(connection, [] { return new HttpConnection(); }); },
    .DestroyConnectionInstance = qpiObjectDestroy,
    .CombinedListen = ListenHttp,
    .CommandMask = "-url %",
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
