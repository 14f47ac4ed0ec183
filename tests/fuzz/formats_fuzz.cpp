/*
 * Loads damaged compiled maps and walks through those that are accepted, to show that the loader
 * has refused whatever would lead the walk astray. UseMap follows numbers, chains and programs
 * without testing them first, and Touch reads the bytes they lead to, so that a sanitizer notices
 * a view outside the data. The second test hands damaged bytes directly to the readers of single
 * entries, with no loader before them.
 */
#include <gtest/gtest.h>

#include "formats/compiled_map_reader.h"
#include "formats/literals.h"
#include "formats/presentations.h"
#include "tests/fuzz/driver.h"
#include "tests/support/rich_map.h"

namespace weft {
namespace {

size_t Touch(ByteView bytes) {
    size_t sum = bytes.size();
    for (uint8_t byte : bytes) sum += byte;
    return sum;
}

bool EndsCountedRepeat(ItemCode code) {
    return code == ItemCode::Repeat || code == ItemCode::RepeatShared || code == ItemCode::RepeatFar ||
           code == ItemCode::RepeatSharedFar;
}

/// Goes wherever the engine goes without looking.
size_t UseMap(const CompiledMap& map) {
    size_t sum = map.Options().wPageCount;
    for (const TypeId number : map.Types().Ids()) {
        const TypeRecord& type = map.Types()[number];
        sum += map.TypeName(number).size() + Touch(map.Entry(Pool::Literals, type.emptyValue));
        // These chains have no limit of their own: a circle among parents, siblings or names would
        // never end, so the loader must have ruled it out.
        for (TypeId up = number; up != kNoType; up = map.Types()[up].parent) ++sum;
        for (TypeId part = type.firstSubtype; part != kNoType; part = map.Types()[part].nextSibling) ++sum;
        // nextOfName counts from one and ends with 0: a 5 means the type at number 4.
        for (size_t next = type.nextOfName; next != 0; next = map.Types()[next - 1].nextOfName) ++sum;
        for (const ComponentRecord& component : map.ComponentsOf(type)) sum += map.Types()[component.type].name;
        for (uint16_t id : map.RestrictionsOf(type)) sum += Touch(map.Entry(Pool::Restrictions, id));
        if (const CharacterClass* characters = map.CharacterClassOf(type)) sum += Touch(characters->table);
    }
    for (const MapId number : map.Maps().Ids()) sum += map.MapName(number).size();
    for (const AuditRecord& audit : map.Audits()) sum += map.PathOf(audit).steps.size();
    for (const CardId card : map.Cards().Ids()) {
        sum += map.CardName(card).size();
        if (map.Cards()[card].IsInput()) continue;
        size_t at = map.Cards()[card].program;
        for (size_t open = 0;;) {
            // If an instruction cannot be read, value() throws std::bad_optional_access. The test
            // does not catch that as a refusal, so it fails.
            const ItemInstruction item = ReadItemInstruction(map.ItemPrograms(), at).value();
            if (item.code == ItemCode::End) break;
            if (item.code == ItemCode::Rule) sum += Touch(map.Entry(Pool::Rules, item.second));
            if (item.code == ItemCode::RepeatStart) ++open;
            if (EndsCountedRepeat(item.code)) {
                EXPECT_NE(open--, 0u);
            }
            // The end of an alternative moves on by its first operand, the others by their own
            // length: from 20, a first operand of 12 leads to 32. A step of 0 would keep the loop
            // in place forever.
            at += item.code == ItemCode::AlternativeEnd ? item.first : item.Length();
        }
    }
    return sum;
}

TEST(Fuzz, CompiledMap) {
    size_t loaded = 0;
    const auto load = [&loaded](ByteView data) {
        try {
            const CompiledMap map({data.begin(), data.end()});
            if (UseMap(map) != 0) ++loaded;
        } catch (const MapLoadError& error) {
            EXPECT_TRUE(error.Code() == kMapReadMapFailed || error.Code() == kMapWrongCompiler);
        }
    };
    const size_t tried = fuzz::Run({test::SmallMap().Build(), test::RichMap().Build()}, load);
    // The two seeds are loaded unchanged but not counted in tried. With 100 tried, at most 97
    // damaged maps may load, so some must have been refused.
    EXPECT_GT(loaded, 1u);
    EXPECT_LT(loaded, tried);
}

TEST(Fuzz, EntriesOfCompiledMaps) {
    const std::vector<fuzz::Bytes> seeds = {
        {1, 2, 'a', 'b', 3, 6, 0, 3, 1, 1, 'x', 1, 4, 1, 1, 'y', 0},
        {1, 1, 0, '-', 3, 5, 1, '-', 12, 7, 0, 1, ',', 13, 15, 1, '.', 20, 2, 0},
        {1, 0, 30, 1, '0', 2, 0x81, '-', 0x46, 19, '0', '3', 0},
        {2, 0, 3, 0, 1, 1, 'a', 0, 3, 0, 1, 1, 'z'},
        test::RichMap().itemPrograms,
    };
    size_t sum = 0;
    fuzz::Run(seeds, [&sum](ByteView data) {
        sum += LiteralWidth(data) + Touch(ReadNoneText(data)) + Touch(ReadPadText(data));
        for (NumberPresentationReader reader(data); auto element = reader.Next();) sum += Touch(element->text);
        for (DatePresentationReader reader(data); auto element = reader.Next();) sum += Touch(element->text);
        if (const auto range = ReadRestrictionRange(data)) sum += Touch(range->low) + Touch(range->high);
        // Taking a class shortens the view, so this works on a copy, and the instructions below
        // still start at the front of the data.
        ByteView records = data;
        while (const auto characters = TakeCharacterClass(records)) sum += Touch(characters->secondPairs);
        size_t at = 0;
        while (const auto item = ReadItemInstruction(data, at)) {
            sum += item->first;
            at += item->Length();
        }
    });
    EXPECT_NE(sum, 0u);
}

}  // namespace
}  // namespace weft
