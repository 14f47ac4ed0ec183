// Procedures and functions as the database describes them, each of several with one name apart.

#pragma once

#include <string>
#include <vector>

#include "adapters/db/framework/driver.h"

namespace weft::db {

struct Subprogram {
    std::string schema, name;
    std::vector<std::string> types;  ///< as they were declared; of PostgreSQL only
    std::vector<Column> parameters;  ///< what a function returns is the first one

    bool IsFunction() const { return !parameters.empty() && parameters[0].passing == Passing::Return; }
    /// "(A in NUMBER,B out DATE)=DATE", as lists show it where a name has several.
    std::string Signature() const;
};

/// "SCHEMA.NAME (A in NUMBER)=NUMBER" and its like, apart.
struct SubprogramName {
    std::string schema, name, signature;
};
SubprogramName SplitSubprogramName(std::string_view text);

}  // namespace weft::db
