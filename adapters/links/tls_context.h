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
    /// False when the settings cannot be fulfilled. The trace tells more than Failure().
    TlsContext(const TlsSettings& settings, adapters::TraceLog& trace);
    TlsContext(const TlsContext&) = delete;

    explicit operator bool() const { return failure_.empty(); }
    /// What users hear: "SSL init failed. mine.pem is missing."
    const std::string& Failure() const { return failure_; }
    /// As OpenSSL knows it.
    ssl_ctx_st* Native() const { return context_.get(); }

  private:
    /// These answer what is wrong, or nothing.
    std::string Prepare(const TlsSettings& settings);
    std::string AddCertificate(const TlsSettings& settings);

    std::shared_ptr<ssl_ctx_st> context_;
    std::string password_;  ///< of our key
    std::string failure_;
};

/// The oldest failure that OpenSSL noted in this thread; it forgets them all.
std::string TakeSslError();

}  // namespace weft::links
