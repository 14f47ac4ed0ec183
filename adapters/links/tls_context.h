// The certificates and rules of encrypted links.
#pragma once

#include <memory>
#include <string>

#include "adapters/common/trace_log.h"
#include "adapters/links/tls_settings.h"

struct ssl_ctx_st;

namespace weft::links {

class TlsContext {
  public:
    /// False when the settings cannot be fulfilled; the trace tells why.
    TlsContext(const TlsSettings& settings, adapters::TraceLog& trace);
    TlsContext(const TlsContext&) = delete;

    explicit operator bool() const { return isReady_; }
    /// As OpenSSL knows it.
    ssl_ctx_st* Native() const { return context_.get(); }

  private:
    bool Prepare(const TlsSettings& settings, std::string& failure);
    bool AddCertificate(const TlsSettings& settings, std::string& failure);

    std::shared_ptr<ssl_ctx_st> context_;
    std::string password_;  ///< of our key
    bool isReady_ = false;
};

/// The oldest failure that OpenSSL noted in this thread; it forgets them all.
std::string TakeSslError();

}  // namespace weft::links
