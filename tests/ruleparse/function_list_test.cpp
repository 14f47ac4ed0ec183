// The list of functions for people, which must be what the parser knows.

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "design/ruleparse/ruleparse.h"
#include "formats/opcodes.h"
#include "host/files.h"
#include "host/process.h"
#include "host/texts.h"

namespace weft::test {
namespace {

// Makes the whole text of functions.md from the table of opcodes and the signatures the parser
// gives. A changed signature, help text or keyword therefore changes the list.
std::string FunctionList() {
    std::string list =
        "# Functions of rules\n\n"
        "What stands in `[ ]` may be left out. `tests/cases/functions_*.case` show most of them with their results. "
        "What functions make of a series is told in [README.md](README.md), \"What a rule gives\".\n\n"
        "Under other names elsewhere: `LEN` is `CSIZE`, `TRIM` is `TRIMLEFT` and `TRIMRIGHT`, `CONCAT` is `+`, "
        "`AVERAGE` is `SUM(...) / COUNT(...)`, `TODAY` is `CURRENTDATE`.\n\n"
        "| function | gives | |\n| --- | --- | --- |\n";
    std::vector<std::string> rows;
    for (const OpcodeInfo& info : kOpcodes) {
        FunctionSignature function;
        // An opcode without a signature or a keyword is nothing one can write as a function, so it
        // gets no row.
        if (!GetFTypeNA(static_cast<int32_t>(info.code), &function) || info.Keyword().empty()) continue;
        if (info.code == Opcode::SizeNextComponent) continue;  // gives nothing anywhere
        std::string row = "| `" + ToUtf8(function.name) + "(";
        for (size_t i = 0; i < static_cast<size_t>(function.parameterCount); ++i) {
            const auto kind = static_cast<ValueKind>(function.parameterKinds[i]);
            const bool isOptional = kind == ValueKind::OptionalCondition || kind == ValueKind::OptionalNumber ||
                                    kind == ValueKind::OptionalText;
            const std::string text = ToUtf8(TextView(function.parameterTexts[i]));
            // Optional parameters get brackets unless their text already opens with one, which
            // would double them. An optional "x" in second place becomes ", [x]".
            row += (i == 0 ? "" : ", ") + (isOptional && !text.starts_with('[') ? "[" + text + "]" : text);
        }
        const std::string help = ToUtf8(TextView(GetFunctionHelp(static_cast<int32_t>(info.code))));
        rows.push_back(row + ")` | " + ToUtf8(TextView(function.returnText)) + " | " + help + " |\n");
    }
    // Sorted as finished rows, so the order follows the names and not the numbers of the opcodes.
    std::ranges::sort(rows);
    for (const std::string& row : rows) list += row;
    return list;
}

TEST(FunctionList, IsWhatTheParserKnows) {
    const std::string path = WEFT_EXAMPLES "/functions.md", list = FunctionList();
    // With the variable set, the file is written first and then compared, so the same run passes.
    if (GetVariable("WEFT_WRITE_FUNCTIONS")) WriteFileSafely(path, list);
    // A file that is missing reads as empty and fails. Comparing inside EXPECT_TRUE keeps both
    // long texts out of the failure message.
    EXPECT_TRUE(ReadTextFile(path).value_or("") == list)
        << path << " is not up to date: run this test with WEFT_WRITE_FUNCTIONS=1";
}

}  // namespace
}  // namespace weft::test
