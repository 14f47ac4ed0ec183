#include "formats/resource_names.h"

#include <gtest/gtest.h>

#include "host/files.h"

using namespace weft;

TEST(ResourceNames, StandForTheirValues) {
    const std::string path = testing::TempDir() + "names.txt";
    ASSERT_FALSE(WriteFileSafely(path, "# places\r\nIN = /data/in\r\n\r\nno value\nBoth=%IN%=x\nIN=/new\nLast=1"));
    const auto names = ResourceNames::Load(path);
    ASSERT_TRUE(names);
    const std::pair<const char*, std::optional<std::string>> cases[] = {
        {"%in%/a.txt", "/new/a.txt"}, {"%Both%%LAST%", "%IN%=x1"}, {"100%in%", "100/new"}, {"%x%IN%", "%x/new"},
        {"%unknown%", std::nullopt},  {"50%", std::nullopt},       {"", std::nullopt},
    };
    for (const auto& [text, resolved] : cases) EXPECT_EQ(names->Resolve(text), resolved) << text;

    ASSERT_FALSE(RemoveFile(path));
    EXPECT_FALSE(names->Refresh(path));
    EXPECT_EQ(names->Resolve("%IN%"), "/new");
    EXPECT_EQ(names->Resolve("%IN% %in%", "%data%%in%"), std::nullopt);
    EXPECT_FALSE(ResourceNames::Load(path));
}
