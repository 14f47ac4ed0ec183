// A query file in memory, whichever of its four forms it was written in.

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "formats/database_types.h"
#include "host/paths.h"

namespace weft::querycatalog {

/// Their order is that of their age. Older forms hand out the source of the designers, XML that of the runs.
enum class Form : uint8_t { Records, Keys, Tags, Xml };

struct Database {
    std::string name, typeName, platform;
    const DatabaseType* type = nullptr;
    char isQualified = '\0';  ///< 'Y', 'N', or zero when the form does not hand it on
    std::string surround;
    ConnectionTexts connection;  ///< with the source of the designers; the password as people type it
    std::string runSource;
};

struct Query {
    std::string name, database, statement, trigger, tables;
};

struct TableKeys {
    std::string database, table, columns;  ///< parted by commas
};

struct QueryFile {
    Form form = Form::Tags;
    std::vector<Database> databases;
    std::vector<Query> queries;
    std::vector<TableKeys> keys;
    std::string fault;  ///< for people, when it cannot be read: "line 3: ..."
};

/// 0 or a QueryFileStatus. What stands before an error is in the file, except in XML, which is whole or not at all.
int ReadQueryFile(const std::string& path, QueryFile& file);

// One function a form. Each gets the text behind the marks that tell the forms apart.
int ReadRecordForm(std::string_view text, QueryFile& file);
int ReadKeyForm(std::string_view text, QueryFile& file);
int ReadTagForm(std::string_view text, QueryFile& file);
int ReadXmlForm(std::string_view text, QueryFile& file);

/// Texts of older files are in UTF-8 or, when they are not valid there, in windows-1252.
std::string TextOf(std::string_view stored);

}  // namespace weft::querycatalog
