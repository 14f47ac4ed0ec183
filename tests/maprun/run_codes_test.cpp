// The list of return codes for people, which must be what runs end with.

#include "formats/run_codes.h"

#include <gtest/gtest.h>

#include <string>

#include "host/files.h"
#include "host/process.h"
#include "maprun/outcome.h"

namespace weft::test {
namespace {

// Builds the whole of codes.md in memory: a table of the codes that runs end with, then one
// sentence with those that are only kept. The numbers are tried in turn, so the list is sorted.
std::string CodeList() {
    constexpr int kLast = 99;
    std::string list =
        "# What `lumo` ends with\n\n"
        "A warning replaces the output files, too, unless `-F` makes a failure of it; the code is negative then, which "
        "the shell shows as 256 less the number: 228 for 28.\n\n"
        "| code | | |\n| ---: | --- | --- |\n";
    // Number 99 stands for any unknown code, and a number with the same key is left out. It must
    // therefore stay unused itself.
    const std::string unknown = RunCodeKey(kLast);
    std::string kept;
    for (int code = 0; code < kLast; ++code) {
        if (RunCodeKey(code) == unknown) continue;
        if (!IsRunCodeGiven(code)) {
            kept += (kept.empty() ? "" : ", ") + std::to_string(code);
            continue;
        }
        const Severity severity = RunCodeSeverity(code);
        const char* const kind = severity == Severity::None ? "" : severity == Severity::Warning ? "warning" : "error";
        list += "| " + std::to_string(code) + " | " + kind + " | " + maprun::ReturnText(code) + " |\n";
    }
    return list + "\nNever given, and kept for programs that name them: " + kept + ".\n";
}

TEST(RunCodes, HaveTexts) {
    const std::string unknown = maprun::Text("MapUnknownError");
    // Takes the numbers straight from run_codes.def, so a code added there is checked without a
    // change here.
    constexpr int kCodes[] = {
#define RUN_CODE(name, number, severity) number,
#include "formats/run_codes.def"
    };
    for (const int code : kCodes) {
        EXPECT_NE(maprun::ReturnText(code), "") << code;
        // A code without a text of its own would get the one for unknown errors.
        EXPECT_NE(maprun::ReturnText(code), unknown) << code;
    }
}

TEST(RunCodes, AreListedForPeople) {
    const std::string path = WEFT_EXAMPLES "/codes.md", list = CodeList();
    // The file is written before it is compared, so a run that updates the list passes as well. A
    // missing file reads as empty and fails.
    if (GetVariable("WEFT_WRITE_CODES")) WriteFileSafely(path, list);
    EXPECT_TRUE(ReadTextFile(path).value_or("") == list)
        << path << " is not up to date: run this test with WEFT_WRITE_CODES=1";
}

}  // namespace
}  // namespace weft::test
