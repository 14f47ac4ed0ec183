// A card's command may name a second adapter, which encodes, decodes or transports the data:
//
//     -url ftp://host/orders.pgp -DECODE PGP(-symmetric -passphrase ...)       what FTP gets, PGP decodes
//     -recipient Ann -TRANSPORT HTTP(-url http://host/in)                       a PGP card, sent by HTTP
//     -url http://host/ask -ENCODE -DECODE PGP(...)                             a rule's GET: request and answer
//
// With -TRANSPORT it is the card's adapter that encodes and decodes. Where -ENCODE or -DECODE stands beside it, the
// second adapter does that by itself, with what it sends or has received.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "formats/flags.h"
#include "resources/resourcehub/adapter_objects.h"

namespace weft::resources {

enum class ChainRole : uint8_t { Encode = 1, Decode = 2, Transport = 4 };

struct ChainedCommand {
    std::string rest;  ///< the card's own command
    Flags<ChainRole> roles;
    std::string adapter, command;  ///< of the second adapter
};

/// Throws a text for the thread's last error when an option is followed by something else than NAME(COMMAND). An option
/// that stands alone belongs to the adapter itself.
std::optional<ChainedCommand> ReadChainedCommand(const std::string& command);

/// A further card of the same map, with an adapter and a command of its own.
class ChainedCard {
  public:
    /// Throws a text as above.
    ChainedCard(QPIOBJ* firstAdapter, const ChainedCommand& chained);
    ChainedCard(const ChainedCard&) = delete;
    ~ChainedCard();

    const Flags<ChainRole> roles;
    AdapterRecord& Adapter() const { return *adapter_; }

  private:
    std::unique_ptr<CARDINFO> record_;
    QPIOBJ *map_ = nullptr, *card_ = nullptr;
    std::shared_ptr<AdapterRecord> adapter_;
};

}  // namespace weft::resources
