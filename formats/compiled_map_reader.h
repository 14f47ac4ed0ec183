// A compiled map as the engine sees it: read and checked once, then only looked at.
//
//   CompiledMap map(std::move(bytesOfTheFile));              // throws MapLoadError
//   for (const ComponentRecord& component : map.ComponentsOf(group)) ...
//   ByteView rule = map.Entry(Pool::Rules, component.rule);
//
// Every number, id, length and offset that a record, a rule or an item program holds was checked by then, chains of
// types end, and item programs can be walked without looking for their end. Nothing ever changes, so any number of
// threads may read. All views and spans point into the map and live as long as it.

#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "formats/compiled_map.h"
#include "formats/item_program.h"
#include "formats/map_settings.h"
#include "formats/restrictions.h"
#include "formats/rule_code.h"
#include "formats/run_codes.h"
#include "host/bytes.h"

namespace weft {

/// The file is no map that can run here: damaged (kMapReadMapFailed), or made for another version or machine
/// (kMapWrongCompiler).
class MapLoadError : public std::runtime_error {
  public:
    MapLoadError(RunCode code, const std::string& what) : std::runtime_error(what), code_(code) {}
    RunCode Code() const { return code_; }

  private:
    RunCode code_;
};

/// An audited object: its path as in map rules, the card first, and its name for the log.
struct AuditPath {
    std::vector<ObjectStep> steps;
    std::string_view name;
};

class CompiledMap {
  public:
    explicit CompiledMap(std::vector<uint8_t> file);

    CompiledMap(CompiledMap&&) = default;
    CompiledMap& operator=(CompiledMap&&) = default;

    /// How many bytes the file must have, by its first kMapHeadSize bytes. For callers that read it in two pieces; a
    /// damaged head can ask for any number.
    static uint64_t FileSize(ByteView head);

    const CompiledMapHeader& Header() const { return header_; }
    const EXEOPTS& Options() const { return settings_.options; }

    const ById<TypeId, TypeRecord>& Types() const { return types_; }
    const ById<CardId, CardRecord>& Cards() const { return cards_; }
    /// Of the compiled map itself.
    IdRange<CardId> OwnCards() const { return {CardId{}, header_.ownCardCount}; }
    const ById<MapId, MapRecord>& Maps() const { return maps_; }
    const std::vector<ComponentRecord>& Components() const { return components_; }
    const std::vector<AuditRecord>& Audits() const { return audits_; }

    /// The one thing that may change, while nobody else looks.
    void SetItemCharset(TypeId type, CharsetCode charset) { types_[type].item.charset = charset; }

    std::span<const ComponentRecord> ComponentsOf(const TypeRecord& group) const {
        return std::span(components_).subspan(group.group.firstComponent, group.group.componentCount);
    }

    /// The data of an entry; empty for id 0 and for an id that names none.
    ByteView Entry(Pool pool, uint32_t id) const {
        const Area& area = pools_[static_cast<size_t>(pool)];
        const uint64_t at = (uint64_t{id} - 1) << area.exponent;
        if (id == 0 || at + area.lengthAt + 2 > area.bytes.size()) return {};
        const size_t length = LoadLe16(area.bytes.data() + at + area.lengthAt);
        const size_t data = at + area.lengthAt + 2;
        return data + length > area.bytes.size() ? ByteView{} : area.bytes.subspan(data, length);
    }
    std::string_view Text(Pool pool, uint32_t id) const { return AsText(Entry(pool, id)); }
    /// No entry has more bytes.
    size_t LongestEntry(Pool pool) const {
        return std::min<size_t>(pools_[static_cast<size_t>(pool)].bytes.size(), UINT16_MAX);
    }

    std::string_view TypeName(TypeId type) const { return Text(Pool::TypeNames, types_[type].name); }
    /// With the names of all types around it: "Id Order Trade". `behindPartition` stands between a partition and what
    /// it is one of.
    std::string TypePath(TypeId type, std::string_view behindPartition = " ") const;
    std::string_view MapName(MapId map) const { return Text(Pool::MapNames, maps_[map].name); }
    std::string_view CardName(CardId card) const { return Text(Pool::CardNames, cards_[card].name).substr(2); }

    /// Ids in Pool::Restrictions of the values or ranges of an item; empty for one without or with a character class.
    std::span<const uint16_t> RestrictionsOf(const TypeRecord& item) const;
    /// Null for an item without one.
    const CharacterClass* CharacterClassOf(const TypeRecord& item) const;

    AuditPath PathOf(const AuditRecord& audit) const;

    /// All item programs. Offsets of cards and types count from here.
    ByteView ItemPrograms() const { return itemPrograms_; }
    /// Where the type's own program begins, or kNoTypeProgram or kTrivialTypeProgram.
    uint32_t TypeProgram(TypeId type) const { return typePrograms_[type]; }

  private:
    friend class CompiledMapCheck;

    struct Area {
        ByteView bytes;
        uint8_t exponent = 0;
        uint8_t lengthAt = 2;
    };

    std::vector<uint8_t> file_;
    CompiledMapHeader header_;
    MapSettings settings_;
    std::array<Area, kPools.size()> pools_;
    ById<TypeId, TypeRecord> types_;
    ById<CardId, CardRecord> cards_;
    ById<MapId, MapRecord> maps_;
    std::vector<ComponentRecord> components_;
    std::vector<AuditRecord> audits_;
    std::vector<CharacterClass> characterClasses_;
    ById<TypeId, uint32_t> typePrograms_;
    std::vector<uint16_t> restrictionLists_;
    ByteView itemPrograms_;
};

}  // namespace weft
