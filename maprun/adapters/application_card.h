// A card whose data an entry of a library gives or takes: "mylibrary,MyEntry,arguments of its own".
//
// The entry is called with the parameter record of exits. One that sets bCleanup is called once more, with the outcome
// of the map, when the card's scope ends. With scope map, that of a map which a rule runs is the outermost map's.

#pragma once

#include "maprun/adapters/open_work.h"
#include "maprun/exits/outside_call.h"
#include "maprun/open_file.h"
#include "maprun/run_files.h"
#include "maprun/runner.h"

namespace weft::maprun {

/// The calls of one card's entry. They share a record, in which the entry may leave something.
class ApplicationCalls : public OpenWork {
  public:
    ApplicationCalls(RunFiles& files, const RunCard& card);

    /// Gets data, or puts those of a target; what the entry returned.
    int32_t Move(std::string_view data = {}) { return Call(data, 0, false); }
    bool IsOpen() const { return parameters_.bCleanup != 0; }
    bool HasMore() const { return parameters_.bBurst != 0; }
    /// What a source has given.
    std::string TakeData(std::error_code& error);

    int32_t Settle(std::string_view data, uint16_t code, bool isOver);

    /// The card's map is over; its caller's run goes on.
    void HandOver(RunFiles& caller) { status_.files = &caller; }
    int32_t Finish(uint16_t code) override { return Settle({}, code, true); }

  private:
    int32_t Call(std::string_view data, uint16_t outcome, bool isCleanup);

    std::string arguments_, mapPath_;
    FoundEntry found_;
    OutsideStatus status_;
    EXITPARAM parameters_{};
};

class ApplicationCard : public GrownData {
  public:
    ApplicationCard(RunFiles& files, RunCard& card);

    size_t Read(uint64_t at, char* buffer, size_t size) override;
    std::error_code Error() const override { return error_; }

    bool Complete(uint32_t bytes, uint16_t code) override;
    bool IsAtEnd(bool) override { return !calls_->HasMore(); }
    uint16_t Settle(uint16_t code, bool isOver) override;
    bool StartsAnew() override { return files_.Map()->hasBursts; }

  private:
    /// Whether the entry's answer lets the run go on.
    bool Accept(int32_t result);
    uint16_t SettleWork(uint16_t code, bool isOver);

    RunFiles& files_;
    RunCard& card_;
    const std::shared_ptr<ApplicationCalls> calls_;
    std::string content_;
    bool isFetched_ = false;  // in this burst
    std::error_code error_;
};

}  // namespace weft::maprun
