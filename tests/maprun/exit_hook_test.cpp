/*
 * Checks what callers are told when something goes wrong beside the map's own work. One test calls
 * the two XML exits without a run and expects the missing library to be named in the EXITPARAM.
 * The other takes return codes through Classify, CodeThatCounts and ReturnText, which decide with
 * the warning flags whether a run succeeded, which code it reports and with which text.
 */
#include "maprun/exits/exit_hook.h"

#include <gtest/gtest.h>

#include <string>

#include "formats/run_codes.h"
#include "host/libraries.h"
#include "maprun/outcome.h"

namespace weft::maprun {
namespace {

/// What the engine asks without a run, while it unloads a map. All else is in tests/cases/exits.case.
TEST(Exits, SayWhichLibraryIsMissing) {
    for (const auto& [exit, message] :
         {std::pair{XML_EXIT_VALIDATE, "The library xmlcardlib cannot be loaded."},
          {XML_EXIT_SCHEMA_FREE_INSTANCE, "The library schemahandler cannot be loaded."}}) {
        // lpv points to this local, which tells the exit which of the two functions is wanted.
        uint16_t number = exit;
        EXITPARAM parameters{};
        parameters.lpv = &number;
        parameters.byCallerFlags = EXIT_CALLER_RUN;
        // Where the library can be loaded there is nothing to check, so that case is skipped.
        if (Library(exit == XML_EXIT_VALIDATE ? "xmlcardlib" : "schemahandler")) continue;
        // The call returns 0 even so; the failure is found in nReturn and szErrMsg.
        EXPECT_EQ(CallExit(nullptr, EXIT_CALL_XML, nullptr, nullptr, &parameters), 0);
        EXPECT_EQ(parameters.nReturn, -1);
        EXPECT_STREQ(parameters.szErrMsg, message);
        EXPECT_EQ(parameters.byCallerFlags, EXIT_CALLER_RUN);
    }
}

TEST(Outcomes, FollowTheWarningSettings) {
    struct OutcomeCase {
        uint16_t code;
        uint32_t flags;
        bool succeeded;
        int32_t reported;
    };
    // The low flags turn a warning into a failure with a negative code: 14 with 0x01 gives -14.
    // The same flag sixteen bits up lets it pass as 0. With both set, failure wins, as for 29. An
    // error such as 8 heeds neither and keeps its sign.
    for (const OutcomeCase& test : {OutcomeCase{0, 0xFF, true, 0},
                                    {14, 0, true, 14},
                                    {14, 0x01, false, -14},
                                    {14, 0x010000, true, 0},
                                    {34, 0x80, false, -34},
                                    {34, 0x7F, true, 34},
                                    {29, 0xFF00FF, false, -29},
                                    {8, 0xFF0000, false, 8}}) {
        const Outcome outcome = Classify(test.code, test.flags);
        EXPECT_EQ(outcome.succeeded, test.succeeded) << test.code;
        EXPECT_EQ(outcome.code, test.reported) << test.code;
    }
    // FailFlagOf gives the low flag; shifted by 16 it becomes the one that lets the warning pass.
    const uint32_t invalidOutput = FailFlagOf(14), invalidInput = FailFlagOf(28), allowsInput = invalidInput << 16;
    EXPECT_EQ(CodeThatCounts(28, invalidOutput | invalidInput, 0), 28);  // the first one
    // The first code, 28, gives way to 14 when 28 is let pass, and also when only 14 is made a
    // failure. If both are failures, the first one counts again.
    EXPECT_EQ(CodeThatCounts(28, invalidOutput | invalidInput, allowsInput), 14);
    EXPECT_EQ(CodeThatCounts(28, invalidOutput | invalidInput, invalidOutput), 14);
    EXPECT_EQ(CodeThatCounts(28, invalidOutput | invalidInput, invalidOutput | invalidInput), 28);
    EXPECT_EQ(CodeThatCounts(8, invalidOutput, invalidOutput), 8);
    EXPECT_EQ(ReturnText(-14), ReturnText(14));
    EXPECT_EQ(ReturnText(38), "The map ended with an unknown error.");
}

}  // namespace
}  // namespace weft::maprun
