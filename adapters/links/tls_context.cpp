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

/// What of it the system does not give, else what is wrong in it: "mine.pem holds no certificate in PEM form."
std::string WhatIsWrong(const std::string& path, const char* inside) {
    const std::string name(SplitPath(std::string_view(path)).Name());
    const std::error_code error = FolderExists(path) ? std::error_code() : File(path, FileMode::Read).Error();
    if (error == std::errc::no_such_file_or_directory) return name + " is missing.";
    return name + (error ? " cannot be read: " + error.message() + "." : inside);
}

std::string WhatIsWrongWithKey(const std::string& path, bool hasPassword) {
    const std::string text = ReadTextFile(path).value_or("");
    const bool isLocked = text.find("ENCRYPTED") != text.npos, isKey = text.find("PRIVATE KEY-----") != text.npos;
    return WhatIsWrong(path, isLocked && hasPassword ? " does not open with this password."
                             : isLocked              ? " needs its password (-kpass)."
                             : isKey                 ? " is not the key of the certificate."
                                                     : " holds no private key in PEM form.");
}

}  // namespace

std::string TakeSslError() {
    std::array<char, 256> text{"unknown failure"};
    if (const unsigned long error = ERR_get_error()) ERR_error_string_n(error, text.data(), text.size());
    ERR_clear_error();
    return text.data();
}

TlsContext::TlsContext(const TlsSettings& settings, adapters::TraceLog& trace) {
    ERR_clear_error();
    std::string wrong = Prepare(settings);
    if (wrong.empty()) wrong = AddCertificate(settings);
    if (wrong.empty()) return;
    failure_ = "SSL init failed. " + wrong;
    trace.Print(adapters::TraceLevel::Error, "%s (%s)", failure_, TakeSslError());
}

std::string TlsContext::Prepare(const TlsSettings& settings) {
    if (!IsSpoken(settings.protocol)) return "SSL 2 and SSL 3 are not supported any more.";
    context_ = {SSL_CTX_new(TLS_client_method()), SSL_CTX_free};
    SSL_CTX* context = context_.get();
    if (!context) return "There is no context.";
    if (settings.protocol == TlsProtocol::TlsV1) SSL_CTX_set_min_proto_version(context, TLS1_VERSION);
    const std::string ciphers = TlsCiphers(settings.protocol, settings.strength);
    if (!ciphers.empty() && !SSL_CTX_set_cipher_list(context, ciphers.c_str()))
        return "There are no such ciphers: " + ciphers;

    SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
    // A server's own certificate may stand for its authority.
    X509_VERIFY_PARAM_set_flags(SSL_CTX_get0_param(context), X509_V_FLAG_PARTIAL_CHAIN);
    const std::string authorities = ResolvePath(settings.authorities);
    if (settings.authorities.empty()) {
        SSL_CTX_set_default_verify_paths(context);
    } else if (!(FolderExists(authorities) ? SSL_CTX_load_verify_dir(context, authorities.c_str())
                                           : SSL_CTX_load_verify_file(context, authorities.c_str()))) {
        return WhatIsWrong(authorities, " holds no certificates in PEM form.");
    }

    // Many end without a goodbye. Whoever reads knows by other means whether all has come.
    SSL_CTX_set_options(context, SSL_OP_IGNORE_UNEXPECTED_EOF);
    constexpr size_t kReadAhead = 64 * 1024;
    SSL_CTX_set_read_ahead(context, 1);
    SSL_CTX_set_default_read_buffer_len(context, kReadAhead);
    return {};
}

std::string TlsContext::AddCertificate(const TlsSettings& settings) {
    if (settings.certificate.empty()) return {};
    password_ = settings.keyPassword.empty() ? settings.certificatePassword : settings.keyPassword;
    SSL_CTX_set_default_passwd_cb(context_.get(), GivePassword);
    SSL_CTX_set_default_passwd_cb_userdata(context_.get(), &password_);
    const std::string certificate = ResolvePath(settings.certificate);
    const std::string key = settings.key.empty() ? certificate : ResolvePath(settings.key);
    if (SSL_CTX_use_certificate_chain_file(context_.get(), certificate.c_str()) != 1)
        return WhatIsWrong(certificate, " holds no certificate in PEM form.");
    if (SSL_CTX_use_PrivateKey_file(context_.get(), key.c_str(), SSL_FILETYPE_PEM) != 1)
        return WhatIsWrongWithKey(key, !password_.empty());
    return {};
}

}  // namespace weft::links
