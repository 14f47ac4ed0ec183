// Damaged compiled maps are loaded and, when that succeeds, run: they may fail, but with a code.

#include <gtest/gtest.h>

#include "engine/engine.h"
#include "formats/run_codes.h"
#include "host/blocks.h"
#include "tests/engine_whole/orders.h"
#include "tests/fuzz/driver.h"
#include "tests/support/memory_environment.h"
#include "tests/support/rich_map.h"

namespace weft::test {
namespace {

/// Damaged maps may have endless work to do.
int32_t StopSoon(void*, const char*, MAPSTATUS* status) {
    status->nCallInterval = 100;
    return status->dwObjectsFound + status->dwObjectsBuilt < 10'000;
}

TEST(Fuzz, MapsAreLoadedAndRun) {
    MapBuilder rich = RichMap();
    rich.cards[0].type = TypeId{2};
    size_t loaded = 0;
    size_t completed = 0;
    const auto run = [&](ByteView bytes) {
        MemoryEnvironment files;
        files["map"].assign(bytes.begin(), bytes.end());
        files["Source.txt"] = "A1,3,12.25\nA2,4,1.00\n";
        files[""] = "1,2024-02,abc,7,2025-01,x\n";  // where a card has no file name
        MapLoadSettings settings{};
        settings.hAudit = ENV_NO_HANDLE;
        uint16_t error = 0;
        MapContext* map = LoadQuilMap("map", StopSoon, &settings, &files.Slots(), nullptr, &error);
        ASSERT_EQ(map == nullptr, error != kMapCompleted);
        if (!map) return;
        ++loaded;
        FailTextRecord text{};
        const uint16_t code = RunQuilMap(map, nullptr, 0, nullptr, -1, &files.Slots(), &text, nullptr);
        BlockFree(text.lpszText);
        if (code == kMapCompleted) ++completed;
        EXPECT_LE(code, kMapOpNotSupported);
        EXPECT_EQ(UnLoadQuilMap(map, &files.Slots()), 1);
    };
    const std::string orders = CompiledOrders();
    const size_t tried = fuzz::Run({SmallMap().Build(), rich.Build(), {orders.begin(), orders.end()}}, run);
    EXPECT_GT(loaded, 1u);
    EXPECT_GT(completed, 0u);
    EXPECT_LT(loaded, tried);
}

}  // namespace
}  // namespace weft::test
