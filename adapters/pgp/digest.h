// MD5 and SHA-1 digests of data that come piece by piece.
#pragma once

#include <memory>
#include <string>
#include <string_view>

struct evp_md_ctx_st;

namespace weft::pgp {

class Digest {
  public:
    /// "MD5" or "SHA1", in any case.
    explicit Digest(const std::string& algorithm);
    ~Digest();
    void Add(std::string_view piece);
    /// The raw bytes; empty when the algorithm cannot be had.
    std::string End();

  private:
    evp_md_ctx_st* context_;
    bool isSound_;
};

}  // namespace weft::pgp
