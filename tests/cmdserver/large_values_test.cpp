// Values of many megabytes go from file to file, while the program's memory stays small.

#include <sys/resource.h>

#include "host/process.h"
#include "tests/maprun/run_folder.h"

namespace weft::test {
namespace {

constexpr size_t kMegabyte = 1 << 20;

class LargeValues : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        for (const char* map : {"Rows", "Fields"})
            Start({WEFT_BUILDMAP, WEFT_BENCH "/large.qts", WEFT_BENCH "/large.xml", map, Folder().Path()});
    }
    static ScratchFolder& Folder() {
        static ScratchFolder folder;
        return folder;
    }
    static void Start(const std::vector<std::string>& command) {
        std::string output;
        EXPECT_EQ(RunCommand(command, {.folder = Folder().Path(), .output = &output}), 0) << output;
    }
    /// Piece by piece: what this process holds would count for those that it starts.
    static void Fill(File& file, std::string_view piece, size_t size) {
        std::string block;
        while (block.size() < kMegabyte) block += piece;
        for (; size > block.size(); size -= block.size()) file.Write(block.data(), block.size());
        // No character and no released one is cut.
        const size_t rest = size - size % piece.size();
        file.Write(block.data(), rest);
        file.Write(std::string(size - rest, 'x').data(), size - rest);
    }
    /// A text, and half as many other bytes behind their number.
    static void WriteRow(File& file, std::string_view text, size_t size) {
        file.Write("1|", 2);
        Fill(file, text, size);
        const std::string length = "|" + std::to_string(size / 2) + "|";
        file.Write(length.data(), length.size());
        Fill(file, {"\0|!\n\xFF", 5}, size / 2);
        file.Write("|end\n", 5);
    }
    static void RunsInLittleMemory(const std::string& map) {
        SCOPED_TRACE(map);
        Start({WEFT_LUMO, map + ".qmc", "-R0"});
        Start({"cmp", "rows.txt", "out.txt"});
#ifndef __SANITIZE_ADDRESS__
        constexpr long kMostKilobytes = 64 * 1024;  // a value alone is larger
        rusage usage{};
        getrusage(RUSAGE_CHILDREN, &usage);
        EXPECT_LT(usage.ru_maxrss, kMostKilobytes);
#endif
    }
};

TEST_F(LargeValues, GoFromFileToFileInPieces) {
    {
        File rows(Folder() / "rows.txt", FileMode::Create);
        WriteRow(rows, "Z\xC3\xBCrich; ", 40 * kMegabyte);
        WriteRow(rows, "Z\xC3\xBCrich!| is!!\xE2\x82\xAC a town!\n", 40 * kMegabyte);  // with release characters
        for (int i = 0; i < 5; ++i) WriteRow(rows, "one!|two, ", kMegabyte);
    }
    RunsInLittleMemory("Rows");
    RunsInLittleMemory("Fields");
}

}  // namespace
}  // namespace weft::test
