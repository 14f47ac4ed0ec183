/*
 * Compares what the reader writes to its trace with fragments of the expected messages. CheckTrace
 * reads a card with the trace on and looks for the fragments one after the other, so order matters
 * but other text may stand between them. The first test follows one file through found, refused
 * and skipped data, the second the ways a card can end.
 */
#include <gtest/gtest.h>

#include "tests/engine_input/tree.h"

namespace weft::engine::test {
namespace {

/// Each line must occur in the trace, in this order.
void CheckTrace(const Tree& tree, TypeId root, std::string_view data, std::initializer_list<std::string_view> lines) {
    const std::string trace = tree.Trace(root, data);
    size_t at = 0;
    for (const std::string_view line : lines) {
        // Each search starts behind the last match, so one message cannot satisfy two lines. A
        // failed ASSERT leaves just this helper, and the calling test goes on.
        const size_t found = trace.find(line, at);
        ASSERT_NE(found, std::string::npos) << "missing: " << line << "\nbehind: " << at << " in:\n" << trace;
        at = found + line.size();
    }
}

TEST(TraceOfInput, TellsWhatWasFoundAndWhy) {
    Tree tree;
    const TypeId id = tree.Item("Id", {.min = 1, .max = 4});
    const TypeId amount = tree.Number("Amount", {.min = 1});
    const TypeId kind = tree.Item("Kind", {.min = 1, .values = {"A"}});
    const TypeId line =
        tree.Delimited("Line", ",", {{id}, {amount}, {kind, 0}}, {.initiator = "L", .terminator = "\n"});
    const TypeId file = tree.Plain("File", {{line, 0, 0, {ComponentFlag::Restart}}});
    CheckTrace(
        tree, file, "La,1\nLtoolong,x,B\n??Lc\n",
        {
            "(Level 3: Offset 1, len 1, comp 1 of 3, #1, DI 00000001:)\r\nData at offset 1 ('a') was found to be",
            "COMPONENT number 3 of TYPE X'0005' (Line):\r\noccurrence 1 is optional and has no content.",
            "Data at offset 1 ('a,1') was found to be of TYPE\r\n   X'0005' (Line).",
            "Data at offset 6 ('toolong') fails maximum size requirements",
            "Data at offset 6 ('toolong') is INVALID data of TYPE\r\n   X'0002' (Id).",
            "Data at offset 14 ('x') failed item presentation test",
            "Data at offset 16 ('B') not in RESTRICTION LIST",
            "does not match INITIATOR 'L'",
            "Attempting RESTART at offset 18 ('??Lc",
            "RESTART completed at offset 20",
            "COMPONENT number 2 of TYPE X'0005' (Line)\r\n  is required, but does not exist.",
            "INPUT 1 was valid, but it contained invalid objects.",
            "End of Validation messages for INPUT CARD 1.",
        });
}

TEST(TraceOfInput, TellsHowCardsEnd) {
    Tree tree;
    const TypeId item = tree.Item("Item", {.min = 1, .max = 2});
    // Exactly two items fit. Of "a,b,c,d" the first three bytes are read and the four of ",c,d"
    // remain as unknown data.
    const TypeId two = tree.Delimited("Two", ",", {{item, 2, 2}});
    const TypeId tagged = tree.Item("Tagged", {}, {.initiator = "="});
    const TypeId mark = tree.SyntaxItem("Mark", {.min = 1});
    const TypeId marked = tree.Plain("Marked", {{item}}, {.initiatorItem = mark});
    CheckTrace(tree, two, "", {"INPUT 1 exists but has no content."});
    CheckTrace(tree, two, "a,b", {"INPUT 1 was valid.\r\n"});
    CheckTrace(tree, two, "a,b,", {"INPUT 1 was valid but contained 1 byte of unknown data at the end."});
    CheckTrace(tree, two, "a,b,c,d", {"INPUT 1 was valid but contained 4 bytes of unknown data at the end."});
    CheckTrace(tree, two, "a",
               {"COMPONENT number 1 of TYPE X'0003' (Two)\r\noccurred 1 times: minimum count is 2.",
                "INPUT 1 exists, but its type is in error."});
    CheckTrace(tree, tagged, "xyz", {"INPUT 1 exists (3 bytes) but has no content."});
    const TypeId released = tree.Item("Released", {}, {.releaseItem = mark});
    // The initiator is whatever Mark was last found to be. Nothing has been read yet, and no text
    // stands in for it, so the message shows ''. The type numbers in these messages follow the
    // order in which the types were added above.
    CheckTrace(tree, marked, "x", {"INITIATOR ('') marked 'USELAST', not yet found: TYPE\r\n   X'0006' (Marked)."});
    CheckTrace(tree, released, "x", {"RELEASE CHARACTER for TYPE\r\n  X'0007' (Released) has not been encountered."});
}

}  // namespace
}  // namespace weft::engine::test
