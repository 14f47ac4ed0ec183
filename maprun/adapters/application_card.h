// A card whose data an entry of a library gives or takes: "mylibrary,MyEntry,arguments of its own".
//
// The entry is called with the parameter record of exits. One that sets bCleanup is called once more, with the outcome
// of the map, when the card's scope ends.

#pragma once

#include "maprun/open_file.h"
#include "maprun/run_files.h"

namespace weft::maprun {

class ApplicationCard : public GrownData {
  public:
    ApplicationCard(RunFiles& files, RunCard& card);

    size_t Read(uint64_t at, char* buffer, size_t size) override;
    std::error_code Error() const override { return error_; }

    bool Complete(uint32_t bytes, uint16_t code) override;
    bool IsAtEnd(bool) override { return parameters_.bBurst == 0; }
    uint16_t Settle(uint16_t code, bool isOver) override;
    bool StartsAnew() override { return true; }

  private:
    bool Call(int32_t outcome, bool isCleanup);

    const MapRun& map_;
    RunCard& card_;
    std::string library_, entry_, arguments_, mapPath_;
    EXITPARAM parameters_{};  // kept between the calls: the entry may leave something in it
    std::string content_;
    bool isFetched_ = false;  // in this burst
    std::error_code error_;
};

}  // namespace weft::maprun
