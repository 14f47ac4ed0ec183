/*
 * Fills the first entries of a compilation and hands out the 16-bit numbers by which its records
 * refer to each other. The constructor lays out the pools before all else, because the first type
 * and the rule NONE are interned into them at once. Intern turns a text into a pool id and keeps a
 * full pool, which WithPools answers with another attempt, apart from a text that no attempt could
 * store. MapNumber builds on it: the chain of a map's name entry holds the index of the map.
 */
#include "design/compiler/model/compilation.h"

#include <algorithm>

#include "formats/rule_code.h"

namespace weft::compiler {
namespace {

PoolTraits TraitsOf(const PoolLayout& layout, uint8_t exponent) {
    PoolTraits traits;
    traits.recordShift = exponent;
    traits.chained = layout.lengthAt == 4;
    traits.keepsBlanks = !layout.cutsBlanks;
    traits.fixedPlaces = true;
    return traits;
}

/// Stands at the top of the table, where no type of a tree can be.
constexpr std::string_view kFirstTypeName = "ORVbc";

}  // namespace

Compilation::Compilation(uint32_t number, const PoolExponents& exponents)
    : platformNumber(PlatformNumber(number)), platform(GetPlatform(number)) {
    for (size_t i = 0; i < kPools.size(); ++i) pools_[i] = RecordPool(TraitsOf(kPools[i], exponents[i]));

    flags.Set(MapFlag::LongNoneValue);
    flags.Set(MapFlag::LiteralCharset);
    flags.Set(MapFlag::StrictData, platformNumber == kAppliancePlatform);

    CompiledType& first = types.emplace_back();
    first.name = kFirstTypeName;
    first.record.name = Intern(Pool::TypeNames, first.name);
    first.record.classes.Set(TypeClass::Item);
    first.record.classes.Set(TypeClass::Group);
    first.record.item.format.Set(ItemFormat::Text);
    In(Pool::TypeNames).SetChain(first.record.name, 1);

    RuleWriter none;
    none.Add(Opcode::None);
    noneRule = Intern(Pool::Rules, ByteView(*none.Take()));
}

uint16_t Compilation::Intern(Pool pool, std::string_view text) {
    RecordPool& entries = In(pool);
    const uint16_t id = entries.Intern(text);
    // Id 0 has several causes. A full pool is told first, as a larger one may still take the text.
    if (id == 0 && entries.IsFull()) throw PoolFull{pool};
    const bool isBlank = LayoutOf(pool).cutsBlanks && text.find_first_not_of(' ') == text.npos;
    if (id == 0 && !text.empty() && !isBlank) throw CompileError{kCompileBadType};  // above 64 KB
    return id;
}

uint16_t Compilation::MapNumber(std::u16string_view name, const std::string& source) {
    const std::string narrow = ToUtf8(name);
    // Id 0 means that the name is new. A file that names the same map twice gets the same number
    // and is listed once.
    if (const uint16_t id = In(Pool::MapNames).Find(narrow)) {
        const uint16_t number = In(Pool::MapNames).Chain(id);
        std::vector<std::string>& callers = maps[number].calledFrom;
        if (std::ranges::find(callers, source) == callers.end()) callers.push_back(source);
        return number;
    }
    // The last index is thus 0xFFFE, which still fits 16 bits.
    if (maps.size() == kMaxRecords) throw CompileError{kCompileMapTableFull, std::u16string(name)};
    CompiledMapEntry& map = maps.emplace_back();
    map.name = name;
    map.calledFrom = {source};
    map.record.name = Intern(Pool::MapNames, narrow);
    if (map.record.name == 0) throw CompileError{kCompileMapTableFull, std::u16string(name)};
    In(Pool::MapNames).SetChain(map.record.name, static_cast<uint16_t>(maps.size() - 1));
    return static_cast<uint16_t>(maps.size() - 1);
}

}  // namespace weft::compiler
