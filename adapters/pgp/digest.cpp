#include "adapters/pgp/digest.h"

#include <openssl/evp.h>

namespace weft::pgp {

Digest::Digest(const std::string& algorithm) : context_(EVP_MD_CTX_new()) {
    const EVP_MD* kind = EVP_get_digestbyname(algorithm.c_str());
    isSound_ = context_ && kind && EVP_DigestInit_ex(context_, kind, nullptr) == 1;
}

Digest::~Digest() {
    EVP_MD_CTX_free(context_);
}

void Digest::Add(std::string_view piece) {
    isSound_ = isSound_ && EVP_DigestUpdate(context_, piece.data(), piece.size()) == 1;
}

std::string Digest::End() {
    unsigned char bytes[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    if (!isSound_ || EVP_DigestFinal_ex(context_, bytes, &length) != 1) return {};
    return std::string(reinterpret_cast<char*>(bytes), length);
}

}  // namespace weft::pgp
