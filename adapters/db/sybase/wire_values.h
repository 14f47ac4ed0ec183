// Values between their texts and what the client library sends and fetches. Only sources of SybaseClient include this.

#pragma once

#include <ctpublic.h>

#include <string>
#include <vector>

#include "adapters/db/sybase/sybase_client.h"

namespace weft::db {

/// A value as it is sent.
struct WireValue {
    CS_DATAFMT format{};
    std::string bytes;
    bool isNull = false;
};
/// 0 or DB_NOT_CONVERTED, DB_VALUE_TOO_LONG.
int ToWire(CS_CONTEXT* context, const SybaseParameter& parameter, WireValue& wire);

/// Room for a column of the rows that are fetched.
struct Cell {
    CS_INT type = CS_CHAR_TYPE;  ///< as it is fetched
    std::vector<char> bytes;
    CS_INT length = 0;
    CS_SMALLINT state = 0;

    explicit Cell(const SybaseItem& item);
    CS_DATAFMT Format() const;
    Value Take(CS_CONTEXT* context, const SybaseItem& item) const;
};

}  // namespace weft::db
