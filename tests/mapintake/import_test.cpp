// XML documents and the map sources that come of them.

#include <algorithm>
#include <array>
#include <chrono>
#include <cstring>
#include <initializer_list>

#include "design/mapintake/mapintake.h"
#include "tests/host/scratch_folder.h"
#include "tests/sourcestore/open_source.h"

namespace weft::test {
namespace {

// Reads XML documents into map sources and checks what arrives. Sources that were exported and
// read again must describe themselves as before, documents written by hand must give the expected
// rules, cards and settings, and faulty ones must be refused with a reason. Import and Copy both
// go through a file in a scratch folder, because the reader takes a path. Errors and remarks
// belong to the last import, so a test has to fetch them before the next one.
OpenSource Import(std::string_view document) {
    const ScratchFolder folder;
    EXPECT_FALSE(WriteFileSafely(folder / "x.xml", document));
    return OpenSource(ImportMap((folder / "x.xml").c_str()));
}

/// The source as it comes back from its own export.
OpenSource Copy(const OpenSource& source) {
    const ScratchFolder folder;
    // Detach takes the handle away from the temporary File, which therefore does not close it when
    // the statement ends.
    EXPECT_EQ(ExportMap(File(folder / "x.xml", FileMode::Create).Detach(), source), 1);
    return OpenSource(ImportMap((folder / "x.xml").c_str()));
}

// Shows the line of the first difference instead of two whole descriptions. The texts agree up to
// that point, so a line start found in one serves for both; on the first line rfind gives npos,
// and npos + 1 is 0.
void ExpectSame(const OpenSource& copy, const OpenSource& source) {
    const std::string got = copy.Describe(), expected = source.Describe();
    const size_t at = static_cast<size_t>(
        std::mismatch(got.begin(), got.end(), expected.begin(), expected.end()).first - got.begin());
    const size_t line = got.rfind('\n', at) + 1;
    EXPECT_TRUE(got == expected) << "got:      " << got.substr(line, 200)
                                 << "\nexpected: " << expected.substr(line, 200);
}

/// A card with something in each field. Numbers and switches follow the bits of `variant`.
void AddCard(const OpenSource& source, uint16_t map, bool isInput, unsigned variant) {
    // The order must be that of SourceCard::kTexts, since the texts are paired with their fields
    // by index below. They hold markup characters, quotes, backslashes and a ready-made "&amp;",
    // which has to come back as these five characters.
    std::string texts[] = {(isInput ? "In" : "Out") + std::to_string(variant),
                           "A<B> \"C\"",
                           "C:\\trees\\t&t.qtt",
                           "",
                           "D:\\R&D\\old.bak",
                           "-f 'a > b && c'",
                           "SELECT 1",
                           "Table",
                           "-CMD &amp;",
                           "urn:a p urn:b& ",
                           "m&m.xsd"};
    // Position 5 is the first space, so the text becomes "urn:a&p urn:b& ".
    texts[9].replace(5, 1, "&");
    SourceCard card = {};
    // The card points into these strings, which therefore have to stay until it is created at the
    // end.
    for (size_t i = 0; i < std::size(texts); ++i) card.*SourceCard::kTexts[i] = texts[i].data();
    // Variant 5 is 101 in binary: bits 0 and 2 give 1 and bit 1 gives 0.
    const auto bit = [variant](unsigned number) { return static_cast<uint8_t>(variant >> number & 1); };
    card.byIOType = bit(0) ? 5 : 0;
    card.bIntegralMode = bit(1);
    card.dwFetchUnit = bit(1) ? 0 : 25;
    // Set for variants 6 and 7 alone, where bits 1 and 2 are both on.
    card.bReuseWorkArea = bit(1) & bit(2);
    card.bBackupSwitch = bit(2);
    card.bBackupAlways = bit(0);
    card.bMapDirectory = bit(1);
    card.bAppendBackup = bit(2);
    card.bRollbackOnFailure = bit(1);
    card.bRetrySwitch = bit(2);
    card.bIgnoreAdapterWarnings = bit(0);
    // Inputs run through 0 to 4 and outputs through 0 to 3, so the eight variants reach each value
    // at least once.
    card.byDocVer = static_cast<uint8_t>(variant % (isInput ? 5 : 4));
    // One bit for each action. The remainder is taken before the shift: variant 5 gives 1 << 2 = 4
    // on an input and 1 << 1 = 2 on an output.
    card.wMapSuccessAction = static_cast<uint16_t>(1 << variant % (isInput ? 3 : 4));
    card.wScope = static_cast<uint16_t>(1 << variant % 3);
    card.wRetryAttempts = 3;
    card.wRetryInterval = 9;
    EXPECT_NE((isInput ? CreateInputCard : CreateOutputCard)(source, map, &card), 0);
}

TEST(MapImport, TakesBackWhatWasExported) {
    const OpenSource source = TradeSource("C:\\R&D\\trade.qms");
    const uint16_t map = source.AddMap("Cards & <more>");
    // Eight variants go through the combinations of the three bits that set the switches.
    for (unsigned variant = 0; variant < 8; ++variant) {
        AddCard(source, map, true, variant);
        AddCard(source, map, false, variant);
    }
    // The line break, the tab and the comparison signs must survive, and "&lt;" inside the quotes
    // must come back as these four characters, not as <.
    source.AddRule(map, "A:Out1", "=\"a\r\n\t\" + IF(1 < 2 & 3 > 2, 'x', \"&lt;\")");
    // There is no card Nowhere, so this rule has no object to belong to and must still be kept.
    source.AddRule(map, "B:Nowhere", "=1");
    EXPECT_NE(InsertMap(source, "Far", "far.qms"), 0);
    EXPECT_EQ(SetMapRuntime(source, source.AddMap("Small"), 1), 1);
    const OpenSource copy = Copy(source);
    ASSERT_NE(copy, 0u);
    ExpectSame(copy, source);
    // Zeroed because memcmp also compares bytes that no field covers; chance values there would
    // look like a difference.
    EXEOPTS given{}, taken{};
    EXPECT_EQ(GetExecOptions(source, map, &given) + GetExecOptions(copy, map, &taken), 2);
    EXPECT_EQ(memcmp(&given, &taken, sizeof given), 0);
}

TEST(MapImport, TakesBackEverySetting) {
    // One change for each group of settings that depend on one another. The first changes nothing,
    // so the settings of a new map are tested as well.
    constexpr void (*kChanges[])(EXEOPTS&) = {
        [](EXEOPTS&) {},
        [](EXEOPTS& o) { o.bAuditOn = 1, o.dwDataLog = 0x10002, o.dwBurstAudit = 3, o.dwAuditLog = 2; },
        [](EXEOPTS& o) { o.dwCSAudit = 1, o.dwMSAudit = 3, o.bAppendLog = 1; },
        [](EXEOPTS& o) { o.bMemoryLog = 1, o.bMemoryActionSized = 0; },
        [](EXEOPTS& o) { o.bUniqueLog = 1; },
        [](EXEOPTS& o) {
            o.bUseQMCforAudit = o.bDefaultAuditFileName = o.bUseQMCforTrace = o.bDefaultTraceFileName = 0;
            strcpy(o.szAuditDir, "C:\\R&D\\a.log");
            // "lt;" and "&amp" look like halves of entities. They are plain parts of a path here
            // and must not be turned into other characters.
            strcpy(o.szTraceDir, "C:\\lt;\\R&amp\\t.trc");
        },
        [](EXEOPTS& o) { o.bTraceOn = o.bTraceIn = 1, o.dwTraceFlags = 3, o.dwTraceInStart = 2, o.dwTraceInEnd = ~0u; },
        [](EXEOPTS& o) {
            o.bTraceIn = o.bTraceOut = o.bCardSummary = 1;
            o.dwTraceFlags = 0x20002;
            o.wTraceOCardNo = 4;
        },
        [](EXEOPTS& o) { o.nWorkFileType = 2, o.wPageCount = 700; },
        [](EXEOPTS& o) { o.nWorkFileType = 1, o.bUseQMCforWork = 0, strcpy(o.szWorkDir, "/tmp/w&w"); },
        [](EXEOPTS& o) { o.bDeleteWorkFiles = 0, o.bCenturySwitch = 1, o.wDateResolution = 1971; },
        [](EXEOPTS& o) { o.bCustomValidation = o.bStopOnFirstError = o.bOmitSize = 1, o.nRestrictions = 2; },
        [](EXEOPTS& o) { o.bMapRetry = 1, o.wRetryCount = 7, o.byCPSubstitute = 1, o.dwFailFlags = 0xFF; },
        [](EXEOPTS& o) { o.bEveryMapWarning = 0, o.dwFailFlags = 0x180081; },
    };
    for (const auto& change : kChanges) {
        // A new source for each change keeps the settings of one from hiding the loss of another.
        const OpenSource source = OpenSource::Create("x.qms");
        const uint16_t map = source.AddMap("M");
        EXEOPTS options;
        // The change is laid over the settings of a new map, so fields it does not name hold
        // values that the source itself gave.
        GetExecOptions(source, map, &options);
        change(options);
        ASSERT_EQ(SetExecOptions(source, map, &options), 1);
        const OpenSource copy = Copy(source);
        ASSERT_NE(copy, 0u) << source.Describe();
        ExpectSame(copy, source);
    }
}

constexpr const char* kProlog = "<?xml version=\"1.0\"?><!DOCTYPE QMS>";

std::string WithMap(const std::string& content) {
    return std::string(kProlog) + "<QMS path=\"x.qms\"><Map name=\"M\">" + content + "</Map></QMS>";
}

TEST(MapImport, ReadsRulesAsPeopleWriteThem) {
    // Inside a rule < and & stand for themselves, and even "</b>" does not end it. Two pieces are
    // joined as they are, "=1" and " + 2" to "=1 + 2", and a missing = is put in front. References
    // are decoded once: "&#246;" becomes ö, but "&amp;#246;" stops at "&#246;". Those that mean no
    // character, such as "&#0;" and "&x;", stay as written.
    for (const auto& [content, rule] : std::initializer_list<std::pair<const char*, const char*>>{
             {"<MapRule><objectset>A:B</objectset><objectrule>=IF(x < 1 & y > 2, \"</b>\", 0)</objectrule></MapRule>",
              "A:B =IF(x < 1 & y > 2, \"</b>\", 0)"},
             {"<MapRule rulenumber=\"1\"><objectset>A</objectset><objectrule>=1</objectrule>\n<objectrule> + 2"
              "</objectrule></MapRule>",
              "A =1 + 2"},
             {"<Unresolved><UnresolvedName>A</UnresolvedName><UnresolvedRule>= 1</UnresolvedRule></Unresolved>",
              "A = 1"},
             {"<!-- <Why> not --><Unresolved><UnresolvedName>A</UnresolvedName><UnresolvedRule>1</UnresolvedRule>"
              "</Unresolved>",
              "A =1"},
             {"<MapRule><objectset>A</objectset><objectrule>=\"Gr&#246;&#xDF;e &#0; &x; &amp;#246;\"</objectrule>"
              "</MapRule>",
              "A =\"Größe &#0; &x; &#246;\""},
         }) {
        const OpenSource source = Import(WithMap(content));
        ASSERT_NE(source, 0u) << content;
        EXPECT_EQ(source.RuleAt(1, 1), rule);
    }
}

TEST(MapImport, ReadsLongDocumentsInOnePass) {
    constexpr int kRules = 20'000;  // looking for each end in all that follows took minutes
    std::string rules;
    // A rule is 94 characters, so the text is about 1.9 million long. A search through the rest
    // for each rule would read about 19 thousand million characters.
    for (int i = 0; i < kRules; ++i)
        rules += "<Unresolved><UnresolvedName>A</UnresolvedName><UnresolvedRule>1</UnresolvedRule></Unresolved>\n";
    const auto begin = std::chrono::steady_clock::now();
    const OpenSource source = Import(WithMap(rules));
    // The rules have the same object and text, and still none may be dropped or merged.
    EXPECT_EQ(GetRuleCount(source, 1), kRules);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(15));
}

TEST(MapImport, ReadsEarlierFormsOfElements) {
    const OpenSource source = Import(
        WithMap("<MapSettings><BurstAudit data=\"ON\" execution=\"OnError\"/>"
                "<Warnings.Custom A=\"fail\" B=\"warn\" C=\"ignore\" D=\"warn\" E=\"warn\" F=\"warn\" "
                "G=\"fail\"/></MapSettings>"
                "<Input><Schema cardnumber=\"1\" cardname=\"In\" typetree=\"t.qtt\" type=\"A T\"/><SourceRule>"
                "<GET><FILE_Source><FilePath>a.txt</FilePath><Unheard.Of/></FILE_Source></GET>"
                "<File_Backup action=\"Append\"><FilePath>old\\a.txt</FilePath></File_Backup></SourceRule></Input>"));
    ASSERT_NE(source, 0u);
    EXEOPTS options;
    GetExecOptions(source, 1, &options);
    EXPECT_EQ(options.dwDataLog, 1u);
    EXPECT_EQ(options.dwBurstAudit, 2u);
    // The place of a warning gives its bit, not its name. The first and seventh fail, bits 0 and
    // 6, which is 0x41; the third is ignored, bit 2 moved up by 16, which is 0x40000. Those that
    // warn set nothing.
    EXPECT_EQ(options.dwFailFlags, 0x40041u);
    SourceCardEx card = {};
    ASSERT_EQ(GetInputCardEx(source, 1, 1, &card), 1);
    // The unknown element after the path is passed over and does not cost the card its file name.
    EXPECT_EQ(ToUtf8(card.lpszFileName), "a.txt");
    EXPECT_EQ(ToUtf8(card.lpszBackupFileName), "old\\a.txt");
    EXPECT_EQ(card.bAppendBackup, 1);
    EXPECT_EQ(card.bMapDirectory, 1);
    // The texts of the card were handed to the caller, who must free them.
    FreeTexts(card);
}

TEST(MapImport, KnowsTheEncodingOfTheDocument) {
    // The names are written as bytes of their encoding, and the expected ones are UTF-8. The
    // literals are split before the e because it is a hex digit: "\x9Fe" would be read as one
    // number.
    for (const auto& [encoding, name, expected] : std::initializer_list<std::array<const char*, 3>>{
             {"utf-8",
              "Gr\xC3\xB6\xC3\x9F"
              "e",
              "Größe"},
             {"Shift_JIS", "\x92\x8D\x95\xB6", "注文"},
             {"ISO-8859-1",
              "Gr\xF6\xDF"
              "e",
              "Größe"},
         }) {
        const std::string document = std::string("<?xml version=\"1.0\" encoding=\"") + encoding +
                                     "\"?>\n<!DOCTYPE QMS>\n<QMS path=\"x\"><Map name=\"" + name + "\"/></QMS>";
        const OpenSource source = Import(document);
        EXPECT_EQ(GetMapNumber(source, expected), 1) << encoding;
    }
}

TEST(MapImport, RefusesWhatItCannotReadAndSaysWhy) {
    EXPECT_EQ(ImportMap(nullptr), 0u);
    EXPECT_EQ(ImportMap("/missing.xml"), 0u);
    EXPECT_STREQ(GetLastImportError(), "the document cannot be read");
    EXPECT_NE(Import(WithMap("")), 0u);
    // A byte order mark for UTF-8 may stand before the XML declaration.
    EXPECT_NE(Import("\xEF\xBB\xBF" + WithMap("")), 0u);
    // A good import clears the message that the missing file left.
    EXPECT_STREQ(GetLastImportError(), "");
    constexpr const char* kBadStart = "line 1: the document must begin with <?xml version=\"1.0\"?> and <!DOCTYPE QMS>";
    const std::string longPath(300, 'x');
    std::string manyMaps;  // beside the one around them
    // Closes the map around it and opens the next, again and again. With M that makes one map more
    // than kMostMaps, so the last one, M2032, is refused.
    for (int i = 1; i <= kMostMaps; ++i) manyMaps += "</Map><Map name=\"M" + std::to_string(i) + "\">";
    for (const auto& [document, reason] : std::initializer_list<std::pair<std::string, const char*>>{
             {"", kBadStart},
             {"<QMS path=\"x\"></QMS>", kBadStart},
             {"<?xml version=\"1.0\"?><QMS path=\"x\"></QMS>", kBadStart},
             {"\xFF\xFE<", "the document is in UTF-16; save it in UTF-8"},
             {"<?xml encoding=\"none-such\"?>", "the encoding 'none-such' is unknown"},
             {std::string(kProlog) + "<QMS>", "line 1: <QMS> needs a path, as in path=\"trade.qms\""},
             {std::string(kProlog) + "<QMS path=\"x\">\n<Map name=\"M\">", "line 2: what begins here has no end"},
             {std::string(kProlog) + "<Map name=\"M\"></Map>", "line 1: <Map> stands without <QMS>"},
             {WithMap("\n\n<Unheard/>"), "line 3: <Unheard> is not known here"},
             {WithMap("</Map><Map name=\"M\">"), "line 1: the map 'M' needs a name of its own"},
             {WithMap(manyMaps), "line 1: the map 'M2032' is one too many: a map source has at most 2032"},
             {WithMap("<Input></Input>"), "line 1: the card '' needs a name of its own"},
             {WithMap("<MapRule><objectset>A</objectset><objectrule>=1</MapRule>"),
              "line 1: what begins here has no end"},
             {WithMap("<Schema cardname='In'/>"), "line 1: the value of cardname must stand in double quotes"},
             {WithMap("</Input>"), "line 1: </Input> stands without <Input>"},
             {WithMap("<MapRule><objectset>A</objectset>=1</objectrule></MapRule>"),
              "line 1: </objectrule> stands without <objectrule>"},
             {WithMap("<MapRule><objectset>A</objectset><objectrule>=1</objectrule>\n<MapRule>"),
              "line 2: <MapRule> begins inside another one: </MapRule> is missing before it"},
             {WithMap("<MapRule><objectset>A</objectset><objectrule>=1</objectrule>"),
              "line 1: </Map> stands before </MapRule>"},
             {WithMap("<MapRule><objectset>A<objectrule>=1</objectrule></MapRule>"), "line 1: </objectset> is missing"},
             {WithMap("<MapRule><objectset>A</objectset><objectrule><![CDATA[=1]]></objectrule></MapRule>"),
              "line 1: rules hold < and & as they are: leave <![CDATA[ and ]]> out"},
             {WithMap("<MapRule><objectrule>=1</objectrule></MapRule>"),
              "line 1: a rule needs its object and its text"},
             {WithMap("<MapSettings><TraceLocation.File><Directory.Custom>" + longPath + "</Directory.Custom>"),
              "line 1: the path is too long"},
             {WithMap("<Input><SourceRule><GET><Unheard_Source></Unheard_Source></GET></SourceRule></Input>"),
              "line 1: <Unheard_Source> is no kind of source or target"},
             {WithMap("<Input><SourceRule><GET><_Source></_Source></GET></SourceRule></Input>"),
              "line 1: <_Source> is no kind of source or target"},
         }) {
        EXPECT_EQ(Import(document), 0u) << document.substr(0, 200);
        // The expected text is made a string so that contents are compared and not two pointers.
        EXPECT_EQ(GetLastImportError(), std::string(reason)) << document.substr(0, 200);
    }
}

TEST(MapImport, TellsWhatItPassedOver) {
    // Puts the elements into a source that is otherwise complete. The import must succeed whatever
    // is passed over, and the remarks are copied because the next import replaces them.
    const auto remarksOf = [](const std::string& inside) {
        const OpenSource source = Import(WithMap("<Input><Schema cardname=\"In\"/><SourceRule><GET><FILE_Source>" +
                                                 inside + "</FILE_Source></GET></SourceRule></Input>"));
        EXPECT_NE(source, 0u);
        return std::string(GetLastImportRemarks());
    };
    // Names and values are compared with their case, so "Onsuccess" is as unknown as a misspelt
    // element. The remarks come in document order, one line each, with the number of the line.
    for (const auto& [inside, remarks] : std::initializer_list<std::pair<const char*, const char*>>{
             {"<FILE_Source.Transaction OnSuccess=\"Delete\" OnFailure=\"\" Scope=\"Map\" Warnings=\"Fail\"/>", ""},
             {"<DB_Source.QDQ><FilePath>x</FilePath></DB_Source.QDQ>", ""},
             {"<FILE_Source.Transaction OnSuccess=\"Delet\"/>",
              "line 1: OnSuccess is \"Delet\", and not one of Keep, Delete, KeepOnContent\n"},
             {"<FILE_Source.Transaction Onsuccess=\"Delete\"/>", "line 1: Onsuccess means nothing here\n"},
             {"<FILE_Source.Transactio OnSuccess=\"Delete\"/>",
              "line 1: <FILE_Source.Transactio> means nothing here\n"},
             {"<Nonsense/>\n<More.Of/>",
              "line 1: <Nonsense> means nothing here\nline 2: <More.Of> means nothing here\n"},
         })
        EXPECT_EQ(remarksOf(inside), remarks) << inside;

    // Which spelling is right depends on the setting: "Fail" is refused here but is accepted for
    // the warnings of a transaction above. An empty list of custom warnings passes, while a single
    // one is refused, since a position means something only when the others are there.
    for (const auto& [setting, remarks] : std::initializer_list<std::pair<const char*, const char*>>{
             {"<MapAudit switch=\"ON\"/>", "line 1: switch means nothing here\n"},
             {"<Retry Switch=\"on\" MaxAttempts=\"3\"/>", "line 1: Switch is \"on\", and not one of ON, OFF\n"},
             {"<Warnings.Every action=\"Fail\"/>", "line 1: action is \"Fail\", and not one of fail, warn, ignore\n"},
             {"<Warnings.Custom/>", ""},
             {"<Warnings.Custom InputTypeContainsErrors=\"fail\"/>",
              "line 1: <Warnings.Custom> needs all eight warnings, as their order tells which is meant\n"},
         }) {
        const OpenSource source = Import(WithMap("<MapSettings>" + std::string(setting) + "</MapSettings>"));
        EXPECT_EQ(std::string(GetLastImportRemarks()), remarks) << setting;
    }
}

}  // namespace
}  // namespace weft::test
