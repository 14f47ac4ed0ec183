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

struct RuleValue {
    std::string rule, text;
};

/// What the map "Main" writes. It runs ten times in one instance.
inline std::string RunTenTimes(Mill& mill, const std::string& input = "", ExitHook hook = nullptr) {
    const Workshop::Result compiled = mill.TryCompile("Main");
    EXPECT_EQ(compiled.status, kCompiled) << compiled.object;
    MemoryEnvironment files;
    files["map"].assign(compiled.file.begin(), compiled.file.end());
    files["Source.txt"] = input;
    MapLoadSettings settings{};
    settings.hAudit = ENV_NO_HANDLE;
    uint16_t error = kMapCompleted;
    MapContext* map = LoadQuilMap("map", nullptr, &settings, &files.Slots(), hook, &error);
    EXPECT_NE(map, nullptr) << error;
    if (!map) return {};
    InstanceContext* instance = GetInstance(map, &files.Slots());
    std::string output;
    for (int run = 0; run < 10; ++run) {
        const uint16_t code =
            RunInstance(instance, nullptr, 0, nullptr, ENV_NO_HANDLE, &files.Slots(), nullptr, &settings);
        EXPECT_EQ(code, kMapCompleted);
        if (run != 0) {
            EXPECT_EQ(files["Target.txt"].size(), output.size());
        }
        output = files["Target.txt"];
    }
    FreeInstance(instance, &files.Slots());
    UnLoadQuilMap(map, &files.Slots());
    return output;
}

inline std::vector<std::string> ValuesOf(const std::vector<RuleValue>& table) {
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
    mill.Delimit("Values", "<SOH>", 2, true);
    mill.Map("Main", {}, {{"Target", "Values"}}, rules);
    const std::string output = RunTenTimes(mill);
    std::vector<std::string> values;
    for (size_t at = 0, end; (end = output.find(kEnd, at)) != std::string::npos; at = end + 1)
        values.push_back(output.substr(at, end - at));
    values.resize(table.size());
    return values;
}

inline void Check(const std::vector<RuleValue>& table) {
    const std::vector<std::string> values = ValuesOf(table);
    if (testing::Test::HasFailure()) return;
    for (size_t i = 0; i < table.size(); ++i)
        EXPECT_EQ(values[i].empty() ? "NONE" : values[i], table[i].text) << table[i].rule;
}

}  // namespace weft::test
