// Files of cards that others use at the same time.

#include <set>
#include <thread>

#include "host/clock.h"
#include "host/process.h"
#include "tests/maprun/run_folder.h"

namespace weft::test {
namespace {

class SharedFiles : public RunFolder {
  protected:
    /// So many runs on each of some threads at once; the options get the number of the run.
    template <class Options>
    void RunAtOnce(int threads, int runs, Options options) {
        // The threads are joined when this vector goes out of scope, so all runs are over when the
        // method returns.
        std::vector<std::jthread> all;
        for (int thread = 0; thread < threads; ++thread) {
            all.emplace_back([this, thread, runs, options] {
                // Numbers do not overlap between threads: with 12 runs each, thread 0 has 0 to 11
                // and thread 1 has 12 to 23.
                for (int run = thread * runs; run < (thread + 1) * runs; ++run) {
                    const Result result = Run(options(std::to_string(run)));
                    EXPECT_EQ(result.code, 0) << result.message;
                }
            });
        }
    }
};

TEST_F(SharedFiles, ACounterGivesEachNumberOnce) {
    Mill mill;
    mill.Text("Field", 4, 4);
    // The rule gives the old number and stores the next one, filled up to the four characters that
    // Field demands: "0001" becomes "0002".
    mill.Map("Main", {{"Source", "Field"}}, {{"Target", "Field"}},
             {{"Target", "=GETANDSET(Source,FILLLEFT(NUMBERTOTEXT(TEXTTONUMBER(Source)+1),\"0\",4),1)"}});
    const Workshop::Result map = mill.TryCompile("Main");
    ASSERT_EQ(map.status, kCompiled) << map.object;
    Write("Main.qmc", {map.file.begin(), map.file.end()});
    Write("number.txt", "0001");
    constexpr int kThreads = 8, kRuns = 12;
    RunAtOnce(kThreads, kRuns, [](const std::string& run) { return "-IF1 number.txt -OF1 t" + run; });
    std::set<std::string> numbers;
    for (int run = 0; run < kThreads * kRuns; ++run) numbers.insert(Read("t" + std::to_string(run)));
    // The set drops duplicates, so 96 entries mean that no two runs got the same number. From
    // 0001, 96 steps lead to 0097.
    EXPECT_EQ(numbers.size(), static_cast<size_t>(kThreads * kRuns));
    EXPECT_EQ(Read("number.txt"), "0097");
}

TEST_F(SharedFiles, ManyRunsAddToAFileThatIsNotThereYet) {
    RunAtOnce(8, 10, [](const std::string&) { return "-OF1+ day.txt -AEBR+=day.log"; });
    // Invoices of one run have 17 bytes, so 80 runs make 1360. A lost or overwritten addition
    // would show in the size.
    EXPECT_EQ(Read("day.txt").size(), 80 * kInvoices.size());
    const std::string log = Read("day.log");
    int logs = 0;
    for (size_t at = 0; (at = log.find("</MapAudit>", at)) != log.npos; ++at) ++logs;
    EXPECT_EQ(logs, 80);
    EXPECT_EQ(Names(), (std::vector<std::string>{"Main.qmc", "Source.txt", "day.log", "day.txt"}));
}

TEST_F(SharedFiles, OfASourceThatGrewMeanwhileNothingIsStored) {
    // More than the pipe holds: the run goes on only when somebody reads.
    std::string orders;
    // 20,000 orders give invoices of 13 bytes each, 260,000 bytes in all.
    for (int i = 10'000; i < 30'000; ++i) orders += "A" + std::to_string(i) + ",3,12.25\n";
    Write("Source.txt", orders);
    ASSERT_EQ(RunCommand({"mkfifo", Path("pipe")}), 0);
    std::jthread reader([this] {
        File pipe(Path("pipe"), FileMode::Read);
        std::vector<char> piece(1);
        // Once one byte has come through, the run is writing its output, and it stays blocked
        // while the source is made longer. Reading the rest then lets it finish.
        pipe.Read(piece.data(), piece.size());
        File(Path("Source.txt"), FileMode::Append).Write("A3,1,5.00\n");
        piece.resize(1'000'000);
        pipe.Read(piece.data(), piece.size());
    });
    EXPECT_EQ(Run("-IF1X -OF1 pipe").code, kMapInputAdptFail);
    // The X would have removed the source after a good run; here it must stay, with the added
    // order.
    EXPECT_TRUE(Read("Source.txt") == orders + "A3,1,5.00\n");
}

TEST_F(SharedFiles, WhatIsWrittenHasExactlyItsNameAndWhatWasReadGoes) {
    // Differs from the output's name only in case. The run must make a file of its own and leave
    // this one alone.
    Write("TARGET.txt", "another file");
    ASSERT_EQ(Run("-IF1X SOURCE.TXT -OF1 Target.txt").code, 0) << "sources are found under other spellings";
    EXPECT_EQ(Read("Target.txt"), kInvoices);
    EXPECT_EQ(Read("TARGET.txt"), "another file");
    EXPECT_FALSE(FileExists(Path("Source.txt")));
}

}  // namespace
}  // namespace weft::test
