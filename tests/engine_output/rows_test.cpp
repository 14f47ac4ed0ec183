// Maps that make rows of rows are run the straight way, and the general way when the run is traced. Both give the same.

#include <random>

#include "engine/input/validator.h"
#include "tests/engine_output/mill.h"
#include "tests/fuzz/driver.h"

namespace weft::test {
namespace {

/// A map with whatever its seed makes of it.
class RandomMap {
  public:
    explicit RandomMap(uint64_t seed) : random_(seed) {
        mill.Text("Id", 1, 12);
        mill.Text("Name", 0, 20);
        mill.Date("Day");
        mill.Number("Count", 5);
        mill.Number("Amount", 9, 2);
        AddGroup("Order", {{"Id"}, {"Name", 0}, {"Day", 0}, {"Count"}, {"Amount", Any({0, 1})}});
        mill.Group("Orders", {{"Order", 0, 0}});

        std::vector<RuleOf> rules;
        std::vector<Workshop::Part> parts;
        for (size_t i = 0; i < 2 + random_() % 5; ++i) {
            const std::string name = "Part" + std::to_string(i);
            const std::string rule = AddItem(name);
            parts.push_back({name, Any({0, 1})});
            if (random_() % 8 != 0) rules.push_back({name + ":Billed", rule});
        }
        AddGroup("Invoice", parts);
        mill.Group("Invoices", {{"Invoice", 0, 0}});
        mill.Text("Word", 0, 30);

        const std::string call =
            Any<std::string>({"Bill(Order:Source, \"extra\")", "Bill(Order:Source, Id:Order:Source)",
                              "Bill(Order:Source, Name:Order:Source)", "Bill(Order:Source, NONE)"});
        const std::string rule = Any<std::string>({"=" + call, "=" + call, "=IF(INDEX(Order:Source) > 1, " + call + ")",
                                                   "=EITHER(" + call + ", " + call + ")"});
        mill.Map("Main", {{"Source", "Orders"}}, {{"Target", "Invoices"}}, {{"Invoice:Target", rule}});
        mill.Map("Bill", {{"Bought", "Order"}, {"Extra", "Word"}}, {{"Billed", "Invoice"}}, rules);
        description = rule;
        for (const RuleOf& item : rules) description += "\n" + item.object + item.text;
    }

    /// A record of the type that the map reads.
    std::string Record(const std::string& fields) const { return begin_ + fields + end_; }

    Mill mill;
    std::string description;

  private:
    template <class T>
    T Any(std::initializer_list<T> choices) {
        return choices.begin()[random_() % choices.size()];
    }

    void AddGroup(const std::string& name, const std::vector<Workshop::Part>& parts) {
        mill.Group(name, parts, kFormatDelimited);
        const uint8_t place = Any<uint8_t>({0, 1, 1, 1, 2});
        const bool hasInitiator = random_() % 3 == 0;
        mill.Delimit(name, ",", place, random_() % 4 != 0);
        if (hasInitiator) mill.Control(name, kControlInitiator, "#");
        mill.Control(name, kControlTerminator, "<LF>");
        if (name != "Order") return;
        begin_ = std::string(hasInitiator ? "#" : "") + (place == 0 ? "," : "");
        end_ = place == 2 ? ",\n" : "\n";
    }

    /// The rule that fills it.
    std::string AddItem(const std::string& name) {
        switch (random_() % 4) {
            case 0:
                mill.Date(name, Any({'\0', '-'}));
                return Any<std::string>({"=Day:Bought", "=ADDDAYS(Day:Bought, 1)", "=TEXTTODATE(Extra)"});
            case 1:
                mill.Number(name, Any<uint16_t>({0, 4, 9}), Any<uint16_t>({0, 2}));
                return Any<std::string>({"=Count:Bought", "=Amount:Bought", "=Count:Bought * Amount:Bought",
                                         "=Amount:Bought - 100", "=IF(MEMBER(Count:Bought, {1, 3}), Amount:Bought)",
                                         "=IF(Amount:Bought >= 2, Count:Bought * 2, Amount:Bought + 1)"});
            default:
                mill.Text(name, Any<uint16_t>({0, 1}), Any<uint16_t>({0, 5, 30}), Any({Pad(), Pad{" ", 8}}),
                          Any<std::string>({"", "", "?"}));
                return Any<std::string>({"=Id:Bought", "=Name:Bought", "=Extra", "=UPPERCASE(Name:Bought)",
                                         "=Name:Bought + \"/\" + Id:Bought", "=EITHER(Name:Bought, Extra)",
                                         "=IF(PRESENT(Name:Bought) & Count:Bought > 2, LEFT(Id:Bought, 3), NONE)",
                                         "=NUMBERTOTEXT(Count:Bought)", "=TRIMRIGHT(Name:Bought)",
                                         "=TRIMLEFT(Name:Bought) + RIGHT(Id:Bought, 2)",
                                         "=IF(Count:Bought < 3, \"few\", Id:Bought)",
                                         "=IF(Name:Bought != \"Ann\", UPPERCASE(Name:Bought), \"-\" + Id:Bought)"});
        }
    }

    std::mt19937_64 random_;
    std::string begin_, end_;
};

TEST(Rows, AreWhatTheGeneralWayMakes) {
    constexpr int kMaps = 60, kInputs = 25;
    fuzz::Mutator mutator(1);
    size_t written = 0;
    for (uint64_t seed = 0; seed < kMaps; ++seed) {
        RandomMap map(seed);
        std::string text;
        for (const char* fields : {"A1,Ann,20240131,3,12.25", "B22,,,40000,1.00", "C, Smith & Sons ,20231231,1,2.50"})
            text += map.Record(fields);
        const std::vector<fuzz::Bytes> samples = {{text.begin(), text.end()}};
        for (int i = 0; i < kInputs; ++i) {
            const fuzz::Bytes bytes = i == 0 ? samples[0] : mutator.Mutate(samples);
            const std::string input(bytes.begin(), bytes.end());
            const Mill::Outcome straight = map.mill.Run({input}), general = map.mill.Run({input}, true);
            ASSERT_EQ(straight.output, general.output) << map.description << "\n" << input;
            ASSERT_EQ(straight.code, general.code) << map.description << "\n" << input;
            written += straight.output.size();
        }
    }
    EXPECT_GT(written, 20'000u);
}

/// Where rules ask for nothing but rows, an order is one object, else it has the items that they name, too.
TEST(Rows, AreRecordedWithoutTheirItems) {
    using namespace weft::engine;
    const std::pair<const char*, bool> rules[] = {
        {"=Bill(Order:Source)", true},
        {"=EITHER(Bill(Order:Source), Bill(Order[LAST]:Source))", true},
        {"=IF(COUNT(Order:Source) > 1, Bill(Order:Source))", true},
        {"=IF(PRESENT(Name:Order:Source), Bill(Order:Source))", true},
        {"=IF(OFFSET(Name:Order:Source) > 0, Bill(Order:Source))", false},
        {"=Bill(EXTRACT(Order:Source, Count:Order:Source > 2))", true},
        {"=Order:Source", true},
        {"=EITHER(Order:Source, Order[LAST]:Source)", false},
    };
    for (const auto& [rule, areRows] : rules) {
        SCOPED_TRACE(rule);
        Mill mill;
        for (const char* item : {"Id", "Name", "Day"}) mill.Text(item, 1);
        mill.Number("Count", 5);
        mill.Number("Amount", 9, 2);
        mill.Row("Order", {{"Id"}, {"Name"}, {"Day"}, {"Count"}, {"Amount"}});
        mill.Group("Orders", {{"Order", 0, 0}});
        mill.Map("Main", {{"Source", "Orders"}}, {{"Target", "Orders"}}, {{"Order:Target", rule}});
        mill.Map("Bill", {{"Bought", "Order"}}, {{"Billed", "Order"}},
                 {{"Id:Billed", "=Id:Bought"}, {"Amount:Billed", "=Count:Bought * Amount:Bought"}});
        LoadedMap map(mill.Compile("Main"));
        map.MakePlans();
        MemoryEnvironment files;
        files["Source.txt"] = "A1,Ann,20240131,3,12.25\nB2,Bob,20240131,4,1.00\n";
        weft::engine::Run run(map, files.Slots());
        Card& source = run.Open(CardId{0});
        EXPECT_EQ(ValidateInput(run, source), kMapCompleted);
        int count = -1;  // without the root
        for (ObjectRef ref = source.objects.Latest(); ref; ref = source.objects.Before(ref)) ++count;
        EXPECT_EQ(count == 2, areRows);
    }
}

}  // namespace
}  // namespace weft::test
