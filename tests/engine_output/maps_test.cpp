// Whole maps: what rules give stands in the output as the type tree wants it.

#include "tests/engine_output/mill.h"

namespace weft::test {
namespace {

TEST(OutputMaps, OneTextGoesFromOneCardToAnother) {
    Mill mill;
    mill.Text("Word");
    mill.Map("Main", {{"Source", "Word"}}, {{"Target", "Word"}}, {{"Target", "=Source"}});
    EXPECT_EQ(mill.Run({"hello"}), "hello");
    EXPECT_EQ(mill.Run({""}), "");
}

}  // namespace
}  // namespace weft::test
