#include "formats/run_codes.h"

#include <gtest/gtest.h>

using namespace weft;

TEST(RunCodes, GraverKeepsTheFirstOfEquallyGraveOnes) {
    EXPECT_EQ(Graver(kMapCompleted, kMapOutputInvalid), kMapOutputInvalid);
    EXPECT_EQ(Graver(kMapOutputInvalid, kMapInputNoConsumed), kMapOutputInvalid);
    EXPECT_EQ(Graver(kMapInputInvalid, kMapUserAborted), kMapUserAborted);
    EXPECT_EQ(Graver(kMapUserAborted, kMapInputInvalid), kMapUserAborted);
    EXPECT_EQ(Graver(kMapInputNoConsumed, -kMapOutputInvalid), -kMapOutputInvalid);  // a warning that fails the map
}

TEST(RunCodes, HaveTheirMessages) {
    EXPECT_STREQ(RunCodeKey(kMapCompleted), "MapCompleted");
    EXPECT_STREQ(RunCodeKey(-kMapOutputInvalid), "MapOutputInvalid");
    EXPECT_STREQ(RunCodeKey(kMapRunning), "MapRunning");
    EXPECT_STREQ(RunCodeKey(kMapRunNoMemory), "MapRunNoMemory");
    EXPECT_STREQ(RunCodeKey(38), "MapUnknownError");
}
