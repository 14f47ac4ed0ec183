#include <gtest/gtest.h>

#include "formats/service_table.h"
#include "tests/engine_input/tree.h"

namespace weft::engine::test {
namespace {

/// Types of the tree below, as the parser knows them.
uint16_t documentType, nameType, sizeType;

/// "<name|size>": an exit that hands over two items of a document.
int32_t Parse(void*, uint16_t callType, const char*, const char*, EXITPARAM* parameters) {
    EXPECT_EQ(callType, EXIT_CALL_XML);
    ServiceTable* services = parameters->lpInternal;
    const std::string data(static_cast<const char*>(parameters->lpDataToApp));
    const auto bar = static_cast<uint32_t>(data.find('|')), end = static_cast<uint32_t>(data.find('>'));
    if (data[0] != '<') {
        parameters->nReturn = -1;
        return 0;
    }
    EXPECT_TRUE(services->beginObject(services, documentType, 0, 0));
    EXPECT_FALSE(services->canAdd(services, documentType));
    services->beginObject(services, nameType, 1, 0);
    services->itemData(services, "Ann", 1, 3, 0, bar - 4);
    services->endObject(services, nameType, bar - 1, 1);
    EXPECT_FALSE(services->canAdd(services, nameType));
    services->addItem(services, sizeType, data.data() + bar + 1, bar + 1, end - bar - 1);
    services->endObject(services, documentType, end + 1, 1);
    return 1;
}

TEST(OutsideParser, HandsOverObjects) {
    Tree tree;
    nameType = tree.Item("Name", {.min = 1});
    sizeType = tree.Number("Size", {.min = 1});
    documentType = tree.Plain("Document", {{nameType}, {sizeType}});
    tree.Map().types[documentType].documentType = 2;
    EXPECT_EQ(tree.Read(documentType, "<Ann|12>").code, kMapInputInvalid);  // nobody can read it
    tree.hook = Parse;
    EXPECT_EQ(tree.Read(documentType, "<Ann|12>").objects, "2 Name 1+3, 2 Size 5+2, 1 Document 0+8");
    EXPECT_EQ(tree.Read(documentType, "<A&nn;|x>").objects, "2 Name 1+5=Ann, 2 Size 7+1!2, 1 Document 0+9");
    EXPECT_EQ(tree.Read(documentType, "no document").code, kMapInputInvalid);
}

}  // namespace
}  // namespace weft::engine::test
