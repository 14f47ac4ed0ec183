// Damaged map-source files: an open refuses them or gives a source that can be asked, mended, edited and saved.

#include <gtest/gtest.h>

#include "tests/fuzz/driver.h"
#include "tests/host/scratch_folder.h"
#include "tests/sourcestore/open_source.h"

namespace weft {
namespace {

using test::OpenSource;

// Asks for records 1 to count, at most 50. The limit keeps damaged counts cheap and also lets the
// loop end: with a count of 65535 a uint16_t index would wrap to 0 and never pass it.
template <class Record, class Get>
void AskAll(Get&& get, uint16_t count) {
    for (uint16_t i = 1; i <= std::min<uint16_t>(count, 50); ++i) {
        Record record = {};
        // Texts are freed only for a record that was filled.
        if (get(i, &record)) FreeTexts(record);
    }
}

void AskEverything(const OpenSource& source, uint16_t map) {
    // Binds the source and the map, so that AskAll needs only an index and a record. It is generic
    // because each getter fills another record type.
    const auto ask = [&](auto get) {
        return [&source, map, get](uint16_t i, auto* to) { return get(source, map, i, to); };
    };
    AskAll<SourceCardEx>(ask(GetInputCardEx), GetInputCardCount(source, map));
    AskAll<SourceCardEx>(ask(GetOutputCardEx), GetOutputCardCount(source, map));
    AskAll<SourceRuleEx>(ask(GetRuleEx), GetRuleCount(source, map));
    AskAll<SourceRemarkEx>(ask(GetRemarkEx), GetRemarkCount(source, map));
    AskAll<SourceAuditEx>(ask(GetAuditEx), GetAuditCount(source, map));
    EXEOPTS options;
    // Writes back the options just read, so that odd values from a damaged file also pass through
    // the setter.
    if (GetExecOptions(source, map, &options)) SetExecOptions(source, map, &options);
    BlockFree(GetMapNameEx(source, map));
    BlockFree(GetReferenceFileEx(source, map));
}

// Results are ignored, since a damaged source may refuse any step. The additions come before the
// deletions, so that there is likely something to delete even in an empty map.
void Edit(const OpenSource& source, uint16_t map) {
    CopyMap(source, map, source, "Copy");
    source.AddInput(map, "Added");
    source.AddRule(map, "Added", "=1");
    source.AddAudit(map, "Added");
    DeleteInputCard(source, map, 1);
    DeleteRule(source, map, 1);
    DeleteAudit(source, map, 1);
    // The caller passes map 1 or 2, so this deletes the other one: 3 - 1 is 2 and 3 - 2 is 1.
    DeleteMap(source, static_cast<uint16_t>(3 - map));
    CreateMap(source, "New");
}

TEST(Fuzz, MapSources) {
    const ScratchFolder folder;
    const std::string path = folder / "source.qms", other = folder / "other.qms";
    std::vector<fuzz::Bytes> seeds;
    {
        const OpenSource source = test::TradeSource(path);
        InsertMap(source, "Far", "source.qms");
        ASSERT_EQ(SaveMapFile(source, "", kSourceInPlace), 1);
        seeds.push_back(ReadBinaryFile(path).value());
        for (uint8_t revision : {0, 2, 12}) {
            // Three copies of the saved file differ from it only in byte 13, which gives four
            // seeds.
            seeds.push_back(seeds[0]);
            seeds.back()[13] = revision;
        }
    }
    size_t opened = 0;
    fuzz::Run(seeds, [&](ByteView data) {
        {
            // The inner block closes the file before it is opened as a source.
            File file(path, FileMode::Create);
            file.Write(data);
        }
        const OpenSource source = OpenSource::Open(path, kSourceReadWrite);
        if (source == 0u) return;
        ++opened;
        // Maps 0 to 4 are asked for whether or not the source has them, so the getters also meet
        // numbers out of range.
        for (uint16_t map = 0; map < 5; ++map) AskEverything(source, map);
        if (data.size() % 2 == 0) CheckMapStructure(source);
        ExportMap(File(folder / "x.xml", FileMode::Create).Detach(), source);
        // Gives map 1 or 2: a size of 100 leaves 1 after % 3 and so picks map 2, while 99 and 101
        // pick map 1.
        Edit(source, static_cast<uint16_t>(1 + data.size() % 3 % 2));
        // An edited source may refuse to be saved, but what was saved must open again.
        if (SaveMapFile(source, other.c_str(), kSourceInPlace)) {
            EXPECT_NE(OpenSource::Open(other), 0u);
        }
    });
    // More opens than seeds show that damaged files got past the open too; otherwise the calls
    // above would hardly be tried.
    EXPECT_GT(opened, seeds.size());
}

}  // namespace
}  // namespace weft
