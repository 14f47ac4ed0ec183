// System files of the Launcher.
#include <gtest/gtest.h>

#include "formats/system_file.h"
#include "tests/fuzz/driver.h"

namespace weft {
namespace {

TEST(Fuzz, SystemFilesAreReadOrRefused) {
    WatchDefinition watch;
    watch.map = "a.qmc";
    watch.cards = {{.isInput = true, .text = "in/*"}, {.text = "out/*"}};
    const std::vector<WatchedSystem> one = {{"A", {watch, watch}}}, two = {{"A", {watch}}, {"B", {}}};
    fuzz::Run({WriteSystemFile(one), WriteSystemFile(two)}, [](ByteView data) {
        std::vector<WatchedSystem> systems;
        if (ReadSystemFile(data, systems) != SystemFileFault::None) return;
        const std::vector<uint8_t> written = WriteSystemFile(systems);
        std::vector<WatchedSystem> again;
        if (written.empty()) return;  // a text that grew when its bytes became UTF-8
        ASSERT_EQ(ReadSystemFile(written, again), SystemFileFault::None);
    });
}

}  // namespace
}  // namespace weft
