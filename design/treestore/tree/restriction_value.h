#pragma once

#include <string>
#include <string_view>

#include "host/bytes.h"

namespace weft::treestore {

/// As Pool::Restrictions keeps it: flags, 16-bit length and text; of a range, also length and text of its end.
struct RestrictionValue {
    static constexpr uint8_t kExcludesLow = 0x01, kExcludesHigh = 0x02;

    uint8_t flags = 0;
    std::string_view low;
    std::string_view high;  ///< empty: a single value

    static RestrictionValue Read(std::string_view bytes) {
        if (bytes.empty()) return {};
        RestrictionValue value{static_cast<uint8_t>(bytes.front())};
        bytes.remove_prefix(1);
        for (std::string_view* text : {&value.low, &value.high}) {
            if (bytes.size() < sizeof(uint16_t)) break;
            const size_t length = LoadLe16(bytes.data());
            bytes.remove_prefix(sizeof(uint16_t));
            *text = bytes.substr(0, length);
            bytes.remove_prefix(text->size());
        }
        return value;
    }

    std::string Pack() const {
        std::string bytes(1, static_cast<char>(flags));
        const auto append = [&bytes](std::string_view text) {
            AppendLe(bytes, static_cast<uint16_t>(text.size()));
            bytes += text;
        };
        append(low);
        if (!high.empty()) append(high);
        return bytes;
    }
};

}  // namespace weft::treestore
