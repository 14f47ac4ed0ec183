// What designers are told of schemas and other XML files.

#include "xml/parse/xml_file.h"

#include <gtest/gtest.h>

#include "host/files.h"
#include "host/texts.h"
#include "tests/host/scratch_folder.h"

namespace weft::xml::test {
namespace {

// Writes an XML file, reads it back through XmlFile and checks the namespaces and attribute values
// it lists, and that a malformed or absent file gives a null pointer.
TEST(XmlFiles, TellTheirNamespaces) {
    const ScratchFolder folder;
    const auto tell = [&folder](std::string_view text) -> std::string {
        EXPECT_FALSE(WriteFileSafely(folder / "orders.xsd", text));
        const std::shared_ptr<const XmlFile> file = XmlFile::Read(folder / "orders.xsd");
        if (!file) return "none";
        std::string all;
        for (const XmlFile::Namespace& declared : file->Namespaces())
            all += ToUtf8(declared.prefix) + "=" + ToUtf8(declared.name) + " ";
        for (const std::u16string_view value : file->Values(u"import", u"namespace")) all += ToUtf8(value) + " ";
        return all;
    };
    // The default namespace is listed with an empty prefix, hence " =urn:own". The import declares
    // xs again with the same name, and that must not add a second entry; its own namespace value,
    // urn:b, follows the declarations.
    EXPECT_EQ(tell("<xs:schema xmlns:xs='urn:xs' xmlns='urn:own'><xs:import namespace='urn:b' xmlns:xs='urn:xs'/>"
                   "</xs:schema>"),
              "xs=urn:xs =urn:own urn:b ");
    EXPECT_EQ(tell("<a><b></a>"), "none");
    EXPECT_EQ(XmlFile::Read(folder / "gone.xsd"), nullptr);
}

}  // namespace
}  // namespace weft::xml::test
