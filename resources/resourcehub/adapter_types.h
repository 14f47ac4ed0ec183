// Loaded adapter plug-ins. One that makes its own adapter objects is driven through them; one of the old form through a
// bridge that makes the objects for it (old_adapters.h).
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "formats/adapters.h"
#include "host/libraries.h"
#include "platform/adapters.h"

namespace weft::resources {

class Hub;

/// A plug-in, from its start to its end. The library itself stays loaded.
class AdapterType {
  public:
    AdapterType(uint16_t id, std::string name, const QPI_ADAPTER_CONFIG& config, bool isJava);
    AdapterType(const AdapterType&) = delete;
    virtual ~AdapterType() = default;

    uint16_t Id() const { return id_; }
    /// The short name, for example "HTTP".
    const std::string& Name() const { return name_; }
    /// The machine of Java catches faults itself.
    bool IsGuarded() const { return !isJava_; }
    bool HasTransactions() const { return config_.TransMode != QPI_NO_TRANSACTIONS; }
    bool Listens() const { return config_.Listener != 0; }
    /// What it gets are messages, which may be counted and waited for; of a database it is rows.
    bool GetsMessages() const { return Listens() && id_ != CARD_ADAPTER_DATABASE; }
    /// One listen may serve several adapters.
    bool ListensTogether() const { return config_.CombinedListen != nullptr; }

    /// Its plug-in asks for transactions or blocks of listeners, which have no effect here.
    bool HasIgnoredSettings() const { return config_.ListenerTrans != 0 || config_.ListenerBlocks != 0; }

    // Each answers a result code.
    virtual int Start() = 0;
    virtual int CreateAdapter(QPIOBJ*& adapter, QPIOBJ* card) = 0;
    virtual int DestroyAdapter(QPIOBJ* adapter) = 0;
    virtual int CreateConnection(QPIOBJ*& connection) = 0;
    virtual int DestroyConnection(QPIOBJ* connection) = 0;
    virtual int Get(QPIOBJ* adapter, QPIOBJ* connection, bool isBurst) = 0;
    virtual int Put(QPIOBJ* adapter, QPIOBJ* connection, bool isBurst) = 0;
    /// Whether the adapter's last call left something to settle.
    virtual bool IsOpen(QPIOBJ* adapter) const = 0;
    virtual int CombinedListen(QPIOBJ* adapters, QPIOBJ* connection) = 0;

  protected:
    const QPI_ADAPTER_CONFIG& config_;

  private:
    const uint16_t id_;
    const std::string name_;
    const bool isJava_;
};

class AdapterTypes {
  public:
    explicit AdapterTypes(Hub& hub) : hub_(hub) {}
    /// Loads and starts the plug-in when it is first asked for. Null with a result code when that fails; the next call
    /// tries again.
    std::shared_ptr<AdapterType> Get(uint16_t id, int& result);

  private:
    Hub& hub_;
    std::mutex lock_;
    std::map<uint16_t, std::shared_ptr<AdapterType>> types_;
};

}  // namespace weft::resources
