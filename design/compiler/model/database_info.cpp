#include "design/compiler/model/database_info.h"

#include "host/blocks.h"
#include "host/libraries.h"
#include "host/paths.h"
#include "host/texts.h"
#include "querycatalog/querycatalog.h"

namespace weft::compiler {
namespace {

/// How a compilation ends when the query file cannot tell what was asked.
struct Failures {
    CompileStatus noFile, notFound, other;
    int whenNotFound;
};
constexpr Failures kOfQuery = {kCompileInputQueryFile, kCompileNoQuery, kCompileInputDatabase, kQueryFileNoQuery};
constexpr Failures kOfTable = {kCompileOutputQueryFile, kCompileNoTable, kCompileOutputDatabase, kQueryFileNoDatabase};
constexpr Failures kOfRule = {kCompileRuleQueryFile, kCompileNoRuleDatabase, kCompileRuleDatabase,
                              kQueryFileNoDatabase};

/// Loaded with the first card or rule that names a database: it brings the XML library along.
const Library& Catalog() {
    static const Library library("querycatalog");
    return library;
}

/// An argument for the library: null for what is not named.
class Argument {
  public:
    explicit Argument(const std::u16string& text) : text_(ToUtf8(text)) {}
    operator const char*() const { return text_.empty() ? nullptr : text_.c_str(); }

  private:
    std::string text_;
};

Argument PathOf(const Compilation& c, const std::u16string& queryFile) {
    return Argument(queryFile.empty() ? queryFile : AbsolutePath(queryFile, c.folder));
}

/// Calls the entry of that name; `call` gets it with the places for the size and the block.
template <class Entry, class Call>
std::vector<uint8_t> Retrieve(const char* name, const Failures& failures, std::u16string_view card, Call&& call) {
    Entry* entry = Catalog().Find<Entry>(name);
    if (!entry) throw CompileError{failures.other};
    int32_t size = 0;
    void* data = nullptr;
    const int status = call(entry, &size, &data);
    const Block block = Block::Adopt(data);
    auto* const fault = Catalog().Find<decltype(GetQueryFileFault)>("GetQueryFileFault");
    const std::u16string why = ToUtf16(fault ? TextView(fault()) : std::string_view());
    const std::u16string object = card.empty() || why.empty() ? u"" : std::u16string(card) + u" (" + why + u")";
    if (status == kQueryFileOpen) throw CompileError{failures.noFile, object};
    if (status == failures.whenNotFound) throw CompileError{failures.notFound, object};
    if (status != 0 || !why.empty()) throw CompileError{failures.other, object};  // a row that is cut fits no table
    return {block.Bytes().begin(), block.Bytes().begin() + size};
}

}  // namespace

std::vector<uint8_t> RetrieveQueryInfo(const Compilation& c, const DatabaseCard& card) {
    return Retrieve<decltype(::RetrieveQueryInfo)>(
        "RetrieveQueryInfo", kOfQuery, card.name, [&](auto* entry, int32_t* size, void** block) {
            return entry(PathOf(c, card.queryFile), Argument(card.query), Argument(card.database),
                         Argument(card.command), card.typeTree, card.type, size, block, c.platformNumber);
        });
}

std::vector<uint8_t> RetrieveTableInfo(const Compilation& c, const DatabaseCard& card) {
    return Retrieve<decltype(::RetrieveDBTableInfo)>(
        "RetrieveDBTableInfo", kOfTable, card.name, [&](auto* entry, int32_t* size, void** block) {
            return entry(PathOf(c, card.queryFile), Argument(card.database), Argument(card.table),
                         Argument(card.command), card.typeTree, card.type, size, block, c.platformNumber);
        });
}

std::vector<uint8_t> RetrieveDatabaseInfo(const Compilation& c, const std::u16string& queryFile,
                                          const std::u16string& database) {
    return Retrieve<decltype(::RetrieveDBInfo)>(
        "RetrieveDBInfo", kOfRule, {}, [&](auto* entry, int32_t* length, void** block) {
            return entry(PathOf(c, queryFile), Argument(database), nullptr, length, block);
        });
}

}  // namespace weft::compiler
