// An adapter that moves data for a card, or for a call of a rule.
//
//     AdapterUse use(RunOf(files), card);
//     if (use.Transfer(false) < 0) ... use.Message() ...
//     ... use.Data() ...
//     use.Settle(code, AdapterUse::End::Card);
//
// A transaction that a transfer opens stays open until Settle, so that it follows what becomes of the run: committed
// when that succeeded, else rolled back if the card says so.

#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "host/blocks.h"
#include "maprun/adapters/adapter_api.h"
#include "maprun/adapters/open_work.h"
#include "maprun/run_files.h"
#include "maprun/runner.h"

namespace weft::maprun {

/// The map object through which adapters see a run: the caller's, or one of the run's own.
class AdapterRun {
  public:
    /// Throws AdapterMissing.
    AdapterRun(RunFiles& files, const AdapterApi& api);
    AdapterRun(const AdapterRun&) = delete;
    ~AdapterRun();

    /// What adapters tell from now on is for these files' run.
    void Tell(RunFiles& files) { status_.files = &files; }

    const AdapterApi& api;
    QPIOBJ* map = nullptr;
    const std::shared_ptr<RMTable> table;
    const std::shared_ptr<const ResourceNames> names;
    const bool isSourceEvent;  ///< the host knows which cards started the run

  private:
    /// What the map object hands to the status callback: adapters may tell how far they are, from threads of their own.
    OutsideStatus status_;
    bool isOwn_ = false;
};
struct AdapterMissing {
    std::string reason = {};  ///< of the resource manager, when it cannot be used; else empty
};

/// For people: what is wrong with an adapter that was not found.
std::string WhyMissing(uint16_t adapter, const AdapterMissing& missing);

/// Made with the first use. Throws AdapterMissing.
std::shared_ptr<AdapterRun> AdapterRunOf(RunFiles& files);

/// How a rule uses an adapter.
struct RuleRequest {
    uint16_t adapter;
    const char* name;  ///< of the card that stands for the call, for example GET
    int32_t context;   ///< the adapter's property Context
    bool isSource;
    std::string command;
    bool inBursts;                ///< the map has cards in bursts: what is left open is settled with each of them
    std::string statement;        ///< of a database
    void* information = nullptr;  ///< about the database
    uint8_t charset = 0;          ///< of the texts that are sent
    CardOption::Retry retry{};    ///< while nobody answers
};

class AdapterUse : public OpenWork {
  public:
    /// For a card of the map; `resource` is how the engine names its data. Throws AdapterMissing.
    AdapterUse(std::shared_ptr<AdapterRun> run, const RunCard& card, const char* resource);
    /// For a rule that gets or puts data: there is a card for this call alone.
    AdapterUse(std::shared_ptr<AdapterRun> run, const RuleRequest& request);
    ~AdapterUse() override;

    /// Of a database card: the query file with what the card means there, and its options.
    std::string Origin() const;
    /// For an adapter that tells the parts of documents: `parameters`, which live as long as the transfer, lead to the
    /// engine.
    void TellEngine(EXITPARAM& parameters);
    /// Gets or puts the data; what the adapter returned. In bursts, one call for each.
    int32_t Transfer(bool inBursts);
    /// The transfer has left something open, which Settle completes.
    bool IsOpen() const { return isOpen_; }
    /// The connection broke while the data moved, or before they were to be settled.
    bool HasLostConnection() const { return hasLostConnection_; }
    /// Another burst may follow.
    bool HasMore() const { return hasMore_; }

    enum class End { Burst, Card };
    /// Commits, or rolls back when `code` is not 0 and the card wants that. Below 0 when the adapter could not.
    int32_t Settle(uint16_t code, End end);
    /// Whatever the card wants of failures.
    void RollBackAlways() const;
    int32_t Finish(uint16_t code) override { return Settle(code, End::Card); }

    /// What a source has given, or a target is to take.
    QPIOBJ* Data() const { return data_; }
    const AdapterApi& Api() const { return run_->api; }
    /// Data that go along with a request.
    bool Send(std::string_view data);

  private:
    void SetRetry(const CardOption::Retry& retry);
    void TellDatabase(const std::string& statement, void* information);
    void Begin(int32_t context, const std::string& command);
    int32_t Call(uint8_t& flags);

    const std::shared_ptr<AdapterRun> run_;
    std::unique_ptr<CARDINFO> ownCard_;
    std::string longCommand_;  ///< of a rule, when its card has no room for it
    Block database_;           ///< what the compiled map knows of the card's database
    std::string options_;      ///< beside it
    QPIOBJ *card_ = nullptr, *adapter_ = nullptr, *data_ = nullptr;
    bool isOpen_ = false, hasMore_ = false, hasLostConnection_ = false;
};

}  // namespace weft::maprun
