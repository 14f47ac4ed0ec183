#include "querycatalog/querycatalog.h"

#include <algorithm>

#include "host/blocks.h"
#include "host/per_thread.h"
#include "host/texts.h"
#include "querycatalog/blocks.h"

using namespace weft;
using namespace weft::querycatalog;

namespace {

constexpr const char* kLineFeed = "\n";
constexpr const char* kCrLf = "\r\n";

std::string_view LineEnd(uint32_t platformRow) {
    constexpr uint32_t kWithCrLf[] = {0, 2, 3, 13, 14, 15, 16, 17, 21, 22, 26};
    return std::ranges::find(kWithCrLf, platformRow) == std::end(kWithCrLf) ? kLineFeed : kCrLf;
}

struct LastFault {
    std::string text;
};
std::string& Fault() {
    return PerThread<LastFault>::Get().text;
}

constexpr char kNothingNamed[] = "a query file, or what is wanted of it, is not named";

/// Failures of the C++ inside become statuses.
template <class Work>
int Guarded(Work&& work) {
    Fault().clear();
    try {
        return work();
    } catch (const std::bad_alloc&) {
        return kQueryFileMemory;
    }
}

int Refuse(int status, std::string why) {
    Fault() = std::move(why);
    return status;
}

/// The file was not understood, or it does not hold what is wanted.
int RefuseFile(const char* path, const QueryFile& file, int status, int lacks, const std::string& what) {
    const std::string name(path);
    if (status == 0) return Refuse(lacks, name + " has no " + what);
    if (status == kQueryFileOpen) return Refuse(status, name + " cannot be opened");
    return Refuse(status, name + (file.fault.empty() ? " is no query file" : ", " + file.fault));
}

/// A password or name that was cut would be refused by the server, and nobody knew why.
int RefuseNoRoom(const char* path, const Database& database, Form form) {
    const std::string why = FindNoRoom(database, form);
    return why.empty() ? 0 : Refuse(kQueryFileInvalid, std::string(path) + ", " + why);
}

int GiveBlock(const std::vector<uint8_t>& bytes, int32_t* size, void** block) {
    *block = Block::CopyOf(bytes.data(), bytes.size()).Release();
    *size = static_cast<int32_t>(bytes.size());
    return 0;
}

/// With a word of the columns that found no room.
int GiveRow(const Row& row, const std::vector<uint8_t>& bytes, int32_t* size, void** block) {
    const size_t columns = NumberIn(reinterpret_cast<const QueryBlock*>(bytes.data())->nColumns);
    if (columns < row.columns.size())
        Fault() = FormatTemplate("its rows have %d columns, a map can hold %d of them", row.columns.size(), columns);
    return GiveBlock(bytes, size, block);
}

enum class Names : uint8_t { Exact, Folded };

/// `name` null: the first one.
const Database* FindDatabase(const QueryFile& file, const char* name, Names names = Names::Exact) {
    for (const Database& database : file.databases) {
        const bool isWanted =
            !name || (names == Names::Folded ? EqualFolded(database.name, name) : database.name == name);
        if (isWanted) return &database;
    }
    return nullptr;
}

/// Upper case but for what stands in quotes, which fall away.
std::string TableName(std::string_view name) {
    std::string out;
    char quote = '\0';
    for (const char c : name) {
        if (c == quote) {
            quote = '\0';
        } else if (quote == '\0' && (c == '"' || c == '`')) {
            quote = c;
        } else {
            out += quote == '\0' ? UpperAscii(c) : c;
        }
    }
    const size_t first = std::min(out.find_first_not_of(' '), out.size());
    return out.substr(first, out.find_last_not_of(' ') + 1 - first);
}

std::string_view WithoutSchema(std::string_view name) {
    const size_t dot = name.find('.');
    return dot == name.npos ? name : name.substr(dot + 1);
}

/// The very name first; else without regard to case, and to a schema that only one of the two has.
const TableKeys* FindKeys(const QueryFile& file, const std::string& database, std::string_view table) {
    const std::string wanted = TableName(table), upper = UpperAscii(wanted);
    const TableKeys* found = nullptr;
    for (const TableKeys& keys : file.keys) {
        if (keys.database != database) continue;
        if (keys.table == wanted || keys.table == table) return &keys;
        const std::string stored = UpperAscii(keys.table);
        const bool fits = stored == upper || WithoutSchema(stored) == upper || stored == WithoutSchema(upper);
        if (fits && !found) found = &keys;
    }
    return found;
}

}  // namespace

extern "C" {

const char* GetQueryFileFault() {
    return Fault().c_str();
}

int RetrieveDBInfo(const char* path, const char* database, const char* tail, int32_t* length, void** block) {
    if (!path || !database || !length || !block) return Refuse(kQueryFileArgument, kNothingNamed);
    return Guarded([&] {
        std::string_view name = database, rest = TextView(tail);
        if (const size_t colon = name.find(':'); !tail && colon != name.npos) {
            rest = name.substr(colon + 1);
            name = name.substr(0, colon);
        }
        QueryFile file;
        const int status = ReadQueryFile(path, file);
        const Database* found = FindDatabase(file, std::string(name).c_str());
        if (!found) return RefuseFile(path, file, status, kQueryFileNoDatabase, "database '" + std::string(name) + "'");
        return GiveBlock(MakeDatabaseBlock(*found, file.form, rest), length, block);
    });
}

int RetrieveQueryInfo(const char* path, const char* query, const char* database, const char* extra, uint32_t tree,
                      uint16_t type, int32_t* size, void** block, uint32_t lineEndMode) {
    if ((!extra && (!path || !query)) || !size || !block) return Refuse(kQueryFileArgument, kNothingNamed);
    return Guarded([&]() -> int {
        Row row;
        if (!DescribeRow(tree, type, LineEnd(lineEndMode), row)) return Refuse(kQueryFileNoRow, "its type has no rows");
        QueryFile file;
        const int status = path ? ReadQueryFile(path, file) : 0;
        const Database* source = nullptr;
        BlockTexts texts{.extra = std::string(TextView(extra))};
        if (path) {
            const auto refuse = [&](int lacks, const std::string& what) {
                return RefuseFile(path, file, status, lacks, what);
            };
            if (database && !FindDatabase(file, database))
                return refuse(kQueryFileNoDatabase, "database '" + std::string(database) + "'");
            const auto found = std::ranges::find_if(file.queries, [&](const Query& candidate) {
                return (!query || candidate.name == query) && (!database || EqualFolded(candidate.database, database));
            });
            if (found == file.queries.end())
                return refuse(kQueryFileNoQuery, "query '" + std::string(TextView(query)) + "'");
            source = FindDatabase(file, found->database.c_str(), Names::Folded);
            if (!source) return refuse(kQueryFileNoDatabase, "database '" + found->database + "'");
            texts.path = std::string(path) + (file.form == Form::Keys ? "" : ':' + source->name) + ':' + found->name;
            texts.text = found->statement;
            texts.trigger = found->trigger;
            texts.tables = found->tables;
        }
        if (const int refused = source ? RefuseNoRoom(path, *source, file.form) : 0) return refused;
        std::vector<uint8_t> bytes;
        const int made = MakeQueryBlock(source, file.form, texts, row, bytes);
        return made != 0 ? made : GiveRow(row, bytes, size, block);
    });
}

int RetrieveDBTableInfo(const char* path, const char* database, const char* table, const char* extra, uint32_t tree,
                        uint16_t type, int32_t* size, void** block, uint32_t lineEndMode) {
    if ((!extra && (!path || !database)) || !size || !block) return Refuse(kQueryFileArgument, kNothingNamed);
    return Guarded([&]() -> int {
        Row row;
        if (!DescribeRow(tree, type, LineEnd(lineEndMode), row)) return Refuse(kQueryFileNoRow, "its type has no rows");
        if (std::string why = FindNoRow(tree, type, LineEnd(lineEndMode)); !why.empty())
            return Refuse(kQueryFileNoRow, std::move(why));
        QueryFile file;
        const int status = path ? ReadQueryFile(path, file) : 0;
        const Database* source = nullptr;
        BlockTexts texts{.isQuery = false, .text = std::string(TextView(table)), .extra = std::string(TextView(extra))};
        if (path) {
            source = FindDatabase(file, database, Names::Folded);
            if (!source) {
                return RefuseFile(path, file, status, kQueryFileNoDatabase,
                                  "database '" + std::string(TextView(database)) + "'");
            }
            texts.path = std::string(path) + ':' + source->name;
            if (const TableKeys* keys = FindKeys(file, source->name, texts.text)) texts.keys = keys->columns;
        }
        if (const int refused = source ? RefuseNoRoom(path, *source, file.form) : 0) return refused;
        std::vector<uint8_t> bytes;
        const int made = MakeQueryBlock(source, file.form, texts, row, bytes);
        return made != 0 ? made : GiveRow(row, bytes, size, block);
    });
}

}  // extern "C"
