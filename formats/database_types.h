// The kinds of databases that query files, compiled maps and database adapters name, and where their settings lie.

#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace weft {

/// What a connection is made of. A query file tells the source twice: for the designers and for the runs.
struct ConnectionTexts {
    std::string source, user, password, plan, subsystem;
};

/// One of the texts at its place among the connection's 336 bytes of a query block, zero behind it.
struct ConnectionField {
    std::string ConnectionTexts::*text;
    uint16_t offset, width;
};

/// What a query file tells of a connection, apart from user and password.
enum class SourceTexts : uint8_t { DesignAndRun, One, PlanAndOne };

struct DatabaseType {
    std::string_view keyword;    ///< as blocks, adapters and older query files have it
    std::string_view name;       ///< of query files in XML; empty where only older ones know the type
    std::string_view platforms;  ///< that go with this name there, each behind a blank
    std::string_view source;     ///< what older query files call the source: WINSOURCE and RUNSOURCE ...
    SourceTexts texts = SourceTexts::DesignAndRun;
    std::span<const ConnectionField> fields;
};

/// Null when there is none. The keyword may be cut as in a query block.
const DatabaseType* FindDatabaseType(std::string_view keyword);
const DatabaseType* FindDatabaseType(std::string_view name, std::string_view platform);
/// Whether any platform has a type of this name.
bool IsDatabaseName(std::string_view name);

}  // namespace weft
