// The examples as a newcomer runs them, and what buildmap says of his mistakes.

#include <gtest/gtest.h>

#include <filesystem>

#include "host/files.h"
#include "host/process.h"
#include "tests/host/scratch_folder.h"

namespace weft::test {
namespace {

struct Outcome {
    int status;
    std::string output;  ///< both streams
    bool operator==(const Outcome&) const = default;
};

void PrintTo(const Outcome& outcome, std::ostream* stream) {
    *stream << outcome.status << ": " << outcome.output;
}

class Example {
  public:
    explicit Example(const std::string& name) {
        std::filesystem::copy(std::string(WEFT_EXAMPLES "/") + name, folder_.Path());
    }

    std::string Read(const std::string& name) const { return ReadTextFile(folder_ / name).value_or("(no file)"); }

    void Replace(const std::string& name, const std::string& from, const std::string& to) const {
        std::string text = Read(name);
        ASSERT_NE(text.find(from), text.npos) << from;
        ASSERT_FALSE(WriteFileSafely(folder_ / name, text.replace(text.find(from), from.size(), to)));
    }

    Outcome Run(const std::vector<std::string>& command) const {
        Outcome outcome{-1, {}};
        outcome.status = RunCommand(command, {.folder = folder_.Path(), .output = &outcome.output}).value_or(-1);
        for (size_t at; (at = outcome.output.find(folder_.Path())) != outcome.output.npos;)
            outcome.output.erase(at, folder_.Path().size() + 1);
        return outcome;
    }

  private:
    ScratchFolder folder_;
};

TEST(Examples, MakeWhatTheyPromise) {
    constexpr struct {
        const char *name, *types, *maps, *map, *result;
    } kExamples[] = {
        {"orders", "trade.qts", "trade.xml", "MakeInvoices", "invoices.txt"},
        {"sales", "sales.qts", "sales.xml", "MakeReport", "report.txt"},
    };
    for (const auto& row : kExamples) {
        const Example example(row.name);
        const std::string expected = example.Read(row.result);
        example.Replace(row.result, expected, "old");
        EXPECT_EQ(example.Run({WEFT_BUILDMAP, row.types, row.maps, row.map, "."}), Outcome());
        EXPECT_EQ(example.Run({WEFT_LUMO, row.map, "-R0"}), Outcome());
        EXPECT_EQ(example.Read(row.result), expected);
    }
}

TEST(Examples, SayWhereAMistakeIs) {
    constexpr struct {
        const char *file, *right, *wrong, *output;
    } kMistakes[] = {
        {"sales.qts", "<SequenceComponent>Id\n", "<SequenceComponent>Ident\n",
         "Component 'Ident' of 'Customer Sales' has a word that is no type's name.\n"},
        {"sales.xml", "<Output>", "<Result>", "sales.xml: line 15: <Result> is not known here.\n"},
        {"sales.xml", "SUM(Cents", "SUMM(Cents", "sales.xml: there is no map or function of this name (4): SUMM\n"},
        {"sales.xml", "=SUM(Cents:Order:Orders)", "=SUM(Cents:Orders)",
         "sales.xml: a rule refers to something that its cards do not have (19): Amount:Total:Report=SUM(Cents:Orders)"
         "\nA reference names each level from the object to its card, as in Price:Order:OrdersIn.\n"},
        {"sales.xml", "=SUM(Cents:Order:Orders)", "=1 + SUM(Cents:Order:In) + 2",
         "sales.xml: a rule is not written correctly (16): Amount:Total:Report=1 + SUM(Cents:Order:In) + 2\n"
         "series of numbers is missing. It fails at: In) + 2\n"},
    };
    for (const auto& row : kMistakes) {
        const Example example("sales");
        example.Replace(row.file, row.right, row.wrong);
        const Outcome outcome = example.Run({WEFT_BUILDMAP, "sales.qts", "sales.xml", "MakeReport", "."});
        EXPECT_EQ(outcome.status, 1);
        EXPECT_TRUE(outcome.output.starts_with(row.output)) << outcome.output;
    }
}

}  // namespace
}  // namespace weft::test
