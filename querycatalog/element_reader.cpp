#include "querycatalog/element_reader.h"

#include <algorithm>
#include <utility>

#include "formats/scrambled_text.h"
#include "host/texts.h"

namespace weft::querycatalog {

void ElementReader::Begin(std::string_view element, std::string name) {
    open_.emplace_back(element);
    if (element == "DATABASE") file_.databases.emplace_back().name = std::move(name);
    if (element == "QUERY")
        file_.queries.push_back({std::move(name), file_.databases.empty() ? "" : file_.databases.back().name});
    if (element == "TABLE") table_ = std::move(name);
}

bool ElementReader::End(const std::string& text) {
    const std::string element = std::move(open_.back());
    open_.pop_back();
    if (open_.empty()) return true;
    const std::string& parent = open_.back();
    if (parent == "DATABASE") return EndInDatabase(element, text);
    if (parent == "QUERY") return EndInQuery(element, text);
    if (parent == "TABLE" && element == "KEYS" && !file_.databases.empty()) {
        // A table may tell its keys several times; the last ones count.
        const std::string& database = file_.databases.back().name;
        std::erase_if(file_.keys, [&](const TableKeys& k) { return k.database == database && k.table == table_; });
        file_.keys.push_back({database, table_, text});
    }
    return true;
}

bool ElementReader::EndInDatabase(std::string_view element, const std::string& text) {
    constexpr std::string_view kObjects[] = {"QUERY", "TABLE", "PROCEDURE"};
    if (std::ranges::find(kObjects, element) != std::end(kObjects)) return true;

    const bool isXml = file_.form == Form::Xml;
    Database& database = file_.databases.back();
    ConnectionTexts& connection = database.connection;
    if (element == "TYPE") {
        database.typeName = text;
        if (!isXml) database.type = FindDatabaseType(text);
        return isXml ? IsDatabaseName(text) : database.type != nullptr;
    }
    if (element == "PLATFORM") {
        database.platform = text;
        if (isXml) database.type = FindDatabaseType(database.typeName, text);
        return database.type;
    }
    if (!database.type) return false;
    const DatabaseType& type = *database.type;
    if (element == "QUALIFIEDNAMES") {
        database.isQualified = EqualFolded(text, "true") || text == "1" ? 'Y' : 'N';
    } else if (element == "SURROUNDCHARS") {
        database.surround = text;
    } else if (element == "USER") {
        connection.user = text;
    } else if (element == "PASSWORD.literal") {
        connection.password = text;
    } else if (element == "PASSWORD.encrypted") {
        connection.password = UnscramblePassword(text);
    } else if (element == (isXml ? "DESIGNSOURCE" : "WIN" + std::string(type.source))) {
        connection.source = text;
    } else if (element == (isXml ? "EXECUTIONSOURCE" : "RUN" + std::string(type.source))) {
        database.runSource = text;
    } else if (type.texts == SourceTexts::PlanAndOne && element == "PLAN") {
        connection.plan = text;
    } else if (type.texts == SourceTexts::PlanAndOne && element == "SUBSYSTEM") {
        connection.subsystem = text;
    } else {
        return false;
    }
    return true;
}

bool ElementReader::EndInQuery(std::string_view element, const std::string& text) {
    constexpr std::pair<std::string_view, std::string Query::*> kTexts[] = {
        {"SQLStmt", &Query::statement}, {"TRIGGER", &Query::trigger}, {"TABLELIST", &Query::tables}};
    for (const auto& [name, member] : kTexts) {
        if (name == element) file_.queries.back().*member = text;
    }
    return true;
}

}  // namespace weft::querycatalog
