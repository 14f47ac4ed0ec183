// How long a record takes. Not run by itself: engine_input_test --gtest_also_run_disabled_tests --gtest_filter=Speed.*

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>

#include "tests/engine_input/tree.h"

namespace weft::engine::test {
namespace {

// Reads half a million copies of `record` as one card and prints the time for one of them.
// `recorded` is the number of item types whose objects are kept.
void Measure(const char* what, Tree& tree, uint16_t file, std::string_view record, size_t recorded) {
    constexpr size_t kRecords = 500'000;
    std::string data;
    for (size_t i = 0; i < kRecords; ++i) data += record;
    size_t left = recorded;
    for (TypeRecord& type : tree.Map().types) {
        // Tree records every type it adds, so the flags are set anew for each measurement. The
        // first `recorded` items in type order keep theirs, and groups keep theirs unless the
        // number is 0.
        const bool isItem = type.IsItem() && left != 0;
        left -= isItem;
        type.classes.Set(TypeClass::Recorded, isItem || (recorded != 0 && type.IsGroup()));
    }
    double best = 1e9;
    // The smallest of five rounds counts, because other work on the machine can only add time.
    for (int round = 0; round < 5; ++round) best = std::min(best, tree.Time(file, data) * 1e9 / kRecords);
    std::printf("%-40s %zu items recorded: %6.0f ns a record\n", what, recorded, best);
}

TEST(Speed, DISABLED_Records) {
    for (const size_t recorded : {0, 5}) {
        Tree tree;
        // The same items serve all three delimited layouts, so their figures differ by the syntax
        // around the items.
        const std::vector<Part> parts = {
            {tree.Item("Id", {.min = 1, .max = 10})},
            {tree.Item("Name", {.max = 40})},
            {tree.Date("Day", {.min = 8, .max = 8})},
            {tree.Number("Price", {.min = 1}, 2)},
            {tree.Number("Count", {.min = 1})},
            {tree.Item("Kind", {.values = {"ORDER", "RETURN", "OFFER"}})},
            {tree.Item("Note", {.maxChars = 30, .charset = kCharsetUtf8}), 0},
        };
        constexpr std::string_view kRecord = "A12345,Smith & Sons,20240131,1234.50,17,ORDER,as always\n";
        const uint16_t record = tree.Delimited("Record", ",", parts, {.terminator = "\n"});
        Measure("delimited", tree, tree.Plain("File", {{record, 0, 0}}), kRecord, recorded);
        // With a prefix delimiter a comma also stands before the first item, hence "SEG," in front
        // of the record. No "?" occurs in the data, so the figure holds the cost of watching for a
        // release character, not of removing one.
        const uint16_t segment =
            tree.Delimited("Segment", ",", parts, {.initiator = "SEG", .terminator = "\n", .release = "?"},
                           {.place = DelimiterPlace::Prefix, .isExplicit = true});
        Measure("tagged, with a release character", tree, tree.Plain("File", {{segment, 0, 0}}),
                "SEG," + std::string(kRecord), recorded);
        const uint16_t places = tree.Delimited("Places", ",", parts, {.terminator = "\n"}, {.isExplicit = true});
        Measure("delimited, explicit", tree, tree.Plain("File", {{places, 0, 0}}), kRecord, recorded);
    }
    Tree tree;
    const auto text = [&](std::string_view name, uint16_t size) {
        return Part{tree.Item(name, {.max = size, .pad = " ", .padded = size, .padInFixedGroups = true})};
    };
    // The widths 10, 20, 8, 6 and 20 add up to 64 bytes before the line feed. The literal below
    // must keep to them, because no delimiter would show where an item ends.
    const uint16_t record =
        tree.Fixed("Record",
                   {text("Id", 10),
                    text("Name", 20),
                    {tree.Date("Day", {.min = 8, .max = 8})},
                    {tree.Number("Count", {.min = 1, .max = 6, .pad = "0", .padded = 6, .padLeft = true})},
                    text("Note", 20)},
                   {.terminator = "\n"});
    Measure("fixed", tree, tree.Plain("File", {{record, 0, 0}}),
            "A12345    Smith & Sons        20240131000017as always           \n", 0);
}

}  // namespace
}  // namespace weft::engine::test
