// What a card or rule with -AUDIT has asked of its database, a line for each call:
//
//     Sun Jan 31 14:05:11 2027  Orders  output 1  shop  table orders  120 rows  Success

#pragma once

#include <cstdint>
#include <string>

#include "platform/objects.h"

namespace weft::db {

struct AuditOptions {
    std::string file;      ///< empty: nothing is written
    bool isOfRun = false;  ///< all cards and rules of a run write into it one after the other; else each begins it anew
    bool appends = false;  ///< what earlier runs wrote stays
};

enum class AuditOutcome : uint8_t { Done, Failed, RolledBack };
/// `hasBegun`: of this card or rule, false at first. Why it failed is in the adapter's error.
void WriteAudit(QPIOBJ* adapter, const AuditOptions& options, bool& hasBegun, AuditOutcome outcome);

}  // namespace weft::db
