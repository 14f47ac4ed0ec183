// Lists of a file's queries and databases for designers. A node is one block, its texts lie behind it.
#include <algorithm>
#include <charconv>
#include <cstring>

#include "host/blocks.h"
#include "host/texts.h"
#include "querycatalog/query_file.h"
#include "querycatalog/querycatalog.h"

using namespace weft;
using namespace weft::querycatalog;

namespace {

/// Their numbers are their places. Files of sections tell the number itself.
constexpr std::string_view kPlatforms[] = {"UNKNOWN",  "WINDOWS", "WRENMOR",   "SOLARIS",  "HPUX",
                                           "ALPHAWIN", "DECUNIX", "VELD",      "TESSIX",   "TESSIX(CLI)",
                                           "NONSTOP",  "LINUX",   "HPITANIUM", "MARNLINUX"};

uint16_t PlatformNumber(std::string_view platform) {
    unsigned number = 0;
    std::from_chars(platform.data(), platform.data() + platform.size(), number);
    const auto found = std::ranges::find(kPlatforms, platform);
    return static_cast<uint16_t>(found == std::end(kPlatforms) ? number : found - std::begin(kPlatforms));
}

template <class Node>
struct NodeText {
    char* Node::*field;
    std::string_view text;
};

template <class Node>
Node* MakeNode(std::initializer_list<NodeText<Node>> texts) {
    size_t size = sizeof(Node);
    for (const NodeText<Node>& text : texts) size += text.text.size() + 1;
    Block block(size);
    Node* node = block.As<Node>();
    char* at = reinterpret_cast<char*>(node + 1);
    for (const NodeText<Node>& text : texts) {
        std::memcpy(at, text.text.data(), text.text.size());
        node->*text.field = at;
        at += text.text.size() + 1;
    }
    return static_cast<Node*>(block.Release());
}

template <class Node>
void FreeNodes(Node* node) {
    while (node) {
        Node* next = node->lpNext;
        BlockFree(node);
        node = next;
    }
}

QueryEntry* NodeOf(const Query& query) {
    std::string tables = query.tables + ',';
    for (char& c : tables) c = c == ',' ? '\0' : c;
    return MakeNode<QueryEntry>({{&QueryEntry::lpszName, query.name},
                                 {&QueryEntry::lpszDatabase, query.database},
                                 {&QueryEntry::lpszStatement, query.statement},
                                 {&QueryEntry::lpszTrigger, query.trigger},
                                 {&QueryEntry::lpszTables, tables}});
}

DatabaseEntry* NodeOf(const Database& database, bool swapsSources) {
    const ConnectionTexts& texts = database.connection;
    const std::string& design = swapsSources ? database.runSource : texts.source;
    const std::string& run = swapsSources ? texts.source : database.runSource;
    auto* node = MakeNode<DatabaseEntry>({{&DatabaseEntry::lpszName, database.name},
                                          {&DatabaseEntry::lpszDesignSource, design},
                                          {&DatabaseEntry::lpszUser, texts.user},
                                          {&DatabaseEntry::lpszPassword, texts.password},
                                          {&DatabaseEntry::lpszRunSource, run},
                                          {&DatabaseEntry::lpszPlan, texts.plan},
                                          {&DatabaseEntry::lpszSubsystem, texts.subsystem}});
    CopyText(node->szType, sizeof node->szType, database.type->keyword);
    node->wPlatform = PlatformNumber(database.platform);
    node->bQualified = database.isQualified != 'N';
    database.surround.copy(node->szSurround, sizeof node->szSurround);
    return node;
}

/// The nodes in the file's order.
template <class Node, class Records, class Make>
void GiveList(Node** list, const Records& records, Make&& make) {
    if (!list) return;
    for (const auto& record : records) {
        *list = make(record);
        list = &(*list)->lpNext;
    }
}

}  // namespace

extern "C" {

int BuildDBQueryList(const char* path, QueryEntry** queries, DatabaseEntry** databases, void* keys, void* overrides,
                     void* variables, void* typeTrees, int32_t swapSources) {
    if (!path || keys || overrides || variables || typeTrees) return kQueryFileArgument;
    if (queries) *queries = nullptr;
    if (databases) *databases = nullptr;
    try {
        QueryFile file;
        const int status = ReadQueryFile(path, file);
        GiveList(queries, file.queries, [](const Query& query) { return NodeOf(query); });
        GiveList(databases, file.databases, [&](const Database& each) { return NodeOf(each, swapSources != 0); });
        return status == kQueryFileOpen ? kQueryFileUnreachable : status;
    } catch (const std::bad_alloc&) {
        return kQueryFileMemory;
    }
}

void FreeDBQueryList(QueryEntry* first) {
    FreeNodes(first);
}
void FreeDBList(DatabaseEntry* first) {
    FreeNodes(first);
}

}  // extern "C"
