// What compiled maps tell about themselves.

#include "engine/engine.h"
#include "engine/entry/guard.h"
#include "engine/entry/handles.h"
#include "engine/map/card_info.h"
#include "engine/map/read_map.h"
#include "engine/types/card_rows.h"
#include "formats/database_key.h"
#include "host/blocks.h"

namespace weft::engine {
namespace {

void* DatabaseEntry(const CompiledMap& file, uint16_t id) {
    const ByteView entry = file.Entry(Pool::Database, id);
    return entry.data() ? Block::CopyOf(entry.data(), entry.size()).Release() : nullptr;
}

/// The rows of a card have numbers behind all entries.
void* DatabaseEntry(const LoadedMap& map, uint16_t id) {
    if (void* entry = DatabaseEntry(map.file, id)) return entry;
    const auto card = static_cast<CardId>(RowsOfCard(0) - id);
    return map.file.OwnCards().Has(card) ? DescribeRows(map, card).Release() : nullptr;
}

void* None(RunCode) {
    return nullptr;
}

}  // namespace
}  // namespace weft::engine

using namespace weft;
using namespace weft::engine;

extern "C" {

CARDINFO* GetCardInfo(const char* path, uint16_t* cardCount, MapEnvironment* environment, EXEOPTS* options,
                      uint16_t* error) {
    const auto fail = [&](RunCode code) -> CARDINFO* {
        if (error) *error = code;
        return nullptr;
    };
    if (cardCount) *cardCount = 0;
    if (!environment) return fail(kMapOpenMapFailed);
    return Guarded(
        [&]() -> CARDINFO* {
            const CompiledMap map = ReadCompiledMap(Environment(*environment), path ? path : "", kMapWrongCompiler);
            const uint16_t count = map.Header().ownCardCount;
            for (const CardId card : map.OwnCards())
                if (!HasRoomForCommand(map, card)) return fail(kMapCardOverrideBad);
            Block cards(count * sizeof(CARDINFO));
            const TextSets texts(map);
            for (uint16_t i = 0; i < count; ++i) cards.As<CARDINFO>()[i] = DescribeCard(map, texts, CardId{i});
            if (options) *options = map.Options();
            if (cardCount) *cardCount = count;
            if (error) *error = kMapCompleted;
            return static_cast<CARDINFO*>(cards.Release());
        },
        fail);
}

void* GetDBInfo(const char* reference) {
    return Guarded(
        [&]() -> void* {
            const auto key = ReadDatabaseKey(reference ? reference : "");
            if (!key || key->map == 0) return nullptr;
            const std::shared_ptr<OpenMap> open = Maps().Find(reinterpret_cast<MapContext*>(uintptr_t{key->map}));
            return open ? DatabaseEntry(open->map, key->entry) : nullptr;
        },
        None);
}

void* GetDBInfoFromQMC(const char* path, const char* entry, MapEnvironment* environment) {
    return Guarded(
        [&]() -> void* {
            const auto key = ReadDatabaseKey(entry ? entry : "");
            if (!key || key->map != 0 || !environment) return nullptr;
            return DatabaseEntry(ReadCompiledMap(Environment(*environment), path ? path : ""), key->entry);
        },
        None);
}

}  // extern "C"
