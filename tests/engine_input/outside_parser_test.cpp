/*
 * Lets an exit hook take part in reading a card, in two roles. In the first test the hook parses
 * the data itself and reports the document and its items through the service table. In the second
 * the reader finds the items and the hook confirms or refuses them. Neither hook captures
 * anything, so what test and hook share lives in namespace variables or in a static string.
 */
#include <gtest/gtest.h>

#include "formats/calls/service_table.h"
#include "tests/engine_input/tree.h"

namespace weft::engine::test {
namespace {

/// Types of the tree below, as the parser knows them.
uint16_t documentType, nameType, sizeType;

/// "<name|size>": an exit that hands over two items of a document.
int32_t Parse(void*, uint16_t callType, const char*, const char*, EXITPARAM* parameters) {
    EXPECT_EQ(callType, EXIT_CALL_XML);
    ServiceTable* services = parameters->lpInternal;
    std::string data(100, '\0');
    data.resize(static_cast<size_t>(services->read(services, data.data(), 100)));
    // For "<Ann|12>" bar is 4 and end is 7. Without a '<' in front, the hook returns before either
    // number is used.
    const auto bar = static_cast<uint32_t>(data.find('|')), end = static_cast<uint32_t>(data.find('>'));
    if (data[0] != '<') {
        parameters->nReturn = -1;
        return 0;
    }
    EXPECT_TRUE(services->beginObject(services, documentType, 0, 0));
    EXPECT_FALSE(services->canAdd(services, documentType));
    services->beginObject(services, nameType, 1, 0);
    // The last argument is how many bytes the text in the data is longer than the three of the
    // value: 0 for "Ann", 2 for "A&nn;", where bar is 6. In the second case the object keeps its
    // own value, shown as "=Ann".
    services->itemData(services, "Ann", 1, 3, 0, bar - 4);
    services->endObject(services, nameType, bar - 1, 1);
    EXPECT_FALSE(services->canAdd(services, nameType));
    services->addItem(services, sizeType, data.data() + bar + 1, bar + 1, end - bar - 1);
    services->endObject(services, documentType, end + 1, 1);
    return 1;
}

TEST(OutsideParser, HandsOverObjects) {
    Tree tree;
    const TypeId name = tree.Item("Name", {.min = 1}), size = tree.Number("Size", {.min = 1});
    const TypeId document = tree.Plain("Document", {{name}, {size}});
    nameType = static_cast<uint16_t>(name);
    sizeType = static_cast<uint16_t>(size);
    documentType = static_cast<uint16_t>(document);
    // This marks the type as one for the hook: the same bytes are invalid until a hook is set.
    tree.Map().types[document].documentType = 2;
    EXPECT_EQ(tree.Read(document, "<Ann|12>").code, kMapInputInvalid);  // nobody can read it
    tree.hook = Parse;
    EXPECT_EQ(tree.Read(document, "<Ann|12>").objects, "2 Name 1+3, 2 Size 5+2, 1 Document 0+8");
    EXPECT_EQ(tree.Read(document, "<A&nn;|x>").objects, "2 Name 1+5=Ann, 2 Size 7+1!2, 1 Document 0+9");
    EXPECT_EQ(tree.Read(document, "no document").code, kMapInputInvalid);
}

TEST(OutsideParser, ConfirmsWhatTheCardWantsVerified) {
    // Static, so that the lambda can use it without a capture.
    static std::string asked;
    const uint8_t kNever = 0, kAlways = 1, kOnFailure = 2, kOnSuccess = 3, kWellFormed = 4;
    Tree tree;
    // "long" has four bytes and exceeds the maximum of 3, so it carries fault 14 whatever the hook
    // answers.
    const TypeId name = tree.Item("Name", {.max = 3}), list = tree.Delimited("List", ",", {{name, 1, 0}});
    tree.Map().types[name].documentType = 1;
    tree.hook = [](void*, uint16_t callType, const char*, const char*, EXITPARAM* parameters) -> int32_t {
        EXPECT_EQ(callType, EXIT_CALL_XML);
        EXPECT_EQ(*static_cast<const uint16_t*>(parameters->lpv), XML_EXIT_VALIDATE_OUTSIDE);
        const std::string data(static_cast<const char*>(parameters->lpDataToApp));
        asked += data + " ";
        parameters->nReturn = data == "b" ? -1 : 0;
        return 1;
    };
    for (const auto& [verification, expected, isRefused] : {std::tuple(kNever, "", false),
                                                            {kAlways, "a b long ", true},
                                                            {kOnFailure, "long ", false},
                                                            {kOnSuccess, "a b ", true},
                                                            {kWellFormed, "", false}}) {
        asked.clear();
        tree.Map().cards[0].verification = verification;
        // "b" can be refused only where the hook is asked about it, which is not so for kNever,
        // kOnFailure and kWellFormed.
        const std::string b = isRefused ? "2 Name 2+1!8" : "2 Name 2+1";
        EXPECT_EQ(tree.Read(list, "a,b,long").objects, "2 Name 0+1, " + b + ", 2 Name 4+4!14, 1 List 0+8");
        EXPECT_EQ(asked, expected) << static_cast<int>(verification);
    }
    // Now the list goes to the hook too. "a,b" passes as a whole and just its item is refused,
    // while the list "b" is itself the refused text.
    tree.Map().types[list].documentType = 1;
    tree.Map().cards[0].verification = kOnSuccess;
    EXPECT_EQ(tree.Read(list, "a,b").code, kMapInContainsErrWarn);
    EXPECT_EQ(tree.Read(list, "b").code, kMapInputInvalid) << "the whole card is refused";
}

}  // namespace
}  // namespace weft::engine::test
