// Type trees and map sources with damaged bytes: they compile, to a map that loads, or they fail with a status.

#include <random>

#include "tests/compiler/workshop.h"

namespace weft::test {
namespace {

// Compiles one map over and over from files in which a few random bytes are changed. An intact
// tree and source, with partitions, a component rule, an audit and a called map, must compile
// first. Each round then writes both files to a second folder, one of them damaged, and compiles
// there. A failure status is accepted, but a map told as compiled must load without an exception.
TEST(DamagedFiles, NeverLeadAstray) {
    constexpr int kRounds = 200;
    Workshop shop;
    for (const char* item : {"A", "B", "C"}) shop.Item(item);
    shop.Allow("A", {"x", "yy"});
    shop.Group("Record", {});
    shop.Partition("Record", {{"Head", {"A"}}, {"Line", {"B", "C"}}});
    shop.Group("Row", {{"A"}, {"Record", 0, 0, "$ != \"x\" & COUNT($) < 3"}}, kFormatDelimited);
    shop.Delimit("Row", "<WSP>");
    shop.Group("File", {{"Row", 0, 0}});
    const uint16_t main =
        shop.Map("Main", {{"Source", "File"}}, {{"Target", "File"}},
                 {{"Row:Target", "=Each(Row:Source, \"x\")"}, {"A[1]:Row[2]:Target", "=A IN Source"}});
    shop.Map("Each", {{"Given", "Row"}, {"Word", "A"}}, {{"Made", "Row"}},
             {{"B:Line<>Record:Made", "=C:Line<>Record:Given"}, {"A:Made", "=B:.:Given + Word"}});
    shop.source.AddAudit(main, "A IN Source");
    ASSERT_EQ(shop.TryCompile("Main").status, kCompiled);

    // The damage follows from the seed alone, so a failing round can be had again with the same
    // one.
    std::mt19937 random(static_cast<uint32_t>(GTEST_FLAG_GET(random_seed)));
    ASSERT_FALSE(CreateFolder(shop.Path("damaged")));
    const std::u16string source = ToUtf16(shop.Path("damaged/trade.qms"));
    for (int round = 0; round < kRounds; ++round) {
        for (const char* name : {"trade.qtt", "trade.qms"}) {
            std::vector<uint8_t> bytes = ReadBinaryFile(shop.Path(name)).value();
            // Even rounds damage the tree, odd ones the source. Round 7 changes up to 1 + 7 % 5 =
            // 3 bytes of trade.qms, fewer if a position or value repeats.
            const bool isDamaged = (round % 2 == 0) == (std::string_view(name) == "trade.qtt");
            for (int i = 0; isDamaged && i < 1 + round % 5; ++i)
                bytes[random() % bytes.size()] = static_cast<uint8_t>(random());
            // The intact file is written too, and so replaces the damaged one of the round before.
            ASSERT_FALSE(WriteFileSafely(shop.Path("damaged/") + name, ByteView(bytes)));
        }
        char16_t object[200];
        if (CompileMap(source.c_str(), u"Main", u"out.qmc", nullptr, object, kLinux, 200, 0) != kCompiled) continue;
        EXPECT_NO_THROW(CompiledMap(ReadBinaryFile(shop.Path("damaged/out.qmc")).value())) << round;
    }
}

}  // namespace
}  // namespace weft::test
