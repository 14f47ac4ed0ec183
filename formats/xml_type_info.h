// What a type of a schema-backed tree knows about its construct: bytes that type trees and compiled maps keep for it.
//
//   u16 length, schema name | u16 length, namespace | u16 length, schema type | i32 key | u16 flags
//
// Texts are UTF-16 with a terminator, which their length in bytes counts; an empty one has length 0 and no bytes. All
// of it is in one byte order, which nothing names: it is the one in which the lengths add up to the record.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "host/bytes.h"

namespace weft {

struct XmlTypeInfo {
    enum Flag : uint16_t {
        kMixed = 0x0008,
        kAbstract = 0x0010,
        kRecursive = 0x0020,
        kChosenByType = 0x0040,  ///< stands only where an xsi:type names it
        kQualified = 0x0080,     ///< in documents its name is in its namespace
        kNillable = 0x0100,
        kSubstitutes = 0x0400,  ///< others may stand in its place
        kNeverEmpty = 0x4000,   ///< the empty text is none of its values
    };

    std::u16string schemaName, nameSpace;
    /// Of an element of any name: "urn:a ##local" are the namespaces that it may be in, "## urn:a ##local" those that
    /// it may not be in, where ##local means none. All without them.
    std::u16string schemaType;
    int32_t key = 0;
    uint16_t flags = 0;

    /// Null for bytes that are no such record.
    static std::optional<XmlTypeInfo> Read(ByteView bytes);
    std::vector<uint8_t> Write(bool isBigEndian) const;
};

}  // namespace weft
