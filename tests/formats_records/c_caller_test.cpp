#include <gtest/gtest.h>

#include "engine/engine.h"
#include "formats/calls/service_table.h"

extern "C" const size_t kSizesInC[10];

TEST(Records, AreTheSameForCallersInC) {
    const size_t sizes[] = {sizeof(EXITPARAM),      EXITPARAM_BASE_SIZE,     sizeof(CARDINFO),     sizeof(EXEOPTS),
                            sizeof(MapEnvironment), sizeof(MapLoadSettings), sizeof(ServiceTable), sizeof(DebugSession),
                            sizeof(MAPSTATUS),      sizeof(ProfileSettings)};
    for (size_t i = 0; i < std::size(sizes); ++i) EXPECT_EQ(kSizesInC[i], sizes[i]) << i;
}
