// What is on the disk when the power fails behind a successful run: a copy of the disk below a mounted file system is
// mounted in its turn.

#include "host/process.h"
#include "host/threads.h"
#include "tests/maprun/run_folder.h"

namespace weft::test {
namespace {

class PowerFailure : public RunFolder {
  protected:
    ~PowerFailure() override {
        for (const char* place : {"disk", "copy"}) RunCommand({"umount", "-q", Path(place)});
    }
    bool MakeDisk() const {
        for (const char* place : {"disk", "copy"}) EXPECT_FALSE(CreateFolder(Path(place)));
        const std::string image = Path("disk.img");
        std::string output;
        return File(image, FileMode::CreateNew).Truncate(64 * 1024 * 1024) &&
               RunCommand({"mkfs.ext4", "-q", image}, {.output = &output}) == 0 &&
               RunCommand({"mount", "-o", "loop,commit=1", image, Path("disk")}, {.output = &output}) == 0;
    }
    /// What the file holds once the power is back.
    std::string Left(const std::string& name) const {
        EXPECT_EQ(RunCommand({"cp", Path("disk.img"), Path("copy.img")}), 0);
        EXPECT_EQ(RunCommand({"mount", "-o", "loop", Path("copy.img"), Path("copy")}), 0);
        const std::string left = Read("copy/" + name);
        EXPECT_EQ(RunCommand({"umount", Path("copy")}), 0);
        return left;
    }
};

TEST_F(PowerFailure, CostsNothingThatWasToldAsDone) {
    if (!MakeDisk()) GTEST_SKIP() << "needs root and loop devices";
    const std::string copies = CompiledField("=Source"), counts = CompiledField("=GETANDSET(Source, \"08\", 1)");
    const struct {
        const std::string& map;
        const char* options;
        const char *source, *target;  ///< before; null: there is none
        const char *newSource, *newTarget;
    } cases[] = {
        {counts, "", "07", nullptr, "08", "07"},
        {copies, "-IE1 05", "07", nullptr, "07", "05"},
        {copies, "-OF1+", "07", "old", "07", "old07"},
        {copies, "-OF1+", "07", "", "07", "07"},
        {copies, "-IF1X", "07", nullptr, "(no file)", "07"},  // the next run may still find it as one that was taken
    };
    for (const auto& test : cases) {
        Write("disk/Main.qmc", test.map);
        Write("disk/Source.txt", test.source);
        RemoveFile(Path("disk/Target.txt"));
        if (test.target) Write("disk/Target.txt", test.target);
        ASSERT_EQ(RunCommand({"sync", "-f", Path("disk")}), 0);
        ASSERT_EQ(
            RunCommand({"sh", "-c", std::string(WEFT_LUMO) + " Main -R0 " + test.options}, {.folder = Path("disk")}),
            0);
        EXPECT_EQ(Left("Target.txt"), test.newTarget) << test.options;
        EXPECT_EQ(Left("Source.txt"), test.newSource) << test.options;
    }
}

/// It can be made again, so nobody waits for it: it may be missing, but an empty one would pass for no data.
TEST_F(PowerFailure, LeavesNoEmptyTarget) {
    if (!MakeDisk()) GTEST_SKIP() << "needs root and loop devices";
    Write("disk/Main.qmc", OrdersMap());
    Write("disk/Source.txt", Read("Source.txt"));
    ASSERT_EQ(RunCommand({"sync", "-f", Path("disk")}), 0);
    ASSERT_EQ(RunCommand({WEFT_LUMO, "Main", "-R0"}, {.folder = Path("disk")}), 0);
    for (int i = 0; i < 5; ++i) {
        const std::string left = Left("Target.txt");
        EXPECT_TRUE(left == "(no file)" || left == kInvoices) << i << ": " << left;
        Sleep(std::chrono::milliseconds(500));
    }
    EXPECT_EQ(Left("Target.txt"), kInvoices);
}

}  // namespace
}  // namespace weft::test
