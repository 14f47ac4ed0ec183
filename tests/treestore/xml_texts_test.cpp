// The XML texts of types that a schema backs.

#include "formats/xml_type_info.h"
#include "tests/treestore/open_tree.h"

namespace weft {
namespace {

using test::OpenTree;

TEST(XmlTexts, NamesAreGivenInTheWantedOrder) {
    OpenTree tree = OpenTree::Create("R");
    const uint16_t type = tree.Add("", "Order", kClassItem);
    // Write takes whether the order is big-endian, so the names are set in little-endian order
    // here. Reading them back in either order below shows that the order belongs to the call.
    const std::vector<uint8_t> names =
        XmlTypeInfo{u"order", u"urn:shop", u"Order", 7, XmlTypeInfo::kQualified}.Write(false);
    const auto size = static_cast<uint16_t>(names.size());
    // The names need XML attributes on the type first; even empty ones will do.
    EXPECT_EQ(__SetTypeXmlString(tree, type, kStringXmlFirst, names.data(), size), 0) << "no XML type yet";
    const StructXmlAttributes attributes{};
    ASSERT_TRUE(SetXmlAttributes(tree, type, &attributes));
    ASSERT_EQ(__SetTypeXmlString(tree, type, kStringXmlFirst, names.data(), size), 1);
    std::vector<uint8_t> read(names.size());
    for (const bool isBigEndian : {true, false}) {
        EXPECT_EQ(__GetTypeXmlString(tree, type, kStringXmlFirst, read.data(), size, isBigEndian), size);
        EXPECT_EQ(read, XmlTypeInfo::Read(names)->Write(isBigEndian));
    }
    // With room for 10 bytes the result is the negated full size, and the last byte within the
    // room is zero.
    EXPECT_EQ(__GetTypeXmlString(tree, type, kStringXmlFirst, read.data(), 10, 0), -size);
    EXPECT_EQ(read[9], 0);
    EXPECT_EQ(__GetTypeXmlString(tree, 99, kStringXmlFirst, read.data(), size, 0), 0);
}

}  // namespace
}  // namespace weft
