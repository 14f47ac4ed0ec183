// How long a record takes. Not run by itself: engine_output_test --gtest_also_run_disabled_tests --gtest_filter=Speed.*

#include <algorithm>
#include <cstdio>
#include <ctime>

#include "engine/input/validator.h"
#include "engine/output/builder.h"
#include "tests/engine_output/mill.h"

namespace weft::test {
namespace {

using namespace weft::engine;

// Times BuildOutput alone: the map is compiled and the input is written and validated once, before
// the clock starts. The rules passed in are those of Bill, which Main calls with the Orders it
// finds in Source.
void Measure(const char* what, const std::vector<RuleOf>& rules) {
    constexpr int kRecords = 500'000;
    Mill mill;
    mill.Text("Id", 1, 12);
    mill.Text("Name", 0, 20);
    mill.Date("Day");
    mill.Date("Shown", '-');
    mill.Number("Count", 5);
    mill.Number("Amount", 9, 2);
    mill.Row("Order", {{"Id"}, {"Name"}, {"Day"}, {"Count"}, {"Amount"}, {"Name"}, {"Name"}});
    mill.Row("Invoice", {{"Id"}, {"Name"}, {"Shown", 0, 1}, {"Amount", 0, 1}, {"Name", 0, 1}});
    mill.Group("Orders", {{"Order", 0, 0}});
    mill.Group("Invoices", {{"Invoice", 0, 0}});
    mill.Map("Main", {{"Source", "Orders"}}, {{"Target", "Invoices"}}, {{"Invoice:Target", "=Bill(Order:Source)"}});
    mill.Map("Bill", {{"Bought", "Order"}}, {{"Billed", "Invoice"}}, rules);
    LoadedMap map(mill.Compile("Main"));
    map.MakePlans();

    MemoryEnvironment files;
    std::string& input = files["Source.txt"];
    for (int i = 0; i < kRecords; ++i)
        input += "A" + std::to_string(i) + ",Smith & Sons,20240131," + std::to_string(i % 9 + 1) + ",12.25,x,note\n";
    Run run(map, files.Slots());
    EXPECT_EQ(ValidateInput(run, run.Open(0)), kMapCompleted);
    run.BeginPhase(false);
    Card& target = run.Open(1);
    // Starts far above what a round takes, so the first round replaces it. After that the fastest
    // of the five counts, which keeps disturbances by other work out of the figure.
    double best = 1e9;
    for (int round = 0; round < 5; ++round) {
        const std::clock_t start = std::clock();
        EXPECT_EQ(BuildOutput(run, target), kMapCompleted);
        best = std::min(best, static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
        if (round == 0) std::printf("%.*s", 40, files["Target.txt"].c_str());
        // Data and objects of the target are set back together, so that the next round does the
        // same work as this one.
        target.data.BeginBurst(0);
        target.objects.Clear();
    }
    // Seconds for the whole input become nanoseconds a record: 0.25 s for 500,000 records is 500
    // ns.
    std::printf("\n%-30s %6.0f ns a record\n", what, best * 1e9 / kRecords);
}

TEST(Speed, DISABLED_Records) {
    Measure("one text", {{"Id:Billed", "=\"a\""}});
    Measure("two texts", {{"Id:Billed", "=\"a\""}, {"Name[1]:Billed", "=\"b\""}});
    Measure("texts from input", {{"Id:Billed", "=Id:Bought"}, {"Name[1]:Billed", "=Name[1]:Bought"}});
    Measure("a date too",
            {{"Id:Billed", "=Id:Bought"}, {"Name:Billed", "=Name:Bought"}, {"Shown:Billed", "=Day:Bought"}});
    // Count runs from 1 to 9 and Amount is 12.25, so the products lie between 12.25 and 110.25.
    Measure("a product too", {{"Id:Billed", "=Id:Bought"},
                              {"Name:Billed", "=Name:Bought"},
                              {"Shown:Billed", "=Day:Bought"},
                              {"Amount:Billed", "=Count:Bought * Amount:Bought"}});
}

}  // namespace
}  // namespace weft::test
