// Damaged command lines are refused or understood, and what is understood fits the map.

#include "maprun/card_preparation.h"
#include "maprun/command_line.h"
#include "maprun/run_names.h"
#include "tests/fuzz/driver.h"
#include "tests/maprun/run_folder.h"

namespace weft::maprun {
namespace {

using namespace std::string_literals;

class Fuzz : public test::RunFolder {};

void CheckCards(const MapRun& map, std::string_view line) {
    for (const CardOption& option : map.cardOptions) {
        EXPECT_TRUE(option.number >= 1 && option.number <= 999);
        // Strictly smaller, which leaves room for the closing zero in a buffer of that size.
        EXPECT_LT(option.text.size(), size_t{CARDINFO_FILE_NAME_SIZE});
    }
    for (const MemoryCard& memory : map.memoryCards) {
        if (!memory.given) continue;
        // The card's data are a view into the command line, not a copy. Damaged sizes must not
        // make it reach outside, and the line has to outlive the call.
        EXPECT_GE(memory.given->data(), line.data());
        EXPECT_LE(memory.given->data() + memory.given->size(), line.data() + line.size());
    }
}

TEST_F(Fuzz, CommandLines) {
    const std::string map = "'" + Path("Main") + "' ";
    std::vector<fuzz::Bytes> seeds;
    // The s suffix keeps the zero byte in the second seed; a plain literal would end there. Its S5
    // counts that byte: a, zero, b, space, c.
    for (const std::string& options :
         {"-AEDR2PCB+=log -TI5:9OC1S='a''b' -WDU=/x -P8:3 -D1950 -F!14:21 -Z18"s,
          "-IE1S5 a\0b c -OE1S -GRSPT -V7 -Y3:10 -S! -U3 -BI -R0T\n;x"s,
          "-IF1XR3:5W!BEAPMAIF20K1+U'b' in.txt -OF1+X0M'm' 'out put' -IADB1 'x' -IP1 42 @more"s}) {
        // The map's name comes again at the end, so that a seed names two maps.
        const std::string line = map + options + " " + map;
        seeds.emplace_back(line.begin(), line.end());
    }
    size_t understood = 0;
    fuzz::Run(seeds, [&](ByteView data) {
        const std::string_view line(reinterpret_cast<const char*>(data.data()), data.size());
        RunCall call;
        ParseCommandLine(line, call, false);
        // A refused line must not leave maps behind that somebody could still run.
        EXPECT_EQ(call.refused != 0 && !call.maps.empty(), false);
        for (MapRun& run : call.maps) {
            CheckCards(run, line);
            SetRunFolder(run);
            PrepareCards(call, run);
            BuildRunFileNames(call, run);
            // Both lists describe the same cards, so they must be equally long, even when there
            // are none.
            EXPECT_EQ(run.cards.size(), run.cardInfo.size());
            understood += !run.cards.empty();
        }
    });
    // Without this, a parser that refuses every line would pass.
    EXPECT_GT(understood, 3u);
}

}  // namespace
}  // namespace weft::maprun
