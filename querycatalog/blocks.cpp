#include "querycatalog/blocks.h"

#include <algorithm>
#include <cstring>

#include "formats/scrambled_text.h"
#include "host/bytes.h"
#include "host/texts.h"
#include "querycatalog/querycatalog.h"

namespace weft::querycatalog {
namespace {

constexpr size_t kLargestBlock = 0xFFF4;  // what the database pool of a compiled map takes

/// The names of a list, each with its zero.
std::string Parted(std::string list) {
    std::ranges::replace(list, ',', '\0');
    return list;
}

ConnectionTexts TextsFor(const Database& database, Form form) {
    ConnectionTexts texts = database.connection;
    if (form == Form::Xml && database.type->texts == SourceTexts::DesignAndRun) texts.source = database.runSource;
    texts.password = ScramblePassword(texts.password);
    return texts;
}

class BlockBuilder {
  public:
    BlockBuilder() : bytes_(sizeof(QueryBlock)) {}

    QueryBlock& Head() { return *reinterpret_cast<QueryBlock*>(bytes_.data()); }

    /// Appends the text with a zero, and tells where it begins and how long it is.
    void Add(char (QueryBlock::*at)[6], char (QueryBlock::*length)[6], std::string_view text) {
        Number(at, Position());
        Number(length, text.size());
        AddBytes(text.data(), text.size());
        bytes_.push_back(0);
    }
    void AddBytes(const void* data, size_t size) {
        const auto* from = static_cast<const uint8_t*>(data);
        bytes_.insert(bytes_.end(), from, from + size);
    }
    void Number(char (QueryBlock::*field)[6], size_t number) {
        if (field) std::to_string(number).copy(Head().*field, sizeof(Head().*field) - 1);
    }
    size_t Position() const { return bytes_.size() - sizeof(QueryBlock); }
    std::vector<uint8_t> Take() { return std::move(bytes_); }

  private:
    std::vector<uint8_t> bytes_;
};

void FillConnection(QueryBlock& head, const Database& database, Form form) {
    CopyText(head.szType, sizeof head.szType, database.type->keyword);
    const bool isTold = database.isQualified != '\0' || form == Form::Keys || form == Form::Records;
    head.cQualified = isTold ? database.isQualified : 'N';
    database.surround.copy(head.szSurround, sizeof head.szSurround);
    const ConnectionTexts texts = TextsFor(database, form);
    for (const ConnectionField& field : database.type->fields) {
        CopyText(head.Connection + field.offset, field.width, texts.*field.text);
    }
}

}  // namespace

std::string FindNoRoom(const Database& database, Form form) {
    const ConnectionTexts texts = TextsFor(database, form);
    for (const ConnectionField& field : database.type->fields) {
        const size_t size = (texts.*field.text).size(), most = field.width - size_t{1};
        if (size <= most) continue;
        const char* what = field.text == &ConnectionTexts::password ? "password"
                           : field.text == &ConnectionTexts::user   ? "user"
                                                                    : "source";
        return FormatTemplate("the %s of database '%s' has %d bytes, a map can hold %d of them", what, database.name,
                              size, most);
    }
    return {};
}

int MakeQueryBlock(const Database* database, Form form, const BlockTexts& texts, const Row& row,
                   std::vector<uint8_t>& block) {
    BlockBuilder builder;
    if (database) FillConnection(builder.Head(), *database, form);
    if (texts.path.size() < sizeof(QueryBlock::szPath)) texts.path.copy(builder.Head().szPath, texts.path.size());
    builder.Add(nullptr, &QueryBlock::nText, texts.text);
    if (!texts.extra.empty()) builder.Add(&QueryBlock::nExtraAt, &QueryBlock::nExtra, texts.extra);
    if (texts.isQuery) {
        builder.Number(&QueryBlock::nKeysAt, 0);
        builder.Number(&QueryBlock::nKeys, 0);
        builder.Add(&QueryBlock::nTriggerAt, &QueryBlock::nTrigger, texts.trigger);
        // Forms with tags keep the commas; a list of names has another zero behind the last one.
        builder.Add(&QueryBlock::nTablesAt, &QueryBlock::nTables,
                    form == Form::Keys ? Parted(texts.tables) : texts.tables);
        if (form == Form::Keys) builder.AddBytes("", 1);
    } else if (texts.keys.empty()) {
        builder.Number(&QueryBlock::nKeysAt, builder.Position());
        builder.Number(&QueryBlock::nKeys, 0);
    } else {
        builder.Add(&QueryBlock::nKeysAt, &QueryBlock::nKeys, Parted(texts.keys));
        builder.Number(&QueryBlock::nKeys, texts.keys.size() + 1);
    }

    const std::string patterns = ListPatterns(row.patterns);
    const size_t used = sizeof(QueryBlock) + builder.Position() + patterns.size();
    if (used > kLargestBlock) return kQueryFileInvalid;
    const size_t columns = std::min(row.columns.size(), (kLargestBlock - used) / sizeof(ColumnEntry));
    builder.Number(&QueryBlock::nColumnsAt, builder.Position());
    builder.Number(&QueryBlock::nColumns, columns);
    builder.AddBytes(row.columns.data(), columns * sizeof(ColumnEntry));
    builder.AddBytes(patterns.data(), patterns.size());

    // That form counts a zero of the card's options also where there are none.
    if (texts.isQuery && form == Form::Keys && texts.extra.empty()) builder.AddBytes("", 1);

    QueryBlock& head = builder.Head();
    CopyText(head.szVersion, sizeof head.szVersion, "003");
    head.cForm = row.form;
    std::memcpy(head.Layout, &row.layout, sizeof row.layout);
    head.cRelease = row.release;
    block = builder.Take();
    return 0;
}

std::vector<uint8_t> MakeDatabaseBlock(const Database& database, Form form, std::string_view tail) {
    ConnectionTexts texts = TextsFor(database, form);
    if (database.type->texts == SourceTexts::PlanAndOne) {
        texts.user.clear();
        if (form != Form::Xml) texts = {texts.plan, texts.subsystem};
    }
    if (database.type->texts == SourceTexts::One) texts = {};
    std::vector<uint8_t> block;
    for (const std::string_view text :
         {std::string_view(kDatabaseBlockMark), database.type->keyword, std::string_view(texts.source),
          std::string_view(texts.user), std::string_view(texts.password), tail}) {
        block.insert(block.end(), text.begin(), text.end());
        block.push_back(0);
    }
    return block;
}

}  // namespace weft::querycatalog
