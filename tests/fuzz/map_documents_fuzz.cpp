// Damaged XML documents of maps: an import refuses them or gives a map source that can be read.

#include <gtest/gtest.h>

#include "design/mapintake/mapintake.h"
#include "tests/fuzz/driver.h"
#include "tests/host/scratch_folder.h"
#include "tests/sourcestore/open_source.h"

namespace weft {
namespace {

TEST(Fuzz, MapDocuments) {
    const ScratchFolder folder;
    const std::string path = folder / "x.xml";
    EXPECT_EQ(ExportMap(File(path, FileMode::Create).Detach(), test::TradeSource("x.qms")), 1);
    const std::vector<fuzz::Bytes> seeds = {ReadBinaryFile(path).value(),
                                            ReadBinaryFile(WEFT_EXAMPLES "/orders/trade.xml").value()};
    size_t imported = 0;
    fuzz::Run(seeds, [&](ByteView data) {
        File(path, FileMode::Create).Write(data);
        const test::OpenSource source(ImportMap(path.c_str()));
        if (source == 0u) return;
        ++imported;
        if (GetMapCount(source) == 0) return;
        EXPECT_FALSE(source.Describe().empty());
    });
    EXPECT_GT(imported, seeds.size());
}

}  // namespace
}  // namespace weft
