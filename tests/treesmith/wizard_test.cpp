// The importer that programs offer for type-tree scripts.

#include "design/treesmith/wizard/treewizard.h"
#include "tests/treesmith/run_script.h"

namespace weft::test {
namespace {

class Importer : public CTreewizard {
  public:
    Importer() : CTreewizard("Test") { commands_ = {{"-in", true}, {"-quiet"}}; }
};

TEST(Wizard, RemembersTheScriptAndHandsItToTheMaker) {
    // The importer keeps its settings and its copy of the script beside the library that holds
    // CreateImporter, so the test looks there and not in the scratch folder.
    const std::string library = LibraryFolder(reinterpret_cast<const void*>(&CreateImporter));
    const ScratchFolder folder;
    ASSERT_FALSE(WriteFileSafely(folder / "a.qts", std::string_view("<PI>")));
    // A foreign section stands in the settings first: the check at the end shows that it stays as
    // it is and that [TTMAKER] is added after it.
    const std::string settings = JoinPath(library, "ImporterData.ini"), others = "[DTD]\nInfo=/a/b.dtd\n";
    ASSERT_FALSE(WriteFileSafely(settings, others));
    {
        const std::unique_ptr<CImporter> importer(CreateImporter(u"Scripts"));
        static_cast<CTreewizard&>(*importer).SetSourceFile(folder / "a.qts");
        EXPECT_EQ(importer->GetCommandLineW(), nullptr);
        EXPECT_EQ(ReadTextFile(JoinPath(library, "Importer.qts")), "<PI>");
        EXPECT_EQ(importer->GetName(), "Scripts");
        EXPECT_FALSE(importer->GetDescription().empty());
    }
    EXPECT_EQ(Importer().GetSourceFile(), folder / "a.qts");
    // Neither the script copy nor the settings lie in the scratch folder, so both are removed by
    // hand.
    RemoveFile(JoinPath(library, "Importer.qts"));
    EXPECT_EQ(ReadTextFile(settings), others + "[TTMAKER]\nInfo=" + folder / "a.qts" + "\n");
    RemoveFile(settings);
}

TEST(Wizard, ChecksCommandLines) {
    Importer importer;
    EXPECT_TRUE(importer.ValidateCommandLine("", nullptr, false));
    // Parts are split at "|", an empty part is passed over and case does not matter, so "-IN"
    // takes "a b" as its value across the gap.
    EXPECT_TRUE(importer.ValidateCommandLine("-IN||a b|-quiet", nullptr, false));
    EXPECT_EQ(importer.IsCommand("-in")->value, "a b");
    EXPECT_TRUE(importer.IsCommand("-quiet")->isGiven);
    EXPECT_FALSE(importer.ValidateCommandLine("-other", nullptr, false));
    EXPECT_EQ(CImporter::GetVersion(), "8.2");
}

}  // namespace
}  // namespace weft::test
