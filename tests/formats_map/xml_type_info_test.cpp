#include "formats/xml_type_info.h"

#include <gtest/gtest.h>

namespace weft {
namespace {

TEST(XmlTypeInfo, IsReadInTheOrderInWhichItsLengthsAddUp) {
    const XmlTypeInfo ab{u"ab", u"", u"T", 0x01020304, XmlTypeInfo::kMixed};
    const std::vector<uint8_t> big = ab.Write(true);
    EXPECT_EQ(big, (std::vector<uint8_t>{0, 6, 0, 'a', 0, 'b', 0, 0, 0, 0, 0, 4, 0, 'T', 0, 0, 1, 2, 3, 4, 0, 8}));
    for (const XmlTypeInfo& info : {ab, XmlTypeInfo{}, XmlTypeInfo{u"", u"urn:a", u"", -7, XmlTypeInfo::kQualified}}) {
        for (const bool isBigEndian : {false, true}) {
            const std::vector<uint8_t> bytes = info.Write(isBigEndian);
            const std::optional<XmlTypeInfo> read = XmlTypeInfo::Read(bytes);
            ASSERT_TRUE(read);
            EXPECT_EQ(read->Write(false), info.Write(false));
            EXPECT_FALSE(XmlTypeInfo::Read(ByteView(bytes).first(bytes.size() - 1)));
        }
    }
    EXPECT_FALSE(XmlTypeInfo::Read({}));
}

}  // namespace
}  // namespace weft
