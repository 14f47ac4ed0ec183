// S/MIME for the data of other adapters: what goes out is signed, what comes in is checked and decrypted.
//
//     -cert anna.pem -pkey anna.key -kpass secret     signs, or decrypts what was sent to anna
//     -ca partners.pem                                the signers that are trusted; without it those of the system
//
// The options are those of the adapter whose command holds them.

#include <openssl/cms.h>
#include <openssl/err.h>
#include <openssl/pem.h>

#include <array>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "adapters/common/options.h"
#include "formats/calls/exit_param.h"
#include "host/blocks.h"
#include "host/call_messages.h"
#include "host/export.h"
#include "host/files.h"
#include "host/remarks.h"

namespace {

using namespace weft;

struct OpenSslFree {
    void operator()(BIO* object) const { BIO_free_all(object); }
    void operator()(CMS_ContentInfo* object) const { CMS_ContentInfo_free(object); }
    void operator()(X509* object) const { X509_free(object); }
    void operator()(X509_STORE* object) const { X509_STORE_free(object); }
    void operator()(EVP_PKEY* object) const { EVP_PKEY_free(object); }
};
template <class Object>
using Own = std::unique_ptr<Object, OpenSslFree>;

/// Why the data were not converted.
struct Failure {
    std::string text;
};

/// Of OpenSSL's last error. What was added to that says more: "Verify error: certificate has expired".
std::string Reason() {
    const char* details = nullptr;
    int flags = 0;
    const unsigned long error = ERR_peek_last_error_data(&details, &flags);
    if (error == 0) return {};
    if ((flags & ERR_TXT_STRING) && *details) return details;
    std::array<char, 256> text{};
    ERR_error_string_n(error, text.data(), text.size());
    return text.data();
}

[[noreturn]] void Fail(std::string_view what) {
    const std::string reason = Reason();
    throw Failure{std::string(what) + (reason.empty() ? "" : ": ") + reason};
}

/// In place of OpenSSL's own function, which asks at the terminal.
int GivePassword(char* target, int size, int, void* password) {
    const auto& text = *static_cast<const std::string*>(password);
    return text.empty() ? -1 : static_cast<int>(CopyText(target, static_cast<size_t>(size), text));
}

/// All that a file has: the first one is its owner's, those behind are of whoever signed the one before.
std::vector<Own<X509>> ReadCertificates(const std::string& path) {
    std::vector<Own<X509>> certificates;
    const Own<BIO> file(BIO_new_file(path.c_str(), "r"));
    while (file) {
        Own<X509> next(PEM_read_bio_X509(file.get(), nullptr, nullptr, nullptr));
        if (!next) break;
        certificates.push_back(std::move(next));
    }
    if (!certificates.empty()) ERR_clear_error();  // the file's end is one
    return certificates;
}

struct Keys {
    explicit Keys(const EXITPARAM& call) {
        std::string own, key, password, keyPassword;
        const std::vector<adapters::OptionEntry> options = {{.name = "-ca", .value = &authorities},
                                                            {.name = "-cert", .value = &own},
                                                            {.name = "-cpass", .value = &password},
                                                            {.name = "-pkey", .value = &key},
                                                            {.name = "-kpass", .value = &keyPassword}};
        adapters::ParseOptions(TextView(call.lpszCmdLine), options);
        const std::string_view folder = SplitPath(TextView(call.lpszMapDirectory)).folder;
        const auto pathOf = [&](const std::string& name) { return ResolvePath(AbsolutePath(name, folder)); };
        if (!authorities.empty()) authorities = pathOf(authorities);
        if (own.empty()) return;
        certificates = ReadCertificates(pathOf(own));
        const Own<BIO> keyFile(BIO_new_file(pathOf(key.empty() ? own : key).c_str(), "r"));
        std::string& secret = keyPassword.empty() ? password : keyPassword;
        if (keyFile) privateKey.reset(PEM_read_bio_PrivateKey(keyFile.get(), nullptr, GivePassword, &secret));
        if (certificates.empty() || !privateKey) Fail("The certificate or its key cannot be read");
    }

    X509* Certificate() const { return certificates.empty() ? nullptr : certificates[0].get(); }

    std::string authorities;
    std::vector<Own<X509>> certificates;  ///< our own one, and those of its issuers, which the partner may not have
    Own<EVP_PKEY> privateKey;
};

Own<BIO> NewMemory() {
    return Own<BIO>(BIO_new(BIO_s_mem()));
}

Own<BIO> Sign(BIO* data, const Keys& keys) {
    if (!keys.Certificate()) Fail("Signing needs a certificate (-cert)");
    if (X509_cmp_current_time(X509_get0_notAfter(keys.Certificate())) < 0)
        TellRemark("The certificate that signs has expired", "others will refuse it");
    const Own<CMS_ContentInfo> message(CMS_sign(keys.Certificate(), keys.privateKey.get(), nullptr, data, CMS_BINARY));
    for (size_t i = 1; message && i < keys.certificates.size(); ++i)
        CMS_add1_cert(message.get(), keys.certificates[i].get());
    Own<BIO> result = NewMemory();
    if (!message || !SMIME_write_CMS(result.get(), message.get(), nullptr, CMS_BINARY | CMS_CRLFEOL))
        Fail("The data were not signed");
    return result;
}

struct Mail {
    Own<CMS_ContentInfo> message;
    Own<BIO> content;  ///< of a signature that stands beside its data
};

enum class LineEnds { CrLf = 0, AsTheyStand = CMS_BINARY };

Mail Read(BIO* data, LineEnds lineEnds) {
    char* start = nullptr;
    const long size = BIO_get_mem_data(data, &start);
    const Own<BIO> copy(BIO_new_mem_buf(start, static_cast<int>(size)));
    BIO* content = nullptr;
    Own<CMS_ContentInfo> message(SMIME_read_CMS_ex(copy.get(), static_cast<int>(lineEnds), &content, nullptr));
    return {std::move(message), Own<BIO>(content)};
}

/// The data that the signature stands for; null when it does not.
Own<BIO> Verify(const Mail& mail, const Keys& keys) {
    const Own<X509_STORE> trusted(X509_STORE_new());
    // The signer's own certificate may be the trusted one.
    X509_STORE_set_flags(trusted.get(), X509_V_FLAG_PARTIAL_CHAIN);
    const char* place = keys.authorities.c_str();
    if (keys.authorities.empty()) {
        X509_STORE_set_default_paths(trusted.get());
    } else if (!(FolderExists(keys.authorities) ? X509_STORE_load_path(trusted.get(), place)
                                                : X509_STORE_load_file(trusted.get(), place))) {
        Fail("The trusted certificates cannot be read");
    }
    Own<BIO> result = NewMemory();
    const int isRight =
        CMS_verify(mail.message.get(), nullptr, trusted.get(), mail.content.get(), result.get(), CMS_BINARY);
    return isRight == 1 ? std::move(result) : nullptr;
}

Own<BIO> Decrypt(CMS_ContentInfo* message, const Keys& keys) {
    if (!keys.Certificate()) Fail("Encrypted data need a certificate and its key (-cert, -pkey)");
    Own<BIO> result = NewMemory();
    if (CMS_decrypt(message, keys.privateKey.get(), keys.Certificate(), nullptr, result.get(), 0) != 1)
        Fail("The data were not decrypted");
    return result;
}

/// Encrypted data are often signed within, and some are signed once more.
Own<BIO> Open(Own<BIO> data, const Keys& keys) {
    constexpr int kDeepest = 4;
    bool isVerified = false;
    for (int depth = 0; depth < kDeepest; ++depth) {
        const Mail mail = Read(data.get(), LineEnds::CrLf);
        if (!mail.message && depth == 0) Fail("These are no S/MIME data");
        if (!mail.message) break;
        const int kind = OBJ_obj2nid(CMS_get0_type(mail.message.get()));
        const bool isForUs = kind == NID_pkcs7_enveloped && keys.Certificate();
        if (isVerified && !isForUs) break;  // it is what was sent
        if (kind == NID_id_smime_ct_authEnvelopedData)
            Fail("These S/MIME data are authEnvelopedData (AES-GCM), which is not read here");
        if (kind != NID_pkcs7_signed && kind != NID_pkcs7_enveloped) Fail("These S/MIME data are of an unknown kind");
        if (kind == NID_pkcs7_enveloped) {
            data = Decrypt(mail.message.get(), keys);
            isVerified = false;
            continue;
        }
        // A text is signed with CR LF at the end of each line, other data as they stand. Nothing tells which it was.
        Own<BIO> signedData = Verify(mail, keys);
        if (!signedData) signedData = Verify(Read(data.get(), LineEnds::AsTheyStand), keys);
        if (!signedData) Fail("The signature was refused");
        data = std::move(signedData);
        isVerified = true;
    }
    return data;
}

template <class Work>
int32_t Convert(EXITPARAM* call, Work work) {
    if (!call) return 0;
    ERR_clear_error();
    call->nReturn = 0;
    CopyText(call->szErrMsg, sizeof call->szErrMsg, "OK");
    try {
        const Keys keys(*call);
        if (call->dwToLen > INT32_MAX) Fail("The data are too long");
        const Own<BIO> result =
            work(Own<BIO>(BIO_new_mem_buf(call->lpDataToApp, static_cast<int>(call->dwToLen))), keys);
        char* start = nullptr;
        const long size = BIO_get_mem_data(result.get(), &start);
        call->lpDataFromApp = Block::CopyOf(start, static_cast<size_t>(size)).Release();
        call->dwFromLen = static_cast<uint32_t>(size);
    } catch (const Failure& failure) {
        call->nReturn = -1;
        SetMessage(call->szErrMsg, failure.text);
    } catch (const std::bad_alloc&) {
        call->nReturn = -1;
        CopyText(call->szErrMsg, sizeof call->szErrMsg, "There is too little memory for S/MIME");
    }
    ERR_clear_error();
    return call->nReturn;
}

}  // namespace

extern "C" {

WEFT_EXPORT int32_t EncodeSMIMEData(EXITPARAM* call) {
    return Convert(call, [](Own<BIO> data, const Keys& keys) { return Sign(data.get(), keys); });
}

WEFT_EXPORT int32_t DecodeSMIMEData(EXITPARAM* call) {
    return Convert(call, Open);
}
}
