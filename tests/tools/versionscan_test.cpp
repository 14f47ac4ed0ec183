/*
 * Plants version markers in the files of a scratch folder, runs the scanner on them as a shell
 * would, and compares its report and exit status. Scan starts the program with the scratch folder
 * as its current folder, and Labels cuts the report down to pairs of file name and label, so the
 * checks don't depend on full paths. The last test scans built modules instead of planted files.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "host/files.h"
#include "host/paths.h"
#include "tests/host/scratch_folder.h"
#include "tests/tools/start.h"

namespace weft::test {
namespace {

/// "name label" of each file in the report, in its order.
std::string Labels(const std::string& report) {
    std::string labels;
    std::string_view path;
    for (size_t at = 0; at < report.size();) {
        const size_t end = report.find('\n', at);
        const std::string_view line = std::string_view(report).substr(at, end - at);
        if (line.starts_with("--> ")) {
            // In a line like --> 1.2 <-- the end mark is found at 7, and 7 - 4 leaves the three
            // characters of 1.2.
            const std::string_view label = line.substr(4, line.find(" <--") - 4);
            labels.append(SplitPath(path).Name()).append(" ").append(label).append("\n");
        }
        path = line;
        at = end == report.npos ? report.size() : end + 1;
    }
    return labels;
}

class VersionScan : public testing::Test {
  protected:
    void Write(const std::string& name, std::string_view text) { ASSERT_FALSE(WriteFileSafely(folder_ / name, text)); }
    Outcome Scan(std::vector<std::string> words) {
        words.insert(words.begin(), WEFT_VERSIONSCAN);
        return Start(words, folder_.Path());
    }
    const std::string key_ = std::string("QuilVer") + "Label=";
    ScratchFolder folder_;
};

TEST_F(VersionScan, ListsTheProgramsOfAFolder) {
    using std::string_literals::operator""s;
    // The s suffix keeps the zero byte and the text after it; the label must end at that byte.
    Write("A.DLL", std::string(29'700, 'x') + key_ + "1.2(3)\0more"s);
    Write("b.exe", "nothing");
    Write("c.txt", key_ + "9");
    Write("d.so", key_ + std::string(300, '7'));
    // The literal is split because E is a hex digit and would join the escape before it.
    Write("program",
          "\x7F"
          "ELF" +
              key_ + "4");
    Write("quilver.h", "x \"" + key_ + "5.6\" y");
    ASSERT_FALSE(CreateFolder(folder_ / "sub"));
    Write("sub/e.dll", key_ + "5");
    // Leads back to the folder above: a recursive scan that followed it would list the same files
    // again.
    std::filesystem::create_directory_symlink(folder_.Path(), folder_ / "sub/around");
    std::filesystem::create_symlink("nowhere", folder_ / "e.so");

    const std::string here =
        "A.DLL 1.2(3)\nb.exe Unknown version\nd.so " + std::string(300, '7') + "\ne.so Unknown version\nprogram 4\n";
    EXPECT_EQ(Labels(Scan({}).output), here);
    EXPECT_EQ(Labels(Scan({"-r", "-d", folder_.Path()}).output), here + "e.dll 5\n");
    EXPECT_EQ(Labels(Scan({"-h"}).output), "quilver.h 5.6\n");
    EXPECT_EQ(Labels(Scan({"c.txt"}).output), "c.txt 9\n");
    EXPECT_NE(Scan({}).output.find("\n5 files found.  Completed on "), std::string::npos);
}

TEST_F(VersionScan, RefusesWhatMakesNoSense) {
    // An exit status of -1 arrives as its low eight bits, 255. Start gives a plain -1 when there
    // is no status, so that can't pass for a refusal.
    constexpr int kFault = 255;
    for (const std::vector<std::string>& words :
         std::vector<std::vector<std::string>>{{"-r", "-h"}, {"-d"}, {"-d", "none"}, {"none.exe"}, {"?"}, {":"}})
        EXPECT_EQ(Scan(words).status, kFault) << words[0];
    EXPECT_EQ(Scan({"--help"}).status, 0);
}

TEST_F(VersionScan, EveryModuleOfTheSystemTellsItsVersion) {
    const std::string folder(SplitPath(std::string_view(WEFT_VERSIONSCAN)).folder);
    for (const char* name : {"versionscan", "attrconvert", "libhost.so", "libtreestore.so", "libmapcompiler.so",
                             "libmapdriver.so", "libmapengine.so"})
        EXPECT_EQ(Labels(Scan({folder + name}).output), std::string(name) + " 8.2.0.4(178)\n");
}

}  // namespace
}  // namespace weft::test
