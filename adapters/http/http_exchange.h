// From the data of a card or rule to the server's answer, along all redirects between them.
//
//     HttpExchange exchange{run, link, input, output};
//     if (!doHTTP(exchange)) ...                           // link.Failure() tells the refused reply, or what broke
//
// The answer is added to the output. A refused one is, too: its body often says why.
#pragma once

#include <atomic>
#include <cstdint>

#include "adapters/http/http_link.h"

namespace weft::http {

struct HttpExchange {
    HttpRun& run;
    HttpLink& link;
    CQpiStream& input;
    CQpiStream& output;
    int32_t listenTime = 0;                        ///< seconds that the server may hold the answer back
    const std::atomic<bool>* isStopped = nullptr;  ///< ends the wait for it
    int32_t lastCode = 0;                          ///< gets that of the last reply
};

/// False when there is no reply that counts as success; the link is closed then.
bool doHTTP(HttpExchange& exchange);

}  // namespace weft::http
