// XML schemas open as type trees.

#include "host/files.h"
#include "tests/support/checked_java.h"
#include "tests/treestore/open_tree.h"

namespace weft {
namespace {

using test::OpenTree;

constexpr char kOrder[] = R"(<xs:schema xmlns:xs="http://www.w3.org/2001/XMLSchema" targetNamespace="urn:shop"
    xmlns="urn:shop" elementFormDefault="qualified">
  <xs:element name="order">
    <xs:complexType>
      <xs:sequence>
        <xs:element name="id" type="xs:integer"/>
        <xs:element name="ship-date" type="xs:date" minOccurs="0"/>
        <xs:choice>
          <xs:element name="cash" type="xs:decimal"/>
          <xs:element name="card" type="Card"/>
        </xs:choice>
        <xs:element name="part" type="Part" minOccurs="0" maxOccurs="unbounded"/>
      </xs:sequence>
      <xs:attribute name="id" type="xs:string" use="required"/>
    </xs:complexType>
  </xs:element>
  <xs:complexType name="Card">
    <xs:simpleContent><xs:extension base="xs:string"><xs:attribute name="until"/></xs:extension></xs:simpleContent>
  </xs:complexType>
  <xs:complexType name="Part">
    <xs:sequence><xs:element name="part" type="Part" minOccurs="0" maxOccurs="unbounded"/></xs:sequence>
  </xs:complexType>
</xs:schema>)";

TEST(SchemaTrees, AreMadeAndKept) {
    const ScratchFolder folder;
    const std::string schema = folder / "order.xsd";
    ASSERT_FALSE(WriteFileSafely(schema, std::string_view(kOrder)));
    const OpenTree tree = OpenTree::Open(schema);
    ASSERT_NE(tree, 0u);
    EXPECT_EQ(tree.Describe(), "");
}

}  // namespace
}  // namespace weft
