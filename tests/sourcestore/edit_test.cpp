// Maps and what they hold, edited through handles.

#include <gtest/gtest.h>

#include <cstring>

#include "tests/host/scratch_folder.h"
#include "tests/sourcestore/open_source.h"

namespace weft {
namespace {

using test::OpenSource;
using test::TestCard;
using test::TradeSource;

// Ownership of the returned text goes to a Block for the length of the call, and the string is
// copied before that Block is destroyed. A null result becomes "(null)", so the tests can tell a
// missing map name from an empty one.
std::string Take(char* text) {
    const Block block = Block::Adopt(text);
    return text ? text : "(null)";
}

TEST(MapSource, MapsHaveNamesOfTheirOwn) {
    const OpenSource source = OpenSource::Create("x.qms");
    EXPECT_EQ(source.AddMap("One"), 1);
    EXPECT_EQ(source.AddMap("Two"), 2);
    // Each of these must fail both for a new map and for renaming map 2: empty, blank, taken by
    // map 1, taken but for a trailing blank, and null. A refused rename must leave "Two" as it
    // was.
    for (const char* name : {"", "  ", "One", "One ", static_cast<const char*>(nullptr)}) {
        EXPECT_EQ(CreateMap(source, name), 0);
        EXPECT_EQ(RenameMap(source, 2, name), 0);
    }
    // The name is stored from UTF-8 and looked up in UTF-16, so both have to lead to the same map.
    // The old name is free at once and finds nothing.
    EXPECT_EQ(RenameMap(source, 2, "Größe"), 1);
    EXPECT_EQ(GetMapNumberEx(source, u"Größe"), 2);
    EXPECT_EQ(GetMapNumber(source, "Two"), 0);
    // Map numbers are stable: with map 1 gone the count is 1, but the remaining map is still
    // number 2 and number 1 gives no name. The next map added fills the gap. Cards, rules and
    // audits behave differently, as their numbers close up.
    EXPECT_EQ(DeleteMap(source, 1), 1);
    EXPECT_EQ(GetMapCount(source), 1);
    EXPECT_EQ(Take(GetMapName(source, 1)), "(null)");
    EXPECT_EQ(Take(GetMapName(source, 2)), "Größe");
    EXPECT_EQ(source.AddMap("One"), 1);
    EXPECT_EQ(SetLastMapUsed(source, 2), 1);
    // Only the number of an existing map is taken. The refused 3 leaves the earlier 2 in place.
    EXPECT_EQ(SetLastMapUsed(source, 3), 0);
    EXPECT_EQ(GetLastMapUsed(source), 2);
    EXPECT_EQ(SetMapRuntime(source, 1, 2), 1);
    // Two results are checked in one number: runtime 2 gives 20, and IsQRMMap adds 1.
    EXPECT_EQ(GetMapRuntime(source, 1) * 10 + IsQRMMap(source, 1), 21);
    EXPECT_EQ(CreateMapFile(""), 0u);
}

TEST(MapSource, CardsComeBackWhole) {
    const OpenSource source = OpenSource::Create("x.qms");
    const uint16_t map = source.AddMap("M"), other = source.AddMap("N");
    SourceCard card;
    // The bytes are cleared first because a stretch of the record is compared as raw memory
    // further down, where leftovers between the fields would show up as differences.
    std::memset(static_cast<void*>(&card), 0, sizeof card);
    std::string texts[std::size(SourceCard::kTexts)];
    for (size_t i = 0; i < std::size(texts); ++i) {
        // The strings must outlive the card, which only points into them. Their non-ASCII
        // characters take several bytes each, which matters for the cut name below.
        texts[i] = "Text 注é " + std::to_string(i);
        card.*SourceCard::kTexts[i] = texts[i].data();
    }
    // 70000 is more than 16 bits can hold, so a narrowed field would come back as 4464.
    card.dwFetchUnit = 70000;
    for (auto flag : {&SourceCard::bReuseWorkArea, &SourceCard::bBackupAlways, &SourceCard::bAppendBackup,
                      &SourceCard::bRollbackOnFailure, &SourceCard::bIgnoreAdapterWarnings}) {
        card.*flag = 1;
    }
    card.byDocVer = 4;
    card.wMapSuccessAction = 8;
    card.wScope = 2;
    card.wRetryAttempts = 300;
    card.wRetryInterval = 400;
    card.byIOType = 5;
    card.byUpdateNo = 6;
    card.byBackupIOType = 7;
    card.bUniqueBackup = 8;
    ASSERT_EQ(CreateOutputCard(source, map, &card), 1);
    // Inputs and outputs of one map share their names: the output just created blocks an input of
    // the same name, while another map accepts it. Neither refusal may leave a card behind, hence
    // the input count of 0.
    EXPECT_EQ(CreateInputCard(source, map, &card), 0) << "the name is taken within the map";
    EXPECT_EQ(CreateInputCard(source, other, &card), 1);
    EXPECT_EQ(CreateInputCard(source, map, nullptr), 0);
    EXPECT_EQ(GetInputCardCount(source, map), 0);

    SourceCard read = {};
    ASSERT_EQ(GetOutputCard(source, map, 1, &read), 1);
    for (size_t i = 0; i < std::size(texts); ++i) EXPECT_EQ(read.*SourceCard::kTexts[i], texts[i]);
    // The comparison starts at dwFetchUnit and runs over the 22 bytes behind it, so the numbers
    // and flags are checked together. It depends on the layout of the record: a field added or
    // moved there changes what is compared.
    EXPECT_EQ(std::memcmp(&read.dwFetchUnit, &card.dwFetchUnit, sizeof card.dwFetchUnit + 22), 0);

    // Set keeps the card's own name, and a buffer of known size is never filled beyond it.
    EXPECT_EQ(SetOutputCard(source, map, 1, &read), 1);
    FreeTexts(read);
    // The name starts with "Text ", 5 bytes, followed by a character of 3 bytes. With the closing
    // zero that makes 9, one more than the block has, so the character is dropped whole and "Text
    // " remains.
    read.lpszName = static_cast<char*>(BlockAlloc(8));
    ASSERT_EQ(GetOutputCard(source, map, 1, &read), 1);
    EXPECT_STREQ(read.lpszName, "Text ");
    FreeTexts(read);

    EXPECT_EQ(source.AddOutput(map, "Second"), 2);
    TestCard taken{.name = texts[0]};
    // A card may keep its own name but not take that of another. Once card 1 is deleted, "Second"
    // moves up to number 1 and the name is free, so the same record is accepted there.
    EXPECT_EQ(SetOutputCard(source, map, 2, taken.Record()), 0);
    EXPECT_EQ(DeleteOutputCard(source, map, 1), 1);
    EXPECT_EQ(SetOutputCard(source, map, 1, taken.Record()), 1);
    // One card is left, so 0, the number just past the end and the largest 16-bit number must each
    // be refused.
    for (uint16_t number : {0, 2, 0xFFFF}) EXPECT_EQ(DeleteOutputCard(source, map, number), 0);
}

TEST(MapSource, RulesRemarksAndAudits) {
    const OpenSource source = OpenSource::Create("x.qms");
    const uint16_t map = source.AddMap("M");
    const std::string longRule = "=" + std::string(40000, 'x');
    // The long rule has 40001 characters, more than a signed 16-bit length can express, and must
    // come back uncut. The third rule loses its trailing blanks. A text of 70000 characters is
    // refused with 0 and not shortened.
    for (const std::string& text : {std::string("=1"), longRule, std::string("=1  ")}) source.AddRule(map, "O", text);
    EXPECT_EQ(source.AddRule(map, "O", std::string(70000, 'x')), 0);
    EXPECT_EQ(source.RuleAt(map, 2), "O " + longRule);
    EXPECT_EQ(source.RuleAt(map, 3), "O =1");
    SourceRuleEx rule = {};
    ASSERT_EQ(GetRuleEx(source, map, 1, &rule), 1);
    // Writing back what was just read must change nothing, so the record that Get fills is fit to
    // be passed to Set.
    EXPECT_EQ(SetRuleEx(source, map, 1, &rule), 1);
    FreeTexts(rule);
    EXPECT_EQ(source.RuleAt(map, 1), "O =1");
    // The rules behind the deleted one move up: the long rule becomes number 1, and of three
    // numbers only 1 and 2 remain valid.
    EXPECT_EQ(DeleteRule(source, map, 1), 1);
    EXPECT_EQ(DeleteRule(source, map, 3), 0);
    EXPECT_EQ(source.RuleAt(map, 1), "O " + longRule);
    char object[10];
    // A caller may bring a buffer for the object and leave the other pointer null. The call still
    // succeeds, and the object arrives in the caller's own array.
    const SourceRule buffers = {object, nullptr};
    SourceRule narrow = buffers;
    EXPECT_EQ(GetRule(source, map, 2, &narrow), 1);
    EXPECT_STREQ(object, "O");

    EXPECT_EQ(source.AddRemark(map, "Topic", "注"), 1);
    char topic[10], text[10];
    SourceRemark remark = {topic, text};
    EXPECT_EQ(GetRemark(source, map, 1, &remark), 1);
    EXPECT_EQ(std::string(topic) + text, "Topic注");
    EXPECT_EQ(DeleteRemark(source, map, 1), 1);
    EXPECT_EQ(GetRemarkCount(source, map), 0);

    for (uint16_t i = 1; i <= 3; ++i) EXPECT_EQ(source.AddAudit(map, "Type " + std::to_string(i), i), i);
    // The third audit moves up to number 2. Its fields are checked as digits of one number:
    // wForEach 3, wDetail 2 and wItemData 3 give 323. Only the first comes from the loop's
    // counter.
    EXPECT_EQ(DeleteAudit(source, map, 2), 1);
    SourceAuditEx audit = {};
    ASSERT_EQ(GetAuditEx(source, map, 2, &audit), 1);
    EXPECT_EQ(std::u16string(audit.lpszType), u"Type 3");
    EXPECT_EQ(audit.wForEach * 100 + audit.wDetail * 10 + audit.wItemData, 323);
    // A wDetail of 9 does not make the call fail, but it is not stored either: audit 1 reads back
    // with 1.
    audit.wDetail = 9;
    EXPECT_EQ(SetAuditEx(source, map, 1, &audit), 1);
    FreeTexts(audit);
    // Audit 2 exists, so the refusal is due to the record, whose type text has just been freed.
    EXPECT_EQ(SetAuditEx(source, map, 2, &audit), 0);
    ASSERT_EQ(GetAuditEx(source, map, 1, &audit), 1);
    EXPECT_EQ(audit.wDetail, 1);
    FreeTexts(audit);
    for (uint16_t left : {1, 0}) {
        EXPECT_EQ(DeleteAudit(source, map, 1), 1);
        EXPECT_EQ(GetAuditCount(source, map), left);
    }
}

TEST(MapSource, ExecutionOptions) {
    const OpenSource source = OpenSource::Create("x.qms");
    const uint16_t map = source.AddMap("M");
    EXEOPTS options;
    // With 0xFF in each byte beforehand, a zero such as bAuditOn can only have been written by
    // GetExecOptions.
    std::memset(&options, 0xFF, sizeof options);
    ASSERT_EQ(GetExecOptions(source, map, &options), 1);
    EXPECT_EQ(options.dwTraceFlags, 0x00010001u);
    EXPECT_EQ(options.wDateResolution, 1950);
    EXPECT_EQ(options.wBurstErrorLimit, 32767);
    EXPECT_TRUE(options.bUseQMCforAudit && options.bEveryMapWarning && !options.bAuditOn);

    EXEOPTS given = options;
    // Some of these values are stored in another form: bAuditOn 5 reads back as 1, nWorkFileType 3
    // as 0, and the folder filled without a closing zero as 263 characters. The blanks around
    // "trace" stay, and the adapter's trace file is dropped.
    given.bAuditOn = 5;
    given.nWorkFileType = 3;
    given.dwDataLog = 0x10003;
    given.nRestrictions = 2;
    given.byCPSubstitute = 1;
    std::memset(given.szAuditDir, 'a', sizeof given.szAuditDir);
    CopyText(given.szTraceDir, sizeof given.szTraceDir, " trace ");
    CopyText(given.szAdptTraceFile, sizeof given.szAdptTraceFile, "not kept");
    ASSERT_EQ(SetExecOptions(source, map, &given), 1);
    ASSERT_EQ(GetExecOptions(source, map, &options), 1);
    EXPECT_EQ(std::string(options.szAuditDir), std::string(263, 'a'));
    EXPECT_EQ(options.nWorkFileType, 0);
    EXPECT_EQ(options.bAuditOn, 1);
    // The given options are brought to the form expected back and then compared whole. Fields not
    // named here, and the bytes behind the ends of the texts, therefore have to match too.
    given.bAuditOn = 1;
    given.nWorkFileType = 0;
    given.szAuditDir[263] = 0;
    std::memset(given.szAdptTraceFile, 0, sizeof given.szAdptTraceFile);
    EXPECT_EQ(std::memcmp(&options, &given, sizeof options), 0);
    // Only the first character is cleared, and 262 others still follow it. The text ends at the
    // zero, so the folder must come back empty.
    given.szAuditDir[0] = 0;
    SetExecOptions(source, map, &given);
    GetExecOptions(source, map, &options);
    EXPECT_STREQ(options.szAuditDir, "");
}

TEST(MapSource, CopiesHoldWhatTheOriginalHolds) {
    const OpenSource source = TradeSource("x.qms"), target = OpenSource::Create("y.qms");
    EXPECT_EQ(CopyMap(source, 1, target, "MakeInvoices"), 1);
    EXPECT_EQ(CopyMap(source, 2, target, "Größe"), 1);
    EXPECT_EQ(CopyMap(source, 2, target, "Größe"), 0);
    // The sources have different file names, so the description can only be equal if it leaves
    // them out and the copies match in number, order and content.
    EXPECT_EQ(target.Describe(), source.Describe());
    EXPECT_EQ(InsertMap(source, "Far", "far.qms"), 3);
    EXPECT_EQ(CopyMap(source, 3, target, "Far"), 1);
    // An external map is copied as a reference: the copy names the same file, although no far.qms
    // was made here.
    EXPECT_EQ(Take(GetReferenceFile(target, 3)), "far.qms");
    EXPECT_NE(IsMapExternal(target, 3), 0);

    // Lists and audits go with their maps, however often.
    for (int i = 0; i < 300; ++i) {
        ASSERT_EQ(CopyMap(source, 1, target, "Again"), 1) << i;
        ASSERT_EQ(DeleteMap(target, GetMapNumber(target, "Again")), 1);
    }
}

TEST(MapSource, ExternalMapsReadTheirSource) {
    const ScratchFolder folder;
    std::filesystem::create_directory(folder / "far");
    ASSERT_EQ(SaveMapFile(TradeSource(folder / "far/trade.qms"), "", kSourceInPlace), 1);
    const OpenSource source = OpenSource::Create(folder / "near.qms");
    // The reference is relative to the folder of near.qms, which has not been saved yet; its name
    // alone is enough. A backslash separates folders here as well.
    const uint16_t map = InsertMap(source, "MakeInvoices", "far\\trade.qms");
    ASSERT_EQ(map, 1);
    EXPECT_EQ(IsMapValid(source, map), 1);
    EXPECT_EQ(GetRuleCount(source, map), 2);
    SourceCardEx card = {};
    ASSERT_EQ(GetInputCardEx(source, map, 1, &card), 1);
    EXPECT_EQ(ResolveTreePaths(source, map, &card), 1);
    // The tree is found beside the far source it belongs to, not beside near.qms. The separator
    // stays as the reference had it.
    EXPECT_EQ(ToUtf8(card.lpszTreeName), folder / "far\\trade.qtt");
    FreeTexts(card);

    // An external map can be read but not edited: cards, rules, name and options are refused,
    // while reading the options still works. Only the reference itself may change.
    EXPECT_EQ(source.AddInput(map, "In"), 0);
    EXPECT_EQ(DeleteRule(source, map, 1), 0);
    EXPECT_EQ(RenameMap(source, map, "Other"), 0);
    EXEOPTS options;
    EXPECT_EQ(GetExecOptions(source, map, &options), 1);
    EXPECT_EQ(SetExecOptions(source, map, &options), 0);
    // A reference to a file that is not there is accepted, but the map then counts as invalid and
    // has no rules. Naming the real file again brings both rules back.
    EXPECT_EQ(SetReferenceFile(source, map, "gone.qms"), 1);
    EXPECT_EQ(IsMapValid(source, map), 0);
    EXPECT_EQ(GetRuleCount(source, map), 0);
    EXPECT_EQ(SetReferenceFile(source, map, "far/trade.qms"), 1);
    EXPECT_EQ(RefreshReferenceFile(source, "far/trade.qms"), 1);
    EXPECT_EQ(GetRuleCount(source, map), 2);

    // Two that refer to each other have nothing to read.
    ASSERT_EQ(SaveMapFile(source, "", kSourceInPlace), 1);
    const OpenSource circle = OpenSource::Create(folder / "circle.qms");
    ASSERT_EQ(InsertMap(circle, "C", "circle2.qms"), 1);
    ASSERT_EQ(SaveMapFile(circle, "", kSourceInPlace), 1);
    const OpenSource back = OpenSource::Create(folder / "circle2.qms");
    ASSERT_EQ(InsertMap(back, "C", "circle.qms"), 1);
    ASSERT_EQ(SaveMapFile(back, "", kSourceInPlace), 1);
    EXPECT_EQ(IsMapValid(back, 1), 0);
}

TEST(MapSource, FullPaths) {
    // For "..\trees\t.qtt" beside C:\maps\work\a.qms, the step up removes "work" and gives
    // C:\maps\trees\t.qtt. Steps beyond the root stop there. Only leading steps are resolved, so
    // "a\..\t.qtt" stays as written. An absolute file stands alone, and a source without a folder
    // adds nothing.
    const struct {
        const char *source, *file, *full;
    } kCases[] = {
        {"C:\\maps\\work\\a.qms", "..\\trees\\t.qtt", "C:\\maps\\trees\\t.qtt"},
        {"C:\\maps\\work\\a.qms", "..\\..\\trees\\t.qtt", "C:\\trees\\t.qtt"},
        {"C:\\maps\\work\\a.qms", "..\\..\\..\\..\\t.qtt", "C:\\t.qtt"},
        {"C:\\maps\\work\\a.qms", "trees\\t.qtt", "C:\\maps\\work\\trees\\t.qtt"},
        {"C:\\maps\\work\\a.qms", "D:\\t.qtt", "D:\\t.qtt"},
        {"C:\\maps\\work\\a.qms", "\\\\server\\share\\t.qtt", "\\\\server\\share\\t.qtt"},
        {"C:\\maps\\work\\a.qms", "a\\..\\t.qtt", "C:\\maps\\work\\a\\..\\t.qtt"},
        {"/maps/work/a.qms", "../t.qtt", "/maps/t.qtt"},
        {"/maps/work/a.qms", "/trees/t.qtt", "/trees/t.qtt"},
        {"a.qms", "..\\t.qtt", "..\\t.qtt"},
        {"a.qms", "", ""},
    };
    for (const auto& c : kCases) EXPECT_EQ(Take(GetFullPath(c.source, c.file)), c.full) << c.file;

    const ScratchFolder folder;
    ASSERT_FALSE(WriteFileSafely(folder / "names.txt", "TREES=/data/trees\n"));
    // The aliases are one state of the process: ending before a start fails, a missing file loads
    // nothing, and a second start is refused until the first has ended. The test has to end them,
    // or later tests would run with them.
    EXPECT_EQ(ExitResourceAliases(), 0);
    EXPECT_EQ(InitResourceAliases((folder / "none.txt").c_str()), 0);
    EXPECT_EQ(InitResourceAliases((folder / "names.txt").c_str()), 1);
    EXPECT_EQ(InitResourceAliases((folder / "names.txt").c_str()), 0);
    // The alias is found regardless of case, and its absolute result keeps /maps out of the path.
    // Once the aliases are gone, the text comes back unchanged, without the source's folder in
    // front.
    EXPECT_EQ(Take(GetFullPath("/maps/a.qms", "%trees%/t.qtt")), "/data/trees/t.qtt");
    EXPECT_EQ(ExitResourceAliases(), 1);
    EXPECT_EQ(Take(GetFullPath("/maps/a.qms", "%trees%/t.qtt")), "%trees%/t.qtt");
    ASSERT_FALSE(WriteFileSafely(folder / "100%.qtt", ""));
    EXPECT_EQ(Take(GetFullPath((folder / "a.qms").c_str(), "100%.qtt")), folder / "100%.qtt") << "a file's own name";
}

TEST(MapSource, DynamicMap) {
    const OpenSource source(CreateDynamicMap(u"copy.qms", u"trade.qtt", u"OrderFile Trade"));
    EXPECT_EQ(GetMapNumber(source, "copy.qms"), 1);
    EXPECT_EQ(source.RuleAt(1, 1), "Dyn_Output_1 =Dyn_Input_1");
    SourceCardEx card = {};
    ASSERT_EQ(GetOutputCardEx(source, 1, 1, &card), 1);
    EXPECT_EQ(ToUtf8(card.lpszName) + ToUtf8(card.lpszFileName), "Dyn_Output_1Output1.txt");
    FreeTexts(card);
}

}  // namespace
}  // namespace weft
