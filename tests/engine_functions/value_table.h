// Rules and the texts that they give, tried in one run of one map without inputs: each rule fills a text item.
//
//     Check({{R"(UPPERCASE("abc"))", "ABC"}, {"1 / 4 - 1", "NONE"}});
//
// "NONE" stands for nothing written. All sets of characters come out as UTF-8.

#pragma once

#include <string>
#include <vector>

#include "tests/engine_output/mill.h"

namespace weft::test {

// Check passes its table to ValuesOf, which builds one map with a text item per rule and splits
// the output again at the end marks. RunTenTimes repeats the map in a single MapRunner, which
// keeps the compiled map, input and output in memory. A row and its value are matched by position
// alone.
struct RuleValue {
    std::string rule, text;
};

/// The map "Main" in one instance that can run often.
class MapRunner {
  public:
    explicit MapRunner(Mill& mill, ExitHook hook = nullptr) {
        const Workshop::Result compiled = mill.TryCompile("Main");
        EXPECT_EQ(compiled.status, kCompiled) << compiled.object;
        // LoadQuilMap finds the map under this name in the memory environment, so the bytes must
        // be there first.
        files_["map"].assign(compiled.file.begin(), compiled.file.end());
        settings_.hAudit = ENV_NO_HANDLE;
        uint16_t error = kMapCompleted;
        map_ = LoadQuilMap("map", nullptr, &settings_, &files_.Slots(), hook, &error);
        EXPECT_EQ(error, kMapCompleted);
        instance_ = GetInstance(map_, &files_.Slots());
    }
    ~MapRunner() {
        // The instance was made from the map and goes before it.
        FreeInstance(instance_, &files_.Slots());
        UnLoadQuilMap(map_, &files_.Slots());
    }
    // A copy would free the same map and instance twice.
    MapRunner(const MapRunner&) = delete;
    MapRunner& operator=(const MapRunner&) = delete;

    uint16_t Run(const std::string& input) {
        files_["Source.txt"] = input;
        return RunInstance(instance_, nullptr, 0, nullptr, ENV_NO_HANDLE, &files_.Slots(), nullptr, &settings_);
    }
    const std::string& Output() { return files_["Target.txt"]; }

  private:
    MemoryEnvironment files_;
    MapLoadSettings settings_{};
    MapContext* map_ = nullptr;
    InstanceContext* instance_ = nullptr;
};

/// What the map "Main" writes. It runs ten times.
inline std::string RunTenTimes(Mill& mill, const std::string& input = "", ExitHook hook = nullptr) {
    MapRunner runner(mill, hook);
    const uint16_t code = runner.Run(input);
    EXPECT_EQ(code, kMapCompleted);
    // Kept as a number, because Output refers to text that the next run replaces. Only sizes are
    // compared, so clock values may change between runs.
    const size_t size = runner.Output().size();
    for (int run = 1; run < 10 && code == kMapCompleted; ++run) {
        EXPECT_EQ(runner.Run(input), kMapCompleted);
        EXPECT_EQ(runner.Output().size(), size);
    }
    return runner.Output();
}

inline std::vector<std::string> ValuesOf(const std::vector<RuleValue>& table) {
    // Must stay the same character as <SOH> below.
    constexpr char kEnd = '\x01';
    constexpr uint16_t kMostCharacters = 32000;
    Mill mill;
    std::vector<Workshop::Part> items;
    std::vector<RuleOf> rules;
    for (size_t i = 0; i < table.size(); ++i) {
        const std::string name = "Value" + std::to_string(i);
        mill.Item(name, kConverterUtf8, 0, kMostCharacters);
        items.push_back({name});
        rules.push_back({name + ":Target", "=" + table[i].rule});
    }
    mill.Group("Values", items, kFormatDelimited);
    // The mark has to follow the last value too, since the loop below ignores whatever comes after
    // the final mark.
    mill.Delimit("Values", "<SOH>", 2, true);
    mill.Map("Main", {}, {{"Target", "Values"}}, rules);
    const std::string output = RunTenTimes(mill);
    std::vector<std::string> values;
    for (size_t at = 0, end; (end = output.find(kEnd, at)) != std::string::npos; at = end + 1)
        values.push_back(output.substr(at, end - at));
    // After a failed run there may be fewer values; callers may still index one per rule.
    values.resize(table.size());
    return values;
}

inline void Check(const std::vector<RuleValue>& table) {
    const std::vector<std::string> values = ValuesOf(table);
    // Without this, a map that failed to compile or run would be reported again for its rows.
    if (testing::Test::HasFailure()) return;
    for (size_t i = 0; i < table.size(); ++i)
        EXPECT_EQ(values[i].empty() ? "NONE" : values[i], table[i].text) << table[i].rule;
}

}  // namespace weft::test
