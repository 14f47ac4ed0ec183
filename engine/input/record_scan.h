// Many records one after the other, each of plain items that end at single bytes: the fastest way through most cards.
//
//     RecordScan scan(type, "", '|', '\n');
//     scan.Read(data, most, result);      // what follows result.end is for ReadGroup
//
// It knows nothing of a run: whoever reads a card records what was found.

#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/types/input_plan.h"

namespace weft::engine {

class RecordScan {
  public:
    /// Bytes behind the data that are read, whatever they are.
    static constexpr size_t kBehind = 64;

    struct Record {
        uint32_t start = 0;  ///< in the data that were read
        uint32_t length = 0;
    };
    struct Result {
        std::vector<Record> records;
        uint32_t objects = 0;  ///< with all their items
        size_t end = 0;        ///< behind the last record's terminator
    };

    RecordScan() = default;
    /// `initiator`: what every record begins with; lives as long as the scan.
    RecordScan(const InputType& type, std::string_view initiator, char delimiter, char terminator);

    bool IsUsable() const { return !fields_.empty(); }
    void Read(std::string_view data, size_t most, Result& result) const;

  private:
    struct Field {
        enum class Kind : uint8_t { Text, Digits, Fixed, Date, Shape };

        Kind kind = Kind::Text;
        bool mayBeEmpty = false;
        bool mayEndBefore = false;       ///< the record may end without it
        uint8_t fraction = 0;            ///< of Fixed: digits behind the point
        uint32_t least = 0, spread = 0;  ///< of its sizes: how many more bytes than the least it may have
        const InputItem* item = nullptr;
    };
    static Field::Kind KindOf(const NumberShape& shape);
    static bool HasRightForm(const Field& field, const char* text, size_t size);

    std::string_view initiator_;
    char delimiter_ = 0, terminator_ = 0;
    bool countsEmpty_ = false;
    bool hasUtf8_ = false;  ///< some items have to be UTF-8
    std::vector<Field> fields_;
};

}  // namespace weft::engine
