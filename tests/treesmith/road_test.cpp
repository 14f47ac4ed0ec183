// From a script and an XML document to the output of a run.

#include "design/compiler/compiler.h"
#include "design/mapintake/mapintake.h"
#include "engine/engine.h"
#include "formats/run_codes.h"
#include "tests/support/memory_environment.h"
#include "tests/treesmith/run_script.h"

namespace weft::test {
namespace {

// A missing example makes value() throw, which fails the test at once instead of comparing empty
// texts.
std::string Example(const std::string& name) {
    return ReadTextFile(WEFT_EXAMPLES "/orders/" + name).value();
}

// Build takes the example through tree, map source and compiler; Run needs nothing but the
// compiled bytes, so one build serves several runs.
class OrdersExample : public testing::Test {
  protected:
    /// The compiled map, for the Linux platform.
    std::string Build() {
        const MakerFolder::Outcome made = folder_.Run(Example("trade.qts"));
        EXPECT_EQ(made.errors, 0) << made.messages;
        EXPECT_EQ(made.warnings, 0) << made.messages;
        // MakerFolder makes tree.qtt whatever the script says, while the test opens the tree as
        // trade.qtt.
        EXPECT_FALSE(RenameFile(folder_ / "tree.qtt", folder_ / "trade.qtt"));

        const MapSourceHandle source = ImportMap(WEFT_EXAMPLES "/orders/trade.xml");
        EXPECT_NE(source, 0u);
        // The compiler is given a path, not this handle, so the source has to be saved before
        // CompileMap.
        EXPECT_EQ(SaveMapFile(source, (folder_ / "trade.qms").c_str(), kSourceInPlace), 1);
        CloseMapFile(source);

        constexpr uint32_t kLinux = 23, kObjectSize = 500;
        char16_t object[kObjectSize] = {};
        const uint16_t status = CompileMap(ToUtf16(folder_ / "trade.qms").c_str(), u"MakeInvoices", u"orders.qmc",
                                           nullptr, object, kLinux, kObjectSize, 0);
        EXPECT_EQ(status, kCompiled) << ToUtf8(object);
        // A missing file becomes an empty map, which then fails in Run.
        return ReadTextFile(folder_ / "orders.qmc").value_or("");
    }

    static std::string Run(const std::string& map, const std::string& orders) {
        MemoryEnvironment files;
        files["map"] = map;
        files["orders.txt"] = orders;
        MapLoadSettings settings{};
        // The other settings stay zero; this one has to say that there is no handle.
        settings.hAudit = ENV_NO_HANDLE;
        EXPECT_EQ(PerformMapping("map", nullptr, &settings, &files.Slots(), nullptr, nullptr), kMapCompleted);
        // Tells a missing output from an empty one: for empty orders the test wants a file with
        // nothing in it.
        return files.Has("invoices.txt") ? files["invoices.txt"] : "no file";
    }

    MakerFolder folder_;
};

TEST_F(OrdersExample, GivesTheInvoices) {
    const std::string map = Build();
    EXPECT_EQ(Run(map, Example("orders.txt")), Example("invoices.txt"));
    EXPECT_EQ(Run(map, ""), "");

    const TypeTreeHandle tree = OpenTypeDB((folder_ / "trade.qtt").c_str(), kTreeRead);
    // Counts the types of trade.qts, so a type added there changes this number.
    EXPECT_EQ(GetTypeCount(tree), 13);
    EXPECT_EQ(DBAnalyzedOK(tree), 1);
    CloseTypeDB(tree);
}

}  // namespace
}  // namespace weft::test
