// Whole maps, compiled and run in memory.
//
//     Mill mill;
//     mill.Item("Id");
//     mill.Row("Order", {{"Id"}, {"Note", 0, 1}});              // fields between commas, a line end behind them
//     mill.Map("Main", {{"Source", "Order"}}, {{"Target", "Order"}}, {{"Id:Target", "=Id:Source"}});
//     EXPECT_EQ(mill.Run({"a,b\n"}), "a\n");

#pragma once

#include <string>
#include <vector>

#include "engine/engine.h"
#include "formats/run_codes.h"
#include "tests/compiler/workshop.h"
#include "tests/support/memory_environment.h"

namespace weft::test {

struct Pad {
    std::string text;
    uint16_t length = 0;
    bool isLeft = false;
    bool inFixedGroups = false;
};

class Mill : public Workshop {
  public:
    uint16_t Text(const std::string& name, uint16_t min = 0, uint16_t max = 0, Pad pad = {}, std::string none = "") {
        const uint16_t type = tree.Add("", name, kClassItem);
        StructTextAttributes text{};
        text.wMinBytes = min;
        text.wMaxBytes = max;
        text.paPad = PadOf(pad);
        text.lpbyBuildNone = none.data();
        text.nBuildNoneLen = static_cast<int16_t>(none.size());
        EXPECT_TRUE(SetTextAttributes(tree, type, &text)) << name;
        return type;
    }
    uint16_t Number(const std::string& name, uint16_t maxDigits = 0, uint16_t fraction = 0, Pad pad = {}) {
        const uint16_t type = tree.Add("", name, kClassItem);
        StructTypeInfo info{};
        EXPECT_TRUE(GetTypeInfo(tree, type, &info));
        info.byItemType = 0;
        EXPECT_TRUE(SetTypeInfo(tree, type, &info));
        char point[] = ".";
        StructNumberAttributes number{};
        number.wMin = 1;
        number.wMax = maxDigits;
        number.wRightMin = number.wRightMax = fraction;
        if (fraction != 0) {
            number.wPresent = 1;
            number.lpbyDecSep = point;
            number.nDecSepLen = 1;
            number.byDecSepFlags = 0x09;
        }
        number.paPad = PadOf(pad);
        EXPECT_TRUE(SetNumberAttributes(tree, type, &number)) << name;
        return type;
    }
    /// CCYY-MM-DD, or CCYYMMDD without a separator.
    uint16_t Date(const std::string& name, char separator = 0) {
        const uint16_t type = tree.Add("", name, kClassItem);
        std::vector<uint8_t> format = {2, 6, 9};
        if (separator != 0) {
            const auto mark = static_cast<uint8_t>(separator);
            format = {2, 0x81, mark, 6, 0x81, mark, 9};
        }
        StructDateTimeAttributes date{};
        date.byDTDString = format.data();
        date.nDTLen = static_cast<int16_t>(format.size());
        EXPECT_TRUE(SetDateTimeAttributes(tree, type, &date)) << name;
        return type;
    }

    /// Components between commas, each missing one with its comma, and a line end.
    void Row(const std::string& name, const std::vector<Part>& parts, const std::string& delimiter = ",",
             bool isExplicit = true) {
        Group(name, parts, kFormatDelimited);
        Delimit(name, delimiter, 1, isExplicit);
        Control(name, kControlTerminator, "<LF>");
    }

    /// The delimiter is the value of a syntax item; `text` while it has none.
    void DelimitBy(const std::string& group, const std::string& item, std::string text) {
        StructDelimitedAttributes delimited{};
        delimited.ccDelimiter.byOutput = text.data();
        delimited.ccDelimiter.nOutputLen = static_cast<int32_t>(text.size());
        delimited.ccDelimiter.hType = tree.At(item);
        delimited.ccDelimiter.bTypeName = 1;
        delimited.byDelimiterLoc = 1;
        std::string none;
        delimited.lpszComment = none.data();
        EXPECT_TRUE(SetDelimitedAttributes(tree, tree.At(group), &delimited)) << group;
    }

    struct Outcome {
        int code = 0;
        std::string output;
        std::string trace;

        bool operator==(const std::string& expected) const { return code == kMapCompleted && output == expected; }
        friend void PrintTo(const Outcome& outcome, std::ostream* out) {
            *out << outcome.code << " \"" << outcome.output << '"';
        }
    };

    /// Compiles the map "Main" when there is something new, and runs it. Inputs are those of the cards in their order;
    /// the output is that of the card "Target".
    Outcome Run(const std::vector<std::string>& inputs, bool isTraced = false) {
        if (compiled_.empty()) {
            const Result result = TryCompile("Main");
            EXPECT_EQ(result.status, kCompiled) << result.object;
            compiled_ = result.file;
        }
        MemoryEnvironment files;
        files["map"].assign(compiled_.begin(), compiled_.end());
        for (size_t i = 0; i < inputs.size(); ++i) files[Name(i) + ".txt"] = inputs[i];
        MapLoadSettings settings{};
        settings.hAudit = ENV_NO_HANDLE;
        if (isTraced) {
            settings.lpszTraceFile = "trace";
            settings.bTraceFlags = TRACE_RULES;
        }
        FailTextRecord failText{};
        Outcome outcome;
        outcome.code = PerformMapping("map", nullptr, &settings, &files.Slots(), hook, &failText);
        if (files.Has("Target.txt")) outcome.output = files["Target.txt"];
        if (files.Has("trace")) outcome.trace = files["trace"];
        return outcome;
    }

    ExitHook hook = nullptr;

    /// Source, Source2, Source3 ...
    static std::string Name(size_t input) { return input == 0 ? "Source" : "Source" + std::to_string(input + 1); }

  private:
    static StructPadAttributes PadOf(Pad& pad) {
        StructPadAttributes attributes{};
        if (pad.text.empty()) return attributes;
        attributes.lpbyPad = pad.text.data();
        attributes.nPadLen = static_cast<int16_t>(pad.text.size());
        attributes.wLength = pad.length;
        attributes.byJustify = pad.isLeft ? 1 : 2;
        attributes.byFill = 0x10;
        attributes.byPadFlags = pad.inFixedGroups ? 0x80 : 0xA0;
        attributes.byPadUsing = 1;
        return attributes;
    }

    std::vector<uint8_t> compiled_;
};

}  // namespace weft::test
