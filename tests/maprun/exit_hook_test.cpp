#include "maprun/exit_hook.h"

#include <gtest/gtest.h>

#include <string>

#include "formats/run_codes.h"
#include "maprun/outcome.h"

namespace weft::maprun {
namespace {

TEST(Exits, SayWhatIsMissing) {
    struct ExitCase {
        uint16_t type, xmlExit;
        std::string command;
        int32_t code;
        const char* message;
    };
    for (const ExitCase& test :
         {ExitCase{EXIT_CALL_GET, 0, "HTTP", kAdapterNotFound, "Adapter not found"},
          {EXIT_CALL_RUN, 0, std::string(261, 'x'), kMapOpenMapFailed, "The compiled map could not be opened."}}) {
        uint16_t xmlExit = test.xmlExit;
        EXITPARAM parameters{};
        parameters.lpv = &xmlExit;
        parameters.byCallerFlags = EXIT_CALLER_RUN;
        EXPECT_EQ(CallExit(nullptr, test.type, test.command.c_str(), nullptr, &parameters), 0);
        EXPECT_EQ(parameters.nReturn, test.code);
        EXPECT_STREQ(parameters.szErrMsg, test.message);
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
    EXPECT_EQ(ReturnText(-14), ReturnText(14));
    EXPECT_EQ(ReturnText(38), "The map ended with an unknown error.");
}

}  // namespace
}  // namespace weft::maprun
