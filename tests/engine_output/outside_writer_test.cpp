// Cards in a form of which the engine knows nothing: an exit gives the texts around each object.

#include "formats/calls/exit_param.h"
#include "formats/calls/service_table.h"
#include "tests/engine_output/mill.h"

namespace weft::test {
namespace {

/// Writes tags named after the types; "Id" is an attribute, and "<" a character to escape.
int32_t WriteTags(void*, uint16_t callType, const char*, const char*, EXITPARAM* parameters) {
    const uint16_t entry = callType == EXIT_CALL_XML ? *static_cast<const uint16_t*>(parameters->lpv) : uint16_t{0};
    if (entry < XML_EXIT_ITEM_DATA || entry > XML_EXIT_GROUP_END) return 0;
    ServiceTable& table = *parameters->lpInternal;
    XmlExitCallBlock& call = table.xml;
    char name[100];
    if (table.typeShortName(&table, call.wType, name, sizeof name) < 0) return 0;
    const auto put = [](char* place, uint32_t* length, const std::string& text) {
        text.copy(place, text.size());
        *length = static_cast<uint32_t>(text.size());
    };
    const bool isAttribute = std::string_view(name) == "Id";
    if (isAttribute) *call.lpdwTakenBack = 1;
    if (call.lpStart) put(call.lpStart, call.lpdwStartLength, isAttribute ? " Id='" : std::string("<") + name + ">");
    if (call.lpEnd) put(call.lpEnd, call.lpdwEndLength, isAttribute ? "'>" : std::string("</") + name + ">");
    if (entry != XML_EXIT_ITEM_DATA || !call.lpEscaped) return 1;
    std::string escaped;
    for (const char c : std::string_view(static_cast<const char*>(call.lpItem), *call.lpdwItemLength))
        c == '<' ? escaped += "&lt;" : escaped += c;
    if (escaped.size() != *call.lpdwItemLength) put(call.lpEscaped, call.lpdwEscapedLength, escaped);
    return 1;
}

/// Makes entries of lines.
void MakeMaps(Mill& mill) {
    for (const char* item : {"Word", "Id", "Name"}) mill.Text(item);
    mill.Row("Line", {{"Word"}});
    mill.Group("Lines", {{"Line", 0, 0}});
    mill.Group("Entry", {{"Id", 0, 1}, {"Name", 0, 1}});
    mill.Group("Document", {{"Entry", 0, 0}});
    for (const char* type : {"Id", "Entry", "Document", "Name"}) {
        StructTypeInfo info{};
        ASSERT_TRUE(GetTypeInfo(mill.tree, mill.tree.At(type), &info));
        info.wDocumentType = 2;
        ASSERT_TRUE(SetTypeInfo(mill.tree, mill.tree.At(type), &info));
    }
    mill.Map("Main", {{"Source", "Lines"}}, {{"Target", "Document"}}, {{"Entry:Target", "=Make(Line:Source)"}});
    mill.Map("Make", {{"Given", "Line"}}, {{"Made", "Entry"}},
             {{"Id:Made", "=Word:Given"}, {"Name:Made", "=\"\" + Word:Given"}});
}

TEST(OutsideWriter, TextsStandAroundObjectsAndInsideTags) {
    Mill mill;
    MakeMaps(mill);
    EXPECT_EQ(mill.Run({"a\n"}).code, kMapOutputInvalid) << "without an exit";
    mill.hook = WriteTags;
    EXPECT_EQ(mill.Run({"a\n<\n"}),
              "<Document><Entry Id='a'><Name>a</Name></Entry><Entry Id='&lt;'><Name>&lt;</Name></Entry></Document>");
}

TEST(OutsideWriter, HearsOfTheEndBehindTheRun) {
    static std::vector<uint16_t> entries;
    Mill mill;
    MakeMaps(mill);
    mill.hook = [](void* user, uint16_t callType, const char* command, const char* name, EXITPARAM* parameters) {
        entries.push_back(*static_cast<const uint16_t*>(parameters->lpv));
        const ServiceTable* table = parameters->lpInternal;
        if (entries.size() == 1) UnLoadQuilMap(reinterpret_cast<MapContext*>(table->dwMap), nullptr);
        return WriteTags(user, callType, command, name, parameters);
    };
    EXPECT_EQ(mill.Run({"a\n"}), "<Document><Entry Id='a'><Name>a</Name></Entry></Document>");
    const std::vector<uint16_t> expected = {XML_EXIT_GROUP_START,   XML_EXIT_GROUP_START,  XML_EXIT_ITEM_DATA,
                                            XML_EXIT_ITEM_DATA,     XML_EXIT_GROUP_END,    XML_EXIT_GROUP_END,
                                            XML_EXIT_FREE_INSTANCE, XML_EXIT_TERMINATE_MAP};
    EXPECT_EQ(entries, expected);
}

}  // namespace
}  // namespace weft::test
