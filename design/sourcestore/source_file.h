// Map sources as files: a header, seven pools of texts, the lists, and the tables.

#pragma once

#include <memory>

#include "design/sourcestore/source.h"

namespace weft::sourcestore {

/// Null for what is no map source, or a damaged one. Files of older revisions come as if they had the present one, and
/// as changed.
std::unique_ptr<MapSource> DecodeSource(ByteView file);

/// The source as its file holds it; maps that changed get `now`, in seconds since 1970. Null when the lists need more
/// room than a file has for them.
std::optional<std::vector<uint8_t>> EncodeSource(const MapSource& source, uint32_t now);

}  // namespace weft::sourcestore
