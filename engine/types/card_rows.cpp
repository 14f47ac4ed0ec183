#include "engine/types/card_rows.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <set>

#include "engine/types/output_types.h"
#include "engine/values/literal_text.h"
#include "formats/query_blocks.h"

namespace weft::engine {
namespace {

/// The group of a row as the compiler finds it for cards that it knows: the one named so, else the first with places or
/// a delimiter.
class RowFinder {
  public:
    explicit RowFinder(const LoadedMap& map) : map_(map) {}

    const InputType* Find(const InputType& type) {
        for (const bool byName : {true, false}) {
            seen_.clear();
            if (const InputType* row = FindBelow(type, byName)) return row;
        }
        return nullptr;
    }

  private:
    const InputType* FindBelow(const InputType& type, bool byName) {
        if (!type.group || !seen_.insert(type.number).second) return nullptr;  // groups may hold themselves
        const std::string_view name = map_.file.TypeName(type.number);
        const bool isNamed = name == "Row" || name == "ProcedureCall";
        if (byName ? isNamed : !type.group->Is(InputGroup::Format::Plain)) return &type;
        for (const InputComponent& part : type.group->components) {
            const InputType* found = part.type ? FindBelow(*part.type, byName) : nullptr;
            if (found) return found;
        }
        return nullptr;
    }

    const LoadedMap& map_;
    std::set<TypeId> seen_;
};

template <size_t kLength, size_t kSize>
void Put(char (&length)[kLength], char (&field)[kSize], std::string_view text) {
    std::to_chars(length, length + kLength, text.copy(field, kSize));
}

}  // namespace

Block DescribeRows(const LoadedMap& map, CardId card) {
    const InputType* row = RowFinder(map).Find(map.input->Type(map.file.Cards()[card].type));
    if (!row) return {};
    const OutputType& written = map.outputTypes->Type(row->number);
    RowLayout layout{};
    Put(layout.nDelimiter, layout.Delimiter, written.delimiter.text);
    Put(layout.nTerminator, layout.Terminator, written.terminator.text);
    Block bytes(sizeof(QueryBlock));
    QueryBlock& block = *bytes.As<QueryBlock>();
    std::string_view("003").copy(block.szVersion, sizeof block.szVersion);
    block.cForm = row->group->Is(InputGroup::Format::Fixed) ? 'F' : 'D';
    std::memcpy(block.Layout, &layout, sizeof layout);
    if (row->release) {
        const SyntaxLiteral& release = row->release->literal;
        block.cRelease = LiteralText({}, release.Set(), release.Coded())[0];
    }
    return bytes;
}

}  // namespace weft::engine
