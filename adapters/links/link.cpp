#include "adapters/links/link.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <climits>

#include "host/notices.h"
#include "host/texts.h"

namespace weft::links {
namespace {

using adapters::TraceLevel;
using adapters::TraceLog;

constexpr const char* kTimeout = "Operation has timed out.";

/// Calls `wait`, which tells whether it has ended, with short times until the long one is over. False when the program
/// is to end meanwhile.
template <class Wait>
bool WaitInSteps(SocketLimit limit, Wait wait) {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds kStep(250);
    const Clock::time_point end = limit ? Clock::now() + *limit : Clock::time_point::max();
    while (!wait(std::min(limit.value_or(kStep), kStep)) && Clock::now() < end)
        if (!Pump()) return false;
    return true;
}

/// A socket that waits as long as its limit allows and the program goes on. OpenSSL reads and writes through it, too.
struct Wire {
    Socket socket;
    std::string peer;
    SocketLimit limit;
    const Patience* patience = nullptr;  ///< of several waits together
    bool isAtEnd = false, isStopped = false;
    std::error_code fault;  ///< of the last bytes, unless they moved: the socket keeps that of a step before
    std::chrono::steady_clock::time_point lastAsked = std::chrono::steady_clock::now();

    /// A peer that never stops leaves no pause in which the program would be asked.
    bool GoesOn() {
        constexpr std::chrono::milliseconds kRarely(250);
        const auto now = std::chrono::steady_clock::now();
        if (now - lastAsked < kRarely) return true;
        lastAsked = now;
        return Pump();
    }

    /// Moves the next bytes.
    template <class Move>
    std::optional<size_t> InSteps(Move move) {
        std::optional<size_t> moved;
        fault = {};
        isStopped = !GoesOn();
        if (!isStopped && patience && patience->IsOver()) fault = std::make_error_code(std::errc::timed_out);
        if (isStopped || fault) return moved;
        SilenceWatch silence(peer);
        isStopped = !WaitInSteps(patience ? patience->Left() : limit, [&](SocketLimit step) {
            moved = move(step);
            silence.GoesOn();
            return moved || socket.Error() != std::errc::timed_out;
        });
        if (!moved) fault = socket.Error();
        return moved;
    }

    std::optional<size_t> Receive(void* target, size_t size) {
        return InSteps([&](SocketLimit step) { return socket.Read(target, size, step); });
    }
    bool Send(std::string_view data) {
        while (!data.empty()) {
            const std::optional<size_t> sent = InSteps([&](SocketLimit step) { return socket.WriteSome(data, step); });
            if (!sent) return false;
            data.remove_prefix(*sent);
        }
        return true;
    }

    static Wire& Of(BIO* bio) { return *static_cast<Wire*>(BIO_get_data(bio)); }
    static int Read(BIO* bio, char* target, int size) {
        const std::optional<size_t> got = Of(bio).Receive(target, static_cast<size_t>(size));
        Of(bio).isAtEnd = got == 0;
        return got ? int(*got) : -1;
    }
    static int Write(BIO* bio, const char* data, int size) {
        return Of(bio).Send({data, static_cast<size_t>(size)}) ? size : -1;
    }
    static long Control(BIO* bio, int command, long, void*) {
        if (command == BIO_CTRL_EOF) return Of(bio).isAtEnd;
        return command == BIO_CTRL_FLUSH;
    }
};

BIO* NewBio(Wire& wire) {
    static const std::unique_ptr<BIO_METHOD, void (*)(BIO_METHOD*)> method = [] {
        BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "link");
        BIO_meth_set_read(made, &Wire::Read);
        BIO_meth_set_write(made, &Wire::Write);
        BIO_meth_set_ctrl(made, &Wire::Control);
        return std::unique_ptr<BIO_METHOD, void (*)(BIO_METHOD*)>(made, BIO_meth_free);
    }();
    BIO* bio = BIO_new(method.get());
    BIO_set_data(bio, &wire);
    BIO_set_init(bio, 1);
    return bio;
}

bool IsAddress(const std::string& host) {
    const std::unique_ptr<ASN1_OCTET_STRING, void (*)(ASN1_OCTET_STRING*)> bytes(a2i_IPADDRESS(host.c_str()),
                                                                                 ASN1_OCTET_STRING_free);
    ERR_clear_error();
    return bytes != nullptr;
}

void ExpectHost(SSL* ssl, const std::string& host) {
    if (IsAddress(host)) {
        X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(ssl), host.c_str());
        return;
    }
    SSL_set1_host(ssl, host.c_str());
    SSL_set_tlsext_host_name(ssl, host.c_str());
}

void TraceTls(const SSL* ssl, TraceLog& trace) {
    std::array<char, 1024> subject{};
    const X509* certificate = SSL_get0_peer_certificate(ssl);
    if (certificate) X509_NAME_oneline(X509_get_subject_name(certificate), subject.data(), subject.size());
    trace.Print(TraceLevel::Detail, "Certificate: %s", subject.data());
    trace.Print(TraceLevel::Detail, "Method: %s", SSL_get_version(ssl));
    trace.Print(TraceLevel::Detail, "Cipher: %s", SSL_get_cipher_name(ssl));
}

}  // namespace

void WaitFor(std::vector<SocketPlace>& places, SocketLimit limit) {
    SocketWaiter waiter;
    WaitInSteps(limit, [&](SocketLimit step) {
        waiter.Wait(places, step);
        return std::ranges::any_of(places, [](const SocketPlace& place) { return place.canRead || place.canWrite; });
    });
}

void TraceTimeout(TraceLog& trace, SocketLimit limit) {
    using std::chrono::seconds;
    trace.Write(TraceLevel::Error, kTimeout);
    trace.Print(TraceLevel::Error, "   Timeout in seconds: %d.",
                std::chrono::duration_cast<seconds>(limit.value_or(seconds(-1))).count());
}

struct Link::State : Wire {
    std::unique_ptr<SSL, void (*)(SSL*)> ssl{nullptr, SSL_free};
    std::error_code error;
    std::string refusal;  ///< the other side's, or OpenSSL's, when the bytes moved
    uint64_t offered = 0;

    void Note() {
        refusal = fault || ERR_peek_error() == 0 ? std::string() : TakeSslError();
        error = fault ? fault : std::make_error_code(std::errc::protocol_error);
        if (isStopped) error = std::make_error_code(std::errc::operation_canceled);
    }
};

Link::Link(Socket socket, std::string peer) : state_(std::make_unique<State>()) {
    state_->socket = std::move(socket);
    state_->peer = std::move(peer);
}
Link::Link(Link&& other) noexcept = default;
Link& Link::operator=(Link&& other) noexcept = default;
Link::~Link() = default;

Link::operator bool() const {
    return static_cast<bool>(state_->socket);
}

void Link::SetLimit(SocketLimit limit) {
    state_->limit = limit;
}

SocketLimit Link::Limit() const {
    return state_->limit;
}

Link::OneWait::OneWait(Link& link, int part)
    : state_(*link.state_), patience_(state_.limit ? SocketLimit(*state_.limit / part) : std::nullopt) {
    state_.patience = &patience_;
}
Link::OneWait::~OneWait() {
    state_.patience = nullptr;
}

bool Link::StartTls(const TlsContext& tls, const std::string& host, TraceLog& trace, const Link* earlier,
                    std::string* failure) {
    ERR_clear_error();
    state_->ssl.reset(SSL_new(tls.Native()));
    SSL* ssl = state_->ssl.get();
    if (!ssl) return false;
    BIO* bio = NewBio(*state_);
    SSL_set_bio(ssl, bio, bio);
    ExpectHost(ssl, host);
    const OneWait handshake(*this);
    if (earlier && earlier->IsEncrypted()) {
        SSL_SESSION* keys = SSL_get1_session(earlier->state_->ssl.get());
        SSL_set_session(ssl, keys);
        SSL_SESSION_free(keys);
    }
    if (SSL_connect(ssl) == 1) {
        TraceTls(ssl, trace);
        return true;
    }
    const long refusal = SSL_get_verify_result(ssl);
    std::string reason = refusal == X509_V_OK ? TakeSslError() : X509_verify_cert_error_string(refusal);
    if (refusal == X509_V_OK && state_->fault) reason = state_->fault.message();
    const char* text =
        refusal == X509_V_OK ? "The SSL handshake with '%s' failed: %s." : "The certificate of '%s' was refused: %s.";
    const std::string whole = state_->isStopped ? kWaitEnded : FormatTemplate(text, host, reason);
    trace.Write(TraceLevel::Error, whole);
    if (failure) *failure = whole;
    ERR_clear_error();
    Close();
    return false;
}

bool Link::IsEncrypted() const {
    return state_->ssl != nullptr;
}

std::optional<size_t> Link::Read(void* target, size_t size) {
    if (!state_->ssl) {
        const std::optional<size_t> got = state_->Receive(target, size);
        if (!got) state_->Note();
        return got;
    }
    ERR_clear_error();
    const int got = SSL_read(state_->ssl.get(), target, static_cast<int>(std::min<size_t>(size, INT_MAX)));
    if (got > 0) return static_cast<size_t>(got);
    if (SSL_get_error(state_->ssl.get(), got) == SSL_ERROR_ZERO_RETURN) return 0;
    state_->Note();
    return std::nullopt;
}

bool Link::Write(std::string_view data) {
    bool isSent = true;
    state_->offered += data.size();
    if (!state_->ssl) isSent = state_->Send(data);
    while (state_->ssl && isSent && !data.empty()) {
        ERR_clear_error();
        const int sent =
            SSL_write(state_->ssl.get(), data.data(), static_cast<int>(std::min<size_t>(data.size(), INT_MAX)));
        isSent = sent > 0;
        if (isSent) data.remove_prefix(static_cast<size_t>(sent));
    }
    if (!isSent) state_->Note();
    return isSent;
}

uint64_t Link::Offered() const {
    return state_->offered;
}

std::error_code Link::Error() const {
    return state_->error;
}

std::string Link::ErrorText() const {
    if (state_->error == std::errc::timed_out) return kTimeout;
    if (state_->error == std::errc::operation_canceled) return kWaitEnded;
    return "The connection failed: " + (state_->refusal.empty() ? state_->error.message() : state_->refusal) + ".";
}

void Link::TraceError(TraceLog& trace) const {
    if (state_->error == std::errc::timed_out) return TraceTimeout(trace, state_->limit);
    trace.Write(TraceLevel::Error, ErrorText());
}

void Link::Finish() {
    using namespace std::chrono_literals;
    if (*this && state_->ssl) {
        SSL_shutdown(state_->ssl.get());
        state_->socket.FinishWriting();
        // Closing while keys of the server lie unread here would reset the connection, and what we sent might be lost.
        state_->limit = std::min(state_->limit.value_or(10s), std::chrono::milliseconds(10s));
        const OneWait goodbye(*this);
        std::array<char, 4096> rest;
        while (state_->Receive(rest.data(), rest.size()).value_or(0) > 0) {
        }
    }
    Close();
}

void Link::Close() {
    if (!*this) return;
    state_->patience = nullptr;
    state_->limit = std::chrono::milliseconds(0);  // who does not listen misses the goodbye
    if (state_->ssl) SSL_shutdown(state_->ssl.get());
    ERR_clear_error();
    state_->ssl.reset();
    state_->socket.Close();
}

const Socket& Link::GetSocket() const {
    return state_->socket;
}

}  // namespace weft::links
