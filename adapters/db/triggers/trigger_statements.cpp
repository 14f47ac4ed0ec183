#include "adapters/db/triggers/trigger_statements.h"

#include <charconv>

#include "host/process.h"

namespace weft::db {

int TriggerStatements::End(int code) {
    const int ended = connection_.End(code != 0);
    return code != 0 ? code : ended;
}

int TriggerStatements::Run(const std::string& sql, const Texts& values) {
    return connection_.NewStatement()->Query(sql, values);
}

int TriggerStatements::Numbers(const std::string& sql, const Texts& values, std::vector<int64_t>& numbers) {
    const auto statement = connection_.NewStatement();
    std::vector<Column> columns;
    if (const int code = statement->Query(sql, values)) return code;
    if (const int code = statement->Describe(columns)) return code;
    Row row;
    int code;
    while ((code = statement->Fetch(row)) == 0) numbers.push_back(atoll(row[0].text.c_str()));
    return code == DB_NO_MORE_ROWS ? 0 : code;
}

int TriggerStatements::Test(const std::string& query, bool& holds) {
    const auto statement = connection_.NewStatement();
    std::vector<Column> columns;
    int code = statement->Query(query, {});
    if (code == 0) code = statement->Describe(columns);
    Row row;
    if (code == 0) code = statement->Fetch(row);
    holds = code == 0;
    return End(code == DB_NO_MORE_ROWS ? 0 : code);
}

// ---- Messages

namespace {

/// What a map is told of a row, which has no name of its own.
constexpr std::string_view kNoKey = "@NONE@";

/// An entry of a message: its event, and whether it names rows.
struct Entry {
    int64_t event = 0;
    bool namesRows = false;
};

/// "-TRIGID .SCOTT.EMP.rowid=41 -TRIGID ...": read from each entry's end, as a table's name may hold anything.
std::vector<Entry> ReadEntries(std::string_view message) {
    constexpr std::string_view kEntry = "-TRIGID ", kSchema = " -TRIGSCHEMA ";
    message = message.substr(0, message.rfind(kSchema));
    std::vector<Entry> entries;
    while (message.starts_with(kEntry)) {
        const size_t next = message.find(" " + std::string(kEntry), kEntry.size());
        std::string_view entry = message.substr(0, next);
        message.remove_prefix(next == message.npos ? message.size() : next + 1);
        entry = entry.substr(0, entry.find_last_not_of(' ') + 1);
        const size_t equals = entry.rfind('=');
        if (equals == entry.npos) continue;
        Entry& one = entries.emplace_back();
        std::from_chars(entry.data() + equals + 1, entry.data() + entry.size(), one.event);
        one.namesRows = !entry.substr(0, equals).ends_with(kNoKey);
    }
    return entries;
}

}  // namespace

std::string EventList(const std::vector<int64_t>& events) {
    std::string text;
    for (const int64_t event : events) text += (text.empty() ? "" : ",") + std::to_string(event);
    return text;
}

SettledEvents ReadSettledEvents(std::string_view message, bool isUndone) {
    SettledEvents events;
    for (const Entry& entry : ReadEntries(message))
        (isUndone && entry.namesRows ? events.repeated : events.done).push_back(entry.event);
    return events;
}

std::optional<std::string> FirstVariable(std::initializer_list<const char*> names) {
    for (const char* name : names) {
        if (std::optional<std::string> value = GetVariable(name)) return value;
    }
    return std::nullopt;
}

}  // namespace weft::db
