// Compiled maps put together by hand, for tests of whoever reads them.
//
//   MapBuilder map = SmallMap();
//   map.types[1].item.maxSize = 10;
//   CompiledMap loaded(map.Build());

#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "formats/compiled_map.h"
#include "formats/item_program.h"
#include "formats/map_settings.h"
#include "formats/restrictions.h"
#include "formats/rule_code.h"

namespace weft::test {

class MapBuilder {
  public:
    CompiledMapHeader header;  ///< counts and sizes are filled in by Build
    MapSettings settings;
    ById<TypeId, TypeRecord> types;
    std::vector<uint32_t> typePrograms;  ///< as many as types; what is missing is kNoTypeProgram
    std::vector<CardRecord> cards;
    std::vector<MapRecord> maps;
    std::vector<ComponentRecord> components;
    std::vector<AuditRecord> audits;
    std::vector<uint8_t> itemPrograms;

    /// The entry's id. Equal entries are not merged.
    uint16_t Add(Pool pool, ByteView data) {
        std::vector<uint8_t>& area = pools_[static_cast<size_t>(pool)];
        const PoolLayout& layout = LayoutOf(pool);
        const size_t start = area.size();
        AppendLe(area, kPoolEntryMark);
        if (layout.lengthAt == 4) AppendLe(area, uint16_t{1});
        AppendLe(area, static_cast<uint16_t>(data.size()));
        area.insert(area.end(), data.begin(), data.end());
        area.push_back(0);
        const size_t record = size_t{1} << layout.firstExponent;
        area.resize((area.size() + record - 1) / record * record);
        ++header[pool].entries;
        return static_cast<uint16_t>(start / record + 1);
    }
    uint16_t Add(Pool pool, std::string_view text) { return Add(pool, AsBytes(text)); }
    uint16_t AddCardName(uint16_t map, std::string_view name) {
        std::vector<uint8_t> entry;
        AppendLe(entry, map);
        entry.insert(entry.end(), name.begin(), name.end());
        return Add(Pool::CardNames, entry);
    }
    uint16_t AddRule(RuleWriter writer) { return Add(Pool::Rules, ByteView(writer.Take().value())); }

    /// For ItemFields::restriction of a type with TypeState::RestrictionList.
    uint16_t AddRestrictionList(const std::vector<uint16_t>& ids) {
        const size_t unit = size_t{1} << header.restrictionListExponent;
        const size_t start = restrictionLists_.size();
        restrictionLists_.push_back(static_cast<uint16_t>(ids.size()));
        restrictionLists_.insert(restrictionLists_.end(), ids.begin(), ids.end());
        restrictionLists_.resize((restrictionLists_.size() + unit - 1) / unit * unit);
        return static_cast<uint16_t>(start / unit + 1);
    }
    /// For ItemFields::restriction of an item with RestrictionFlag::Characters.
    uint16_t AddCharacterClass(const CharacterClass& characters) {
        AppendCharacterClass(characterClasses_, characters);
        return ++header.characterClassCount;
    }

    std::vector<uint8_t> Build() const {
        CompiledMapHeader h = header;
        h.typeCount = static_cast<uint16_t>(types.size());
        h.cardCount = static_cast<uint16_t>(cards.size());
        h.mapCount = static_cast<uint16_t>(maps.size());
        h.componentCount = static_cast<uint16_t>(components.size());
        h.auditCount = static_cast<uint16_t>(audits.size());
        h.characterClassBytes = static_cast<uint32_t>(characterClasses_.size());
        h.restrictionListBytes = static_cast<uint32_t>(restrictionLists_.size() * 2);
        h.itemProgramBytes = static_cast<uint32_t>(itemPrograms.size());
        for (const PoolLayout& layout : kPools) {
            h[layout.pool].bytes = static_cast<uint32_t>(pools_[static_cast<size_t>(layout.pool)].size());
            h[layout.pool].exponent = layout.firstExponent;
        }

        std::vector<uint8_t> file(kMapHeadSize);
        WriteHeader(h, file.data());
        WriteRecord(settings, file.data() + CompiledMapHeader::kSize);
        AppendRecords(file, types);
        AppendRecords(file, cards);
        AppendRecords(file, maps);
        AppendRecords(file, components);
        AppendRecords(file, audits);
        file.insert(file.end(), characterClasses_.begin(), characterClasses_.end());
        for (size_t i = 0; i < types.size(); ++i) {
            AppendLe(file, i < typePrograms.size() ? typePrograms[i] : kNoTypeProgram);
        }
        for (uint16_t word : restrictionLists_) AppendLe(file, word);
        for (const auto& pool : pools_) file.insert(file.end(), pool.begin(), pool.end());
        file.insert(file.end(), itemPrograms.begin(), itemPrograms.end());
        return file;
    }

  private:
    template <class Record>
    static void AppendRecords(std::vector<uint8_t>& file, const std::vector<Record>& records) {
        for (const Record& record : records) {
            file.resize(file.size() + Record::kSize);
            WriteRecord(record, file.data() + file.size() - Record::kSize);
        }
    }

    std::array<std::vector<uint8_t>, kPools.size()> pools_;
    std::vector<uint8_t> characterClasses_;
    std::vector<uint16_t> restrictionLists_;
};

/// Copies a text item from the card "In" to the card "Out", both of type 1.
inline MapBuilder SmallMap() {
    MapBuilder map;
    map.header.flags.Set(MapFlag::LongNoneValue);
    map.header.flags.Set(MapFlag::LiteralCharset);
    map.header.ownCardCount = 2;

    TypeRecord root;
    root.name = map.Add(Pool::TypeNames, "ORVbc");
    root.classes.Set(TypeClass::Item);
    root.classes.Set(TypeClass::Group);
    root.item.format.Set(ItemFormat::Text);
    TypeRecord text;
    text.name = map.Add(Pool::TypeNames, "Text");
    text.classes.Set(TypeClass::Item);
    text.classes.Set(TypeClass::Recorded);
    text.item.format.Set(ItemFormat::Text);
    map.types = {root, text};

    CardRecord in;
    in.name = map.AddCardName(0, "In");
    in.typeName = text.name;
    in.type = TypeId{1};
    in.flags.Set(CardFlag::Input);
    in.flags.Set(CardFlag::Item);
    CardRecord out = in;
    out.name = map.AddCardName(0, "Out");
    out.flags.Clear(CardFlag::Input);
    map.cards = {in, out};

    MapRecord record;
    record.name = map.Add(Pool::MapNames, "Small");
    record.inputCount = 1;
    record.outputCount = 1;
    record.firstOutput = CardId{1};
    record.compiled = 1;
    map.maps = {record};

    RuleWriter rule;
    const ObjectStep card{0};
    rule.AddObject({&card, 1});
    const uint16_t id = map.AddRule(std::move(rule));
    AppendItemInstruction(map.itemPrograms, {ItemCode::Required});
    AppendItemInstruction(map.itemPrograms, {ItemCode::Rule, 1, id});
    AppendItemInstruction(map.itemPrograms, {ItemCode::End});
    return map;
}

}  // namespace weft::test
