// Moves the data of a file over a link, byte by byte or as lines of text.
//
// Lines end with CR LF on their way. On this side they may end with another text, or be records of one length, padded
// with blanks, with or without line ends in between.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "adapters/common/trace_log.h"
#include "adapters/links/link.h"
#include "host/files.h"

namespace weft::links {

struct TransferForm {
    bool isText = false;
    uint32_t recordLength = 0;     ///< 0: lines have any length
    bool hasFixedRecords = false;  ///< nothing stands between them on this side
    std::string terminator;        ///< of lines on this side; empty: CR LF
};

/// False when it could not keep them.
using DataSink = std::function<bool(std::string_view)>;

/// Until the peer closes the link. False when it failed, took too long, or the sink refused.
bool ReceiveData(Link& link, const TransferForm& form, const DataSink& sink, adapters::TraceLog& trace);
/// The peer knows that this was all when the link is closed.
bool SendData(Link& link, std::string_view data, const TransferForm& form, adapters::TraceLog& trace);
/// The bytes from the file's position on.
bool SendFile(Link& link, File& file, adapters::TraceLog& trace);

}  // namespace weft::links
