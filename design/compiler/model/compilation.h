// Everything that one compilation knows: the tables of the map to be, its pools, and the type trees it comes from.
//
// The steps are functions that get the compilation and add to it: cards, types, rules, item programs. A step that
// cannot go on throws CompileError. A pool that is full throws PoolFull; the driver then begins again with larger pool
// records, as rules and programs hold ids that cannot change.

#pragma once

#include <array>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "design/compiler/compiler.h"
#include "design/compiler/model/object_tree.h"
#include "design/compiler/model/platforms.h"
#include "design/compiler/model/source_tree.h"
#include "design/compiler/model/syntax_texts.h"
#include "formats/compiled_map.h"
#include "formats/map_settings.h"
#include "formats/record_pool.h"
#include "host/texts.h"

namespace weft::compiler {

/// A name in a rule that denotes nothing.
struct UnknownName {
    std::u16string name;                ///< as the rule has it
    std::optional<TypeId> within = {};  ///< the type whose parts were looked through; null: the map's cards
};

struct CompileError {
    CompileStatus status;
    /// What could not be compiled, for people. Without it the map pass names what it was at.
    std::u16string object = {};
    std::optional<UnknownName> unknown = {};
};

struct PoolFull {
    Pool pool;
};

/// Records that pools have at least, as exponents of 2. They grow from attempt to attempt.
using PoolExponents = std::array<uint8_t, kPools.size()>;

/// An initiator, terminator or delimiter as item programs need it.
struct Syntax {
    bool isVariable = false;
    bool takesLast = false;        ///< of a variable one: the item's last value counts, else the one that stands there
    TypeId item{};                 ///< type that gives the value of a variable one
    std::vector<uint8_t> literal;  ///< coded; of a variable one its stand-in
    CharsetCode charset = 0;       ///< never the native one

    bool Present() const { return isVariable ? item != kNoType : !literal.empty(); }
    bool operator==(const Syntax& other) const {
        return isVariable == other.isVariable && (isVariable ? item == other.item : literal == other.literal);
    }
};

/// A type of the compiled map, with what its record does not tell.
struct CompiledType {
    TypeRecord record;
    SourceTree* tree = nullptr;
    uint16_t source = 0;  ///< its number in the tree
    std::string name;
    bool isRequested = false;  ///< more than its place among other types is wanted
    bool isUsed = false;       ///< rules ask for its objects
    bool isUsedWhole = false;  ///< ... and for all that is inside them

    Syntax initiator, terminator, delimiter;
    uint32_t program = kNoTypeProgram;

    bool Is(TypeClass flag) const { return record.classes.Has(flag); }
};

struct CompiledCard {
    CardRecord record;
    std::u16string name;
    SourceTree* tree = nullptr;
    uint16_t map = 0;
    ObjectNode objects;  ///< of an output card
};

struct CompiledMapEntry {
    MapRecord record;
    std::u16string name;
    std::string source;                   ///< the file of the map source that it stands in
    std::vector<std::string> calledFrom;  ///< files of the map sources whose rules name it
    uint16_t sourceNumber = 0;            ///< in its map source
    bool isCompiled = false;
};

class Compilation {
  public:
    Compilation(uint32_t platformNumber, const PoolExponents& exponents);

    const uint32_t platformNumber;
    const Platform& platform;
    std::u16string folder;  ///< of the map source; the query files of databases are looked for from there

    // References to these stay valid while they grow.
    ById<TypeId, CompiledType, std::deque<CompiledType>> types;
    ById<CardId, CompiledCard, std::deque<CompiledCard>> cards;
    std::deque<CompiledMapEntry> maps;
    std::vector<std::unique_ptr<SourceTree>> trees;
    std::deque<TypeId> requestedTypes;  ///< see CompileType
    bool isCompletingTypes = false;

    std::vector<ComponentRecord> components;
    std::vector<AuditRecord> audits;
    std::vector<uint8_t> characterClasses;
    uint16_t characterClassCount = 0;
    /// An item with TypeState::RestrictionList has the number of its list, from 1. The file numbers them anew.
    std::vector<std::vector<uint16_t>> restrictionLists;
    std::vector<uint8_t> itemPrograms;
    uint8_t loopDepth = 0;
    MapSettings settings;
    Flags<MapFlag> flags;
    uint16_t noneRule = 0;  ///< the rule NONE

    bool IsBigEndian() const { return platform.order == ByteOrder::Big; }

    RecordPool& In(Pool pool) { return pools_[static_cast<size_t>(pool)]; }
    const RecordPool& In(Pool pool) const { return pools_[static_cast<size_t>(pool)]; }

    /// 0 for an empty text, and for a blank one where the pool cuts blanks.
    uint16_t Intern(Pool pool, std::string_view text);
    uint16_t Intern(Pool pool, ByteView data) {
        return Intern(pool, std::string_view(reinterpret_cast<const char*>(data.data()), data.size()));
    }

    /// What the native character set is on the target.
    CharsetCode Native(bool isJapanese) const { return isJapanese ? platform.japanese : platform.western; }
    CharsetCode Resolve(CharsetCode charset, uint8_t language) const {
        return charset != kCharsetNative ? charset : Native(language != 0);
    }
    TextTarget Target(CharsetCode charset) const { return {charset, platform.lineEnd}; }

    /// The index of the map that this name means in a map source; it is added when the build has none of the name yet.
    uint16_t MapNumber(std::u16string_view name, const std::string& source);

  private:
    std::array<RecordPool, kPools.size()> pools_;
};

/// Calls `work` with the sizes of pools, again with larger ones until they hold all. Rules and programs hold ids of the
/// pools, which cannot change.
template <class Work>
auto WithPools(Work&& work) {
    constexpr uint8_t kLargestExponent = 15;
    PoolExponents exponents;
    for (size_t i = 0; i < kPools.size(); ++i) exponents[i] = kPools[i].firstExponent;
    for (;;) {
        try {
            return work(exponents);
        } catch (const PoolFull& full) {
            uint8_t& exponent = exponents[static_cast<size_t>(full.pool)];
            if (++exponent > kLargestExponent) throw CompileError{kCompileBadType};
        }
    }
}

/// Most records that a table of the file can have. The highest numbers of types mean something else in rules.
inline constexpr size_t kMaxTypes = 0xFFFD;
inline constexpr size_t kMaxRecords = 0xFFFF;
/// Most objects around each other that a path can name, as deep as objects of a run nest.
inline constexpr size_t kMaxLevels = 255;

}  // namespace weft::compiler
