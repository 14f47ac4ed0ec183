// Blocks of records for those who watch the process: a head of four numbers, then records in the network's byte order.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace weft::resources {

class Hub;

class DetailsBlock {
  public:
    DetailsBlock(uint32_t type, int32_t uptime);

    DetailsBlock& BeginRecord();
    DetailsBlock& Number(uint32_t number);
    DetailsBlock& Short(uint16_t number);
    DetailsBlock& Byte(uint8_t number);
    /// Fills `size` bytes, of which the last one is a zero.
    DetailsBlock& Text(std::string_view text, size_t size);

    /// With the head filled.
    const std::vector<uint8_t>& Finish();
    /// To the callback for records, if there is one.
    void SendTo(Hub& hub);

  private:
    void Put(size_t at, uint32_t number);

    uint32_t type_, count_ = 0;
    std::vector<uint8_t> bytes_;
};

}  // namespace weft::resources
