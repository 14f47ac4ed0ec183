/*
 * Keeps one client library context for the process and opens sessions on it. Connect takes the
 * shared context, makes a Session, sets its properties, claims a place under the limit and logs in
 * on a thread of its own, so that a silent server can be given up. The library reports through two
 * callbacks, which find their Session by the user data of the connection and hand the message to
 * Session::Tell. Tell keeps the worst failure, and Why and WhyNumber give it out. The lock of the
 * session guards what Tell uses, because a login that was given up can still report.
 */
#include "adapters/db/sybase/client_session.h"

#include <algorithm>

#include "adapters/db/sybase/sybase_exports.h"
#include "host/notices.h"
#include "host/process.h"
#include "host/remarks.h"
#include "host/texts.h"
#include "host/threads.h"

namespace weft::db {
namespace {

constexpr std::chrono::seconds kLoginTime(10);  ///< where the session does not say
constexpr CS_INT kPacketSize = 512;
// Connect returns the first when the context cannot be had, the second when the connection or its
// command cannot be allocated or set up.
constexpr int kNoContext = -1102, kNoConnection = -1004;

// Goes by the length the library gives instead of looking for a terminator. A length of zero or
// less gives an empty text, and one of 1500 is cut to 1024 bytes.
std::string Words(const char* text, CS_INT length) {
    constexpr CS_INT kLongest = 1024;
    return length > 0 ? std::string(text, static_cast<size_t>(std::min(length, kLongest))) : std::string();
}

SybaseClient::Session* SessionOf(CS_CONNECTION* connection);

// The library needs CS_SUCCEED back from this callback; with any other answer it treats the
// connection as dead.
CS_RETCODE OnClientMessage(CS_CONTEXT*, CS_CONNECTION* connection, CS_CLIENTMSG* message) {
    const CS_INT number = message->msgnumber;
    // The number of a client message is four fields of one byte. 0x01020304 is traced as number 4,
    // severity 3, origin 2 and layer 1.
    const auto byte = [&](int place) { return (number >> (8 * place)) & 0xFF; };
    const std::string words = Words(message->msgstring, message->msgstringlen);
    std::string text = FormatTemplate(
        "Ctlib error or informational msg--->\r\nnumber(%d)  severity(%d)  origin(%d)  layer(%d)  status(%d)\r\n"
        "error or info: %s",
        byte(0), byte(1), byte(2), byte(3), message->status, words);
    const std::string system = Words(message->osstring, message->osstringlen);
    if (!system.empty()) text += "\r\nOS msg: " + system + "\r\n";
    // The severity is a fixed 1, so that a later failure told by the server, which has more than
    // 10, replaces this one as the worst. The 0 marks the client as the speaker.
    if (SybaseClient::Session* session = SessionOf(connection)) session->Tell(text, 1, words, 0);
    return CS_SUCCEED;
}

// Passes on the severity and number of the server unchanged. Tell decides by the severity whether
// this is a failure or mere information.
CS_RETCODE OnServerMessage(CS_CONTEXT*, CS_CONNECTION* connection, CS_SERVERMSG* message) {
    const std::string words = Words(message->text, message->textlen);
    std::string text = FormatTemplate(
        "Server(%s) error or informational msg--->\r\nnumber(%d)  severity(%d)  state(%d)  line(%d)  status(%d)\r\n"
        "error or info: %s",
        Words(message->svrname, message->svrnlen), message->msgnumber, message->severity, message->state, message->line,
        message->status, words);
    const std::string procedure = Words(message->proc, message->proclen);
    if (!procedure.empty()) text += "\r\nprocedure: " + procedure + "\r\n";
    if (SybaseClient::Session* session = SessionOf(connection))
        session->Tell(text, message->severity, words, message->msgnumber);
    return CS_SUCCEED;
}

// Null when a message belongs to no connection, or when the connection has no user data yet; the
// callbacks then drop the message. The user data is the pointer to the Session itself, so a
// Session must stay at its address as long as its connection exists.
SybaseClient::Session* SessionOf(CS_CONNECTION* connection) {
    SybaseClient::Session* session = nullptr;
    CS_INT length = 0;
    const bool isKnown =
        connection && ct_con_props(connection, CS_GET, CS_USERDATA, &session, sizeof session, &length) == CS_SUCCEED;
    return isKnown && length > 0 ? session : nullptr;
}

// The older name counts only where the first one is not set.
std::optional<std::string> Setting(const char* name, const char* older) {
    const std::optional<std::string> value = GetVariable(name);
    return value ? value : GetVariable(older);
}

}  // namespace

// ---- Context

std::shared_ptr<ClientContext> ClientContext::Shared(const RunTrace& trace) {
    // The lock is held through SetUp, so two threads that come first together cannot set up two
    // contexts.
    static std::mutex lock;
    // Weak, so that the context ends with the last session that holds it and a later call sets up
    // a new one. A failed setup is not stored here, and the next call tries again.
    static std::weak_ptr<ClientContext> shared;
    const std::lock_guard guard(lock);
    std::shared_ptr<ClientContext> context = shared.lock();
    if (context) {
        trace.Line("Context previously initialized, using it");
    } else {
        context = std::make_shared<ClientContext>();
        if (!context->SetUp(trace)) {
            trace.Line("Database initialization failed");
            return nullptr;
        }
        shared = context;
    }
    // These lines are traced for a context that was already there, too.
    for (const char* done :
         {"Context initialization successful", "User data registration successful",
          "Minimum version level/features initialization successful",
          "Client msg/error handler registration successful", "Server msg/error handler registration successful"}) {
        trace.Line("%s", done);
    }
    return context;
}

// Traces what failed and leaves the cleaning up to the destructor, which copes with a context that
// got only part of the way.
bool ClientContext::SetUp(const RunTrace& trace) {
    const auto isDone = [&](CS_RETCODE code, const char* failure) {
        if (code != CS_SUCCEED) trace.Line("%s", failure);
        return code == CS_SUCCEED;
    };
    if (!isDone(cs_ctx_alloc(CS_VERSION_150, &context_), "Context initialization failed")) return false;
    // Remembered by itself, because ct_exit may follow only a ct_init that succeeded.
    isReady_ = isDone(ct_init(context_, CS_VERSION_150), "Minimum version level/features initialization failed");
    CS_INT loginTime = CS_INT(kLoginTime.count()), io = CS_SYNC_IO;
    // The chain stops at the first failure. Connections allocated from this context later inherit
    // both callbacks, so they are registered here once and not for each connection.
    const bool isSet =
        isReady_ &&
        isDone(ct_callback(context_, nullptr, CS_SET, CS_CLIENTMSG_CB, reinterpret_cast<CS_VOID*>(OnClientMessage)),
               "Client msg/error handler registration failed") &&
        isDone(ct_callback(context_, nullptr, CS_SET, CS_SERVERMSG_CB, reinterpret_cast<CS_VOID*>(OnServerMessage)),
               "Server msg/error handler registration failed") &&
        isDone(ct_config(context_, CS_SET, CS_LOGIN_TIMEOUT, &loginTime, CS_UNUSED, nullptr),
               "Client login timeout value setup failed") &&
        isDone(ct_config(context_, CS_SET, CS_NETIO, &io, CS_UNUSED, nullptr),
               "Failed to set network synchronous property");
    // Read once in the life of a context. A text that is no number gives 0, and Enter takes 0 or
    // less as no limit.
    if (const auto limit = Setting("VRX_SYBASE_CONN_LIMIT", "QUIL_SYBASE_CONN_LIMIT")) {
        limit_ = atoi(limit->c_str());
        trace.Line("Setting client number of connections to %d", limit_);
    }
    if (const auto charset = Setting("VRX_LOCALE_CHARSET", "QUIL_LOCALE_CHARSET")) {
        trace.Line("Found environment variable VRX_LOCALE_CHARSET=%s. It holds for cards; connections speak UTF-8",
                   *charset);
    }
    return isSet;
}

// The library has to be left before its context is dropped. No connection is left by then, since
// each Session holds the context until its own destructor has dropped the connection.
ClientContext::~ClientContext() {
    if (isReady_) ct_exit(context_, CS_UNUSED);
    if (context_) cs_ctx_drop(context_);
}

// The caller holds lock_. Locking it again here would block, as the mutex is not recursive.
void ClientContext::TraceCount(const RunTrace& trace) const {
    trace.Line("Current context environment:");
    trace.Line("# of tracked opened/active connections = %d", open_);
}

// Test and count happen under one lock, or two threads could both take the last place. With a
// limit of 3 and 3 open it refuses. Each true must be paired with one Leave, which Session
// remembers in isCounted.
bool ClientContext::Enter(const RunTrace& trace) {
    const std::lock_guard guard(lock_);
    if (limit_ > 0 && open_ >= limit_) return false;
    ++open_;
    TraceCount(trace);
    return true;
}

void ClientContext::Leave(const RunTrace& trace) {
    const std::lock_guard guard(lock_);
    --open_;
    TraceCount(trace);
}

// ---- Sessions

SybaseClient::Session::~Session() {
    // The command goes first, with whatever results are still pending, because it belongs to the
    // connection that is closed below.
    if (command) {
        ct_cancel(nullptr, command, CS_CANCEL_ALL);
        ct_cmd_drop(command);
    }
    // Only a timeout in Enter sets trace to null.
    const bool mayBeOpen = isOpen || !trace;  // a login that was given up can have succeeded
    // A plain close fails while results are pending or the link is broken; the forced one does not
    // talk to the server.
    if (mayBeOpen && ct_close(connection, CS_UNUSED) != CS_SUCCEED) ct_close(connection, CS_FORCE_CLOSE);
    if (connection) ct_con_drop(connection);
    // The place is given back after the connection is gone. A login that was given up therefore
    // counts against the limit until its thread lets go of the session. It has no trace any more,
    // so an empty one stands in.
    if (isCounted) context->Leave(trace ? *trace : RunTrace());
}

// Runs before the login, as these properties take effect with it. After a failure the connection
// stays allocated, and the destructor drops it.
int SybaseClient::Session::SetUp(const SybaseLogin& login) {
    if (ct_con_alloc(context->Handle(), &connection) != CS_SUCCEED) {
        trace->Line("Failed to allocate connection, perhaps insufficient memory.");
        return kNoConnection;
    }
    CS_INT packet = kPacketSize, protocol = CS_TDS_50;
    // The library copies the bytes of this variable, that is the pointer, so the variable itself
    // may end with the method.
    Session* self = this;
    const auto text = [](const std::string& value) { return const_cast<char*>(value.c_str()); };
    const std::string program = "VRX", charset = "UTF-8";
    // The size depends on the kind of value: CS_NULLTERM for texts, CS_UNUSED for integers, the
    // real size for the raw user data. The user data stands first, so that messages about the
    // later properties already find their session.
    const struct {
        CS_INT property;
        void* value;
        CS_INT size;
        const char* failure;
    } kProperties[] = {
        {CS_USERDATA, &self, sizeof self, "Failed to set trace file name as user data for connection."},
        {CS_USERNAME, text(login.user), CS_NULLTERM, "Failed to set user name for connection."},
        {CS_PASSWORD, text(login.password), CS_NULLTERM, "Failed to set user password for connection."},
        {CS_APPNAME, text(program), CS_NULLTERM, "Failed to set application name for connection."},
        {CS_PACKETSIZE, &packet, CS_UNUSED, "Failed to set network packet size for connection."},
        {CS_TDS_VERSION, &protocol, CS_UNUSED, "Failed to set the version of the protocol for connection."},
        {CS_CLIENTCHARSET, text(charset), CS_NULLTERM, "Failed to set the character set for connection."},
    };
    for (const auto& [property, value, size, failure] : kProperties) {
        if (ct_con_props(connection, CS_SET, property, value, size, nullptr) == CS_SUCCEED) continue;
        trace->Line("%s", failure);
        return kNoConnection;
    }
    return 0;
}

// ct_connect blocks, so it runs on a thread while this one waits and keeps calling Pump. The
// session comes as a shared pointer because the thread may need it long after this method has
// returned.
bool SybaseClient::Session::Enter(const std::shared_ptr<Session>& session, const SybaseLogin& login) {
    // Shared by both threads. The result is written before the event is set and read only after
    // the event was seen, so it needs no lock.
    struct Attempt {
        Event isOver;
        bool isOpen = false;
    };
    const auto attempt = std::make_shared<Attempt>();
    // Everything is captured by value. The server name is copied too, since the caller's login may
    // be gone when the thread uses it.
    Thread::Start([=, server = login.server] {
        attempt->isOpen = ct_connect(session->connection, const_cast<char*>(server.c_str()), CS_NULLTERM) == CS_SUCCEED;
        attempt->isOver.Set();
        return 0u;
    });
    // A time of zero or less stands for kLoginTime, which is ten seconds.
    const auto end = std::chrono::steady_clock::now() + (login.time.count() > 0 ? login.time : kLoginTime);
    constexpr std::chrono::milliseconds kStep(100);
    // Waits in steps of 100 ms with a Pump between them. When Pump returns false the login is
    // given up just as at the deadline.
    bool isOver = attempt->isOver.WaitFor(kStep);
    while (!isOver && Pump() && std::chrono::steady_clock::now() < end) isOver = attempt->isOver.WaitFor(kStep);
    if (isOver) {
        session->isOpen = attempt->isOpen;
        return session->isOpen;
    }
    // The login thread may be inside Tell at this moment. Once trace is null, Tell returns at
    // once, and the reason set here stays.
    const std::lock_guard guard(session->lock);
    session->trace->Line("Timed out : Server Connection Attempt aborted...");
    session->trace = nullptr;  // the thread keeps the session until the server speaks or goes
    session->worst = "The server does not answer.";
    return false;
}

// Traces a message and keeps the worst failure. Whatever the client says is a failure; of the
// server's messages only those with a severity above 10 are.
void SybaseClient::Session::Tell(const std::string& text, int severity, std::string_view words, int number) {
    const bool isServers = number != 0;
    constexpr int kInformation = 10;
    const std::lock_guard guard(lock);
    if (!trace) return;
    // This client message is kept out of the trace only; it still takes part in the ranking below.
    if (isServers || text.find("number(155)") == text.npos) trace->Line("%s", text);
    const bool isFailure = !isServers || severity > kInformation;
    // Lets Connect stop trying: a server that answered with a failure is not asked again.
    if (isServers && isFailure) isRefused = true;
    // Among equals the first one stays. After a client message with 1, a server failure with 14
    // takes its place, and a second one with 14 does not.
    if (!isFailure || severity <= worstSeverity) return;
    worstSeverity = severity;
    worst = words;
    worstNumber = number;
}

int SybaseClient::Connect(const SybaseLogin& login) {
    const std::shared_ptr<ClientContext> context = ClientContext::Shared(*trace_);
    if (!context) return kNoContext;
    // Counts the repetitions, not the tries: attempts = 2 gives up to three logins, 0 gives one.
    // Failures of SetUp return at once, since waiting would not mend them.
    for (int left = login.attempts;; --left) {
        // Each try needs a new Session, because a login that was given up may still be using the
        // old one. Replacing it here, before Enter is asked, normally closes the old connection
        // and frees its place.
        session_ = std::make_shared<Session>(context, *trace_);
        if (const int code = session_->SetUp(login)) return code;
        session_->isCounted = context->Enter(*trace_);
        // Reaching the limit is treated like a failed login, so it is tried again after the
        // interval; the reason is shown while waiting.
        if (!session_->isCounted) session_->worst = "As many sessions are open as VRX_SYBASE_CONN_LIMIT allows.";
        if (session_->isCounted && Session::Enter(session_, login)) break;
        trace_->Line("Connection dropped successfully");
        if (left <= 0 || session_->isRefused) return DB_CONNECT_FAILED;
        if (!WaitToRetry(login.interval, login.server + ": " + session_->worst)) return DB_CONNECT_FAILED;
    }
    if (ct_cmd_alloc(session_->connection, &session_->command) != CS_SUCCEED) {
        trace_->Line("Failed to allocate a corresponding cmd, perhaps insufficient memory.");
        return kNoConnection;
    }
    // Without this the server cuts texts and images at its own default size. A refusal is only
    // traced, and the session stays usable.
    CS_INT size = INT32_MAX;
    const bool isSet =
        ct_options(session_->connection, CS_SET, CS_OPT_TEXTSIZE, &size, sizeof size, nullptr) == CS_SUCCEED;
    if (isSet) {
        trace_->Line("Maximum possible text or image size is up to 2Gb");
    } else {
        trace_->Line("Warning: Setting Max text or image size to %d bytes failed.", size);
    }
    return 0;
}

// For an owner whose trace and listener are about to end. The session has its own pointer to the
// trace and must be switched too, under its lock, because callbacks read it. The static trace
// outlives them all.
void SybaseClient::Mute() {
    static const RunTrace nobody;
    trace_ = &nobody;
    stops_ = nullptr;
    if (!session_) return;
    const std::lock_guard guard(session_->lock);
    session_->trace = &nobody;
}

// Asks the library for its own record of the connection and sends nothing, so a broken link shows
// only after the library has noticed it. A missing command, as after a failed allocation in
// Cancel, counts as not alive.
bool SybaseClient::IsAlive() const {
    CS_INT status = 0;
    const bool isKnown =
        session_ && session_->isOpen && session_->command &&
        ct_con_props(session_->connection, CS_GET, CS_CON_STATUS, &status, CS_UNUSED, nullptr) == CS_SUCCEED;
    return isKnown && (status & CS_CONSTAT_CONNECTED) != 0 && (status & CS_CONSTAT_DEAD) == 0;
}

// Returns a copy, since a callback can change the text as soon as the lock is released. Empty when
// no failure was told since the last Send.
std::string SybaseClient::Why() const {
    if (!session_) return {};
    const std::lock_guard guard(session_->lock);
    return session_->worst;
}

// 0 also when the worst failure came from the client itself.
int SybaseClient::WhyNumber() const {
    if (!session_) return 0;
    const std::lock_guard guard(session_->lock);
    return session_->worstNumber;
}

// Needs the session that Connect made. One byte of the zeroed buffer is held back, so the name
// stays terminated; if the library refuses, it is empty.
std::string SybaseClient::ServerName() const {
    char name[256] = {};
    CS_INT length = 0;
    ct_con_props(session_->connection, CS_GET, CS_SERVERNAME, name, sizeof name - 1, &length);
    return name;
}

// Asks the context and not the connection, so this is the version of the client library, not of
// the server.
std::string SybaseClient::Version() const {
    char text[256] = {};
    CS_INT length = 0;
    ct_config(session_->context->Handle(), CS_GET, CS_VER_STRING, text, sizeof text - 1, &length);
    return text;
}

// 0 when the library does not tell.
long SybaseClient::PacketSize() const {
    CS_INT size = 0;
    ct_con_props(session_->connection, CS_GET, CS_PACKETSIZE, &size, CS_UNUSED, nullptr);
    return size;
}

}  // namespace weft::db

using namespace weft::db;

extern "C" {

// Nothing to prepare: the context is set up by the first Connect.
int32_t DBS_InitializeDBAdapter(void) {
    return 0;
}
// The handler that SetUp registers, under an exported name. The pointers must be to the library's
// own structures, as they are cast without a test.
int32_t DBS_ClientLibMsgErr_CB(void* context, void* connection, void* message) {
    return OnClientMessage(static_cast<CS_CONTEXT*>(context), static_cast<CS_CONNECTION*>(connection),
                           static_cast<CS_CLIENTMSG*>(message));
}
int32_t DBS_ServerMsgErr_CB(void* context, void* connection, void* message) {
    return OnServerMessage(static_cast<CS_CONTEXT*>(context), static_cast<CS_CONNECTION*>(connection),
                           static_cast<CS_SERVERMSG*>(message));
}
}
