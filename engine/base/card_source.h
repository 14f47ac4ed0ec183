// Where a card's data come from or go to: as the compiled map says, unless the caller of the run wants it otherwise.

#pragma once

#include <cstdint>
#include <string>

namespace weft::engine {

struct CardSource {
    std::string resource;  ///< file name or adapter command
    uint16_t adapter = 0;  ///< CARD_ADAPTER_...
    bool inBursts = false;
    uint32_t fetchUnit = 0;  ///< of a burst, 0 all: records, or whatever its adapter counts
    bool appendsToTarget = false;
    bool continuesTarget = false;  ///< ... which has data already
    bool mayStayEmpty = false;     ///< a target that is not there without content
    bool reusesWorkFile = false;
    uint8_t verification = 0;      ///< CARDINFO::byDocVer
    std::string metadataLocation;  ///< the schema of an XML card
};

}  // namespace weft::engine
