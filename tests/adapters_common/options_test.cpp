/*
 * Checks how a command text becomes values. A test fills a table of OptionEntry with the addresses
 * of its own variables, lets ParseOptions write through them and compares what they hold
 * afterwards. ParseOptions also returns a text about words it could not place, empty when there is
 * nothing to tell. Several texts may be read into one table, until ResetOptions puts its variables
 * back.
 */
#include "adapters/common/options.h"

#include <gtest/gtest.h>

#include "adapters/common/run_context.h"
#include "formats/sealed_values.h"

namespace weft::adapters {
namespace {

constexpr ModuleFacts kModule{"testadapter", "1.0", "Test Adapter"};

/// An adapter's options before the common ones, as adapters build them.
struct Settings : RunContext {
    Settings() : RunContext(kModule, {}) {
        // The entries keep the addresses of members, so a copy of Settings would still write into
        // the one it was copied from.
        options = {{.name = "-data", .shortName = "-d", .help = "data in the command line", .given = &data},
                   {.name = "-cmd", .shortName = "-c", .help = "command to execute", .value = &command},
                   {.name = "-timeout", .shortName = "-to", .given = &hasTimeout, .value = &timeout},
                   {.name = "-timeout~~~", .shortName = "-to~~~", .value = &attached},
                   {.name = "-hdr", .value = &headers},
                   {.name = "-mode", .value = &mode, .choices = {{"fast", 1}, {"slow", 2}}},
                   {.name = kPositionalWords, .value = &words}};
        AddCommonOptions(options, *this);
    }
    bool data = false, hasTimeout = false;
    std::string command, timeout, attached, words;
    std::vector<std::string> headers;
    // 0 means that no choice was made, as the choices start at 1. "-mode strange" leaves it at 0.
    int32_t mode = 0;
    std::vector<OptionEntry> options;

    /// All that was given, in one text.
    std::string Show() const {
        // Only set flags and values that are not empty appear, so one comparison also finds an
        // option that was set by mistake.
        std::string text;
        const auto flagOf = [&text](bool flag, std::string_view name) {
            if (flag) text.append(text.empty() ? "" : " ").append(name);
        };
        const auto valueOf = [&text](const std::string& value, std::string_view name) {
            if (!value.empty()) text.append(text.empty() ? "" : " ").append(name).append("=").append(value);
        };
        flagOf(data, "data");
        valueOf(command, "cmd");
        valueOf(timeout, "timeout");
        valueOf(attached, "attached");
        for (const std::string& header : headers) valueOf(header, "hdr");
        valueOf(mode ? std::to_string(mode) : "", "mode");
        valueOf(words, "words");
        flagOf(traces, "trace");
        flagOf(traceOptions.detail, "detail");
        flagOf(traceOptions.debug, "debug");
        valueOf(traceFile, "file");
        flagOf(audits, "audit");
        valueOf(echoData, "echo");
        return text;
    }
};

// An option with a value takes the next word even if that begins with a hyphen: "-cmd -x" gives
// cmd=-x. The name with ~~~ takes a value written onto it, so "-to30" fills attached and "-to 30"
// fills timeout. A quote doubled within quotes stands for one. Outside quotes, -echo takes the
// whole rest as it stands, even further options and the blanks at the end. A quote or tag that is
// never closed gives nothing.
TEST(Options, Texts) {
    const std::string longName(3000, 'x');
    const struct {
        std::string text, given;
    } cases[] = {
        {"-trace -v -pgmr f.txt", "trace detail debug file=f.txt"},
        {"-tv9 f.txt", "trace detail debug file=f.txt"},
        {"-trace f.txt -v -9 -d", "data trace detail debug file=f.txt"},
        {"-TRACEVERBOSE", "trace detail"},
        {"-trace -audit", "trace audit"},
        {"-cmd -x", "cmd=-x"},
        {"-to30", "attached=30"},
        {"-to 30", "timeout=30"},
        {"-D", "data"},
        {"-cmd 'run it' more words", "cmd=run it words=more words"},
        {"-cmd \"say \"\"hi\"\" to\"", "cmd=say \"hi\" to"},
        {R"(-cmd "sh -c \"a b\" \"c\"" more)", R"(cmd=sh -c "a b" "c" words=more)"},
        {R"(-cmd "C:\dir\" more)", R"(cmd=C:\dir\ words=more)"},
        {"-cmd 'a b' -echo \"x\" -trace  ", "cmd=a b echo=\"x\" -trace  "},
        {"-cmd 'print -echo this' -trace", "cmd=print -echo this trace"},
        {"-cmd one -cmd two", "cmd=two"},
        {"-hdr a -hdr b", "hdr=a hdr=b"},
        {"-mode SLOW", "mode=2"},
        {"-mode strange", ""},
        {"<trace><v/></trace><cmd>a b</cmd>", "trace detail cmd=a b"},
        {"<cmd>a", ""},
        {"-unknown", "words=-unknown"},
        {"-trace " + longName, "trace file=" + longName},
        {"", ""},
        {"'", ""},
    };
    for (const auto& c : cases) {
        Settings settings;
        ParseOptions(c.text, settings.options);
        std::string expected = c.given;
        // The order of Show, whatever the order of the case.
        if (c.text.starts_with("<trace>")) expected = "cmd=a b trace detail";
        EXPECT_EQ(settings.Show(), expected) << c.text;
    }
}

TEST(Options, LaterTextsAddAndOverride) {
    Settings settings;
    ParseOptions("-cmd first -hdr a -data", settings.options);
    // The first text still counts: data stays set and hdr gets a second value, while cmd has room
    // for one and takes the later.
    ParseOptions("-cmd second -hdr b", settings.options);
    EXPECT_EQ(settings.Show(), "data cmd=second hdr=b");
    ResetOptions(settings.options);
    EXPECT_EQ(settings.Show(), "");
}

TEST(Options, WordsThatNoOptionTakesAreTold) {
    const std::string quotes = ". Values with blanks stand in quotes: \"a b\"";
    std::string joined = "-url x ";
    // The sealed value follows a blank and so begins a word of its own. It looks like an option
    // but is not taken as one, hence the last fault.
    AddSealed(joined, "-timeout 5");
    const std::pair<std::string, std::string> cases[] = {
        {"-url http://host/a -pass x", ""},
        {"-url http://host/a b.txt", "No option takes 'b.txt'" + quotes},
        {"-url http://host/a -x", "No option takes '-x'" + quotes},
        {"-metod PUT", "There is no option -metod, but -method"},
        {"-methodd PUT", "There is no option -methodd, but -method"},
        {"-mehtod PUT", "There is no option -mehtod, but -method"},
        {"-pass top secret", "No option takes '***'" + quotes},
        {"-url ftp://anna:top secret@host/a", "No option takes '***'" + quotes},
        {"-url x " + Sealed("") + " -method PUT", ""},
        {joined, "'-timeout 5' is a value: options in a value stand in front of the command"},
    };
    // -metod lacks a letter, -methodd has one too many and -mehtod has two swapped, so the near
    // name is offered; -x resembles none. After a password, in -pass or in a URL, the leftover
    // word may be part of it and is told as ***.
    for (const auto& [command, fault] : cases) {
        std::string url, password, method;
        const std::vector<OptionEntry> options = {{.name = "-url", .value = &url},
                                                  {.name = "-pass", .value = &password},
                                                  {.name = "-method", .value = &method}};
        EXPECT_EQ(ParseOptions(command, options), fault) << command;
    }
}

TEST(Options, HelpText) {
    bool on = false;
    const std::vector<OptionEntry> options = {
        {.name = "-file",
         .shortName = "-f",
         .help = "transfer file",
         .given = &on,
         .subOptions = {{.name = "-keep", .shortName = "-k", .help = "keep transfer file"},
                        {.name = "-zip", .help = "pack it"}}},
        {.name = "-secret", .given = &on},
        {.name = "-wait~~~", .help = "seconds", .given = &on}};
    // Two columns of 20 characters precede the help, so the second line has 39 blanks and one more
    // before its bracket. A suboption shows its short name if it has one: [k], but [zip]. -secret
    // has no help and is left out.
    EXPECT_EQ(BuildHelpText(options), "file                -f[k][zip]          transfer file [keep transfer file]\n" +
                                          std::string(39, ' ') +
                                          " [pack it]\n"
                                          "wait                -wait~~~            seconds\n");
}

}  // namespace
}  // namespace weft::adapters
