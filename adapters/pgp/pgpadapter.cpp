// The OpenPGP adapter: data of cards and rules are signed, encrypted, verified, decrypted or digested on their way, by
// the GnuPG program.

#include <algorithm>
#include <cstring>
#include <memory>
#include <optional>

#include "adapters/common/object_entries.h"
#include "adapters/pgp/operation.h"
#include "adapters/pgp/pgp_settings.h"
#include "host/blocks.h"
#include "host/files.h"
#include "platform/adapters.h"
#include "platform/cards.h"
#include "platform/encoders.h"
#include "platform/results.h"

using namespace weft;
using namespace weft::pgp;

namespace {

/// The stream's data from its beginning, piece by piece.
ChildSource SourceOf(CQpiStream& stream) {
    // Rewinds when the source is made, not at its first call. The stream is held by reference and
    // must outlive the source.
    stream.Seek(0, QPI_SEEK_START);
    // The returned view points into the shared buffer and is valid until the next call. Copies of
    // the source share that buffer and the stream's position.
    return [&stream, piece = std::make_shared<std::string>()]() -> std::string_view {
        constexpr size_t kPiece = 64 * 1024;
        piece->resize(kPiece);
        // Cuts the buffer to what was read; at the end of the stream that leaves an empty piece,
        // which tells the reader to stop.
        piece->resize(stream.Read(piece->data(), static_cast<uint32_t>(kPiece)));
        return *piece;
    };
}

ChildSink SinkOf(CQpiStream& stream) {
    // Empties the stream as soon as the sink is made, before any work has begun.
    stream.SetSize(0);
    return [&stream](std::string_view piece) { stream.Write(piece.data(), static_cast<uint32_t>(piece.size())); };
}

/// Data that are there already.
ChildSource SourceOf(std::string_view data) {
    // The first call gives the whole data, the next an empty view that marks the end. The data are
    // not copied and must stay alive.
    return [data]() mutable { return std::exchange(data, std::string_view()); };
}

// ValidateProperties has to succeed before Get or Put can work, as these use the settings it
// stored. Trace, message and fault are members so that Perform can report what the body left in
// them.
class PgpAdapter final : public CQpiAdapter {
  public:
    explicit PgpAdapter(CQpiCard& card) : CQpiAdapter(card) {}

    void ValidateProperties() override;
    int Get(CQpiConnection& connection) override;
    void Put(CQpiConnection& connection) override;
    void OnNotify(int code, int value, CQpiBase* object) override;

    // One gpg after the other: a connection keeps nothing.
    int ValidateConnection(const CQpiConnection&) override { return QPI_SUCCESS; }
    int CompareConnection(const CQpiConnection&) const override { return 1; }

    int CompareWatches(const CQpiAdapter&) const override { throw NotOffered("CompareWatches"); }
    int CompareResources(const CQpiAdapter&) const override { throw NotOffered("CompareResources"); }
    void BeginTransaction(CQpiConnection&) override { throw NotOffered("BeginTransaction"); }
    void EndTransaction(CQpiConnection&, int) override { throw NotOffered("EndTransaction"); }
    int Listen(CQpiConnection&) override { throw NotOffered("Listen"); }

  private:
    static CQpiException NotOffered(const char* method) { return CQpiException(QPI_ILLEGAL_CALL, method); }
    /// Runs a method between its lines in the trace, and reports how it ended on both objects; a failure throws.
    template <class Body>
    void Perform(const char* method, QPIOBJ* connection, Body&& body);
    int Work(ChildSource input, ChildSink output);

    std::optional<PgpSettings> settings_;  ///< of the last command that was sound
    PgpTrace trace_;
    std::string message_;  ///< what gpg complained of
    std::string fault_;    ///< of the command or the data
};

template <class Body>
void PgpAdapter::Perform(const char* method, QPIOBJ* connection, Body&& body) {
    trace_.Enter(method);
    // Both are emptied first, so that a text from an earlier call cannot appear with this one's
    // code.
    message_.clear();
    fault_.clear();
    const int code = body();
    std::string text(TextView(TextOfCode(code)));
    if (!text.empty()) trace_.Error("Adapter error rc = %d [%s]", code, text);
    if (!message_.empty()) trace_.Error("%s", message_);
    if (!fault_.empty()) {
        // The fault is appended to the code's text. For kWrongCommand without a password this
        // gives "Adapter command is in error or incomplete: Password must be provided (-PW)".
        std::ranges::replace(text, '_', ' ');
        text += (text.empty() ? "" : ": ") + fault_;
    }
    // What gpg said replaces the general text altogether.
    if (!message_.empty()) text = message_;
    // Done after success, too, which overwrites an error from an earlier call. The connection is
    // null during validation.
    for (QPIOBJ* object : {static_cast<QPIOBJ*>(this), connection})
        if (object) qpiObjectSetError(object, code, text.c_str());
    trace_.Leave(method, code);
    // Comes last, because the error must be on the objects and the method's end in the trace
    // before the exception leaves.
    if (code < 0) throw CQpiException(code, method);
}

void PgpAdapter::ValidateProperties() {
    const adapters::CallFacts facts = adapters::FactsOf(this);
    PgpSettings settings;  // nothing of an earlier command holds for this one
    settings.caller = AdapterContext(IntegerOf(this, QPI_ADAPT_CONTEXT));
    settings.commonTrace = facts.commonTrace;
    settings.commonTraceFile = facts.commonTraceFile;
    settings.mapFolder = facts.mapFolder;
    // Dropped before the new command is read: if that one is refused, Get and Put answer with
    // QPI_ILLEGAL_CALL and do not run the previous command.
    settings_.reset();
    Perform("pgpadapterValidateProperties", nullptr, [&]() -> int {
        if (facts.command.empty()) return QPI_ILLEGAL_CALL;
        const PgpCode code = ReadCommand(facts.command, settings, trace_, fault_);
        if (!code) settings_ = std::move(settings);
        return code;
    });
}

int PgpAdapter::Work(ChildSource input, ChildSink output) {
    if (!settings_) return QPI_ILLEGAL_CALL;
    Operation operation{*settings_, trace_, std::move(input), std::move(output)};
    const PgpCode code = operation.Run();
    // Copied whatever the code is, because the operation ends here and Perform reads the member
    // afterwards.
    message_ = operation.message;
    return code;
}

int PgpAdapter::Get(CQpiConnection& connection) {
    Perform("pgpadapterGet", &connection, [&] {
        // Data that came along take the place of the file.
        const uint32_t size = GetInputStream().GetSize();
        if (size) trace_.Line("%d bytes message passed to the adapter", size);
        // With an empty stream and a file name, the source is null and the file is read instead.
        // With neither, the empty stream is still passed on, as there is no path to give to gpg.
        const bool hasData = size > 0 || (settings_ && settings_->fileName.empty());
        const int code = Work(hasData ? SourceOf(GetInputStream()) : ChildSource(), SinkOf(GetOutputStream()));
        if (code) {
            // The sink gets data before gpg's verdict is known, so a failure must take back what
            // has been written.
            GetOutputStream().SetSize(0);
        } else {
            Property(QPI_ADAPT_NUM_MESSAGES) = 1;
        }
        // Whoever reads the result starts at its beginning, not behind the last byte written.
        GetOutputStream().Seek(0, QPI_SEEK_START);
        return code;
    });
    return QPI_SUCCESS;
}

void PgpAdapter::Put(CQpiConnection& connection) {
    Perform("pgpadapterPut", &connection, [&]() -> int {
        if (GetInputStream().GetSize() == 0) fault_ = "There are no data to work on.";
        if (!settings_ || !fault_.empty()) return QPI_ILLEGAL_CALL;
        trace_.Line("%d bytes message passed to the adapter", GetInputStream().GetSize());
        const bool digestsAlone = settings_->makesDigest && settings_->action == PgpSettings::Action::None;
        // The result goes on in the output stream when the command has no file name or asks for
        // streams.
        if (!settings_->WritesFile()) return Work(SourceOf(GetInputStream()), SinkOf(GetOutputStream()));
        std::string digest;
        // When gpg runs, it writes the target through its own temporary file and no sink is
        // needed. A digest alone starts no gpg, so its bytes are collected here and written below.
        const int code = Work(SourceOf(GetInputStream()), digestsAlone ? AppendTo(digest) : ChildSink());
        if (code || !digestsAlone) return code;
        // WriteFileSafely returns an error, so a true value means that the file was not written.
        return WriteFileSafely(settings_->FilePath(), digest) ? kNoFile : kDone;
    });
}

void PgpAdapter::OnNotify(int code, int, CQpiBase*) {
    constexpr const char* kNames[] = {"GetStart",    "GetStop",    "PutStart",    "PutStop",
                                      "ListenStart", "ListenStop", "ListenAbort", "MapAbort"};
    constexpr int kListenAbort = 7;
    // Codes count from 1 and the names from 0: code 7 is kNames[6], ListenAbort.
    const bool isKnown = code >= 1 && code <= static_cast<int>(std::size(kNames));
    if (isKnown) trace_.Line("OnNotify->%s", kNames[code - 1]);
    if (!isKnown) trace_.Error("OnNotify->Unknown notification");
    // The line is in the trace before the refusal. MapAbort, code 8, is accepted once a command
    // has been validated.
    if (!settings_ || !isKnown || code == kListenAbort) throw NotOffered("pgpadapterOnNotify");
}

class PgpConnection final : public CQpiConnection {
  public:
    void Connect(const CQpiAdapter&) override {}
    void Disconnect() override {}
};

int EncoderExecute(const void* data, int length, const char* command, void** result, int* resultLength) {
    // Data of length 0 are allowed, but the pointer must not be null even then; an empty command
    // is refused.
    if (!data || length < 0 || !command || !*command || !result || !resultLength) return QPI_ILLEGAL_CALL;
    try {
        // Settings and trace live for this call alone. The caller kind keeps its default, the get
        // of a rule, so no target file is written.
        PgpSettings settings;
        PgpTrace trace;
        std::string fault;
        if (const PgpCode code = ReadCommand(command, settings, trace, fault)) return code;
        // The data come from memory, so a -FILE in the command has no effect here. An empty name
        // also makes Arguments add --no-tty.
        settings.fileName.clear();
        std::string output;
        Operation operation{settings, trace, SourceOf({static_cast<const char*>(data), static_cast<size_t>(length)}),
                            AppendTo(output)};
        // The two results are set only after this succeeds; on a failure they stay as the caller
        // left them.
        const PgpCode code = operation.Run();
        if (!operation.message.empty()) trace.Error("%s", operation.message);
        if (code) return code;
        *result = Block::CopyOf(output.data(), output.size()).Release();
        *resultLength = static_cast<int>(output.size());
        return QPI_SUCCESS;
    } catch (const std::bad_alloc&) {
        return QPI_NO_MEMORY;
    }
}

int EncoderFreeData(void* data) {
    // Counterpart of the block that EncoderExecute releases to its caller, who has to hand it back
    // here.
    BlockFree(data);
    return QPI_SUCCESS;
}

}  // namespace

extern "C" {

WEFT_EXPORT QPI_ADAPTER_CONFIG pgpadapter_config = {
    .size = QPI_ADAPTER_CONFIG_LAYOUT,
    .InitializeLibrary = DoNothing,
    .DestroyLibrary = DoNothing,
    .CreateAdapterInstance =
        [](QPIOBJ** adapter, QPIOBJ* card) {
            return CreateObject(adapter, [card] { return new PgpAdapter(static_cast<CQpiCard&>(*card)); });
        },
    .DestroyAdapterInstance = qpiObjectDestroy,
    .CreateConnectionInstance =
        [](QPIOBJ** connection) { return CreateObject(connection, [] { return new PgpConnection(); }); },
    .DestroyConnectionInstance = qpiObjectDestroy,
    .CommandMask = "-USER % -PASSWORD %",
    .TransMode = 26,
    .BurstType = 28,
    .Retries = 1,
    .SourceScopes = 4,
    .SourceOnSuccess = 1,
    .SourceOnFailure = 2,
    .DefSourceScope = 4,
    .DefSourceOnSuccess = 1,
    .DefSourceOnFailure = 2,
    .TargetWarnings = 1,
    .TargetScopes = 4,
    .TargetOnSuccess = 5,
    .TargetOnFailure = 2,
    .DefTargetScope = 4,
    .DefTargetOnSuccess = 1,
    .DefTargetOnFailure = 2};

// Execute returns its failures as codes, and ErrorText turns them into the adapter's texts, or
// null for a code outside its own range.
WEFT_EXPORT QPI_ENCODER pgpadapter_encoder_config = {
    .size = QPI_ENCODER_LAYOUT, .Execute = EncoderExecute, .FreeData = EncoderFreeData, .ErrorText = TextOfCode};
}
