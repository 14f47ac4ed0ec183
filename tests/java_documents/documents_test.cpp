// Cards whose data an object of Java tells and hears as the parts of documents; see tests/java/classes/told.

#include <gtest/gtest.h>

#include "formats/run_codes.h"
#include "java/calls/java_machine.h"
#include "platform/api.h"
#include "tests/schemahandler/workplace.h"
#include "tests/support/checked_java.h"

namespace weft::test {
namespace {

constexpr const char* kSchema =
    "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'><xs:element name='root'><xs:complexType><xs:sequence>"
    "<xs:element name='customer' type='xs:string'/><xs:element name='note' type='xs:string' minOccurs='0'/>"
    "</xs:sequence><xs:attribute name='id' use='required'/></xs:complexType></xs:element></xs:schema>";

// Runs while the program's static objects are set up, so the variable stands before the first
// fixture calls qpiInitAPI. The comma drops what SetVariable returns and leaves true for the
// constant.
[[maybe_unused]] const bool hasHome = (SetVariable("VRX_HOME", WEFT_CASES_HOME), true);

class JavaDocuments : public testing::Test {
  protected:
    // Each test gets a fixture of its own, so init and term come in pairs. place is built before
    // this body and destroyed after the destructor's body, so it outlives the API.
    JavaDocuments() { EXPECT_EQ(qpiInitAPI(nullptr), 0); }
    ~JavaDocuments() override { EXPECT_EQ(qpiTermAPI(), 0); }
    void SetUp() override { place.MakeMap(kSchema); }

    // A null told leaves the input to the file Source, and a null listener leaves the output to
    // the file Target. The text that comes back begins with the status of the map; with a
    // listener, what it heard follows in braces.
    std::string Run(const char* told, const char* listener) const {
        const JavaEntry entry = EnterJava();
        JavaFrame java(entry.env, entry.findClass);
        return java.CallStatic<std::string>(
            java.Class("told/Orders"), "run",
            "(Ljava/lang/String;Ljava/lang/String;Ljava/lang/String;)Ljava/lang/String;", place.Path("Copying.qmc"),
            told, listener);
    }

    Workplace place;
};

TEST_F(JavaDocuments, AreToldAndHeard) {
    const char* const kDocument = "root @id=7 customer=Zoë&Sons note=😀 /";
    EXPECT_EQ(Run(kDocument, nullptr), "0 -1-1");
    EXPECT_EQ(ReadTextFile(place.Path("Target")),
              "<root id=\"7\">\r\n<customer>Zoë&amp;Sons</customer>\r\n<note>😀</note>\r\n</root>\r\n");
    EXPECT_EQ(Run(kDocument, ""), std::string("0 -1-1 {") + kDocument + " }");
    // price is not in the schema: it is dropped without a failure, and the rest is heard.
    EXPECT_EQ(Run("root @id=7 price=3 customer=Ann /", ""), "0 -1-1 {root @id=7 customer=Ann / }");
}

/// Java cannot say what is an attribute.
TEST_F(JavaDocuments, HaveAttributesWhereElementsMayHaveAnyName) {
    std::string schema = kSchema;
    // The wildcard comes last in the sequence, so size, which the schema does not declare, may
    // follow customer. It is written as an element and not as an attribute.
    schema.insert(schema.find("</xs:sequence>"), "<xs:any processContents='lax' minOccurs='0' maxOccurs='9'/>");
    place.MakeMap(schema);
    EXPECT_EQ(Run("root @id=7 customer=Ann size=3 /", nullptr), "0 -1-1");
    EXPECT_EQ(ReadTextFile(place.Path("Target")),
              "<root id=\"7\">\r\n<customer>Ann</customer>\r\n<size>3</size></root>\r\n");
}

TEST_F(JavaDocuments, FailWithTheirHandlers) {
    EXPECT_EQ(Run("root @id=7 throw", nullptr), std::to_string(kMapInputInvalid) + " ");
    const std::string document = "<root id='7'><customer>Ann</customer></root>";
    ASSERT_FALSE(WriteFileSafely(place.Path("Source"), document));
    EXPECT_EQ(Run(nullptr, ""), "0 {root @id=7 customer=Ann / }");
    // A deaf listener fails the opening of the output, so the text stops behind the open brace
    // that the run above closes.
    EXPECT_EQ(Run(nullptr, "deaf"), std::to_string(kMapOpenOutputFailed) + " {");
}

/// They have no way to tell declarations from attributes.
TEST_F(JavaDocuments, AreHeardWithoutTheirNamespaces) {
    std::string schema = kSchema;
    // The first match is the end of the schema's own start tag, so the new attributes land inside
    // that tag.
    schema.insert(schema.find("><xs:element"), " targetNamespace='urn:s' xmlns='urn:s'");
    place.MakeMap(schema, "urn:s&s urn:t&t");
    const std::string document = "<s:root xmlns:s='urn:s' id='7'><customer>Ann</customer></s:root>";
    ASSERT_FALSE(WriteFileSafely(place.Path("Source"), document));
    EXPECT_EQ(Run(nullptr, ""), "0 {root @id=7 customer=Ann / }");
}

/// An adapter in Java does the same by itself.
TEST_F(JavaDocuments, LieWithAdapters) {
    EXITPARAM parameters{};
    std::string command = "'" + place.Path("Copying.qmc") + "' -IASTORE1 'root @id=7 customer=Ann /' -OASTORE1 x";
    parameters.dwSize = EXITPARAM_SIZE;
    parameters.lpDataToApp = command.data();
    // The length counts the terminating zero as well. command has to live until RunMap returns, as
    // the parameters only point to it.
    parameters.dwToLen = static_cast<uint32_t>(command.size() + 1);
    RunMap(&parameters);
    BlockFree(parameters.lpDataFromApp);
    EXPECT_EQ(parameters.nReturn, 0);
    const JavaEntry entry = EnterJava();
    JavaFrame java(entry.env, entry.findClass);
    EXPECT_EQ(java.CallStatic<std::string>(java.Class("told/store/MAdapterImpl"), "takeKept", "()Ljava/lang/String;"),
              "{root @id=7 customer=Ann / }");
}

}  // namespace
}  // namespace weft::test
