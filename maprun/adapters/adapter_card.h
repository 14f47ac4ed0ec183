// A card whose data an adapter gets or takes. They pass through a stream of the adapter's, which goes to a file when it
// grows.
//
// A source is fetched when the engine first reads it in a burst. A target is sent once it is built, burst by burst, or
// whole when its scope ends, as its adapter wants it. What both leave open is settled with their scope, but a source
// never before something of what it gave is stored. With scope map, what a map did that a rule runs waits for the
// outermost map when it succeeded; a failure settles it at once.

#pragma once

#include "maprun/adapters/adapter_use.h"
#include "maprun/open_file.h"

namespace weft::maprun {

/// The bytes of a stream.
class StreamData : public CardFile {
  public:
    StreamData(const AdapterApi& api, QPIOBJ* stream) : api_(api), stream_(stream) {}

    uint64_t Size() override;
    size_t Read(uint64_t at, char* buffer, size_t size) override;
    bool Write(uint64_t at, const char* data, size_t size) override;
    void CutTo(uint64_t size) override;
    std::error_code Error() const override { return error_; }

  private:
    const AdapterApi& api_;
    QPIOBJ* const stream_;
    std::error_code error_;
};

/// A card whose data a client puts into the adapter's stream, or takes from it.
class StreamCard : public StreamData {
  public:
    explicit StreamCard(std::unique_ptr<AdapterUse> use) : StreamData(use->Api(), use->Data()), use_(std::move(use)) {}

  private:
    const std::unique_ptr<AdapterUse> use_;
};

class AdapterCard : public CardFile {
  public:
    /// Throws AdapterMissing.
    AdapterCard(RunFiles& files, RunCard& card, const char* resource);

    uint64_t Size() override { return data_.Size(); }
    size_t Read(uint64_t at, char* buffer, size_t size) override;
    bool Write(uint64_t at, const char* data, size_t size) override { return data_.Write(at, data, size); }
    void CutTo(uint64_t size) override { data_.CutTo(size); }
    std::error_code Error() const override { return error_ ? error_ : data_.Error(); }

    bool Complete(uint32_t bytes, uint16_t code) override;
    bool IsAtEnd(bool) override { return !use_->HasMore(); }
    uint16_t Settle(uint16_t code, bool isOver) override;
    bool FetchRest() override;
    /// Only data that are sent with the end of the map gather over its bursts.
    bool StartsAnew() override { return files_.Map()->hasBursts && (!sendsAtEnd_ || card_.scope != CardScope::Map); }

  private:
    bool Transfer();
    bool Send();
    bool SettleNow(uint16_t code, bool isOver);
    /// Whether the adapter's result lets the run go on.
    bool Accept(int32_t result);
    uint16_t SettleWork(uint16_t code, bool isOver);
    bool IsHeld(uint16_t code);

    RunFiles& files_;
    RunCard& card_;
    const std::shared_ptr<AdapterUse> use_;
    StreamData data_;
    const bool canRollBack_, sendsAtEnd_, ignoresWarnings_;
    bool isFetched_ = false;     // in this burst
    bool isUnsent_ = false;      // data wait for the end of their scope
    bool isHeld_ = false;        // a burst of this source was given up
    bool isHandedOver_ = false;  // to the outermost map, which settles it
    bool isGone_ = false;        // the adapter has brought data where they belong for good
    std::error_code error_;
};

/// Null when the adapter cannot be had; `reason` then says why, where that is known.
std::unique_ptr<CardFile> OpenAdapterCard(RunFiles& files, RunCard& card, const char* resource, std::string& reason);

/// Whoever repeats a run that has failed has to know what would arrive twice.
void TellSent(const RunCard& target);

/// Settles what waits for the end of this run, or of its burst. The run code of the first failure, or 0; the map is
/// told its reason. `fetched`: only what others have given, who may remove it then; else all the rest, which comes
/// first.
uint16_t SettleTransactions(RunFiles& files, uint16_t code, bool isOver, bool fetched);

}  // namespace weft::maprun
