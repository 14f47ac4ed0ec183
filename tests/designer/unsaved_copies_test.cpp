// Whatever ends the designer: edits that were not saved are there at the next start.
#include "designer/model/source/unsaved_copies.h"

#include <QDir>
#include <QFileInfo>

#include "designer/model/source/maps.h"
#include "designer/model/source/stored_source.h"
#include "host/files.h"
#include "tests/designer/orders.h"

namespace weft::designer {
namespace {

/// Edits a source, ends as a crash does, and tells what is left for the next start.
std::optional<LeftCopy> LeftBy(const std::function<CMapEditDoc*(MapSources&)>& open) {
    QTemporaryDir aside;
    QString copy;
    {
        MapSources sources;
        UnsavedCopies& copies = UnsavedCopies::Of(sources);
        CMapEditDoc* const source = open(sources);
        EXPECT_TRUE(CreateNewMap(*source, "Unsaved"));
        const QString path = source->Source().Path();
        const auto file = source->HasFile() ? ReadTextFile(path.toStdString()) : std::nullopt;
        copies.Write();
        EXPECT_TRUE(source->IsChanged());
        const auto now = source->HasFile() ? ReadTextFile(path.toStdString()) : std::nullopt;
        EXPECT_EQ(now, file) << "the source itself is the person's";
        EXPECT_TRUE(UnsavedCopies::AllLeft().isEmpty()) << "its designer lives";
        copy = copies.CopyOf(*source);
        EXPECT_TRUE(QFile::copy(copy, aside.filePath("copy")));
    }
    EXPECT_FALSE(QFile::exists(copy)) << "closed in order";
    if (!QFile::copy(aside.filePath("copy"), copy)) return {};
    return LeftCopy{.source = copy.chopped(8), .copy = copy};
}

using Unsaved = OrdersTest;

TEST_F(Unsaved, EditsAreThereAtTheNextStart) {
    const QString path = source_->Source().Path();
    source_.reset();
    QString why;
    ASSERT_TRUE(LeftBy([&](MapSources& sources) { return sources.Open(path, &why); }));

    MapSources sources;
    UnsavedCopies& copies = UnsavedCopies::Of(sources);
    CMapEditDoc* const source = sources.Open(path, &why);
    const auto left = UnsavedCopies::LeftFor(path);
    ASSERT_TRUE(left);
    EXPECT_EQ(left->copy, path + ".unsaved");
    ASSERT_TRUE(copies.Take(*source, *left));
    EXPECT_NE(source->Source().Find("Unsaved"), MapNumber::None);
    EXPECT_TRUE(source->IsChanged());
    ASSERT_TRUE(source->Save());
    EXPECT_FALSE(QFile::exists(left->copy));
    EXPECT_FALSE(UnsavedCopies::LeftFor(path));
}

TEST_F(Unsaved, SourcesWithoutAFileHaveTheirCopiesBesideTheSettings) {
    const auto left = LeftBy([](MapSources& sources) { return sources.Create(); });
    ASSERT_TRUE(left);
    MapSources sources;
    CMapEditDoc* const source = sources.Create();
    ASSERT_TRUE(UnsavedCopies::Of(sources).Take(*source, *left));
    EXPECT_NE(source->Source().Find("Unsaved"), MapNumber::None);
    EXPECT_FALSE(source->HasFile());
}

}  // namespace
}  // namespace weft::designer
