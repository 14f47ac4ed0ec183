// The XML document of a map source, byte for byte.

#include <gtest/gtest.h>

#include "tests/host/scratch_folder.h"
#include "tests/sourcestore/open_source.h"

namespace weft {
namespace {

using test::OpenSource;

// ExportMap receives a detached descriptor and closes it itself, so the file is complete when it
// is read back. A file that cannot be read gives an empty text, which then fails the caller's
// comparison.
std::string Export(const OpenSource& source) {
    const ScratchFolder folder;
    EXPECT_EQ(ExportMap(File(folder / "x.xml", FileMode::Create).Detach(), source), 1);
    return ReadTextFile(folder / "x.xml").value_or("");
}

/// Lines of the document end with CR LF; the tests have LF.
std::string WithCr(std::string_view text) {
    std::string lines;
    // Each LF becomes CR LF, so "a\nb" turns into "a\r\nb". The text passed in must have plain LF:
    // a CR already there would be kept and doubled.
    for (char c : text) lines += c == '\n' ? "\r\n" : std::string(1, c);
    return lines;
}

TEST(SourceExport, EmptySource) {
    // The document ends right after the closing tag, without a line break, and the empty line
    // between the tags is there even without maps.
    EXPECT_EQ(Export(OpenSource::Create("x.qms")), WithCr(R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE QMS SYSTEM "qms.dtd">
<QMS mapcount="0" path="x.qms">

</QMS>)"));
}

TEST(SourceExport, WholeDocument) {
    // The part "_qrm~_T1" does not appear in the path attribute, which ends in trade.qms. Its "T1"
    // goes in front of the tree's file name instead: "..\t.qtt" is written as "..\T1_t.qtt". The &
    // in the folder tests escaping in an attribute.
    const OpenSource source = OpenSource::Create("C:\\R&D\\trade_qrm~_T1.qms");
    const uint16_t map = source.AddMap("A<B");
    const char* texts[] = {"In", "A B", "..\\t.qtt", "", "b\\x.bak", "-f 'x'", "Q", "T", "-c", "", "m&m"};
    SourceCard card = {};
    // The texts follow the order of kTexts, name first, so a change of that order shifts each
    // value to another element. The record's pointers are not const, hence the cast; the literals
    // must not be freed through it.
    for (size_t i = 0; i < std::size(texts); ++i) card.*SourceCard::kTexts[i] = const_cast<char*>(texts[i]);
    card.bIntegralMode = card.bMapDirectory = card.bRollbackOnFailure = card.bIgnoreAdapterWarnings = 1;
    card.wMapSuccessAction = card.wScope = 1;
    // Both cards carry byDocVer 4, yet the input is written as WellFormed and the output as Never.
    card.byDocVer = 4;
    ASSERT_EQ(CreateInputCard(source, map, &card), 1);
    card.lpszName = const_cast<char*>("Out");
    // Pairs are separated by a blank, and within a pair the last & separates the address from the
    // prefix. The first pair therefore keeps "x=1&y=2" in its URL and has the prefix p; the second
    // has the URL "urn:b" and an empty prefix.
    card.lpszXmlNameSpacePairs = const_cast<char*>("urn:a?x=1&y=2&p urn:b& ");
    // Type 5 turns the output into a DB_Target with its own elements, while the input, still at 0,
    // was written as a FILE_Source. The same texts thus appear in different places of the two
    // cards.
    card.byIOType = 5;
    card.wMapSuccessAction = 4;
    card.wScope = 2;
    // The same backup path is written in two ways. With bMapDirectory set, as for the input,
    // "b\x.bak" is split into the folder "b\" and the file "x.bak". Cleared, as here, the folder
    // is that of the map and the whole path becomes the file name.
    card.bMapDirectory = 0;
    ASSERT_EQ(CreateOutputCard(source, map, &card), 1);
    // A rule belongs to the output card named behind the colon, or to the card it names directly,
    // so the first two end up under "Out". "Y:In" names an input, which takes no rules, and goes
    // to the unresolved ones. There its text is written without the leading "=", which the other
    // rules keep.
    source.AddRule(map, "X:Out", "=1 < 2");
    source.AddRule(map, "Out", "=3");
    source.AddRule(map, "Y:In", "=\"é\"");
    source.AddRemark(map, "T", "R");
    source.AddAudit(map, "X:Out", 4);
    // The external map gets its attributes and nothing inside, with counts of 0, as its file does
    // not exist here.
    ASSERT_EQ(InsertMap(source, "Far", "far.qms"), 2);
    // The comparison covers blanks and line breaks too. Uneven indentation, such as the output's
    // MetaDataLocation at the start of its line, belongs to the expected document and must not be
    // tidied.
    EXPECT_EQ(Export(source), WithCr(R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE QMS SYSTEM "qms.dtd">
<QMS mapcount="2" path="C:\R&amp;D\trade.qms">

 <Map name="A&lt;B" InputCount="1" OutputCount="1" AuditCount="1" RemarkCount="1" Source="" Runtime="KYX">
  <MapSettings>
   <MapAudit Switch="OFF">
    <BurstAudit>
     <Data.Never SizeValidation="WrongSize"/>
     <Execution.Always/>
    </BurstAudit>
    <SummaryAudit execution="Always"/>
    <SettingsAudit data="Never" map="Never"/>
    <AuditLocation.File>
     <Directory.Map/>
     <FileName.Default action="Create"/>
    </AuditLocation.File>
   </MapAudit>
   <MapTrace Switch="OFF">
    <ContentTrace.File Switch="OFF">
     <TraceLocation.File>
      <Directory.Map/>
      <FileName.Default/>
     </TraceLocation.File>
     <InputContentTrace.OFF/>
     <RulesTrace.OFF/>
     <SummaryContentTrace.OFF/>
    </ContentTrace.File>
   </MapTrace>
   <WorkSpace.File PageSize="64" PageCount="8">
    <Directory.Map/>
    <WorkFilePrefix.MapName action="Delete"/>
   </WorkSpace.File>
   <Century.Current/>
   <Validation.Standard/>
   <Retry Switch="OFF" MaxAttempts="10" Interval="5"/>
   <Warnings.Every action="warn"/>
   <CodePageFallback Fallback="SKIP"/>
  </MapSettings>

  <Remark Topic="T">R</Remark>

  <DataAuditSettings>
    <AuditObject track="Count" details="Warning" itemdata="Error">X:Out</AuditObject>
  </DataAuditSettings>

  <Input>
    <Schema cardnumber="1"
            cardname="In"
            typetree="..\T1_t.qtt"
            type="A B"/>

    <NameSpaces/>
    <SourceRule>
      <FetchAs>
       <Integral workarea="Create" fetchunit="S"/>
      </FetchAs>
      <GET>
       <FILE_Source>
        <FilePath>-f &apos;x&apos;</FilePath>
        <FILE_Source.Transaction OnSuccess="Keep" OnFailure="Rollback" Scope="Map" Warnings="Ignore"/>
        <Retry Switch="OFF" MaxAttempts="0" Interval="0"/>
        <DocumentVerification>WellFormed</DocumentVerification>
       </FILE_Source>
      </GET>
      <Backup Switch="OFF" When="OnError">
       <BackupLocation.File>
        <Directory.Custom>b\</Directory.Custom>
        <FileName.Custom action="Create">x.bak</FileName.Custom>
       </BackupLocation.File>
      </Backup>
      <MetaDataLocation>m&amp;m</MetaDataLocation>
    </SourceRule>
  </Input>

  <Output>
    <Schema cardnumber="1"
            cardname="Out"
            typetree="..\T1_t.qtt"
            type="A B"/>

    <NameSpaces>
      <NameSpace>
        <URL>urn:a?x=1&amp;y=2</URL>
        <Prefix>p</Prefix>
      </NameSpace>
      <NameSpace>
        <URL>urn:b</URL>
        <Prefix/>
      </NameSpace>
    </NameSpaces>
    <TargetRule>
      <PUT>
       <DB_Target>
        <DB_Target.QDQ>
         <FilePath>-f &apos;x&apos;</FilePath>
         <DBConnection>Q</DBConnection>
         <Table>T</Table>
        </DB_Target.QDQ>
        <Command>-c</Command>
        <DB_Target.Transaction OnSuccess="CreateOnContent" OnFailure="Rollback" Scope="Burst" Warnings="Ignore"/>
        <Retry Switch="OFF" MaxAttempts="0" Interval="0"/>
        <DocumentVerification>Never</DocumentVerification>
       </DB_Target>
      </PUT>
      <Backup Switch="OFF" When="OnError">
       <BackupLocation.File>
        <Directory.Map/>
        <FileName.Custom action="Create">b\x.bak</FileName.Custom>
       </BackupLocation.File>
      </Backup>
<MetaDataLocation>m&amp;m</MetaDataLocation>    </TargetRule>
    <MapRule rulenumber="1">
      <objectset>X:Out</objectset>
      <objectrule>=1 &lt; 2</objectrule>
    </MapRule>
    <MapRule rulenumber="2">
      <objectset>Out</objectset>
      <objectrule>=3</objectrule>
    </MapRule>
  </Output>
  <Unresolved>
   <UnresolvedName>Y:In</UnresolvedName>
   <UnresolvedRule>&quot;é&quot;</UnresolvedRule>
  </Unresolved>
</Map>

 <Map name="Far" InputCount="0" OutputCount="0" AuditCount="0" RemarkCount="0" Source="far.qms" Runtime="KYX">
</Map>

</QMS>)"));
}

// Taking the array by reference keeps its size in the type, so sizeof gives the whole field. With
// a plain pointer it would be the size of the pointer, and longer folders would be cut.
void SetFolder(char (&field)[EXEOPTS_TEXT_SIZE], std::string_view text) {
    CopyText(field, sizeof field, text);
}

TEST(SourceExport, SettingsByTheirLines) {
    const OpenSource source = OpenSource::Create("x.qms");
    const uint16_t map = source.AddMap("M");
    struct Case {
        // The lambdas capture nothing, so they convert to a plain function pointer. Each changes
        // only what its case is about and leaves the other options at their defaults.
        void (*change)(EXEOPTS&);
        const char* lines;
    };
    for (const Case& c : {
             // Only the first element names its type, from which the list takes the type of the
             // others. The expected lines are fragments; their leading blanks and line breaks also
             // fix the nesting and what follows directly.
             Case{[](EXEOPTS& o) { o.dwDataLog = 0x10002; }, "<Data.OnBurstError SizeValidation=\"TooLongTooShort\"/>"},
             {[](EXEOPTS& o) { o.dwAuditLog = 3, o.dwCSAudit = 2, o.dwMSAudit = 9; },
              "<SummaryAudit execution=\"OnWarningOrError\"/>\n    <SettingsAudit data=\"OnError\" map=\"Never\"/>"},
             {[](EXEOPTS& o) { o.bMemoryLog = 1; },
              "    <AuditLocation.Memory sized=\"ON\">\n    </AuditLocation.Memory>\n"},
             {[](EXEOPTS& o) {
                  // Without a default file name, the text is split behind its last separator:
                  // "C:\R&D\" is the folder and "a.log" the file. Both flags must be cleared, as
                  // either default would replace a part of it.
                  o.bUseQMCforAudit = o.bDefaultAuditFileName = 0;
                  SetFolder(o.szAuditDir, "C:\\R&D\\a.log");
              },
              "     <Directory.Custom>C:\\R&D\\</Directory.Custom>\n     <FileName.Custom "
              "action=\"Create\">a.log</FileName.Custom>\n"},
             {[](EXEOPTS& o) {
                  // A forward slash separates just as well, so the same split gives "/var/log/"
                  // and "run.txt".
                  o.bUseQMCforAudit = o.bDefaultAuditFileName = 0;
                  SetFolder(o.szAuditDir, "/var/log/run.txt");
              },
              "     <Directory.Custom>/var/log/</Directory.Custom>\n     <FileName.Custom "
              "action=\"Create\">run.txt</FileName.Custom>\n"},
             {[](EXEOPTS& o) {
                  // The default file name is still on, so the text is a folder as a whole and
                  // "log" is not taken for a file.
                  o.bUseQMCforTrace = 0;
                  SetFolder(o.szTraceDir, "/var/log");
              },
              "<Directory.Custom>/var/log</Directory.Custom>\n      <FileName.Default/>"},
             {[](EXEOPTS& o) {
                  o.bUseQMCforAudit = 0;
                  // A unique name goes before the default one, which is still switched on. The
                  // folder is again taken whole.
                  o.bUniqueLog = 1;
                  SetFolder(o.szAuditDir, "C:\\a");
              },
              "<Directory.Custom>C:\\a</Directory.Custom>\n     <FileName.Unique/>"},
             {[](EXEOPTS& o) {
                  o.bUseQMCforTrace = o.bDefaultTraceFileName = 0;
                  // The only separator here is the first character, so "\trace" stays a folder and
                  // the file name is empty. The append flag changes the action from Create to
                  // Append.
                  o.bAppendLog = 1;
                  SetFolder(o.szTraceDir, "\\trace");
              },
              "<Directory.Custom>\\trace</Directory.Custom>\n      <FileName.Custom "
              "action=\"Append\"></FileName.Custom>"},
             {[](EXEOPTS& o) { o.bTraceIn = 1, o.dwTraceFlags = 3, o.dwTraceInStart = 2, o.dwTraceInEnd = ~0u; },
              "<InputContentTrace.RANGE StartObject=\"2\" EndObject=\"-1\"/>\n     <RulesTrace.OFF/>"},
             {[](EXEOPTS& o) { o.bTraceIn = o.bTraceOut = 1, o.dwTraceFlags = 0x20000, o.wTraceOCardNo = 4; },
              "</TraceLocation.File>\n     <RulesTrace.CARD CardNumber=\"4\"/>"},
             {[](EXEOPTS& o) { o.nWorkFileType = 2; }, "   <WorkSpace.Memory PageSize=\"64\" PageCount=\"8\"/>\n"},
             {[](EXEOPTS& o) { o.nWorkFileType = 1; }, "    <WorkFilePrefix.Unique/>\n"},
             {[](EXEOPTS& o) { o.bCenturySwitch = 1; }, "   <Century.Sliding CCLookup=\"1950\"/>\n"},
             {[](EXEOPTS& o) { o.bCustomValidation = o.bOmitSize = 1, o.nRestrictions = 2; },
              "<Validation.Custom OnValidationError=\"Continue\" RestrictionError=\"IgnoreNoWarnings\" "
              "SizeError=\"Ignore\" PresentationError=\"Validate\"/>"},
             {[](EXEOPTS& o) { o.dwFailFlags = 0x80; }, "<Warnings.Every action=\"warn\"/>"},
             {[](EXEOPTS& o) { o.dwFailFlags = 0x400000; }, "<Warnings.Every action=\"ignore\"/>"},
             {[](EXEOPTS& o) { o.bEveryMapWarning = 0, o.dwFailFlags = 0x180080; },
              "<Warnings.Custom OneOrMoreOutputsWasInvalid=\"warn\" PageUseCountError=\"warn\" "
              "InputValidButUnknownDataFound=\"warn\" OutputTypeInError=\"ignore\" OutputTypeContainsError=\"ignore\" "
              "InputTypeContainsError=\"warn\" OutputValidButUnknownDataFound=\"warn\" "
              "TooFewPagesRequestedMoreAllocated=\"fail\"/>"},
         }) {
        // A fresh map starts again with default options, so the cases do not build on each other.
        // The freed number is given out again, which the assertion checks because the calls below
        // still use it.
        DeleteMap(source, map);
        ASSERT_EQ(source.AddMap("M"), map);
        EXEOPTS options;
        GetExecOptions(source, map, &options);
        c.change(options);
        ASSERT_EQ(SetExecOptions(source, map, &options), 1);
        const std::string text = source.Describe();
        // The description has CR LF, so the fragment is converted before the search. The whole
        // text is printed on failure, as a fragment alone would not show what was written in its
        // place.
        EXPECT_NE(text.find(WithCr(c.lines)), text.npos) << c.lines << "\n" << text;
    }
}

TEST(SourceExport, ReportsWhatWasNotWritten) {
    const OpenSource source = test::TradeSource("x.qms");
    // Linux lets /dev/full be opened but fails each write to it for lack of space. The export must
    // report that, although opening went well.
    EXPECT_EQ(ExportMap(File("/dev/full", FileMode::ReadWrite).Detach(), source), 0);
    EXPECT_EQ(ExportMap(-1, source), 0);
    const ScratchFolder folder;
    // Here the descriptor is good and the source handle is 0. The descriptor is handed over all
    // the same, and closing it once more fails because the export has already done so.
    const int file = File(folder / "x.xml", FileMode::Create).Detach();
    EXPECT_EQ(ExportMap(file, 0), 0);
    EXPECT_FALSE(File::Adopt(file).Close()) << "the export closes the file";

    constexpr uint8_t kNotInstalled = 199;  // nobody here knows the name that stands in documents
    test::TestCard card{.name = "Rows"};
    card.record.byIOType = kNotInstalled;
    // The card is accepted with a type that has no name, and only the export fails. Its number is
    // not fixed here because the trade source brings cards of its own.
    ASSERT_NE(CreateInputCard(source, 1, card.Record()), 0);
    EXPECT_EQ(ExportMap(File(folder / "x.xml", FileMode::Create).Detach(), source), 0);
}

}  // namespace
}  // namespace weft
