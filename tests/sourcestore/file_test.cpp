// Map sources in files: their bytes, what comes back, and what is left when something goes wrong.

#include <gtest/gtest.h>

#include <filesystem>

#include "tests/host/full_disk.h"
#include "tests/host/scratch_folder.h"
#include "tests/sourcestore/open_source.h"
#include "tests/support/hex.h"

namespace weft {
namespace {

using test::Bytes;
using test::Hex;
using test::OpenSource;
using test::Slice;
using test::TradeSource;

// An unreadable file gives no bytes, just like an empty one. Two missing files would thus compare
// equal, so the tests assert the saves before they compare what was written.
Bytes ReadAll(const std::string& path) {
    return ReadBinaryFile(path).value_or(Bytes());
}

/// Its name is made whole once, as the process may go to another folder.
TEST(SourceFile, StaysWhereItWasSaved) {
    const ScratchFolder folder;
    // The working folder belongs to the whole process, so it is noted here and put back before the
    // test ends.
    const std::filesystem::path before = std::filesystem::current_path();
    const OpenSource source = OpenSource::Create("own.qms");
    std::filesystem::current_path(folder.Path());
    // The name becomes a full path at this first save, not when the source is created. The second
    // save, made from the old folder, therefore writes to the scratch folder again, and the map
    // added in between is found there.
    EXPECT_EQ(SaveMapFile(source, "", kSourceInPlace), 1);
    std::filesystem::current_path(before);
    source.AddMap("M");
    EXPECT_EQ(SaveMapFile(source, "", kSourceInPlace), 1);
    EXPECT_EQ(GetMapCount(OpenSource::Open(folder / "own.qms")), 1);
}

TEST(SourceFile, SmallSourceByItsBytes) {
    const ScratchFolder folder;
    const std::string path = folder / "small.qms";
    const OpenSource source = OpenSource::Create(path);
    const uint16_t map = source.AddMap("M");
    test::TestCard card{.name = "I", .type = "T", .tree = "t", .file = "f"};
    card.record.dwFetchUnit = 7;
    card.record.bIntegralMode = card.record.bAppendBackup = card.record.bRetrySwitch = 1;
    card.record.wMapSuccessAction = 2;
    card.record.wScope = 4;
    ASSERT_EQ(CreateInputCard(source, map, card.Record()), 1);
    ASSERT_EQ(source.AddRule(map, "O", "=I"), 1);
    ASSERT_EQ(source.AddRemark(map, "A", ""), 1);
    ASSERT_EQ(source.AddAudit(map, "T", 4), 1);
    // The options start from zero and not from a map's defaults, so the expected bytes hold just
    // what is set here.
    EXEOPTS options = {};
    options.dwDataLog = 0x10002;
    options.bAuditOn = options.bDefaultTraceFileName = 1;
    options.wDateResolution = 1950;
    CopyText(options.szWorkDir, sizeof options.szWorkDir, "w");
    ASSERT_EQ(SetExecOptions(source, map, &options), 1);
    ASSERT_EQ(SaveMapFile(source, "", kSourceInPlace), 1);
    Bytes file = ReadAll(path);

    const Bytes expected = Hex(
        // header: magic, version, revision, counts of maps and cards, gaps, entries of six pools
        "51 55 49 4C 53 52 43 2E 4D 41 50 00  02 11 00 00  01 00 00 00 00 00  01 00 00 00  00 00"
        "01 00 00 00  01 00 00 00  01 00 00 00  03 00 00 00  01 00 00 00  00 00 00 00"
        "00 00  01 00 00 00  01 00 00 00  00 00"
        // sizes of six pools and the lists, options, remarks, record shifts
        "08 00 00 00  0C 00 00 00  08 00 00 00  18 00 00 00  0C 00 00 00  00 00 00 00  18 00 00 00"
        "01 00 00 00 00 00  00 00 00 00 00 00  01 00 00 00  0C 00 00 00  02 02 02 02 02 02 02 02"
        "00 00 00 00 00 00 00 00"
        // pools: names of maps and cards lead back to their records; texts are f, t, w
        "00 00 01 00 01 00 4D 00  00 00"
        "00 00 01 00 03 00 01 00 49 00 00 00  00 00"
        "02 00 01 00 54 00 00 00  00 00"
        "01 00 01 00 66 00 00 00  01 00 01 00 74 00 00 00  01 00 01 00 77 00 00 00  00 00 02 00 04 00"
        "01 00 07 00 01 00 4F 02 00 3D 49 00  00 00"
        "01 00 07 00 02 00 41 00 01 00 00 00  00 00"
        // lists: card 0, rule 1, remark 1
        "00 00 00 00 00 00 00 00  01 00 00 00 00 00 00 00  01 00 00 00 00 00 00 00"
        // the map, whose time is not known here
        "01 00 01 01  01 00 01 00  00 00 00 00  01 00 02 00  01 00 03 00  00 00 00 00  01 00 00 00 00 00 00 00"
        // the card
        "01 00 01 00 00 00 03 00 00 00 00 00 00 00 00 00  01 21  02 00 04 00 00 00 00 00 00 00  01 00 00 00 00 00"
        "00 00 02 00 00 00 00 00 00 00  07 00 00 00  00 00 00 00 00 00 00 00 00 00 00 00"
        // options: numbers, words, folders, then the bytes
        "00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00"
        "9E 07 00 00 00 00 00 00 00 00 00 00 00 00 00 00  00 00 00 00 05 00  01 00 00 00 00 00"
        "01 40 00 20  00 02 00 00"
        // audits
        "01 00 00 00  01 00 00 00 04 23 00 00");
    // The map's time is found from the end of the file: 12 bytes of audits, 64 of options and 60
    // of the card lie behind the map, and the time begins 12 bytes before the map's own end. A
    // change in the size of one of these parts has to be made here too.
    const size_t time = expected.size() - 12 - 64 - 60 - 12;
    EXPECT_NE(GetMapTimeStamp(source, map), 0u);
    // This check is fatal so that a missing or short file does not let the fill below start beyond
    // its end. The four bytes are cleared because the time differs with each run; that it was set
    // at all is checked through the handle.
    ASSERT_GT(file.size(), time);
    std::fill_n(file.begin() + static_cast<long>(time), 4, uint8_t{0});
    EXPECT_EQ(file, expected);
}

TEST(SourceFile, ComesBackAndIsWrittenTheSame) {
    const ScratchFolder folder;
    const std::string path = folder / "trade.qms", again = folder / "again.qms";
    const OpenSource source = TradeSource(path);
    const std::string text = source.Describe();
    // A new source counts as changed until it is saved. A null path means its own name, as an
    // empty one does, and a save must not alter what the handle shows.
    EXPECT_EQ(GetMSFChangedFlag(source), 1);
    ASSERT_EQ(SaveMapFile(source, nullptr, kSourceKeepBak), 1);
    EXPECT_EQ(GetMSFChangedFlag(source), 0);
    EXPECT_EQ(source.Describe(), text);

    const OpenSource read = OpenSource::Open(path);
    EXPECT_EQ(IsSameMapFile(read, source), 1);
    ASSERT_EQ(SaveMapFile(read, again.c_str(), kSourceInPlace), 1);
    // Reading and writing again must give the same bytes, so nothing may depend on how the source
    // came to be in memory, whether built by calls or loaded.
    EXPECT_EQ(ReadAll(again), ReadAll(path));
    EXPECT_EQ(OpenSource::Open(again).Describe(), text);

    // What went leaves its records to what comes.
    EXPECT_EQ(DeleteMap(read, 1), 1);
    EXPECT_EQ(GetMapCount(read), 1);
    // Since the last save the handle's own name is again.qms, so the empty path writes there. The
    // version it replaces is kept as again.oqm, which still equals the first file.
    ASSERT_EQ(SaveMapFile(read, "", kSourceKeepOqm), 1);
    // Saving does not close the gap left by the deleted map: this one keeps number 2, and the next
    // map added becomes number 1.
    EXPECT_EQ(GetMapNumber(read, "Größe"), 2);
    EXPECT_EQ(read.AddMap("New"), 1);
    EXPECT_EQ(read.AddInput(1, "In"), 1);
    ASSERT_EQ(SaveMapFile(read, "", kSourceInPlace), 1);
    EXPECT_EQ(ReadAll(folder / "again.oqm"), ReadAll(path));
    const Bytes file = ReadAll(again);
    // The deleted map left two card records free and the new input took one of them. The total
    // stays at four instead of growing to five.
    EXPECT_EQ(Slice(file, 16, 10), Hex("02 00 00 00 00 00  04 00 01 00"));  // of four cards one is free
}

/// More texts than small records can hold: the records in the file get larger, and every id changes.
TEST(SourceFile, SeventyThousandRecords) {
    const ScratchFolder folder;
    const std::string path = folder / "large.qms";
    const OpenSource source = OpenSource::Create(path);
    constexpr int kMaps = 20, kRules = 150;
    const auto object = [](int map, int i) {
        // 7919 shares no factor with 150, so the 150 rules of a map get 150 different object names
        // in scattered order: i = 0 gives 0, i = 1 gives 119, i = 2 gives 88.
        return "Object" + std::to_string(i * 7919 % kRules) + ":Out" + std::to_string(map);
    };
    const auto rule = [](int map, int i) {
        // The filling is 80 to 129 characters long and varies with map and rule: map 1 and rule 20
        // give 80 + 51 % 50 = 81. The number at the end keeps rules of equal length apart.
        return "=" + std::string(static_cast<size_t>(80 + (map * 31 + i) % 50), 'r') + std::to_string(i);
    };
    // Maps are looked up by name, so the check does not rely on their numbers. A failed assertion
    // leaves only this lambda, and the test goes on after the call.
    const auto check = [&](const OpenSource& read) {
        for (int map = 0; map < kMaps; ++map) {
            const uint16_t number = GetMapNumber(read, ("Map" + std::to_string(map)).c_str());
            for (int i = 0; i < kRules; ++i) {
                ASSERT_EQ(read.RuleAt(number, static_cast<uint16_t>(i + 1)), object(map, i) + " " + rule(map, i));
            }
        }
    };
    for (int map = 0; map < kMaps; ++map) {
        const uint16_t number = source.AddMap("Map" + std::to_string(map));
        for (int i = 0; i < kRules; ++i) ASSERT_EQ(source.AddRule(number, object(map, i), rule(map, i)), i + 1);
    }
    ASSERT_EQ(SaveMapFile(source, "", kSourceInPlace), 1);
    EXPECT_EQ(ReadAll(path)[116], 3) << "records of 8 bytes";
    // The ids change in the open source as well, so the handle that was saved is checked before
    // the file is read anew.
    check(source);
    source.AddRule(1, "Out", "=1");
    // The added rule is number 151 and goes again at once. The content is as before, but records
    // have been added and freed among the larger ids, and the next save must cope with that.
    ASSERT_EQ(DeleteRule(source, 1, kRules + 1), 1);
    ASSERT_EQ(SaveMapFile(source, "", kSourceKeepBak), 1);
    check(OpenSource::Open(path));
    EXPECT_EQ(CheckMapStructure(source), 1);
    // The report is written in UTF-16, two bytes for each unit. Its exact size leaves no room for
    // a byte order mark or further messages.
    EXPECT_EQ(ReadAll(folder / "large.QSE").size(),
              2 * std::u16string_view(u"\r\nMS100 - Analysis complete; 0 error(s) encountered.\r\n").size());
}

TEST(SourceFile, FailuresLoseNothing) {
    const ScratchFolder folder;
    const std::string path = folder / "trade.qms", backup = folder / "trade.bak", other = folder / "other.qms";
    const OpenSource source = TradeSource(path);
    ASSERT_EQ(SaveMapFile(source, "", kSourceKeepBak), 1);
    // The first save had no earlier file to replace, so there is nothing to keep as a backup.
    EXPECT_FALSE(FileExists(backup));
    const Bytes before = ReadAll(path);
    source.AddMap("Added");
    const std::string changed = source.Describe();
    // A folder that is not empty stands where the file should go, so it can be neither written nor
    // replaced.
    std::filesystem::create_directories(other + "/x");

    // A refused save must leave the old file byte for byte and the source still marked as changed,
    // so that the caller can try again.
    const auto expectRefused = [&](const char* what, const char* newPath = "") {
        EXPECT_EQ(SaveMapFile(source, newPath, kSourceKeepBak), 0) << what;
        EXPECT_EQ(ReadAll(path), before) << what;
        EXPECT_EQ(GetMSFChangedFlag(source), 1) << what;
    };
    expectRefused("another name", other.c_str());
    {
        // Room for half of the old file makes the save fail midway, not at the start. The inner
        // braces limit the full disk to this one attempt.
        const test::FullDisk disk(before.size() / 2);
        expectRefused("full disk");
    }
    // If the old file cannot be kept, the save is refused as a whole instead of going on without a
    // backup.
    std::filesystem::create_directories(backup + "/x");
    expectRefused("no backup");
    std::filesystem::remove_all(backup);
    EXPECT_EQ(source.Describe(), changed);

    // The empty path still means trade.qms, so the refused save under another name did not rename
    // the source.
    ASSERT_EQ(SaveMapFile(source, "", kSourceKeepBak), 1);
    EXPECT_EQ(OpenSource::Open(path).Describe(), changed);
    EXPECT_EQ(ReadAll(backup), before);
    // The list also shows that the failed attempts left no partial files behind; other.qms is the
    // folder made above.
    EXPECT_EQ(ListFolder(folder.Path()), (std::vector<std::string>{"other.qms", "trade.bak", "trade.qms"}));
}

TEST(SourceFile, RefusesCutFiles) {
    const ScratchFolder folder;
    const std::string path = folder / "trade.qms", damaged = folder / "damaged.qms";
    ASSERT_EQ(SaveMapFile(TradeSource(path), "", kSourceInPlace), 1);
    const Bytes good = ReadAll(path);
    // The opened source is a temporary that ends with the return statement, so it does not stay
    // open while the next variant is written.
    const auto opens = [&](Bytes bytes) {
        WriteFileSafely(damaged, ByteView(bytes));
        return OpenSource::Open(damaged) != 0u;
    };
    // Steps of 7 bytes let the cuts fall inside fields as well as between them. Size 0 is the
    // empty file, and the full size is left out.
    for (size_t size = 0; size < good.size(); size += 7) EXPECT_FALSE(opens(Slice(good, 0, size))) << size;
    Bytes changed = good;
    changed[12] = 5;  // any version will do
    // A byte too many at the end does no harm, unlike a missing one.
    changed.push_back(0);
    EXPECT_TRUE(opens(changed));
    changed[10] = 'S';  // the magic ends with MAP
    EXPECT_FALSE(opens(changed));
}

TEST(SourceFile, SharesWhatIsOpen) {
    const ScratchFolder folder;
    const std::string path = folder / "trade.qms";
    EXPECT_EQ(OpenSource::Open(path), 0u);
    // Opening a missing file for reading and writing gives no handle, yet it leaves a file behind,
    // as the next check shows. Opening it with the default mode creates none that could be read.
    EXPECT_EQ(OpenSource::Open(path, kSourceReadWrite), 0u);
    EXPECT_TRUE(FileExists(path));
    ASSERT_EQ(SaveMapFile(TradeSource(path), "", kSourceInPlace), 1);

    const OpenSource reader = OpenSource::Open(path);
    EXPECT_EQ(OpenSource::Open(path, kSourceWrite), 0u) << "such a handle could not even be closed";
    const OpenSource writer = OpenSource::Open(path, kSourceReadWrite);
    ASSERT_NE(writer, 0u);
    // Reader and writer share one source in memory: the map added through one handle is counted
    // through the other without a save. A second writer, or a reader that wants the file for
    // itself, is refused meanwhile.
    EXPECT_EQ(writer.AddMap("New"), 3);
    EXPECT_EQ(GetMapCount(reader), 3);
    EXPECT_EQ(OpenSource::Open(path, kSourceReadWrite), 0u);
    EXPECT_EQ(OpenSource::Open(path, kSourceRead | kSourceExclusive), 0u);
    EXPECT_EQ(SaveMapFile(reader, path.c_str(), kSourceInPlace), 0) << "only a writer may save over its own name";
    // Values that are no open handle must give 0 or null from each call, and closing one must
    // fail.
    for (MapSourceHandle handle : {0u, 1u, 0x12345678u}) {
        EXPECT_EQ(GetMapCount(handle), 0);
        EXPECT_EQ(CloseMapFile(handle), 0);
        EXPECT_EQ(GetMapNameEx(handle, 1), nullptr);
    }
}

}  // namespace
}  // namespace weft
