#include "adapters/links/tls_context.h"

#include <openssl/err.h>
#include <openssl/ssl.h>

#include <algorithm>
#include <array>

#include "host/files.h"

namespace weft::links {
namespace {

/// In place of OpenSSL's own function, which asks at the terminal.
int GivePassword(char* target, int size, int, void* password) {
    const auto& text = *static_cast<const std::string*>(password);
    if (text.empty() || text.size() > static_cast<size_t>(size)) return -1;
    std::ranges::copy(text, target);
    return static_cast<int>(text.size());
}

bool Fail(std::string& failure, const std::string& what) {
    failure = what + ": " + TakeSslError();
    return false;
}

}  // namespace

std::string TakeSslError() {
    std::array<char, 256> text{"unknown failure"};
    if (const unsigned long error = ERR_get_error()) ERR_error_string_n(error, text.data(), text.size());
    ERR_clear_error();
    return text.data();
}

TlsContext::TlsContext(const TlsSettings& settings, adapters::TraceLog& trace) {
    std::string failure;
    isReady_ = Prepare(settings, failure) && AddCertificate(settings, failure);
    if (!isReady_) trace.Print(adapters::TraceLevel::Error, "SSL init failed: %s", failure);
}

bool TlsContext::Prepare(const TlsSettings& settings, std::string& failure) {
    ERR_clear_error();
    if (!IsSpoken(settings.protocol)) {
        failure = "SSL 2 and SSL 3 are not supported any more.";
        return false;
    }
    context_ = {SSL_CTX_new(TLS_client_method()), SSL_CTX_free};
    SSL_CTX* context = context_.get();
    if (!context) return Fail(failure, "no context");
    if (settings.protocol == TlsProtocol::TlsV1) SSL_CTX_set_min_proto_version(context, TLS1_VERSION);
    const std::string ciphers = TlsCiphers(settings.protocol, settings.strength);
    if (!ciphers.empty() && !SSL_CTX_set_cipher_list(context, ciphers.c_str())) return Fail(failure, ciphers);

    SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
    // A server's own certificate may stand for its authority.
    X509_VERIFY_PARAM_set_flags(SSL_CTX_get0_param(context), X509_V_FLAG_PARTIAL_CHAIN);
    const std::string authorities = ResolvePath(settings.authorities);
    if (settings.authorities.empty()) {
        SSL_CTX_set_default_verify_paths(context);
    } else if (!(FolderExists(authorities) ? SSL_CTX_load_verify_dir(context, authorities.c_str())
                                           : SSL_CTX_load_verify_file(context, authorities.c_str()))) {
        return Fail(failure, settings.authorities);
    }

    // Many end without a goodbye. Whoever reads knows by other means whether all has come.
    SSL_CTX_set_options(context, SSL_OP_IGNORE_UNEXPECTED_EOF);
    constexpr size_t kReadAhead = 64 * 1024;
    SSL_CTX_set_read_ahead(context, 1);
    SSL_CTX_set_default_read_buffer_len(context, kReadAhead);
    return true;
}

bool TlsContext::AddCertificate(const TlsSettings& settings, std::string& failure) {
    if (settings.certificate.empty()) return true;
    password_ = settings.keyPassword.empty() ? settings.certificatePassword : settings.keyPassword;
    SSL_CTX_set_default_passwd_cb(context_.get(), GivePassword);
    SSL_CTX_set_default_passwd_cb_userdata(context_.get(), &password_);
    const std::string& key = settings.key.empty() ? settings.certificate : settings.key;
    if (SSL_CTX_use_certificate_chain_file(context_.get(), ResolvePath(settings.certificate).c_str()) != 1)
        return Fail(failure, settings.certificate);
    if (SSL_CTX_use_PrivateKey_file(context_.get(), ResolvePath(key).c_str(), SSL_FILETYPE_PEM) != 1)
        return Fail(failure, key);
    return true;
}

}  // namespace weft::links
