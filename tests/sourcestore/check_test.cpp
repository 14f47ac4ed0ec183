// The structure check: what it finds in damaged map sources, and what it mends.

#include <gtest/gtest.h>

#include "tests/host/scratch_folder.h"
#include "tests/sourcestore/open_source.h"

namespace weft {
namespace {

using test::OpenSource;
using Bytes = std::vector<uint8_t>;

// Sizes in bytes of the file's header and of one map and one card record, from which MakeFile
// works out where the tables begin.
constexpr size_t kHeader = 128, kMap = 32, kCard = 60;

/// A file of two maps with a card on each side and two rules, and where its tables begin.
struct SmallFile {
    Bytes bytes;
    size_t rules, maps, cards;

    // Overwrites two bytes, low byte first, without changing the length, so the offsets stay right
    // after any damage.
    void Set(size_t at, uint16_t value) { StoreLe16(&bytes[at], value); }
};

// Both maps have the rule "Out=1", which is stored once with a use count of 2, and one rule of
// their own, "Out=One" or "Out=Two". The reports expected below rest on these names and counts.
SmallFile MakeFile(const std::string& path) {
    const OpenSource source = OpenSource::Create(path);
    for (const char* name : {"One", "Two"}) {
        const uint16_t map = source.AddMap(name);
        source.AddInput(map, "In");
        source.AddOutput(map, "Out");
        source.AddRule(map, "Out", "=1");
        source.AddRule(map, "Out", std::string("=") + name);
    }
    EXPECT_EQ(SaveMapFile(source, "", kSourceInPlace), 1);
    SmallFile file = {ReadBinaryFile(path).value(), kHeader, 0, 0};
    // Steps over four tables behind the header. Each takes a 32-bit length, read at 64, 68, 72 and
    // 76, plus two bytes for each unit of a 16-bit count, read at 28, 32, 36 and 40.
    for (int kind = 0; kind < 4; ++kind) {
        file.rules += LoadLe32(&file.bytes[64 + 4 * kind]) + 2 * size_t{LoadLe16(&file.bytes[28 + 4 * kind])};
    }
    // Counted from the end: the last 4 * 60 = 240 bytes are the cards, and the 2 * 32 = 64 bytes
    // before them are the maps.
    file.cards = file.bytes.size() - 4 * kCard;
    file.maps = file.cards - 2 * kMap;
    return file;
}

struct Damage {
    const char* what;
    void (*make)(SmallFile& file);
    const char* report;  ///< LF in place of CR LF, without the line that counts the findings
    // A negative number means that only the beginning of the report is compared and that nothing
    // is saved or checked again.
    int findings;
};

TEST(StructureCheck, FindsAndMends) {
    // Maps and cards lie in the order of their creation, so f.maps + kMap is map "Two" and f.cards
    // + kCard the output card of "One". One change may bring several findings: a map that loses
    // its name also leaves the name "One" unused, which makes two.
    for (const Damage& damage : {
             Damage{"nothing", [](SmallFile&) {}, "", 0},
             {"a map without name", [](SmallFile& f) { f.Set(f.maps, 0); },
              "\nMS101 - Map has no name; a name ('Map_0') will be assigned.\n"
              "\nMS104 - Map name 'One' is not in use and has been deleted.\n",
              2},
             {"two maps of one name", [](SmallFile& f) { f.Set(f.maps + kMap, 1); },
              "\nMS102 - Map name 'One' is not unique; a new name ('Map_1') will be assigned.\n"
              "\nMS104 - Map name 'Two' is not in use and has been deleted.\n",
              2},
             {"a name that there is not", [](SmallFile& f) { f.Set(f.maps, 500); },
              "\nMS103 - Map name pointer is invalid; a name ('Map_0') will be assigned.\n"
              "\nMS104 - Map name 'One' is not in use and has been deleted.\n",
              2},
             {"a list that there is not", [](SmallFile& f) { f.Set(f.maps + 14, 0); },
              "\nMS111 - Map 1 ('One') has 2 rules, but no rule list.\n"
              "\nMS116 - Rule number 1 is not used and has been deleted:\n'Out=One'.\n"
              "\nMS117 - The use count of rule number 0 has been reset (from 2 to 1):\n'Out=1'.\n",
              3},
             {"a card that there is not", [](SmallFile& f) { f.Set(f.maps - 6 * 8, 9); },
              "\nMS120 - Map 1 ('One') contains an invalid\ncard number (9) as input card 1.\n"
              "\nMS114 - Card number 1 ('In', Map 1) is neither\nin a list nor in the available chain.\n",
              2},
             {"a card without name", [](SmallFile& f) { f.Set(f.cards + kCard, 0); },
              "\nMS133 - Output card 1 of map 1 ('One') has no name;\na name ('Card_1') will be assigned.\n", 1},
             {"a card with the name of another",
              [](SmallFile& f) { f.Set(f.cards, LoadLe16(&f.bytes[f.cards + kCard])); },
              "\nMS125 - The name pointed to by input card 1 of map 1\n('One') does not point back to the card;\na new "
              "name ('Card_0') will be assigned.\n",
              1},
             {"a rule used more often than it counts", [](SmallFile& f) { f.Set(f.rules, 1); },
              "\nMS117 - The use count of rule number 0 has been reset (from 1 to 2):\n'Out=1'.\n", 1},
             {"a rule too long for its entry", [](SmallFile& f) { f.Set(f.rules + 4, 200); },
              "\nMS115 - Internal error - rule has been truncated:\n'Out\2", -1},
             {"two maps with one list",
              [](SmallFile& f) { f.Set(f.maps + kMap + 14, LoadLe16(&f.bytes[f.maps + 14])); },
              "\nMS112 - The rule list of map 2 ('Two') collides with\nthe rule list of map 1 ('One').\n"
              "\nMS140 -    1 - - - - - - - - - M A P   N U M B E R - - - - - - - - - 2"
              "\nMS141 -   RULE List      HEX        RULE         CARD            RULE List"
              "\nMS142 -   Index:        VALUE:     Status:      Status:           Index:"
              "\nMS145 -     00           0001       Valid       Map 1               00",
              -1},
         }) {
        SCOPED_TRACE(damage.what);
        const ScratchFolder folder;
        const std::string path = folder / "small.qms";
        SmallFile file = MakeFile(path);
        damage.make(file);
        // The damage is done to the bytes in memory and written back before the file is opened, so
        // the check meets it as it would in a file read from disk.
        WriteFileSafely(path, ByteView(file.bytes));
        const OpenSource source = OpenSource::Open(path);
        ASSERT_NE(source, 0u);
        // Runs the check and returns its report from small.QSE, which lies beside the source. If
        // there is no report, the text is empty and does not match what is expected.
        const auto check = [&] {
            EXPECT_EQ(CheckMapStructure(source), 1);
            const std::string bytes = ReadTextFile(folder / "small.QSE").value_or("");
            std::string text;
            // The report has two bytes for each character, low byte first. Taking every second
            // byte is enough for its ASCII text, and leaving out CR lets the expected texts use LF
            // alone.
            for (size_t i = 0; i < bytes.size(); i += 2) {
                if (bytes[i] != '\r') text += bytes[i];
            }
            return text;
        };
        const auto summary = [](int findings) {
            return "\nMS100 - Analysis complete; " + std::to_string(findings) + " error(s) encountered.\n";
        };
        // The report must begin with the given text; what follows it is left open.
        if (damage.findings < 0) {
            EXPECT_EQ(check().find(damage.report), 0u) << check();
            continue;
        }
        EXPECT_EQ(check(), damage.report + summary(damage.findings));
        // Saves what the check has mended in the open source, and the second check then looks at
        // that same source.
        ASSERT_EQ(SaveMapFile(source, "", kSourceInPlace), 1);
        const std::string again = check();
        // After mending nothing is left to find, except that a report may still contain MS120: the
        // card number that does not exist may be reported again.
        EXPECT_TRUE(again == summary(0) || again.find("MS120") != again.npos) << again;
    }
    // Without a source the check answers 0, where it answers 1 for the sources above, even for
    // damaged ones.
    EXPECT_EQ(CheckMapStructure(0), 0);
}

}  // namespace
}  // namespace weft
