// XML documents of cards, and the tags in which attributes are looked for again.
#include <gtest/gtest.h>

#include "tests/fuzz/driver.h"
#include "tests/xml_parse/card.h"
#include "xml/parse/document_reader.h"
#include "xml/parse/schema_text.h"
#include "xml/parse/tag_places.h"

namespace weft {
namespace {

fuzz::Bytes Seed(std::string_view text) {
    return fuzz::Bytes(text.begin(), text.end());
}

/// Every place lies in the card, behind the one before.
class PlacesInCard : public xml::DocumentEvents {
  public:
    // The size is that of the whole card, so places are measured from its start and an extent may
    // end at size_ itself.
    explicit PlacesInCard(size_t size) : size_(size) {}

    // A single offset is checked as an empty extent, so one check serves both points and ranges.
    void StartDocument(uint32_t begin) override { Check({begin, begin}); }
    void Declaration(std::span<const xml::Attribute> attributes, xml::Extent extent) override {
        for (const xml::Attribute& attribute : attributes) Check(attribute.whole);
        Check(extent);
    }
    void DocumentType(xml::Extent extent) override { Check(extent); }
    void StartElement(const xml::StartTag& tag, const xml::TextRun& before) override {
        Check(before.extent);
        Check(tag.tag);
        for (const xml::Attribute& attribute : tag.attributes) Check(attribute.valueExtent);
        ++depth_;
    }
    void EndElement(xml::Extent tag, const xml::TextRun& before) override {
        Check(before.extent);
        Check(tag);
        // The depth is compared before it is lowered: with one element open 1 > 0 passes and
        // leaves 0, while an end without a start compares 0 and fails.
        ASSERT_GT(depth_--, 0);
    }
    void EndDocument(uint32_t end) override {
        Check({end, end});
        ASSERT_EQ(depth_, 0);
    }
    bool PassesOver(uint8_t) override { return false; }

  private:
    // An assertion that fails here leaves only Check, so the caller goes on with its other places.
    // As begin may not pass end and end may not pass size_, both lie within the card.
    void Check(xml::Extent extent) {
        ASSERT_LE(extent.begin, extent.end);
        ASSERT_LE(extent.end, size_);
    }
    const size_t size_;
    int depth_ = 0;
};

TEST(Fuzz, DocumentsHaveTheirPartsInTheCard) {
    static constexpr xml::ResultTexts kTexts{{"invalid", "memory"}, "warnings"};
    // One reader serves all inputs, so whatever a broken document leaves in it meets the next one.
    xml::DocumentReader reader({.verification = xml::Verification::WellFormed});
    // The entity's value holds an element and text, so &e; yields parts whose text does not stand
    // where the reference does; their extents must still fit the card.
    fuzz::Run({Seed("<?xml version='1.0' encoding='UTF-8'?><!DOCTYPE a [<!ENTITY e '<b/>t'>]><a x='1&lt;'>t&e;<b "
                    "y=\"2\"/></a>"),
               Seed("<a xmlns:p='urn:p'><p:b/><!-- c --><![CDATA[x]]>&#233;</a>more")},
              [&](ByteView data) {
                  xml::test::CardServices card(std::string(data.begin(), data.end()));
                  xml::CardStream stream(card, 0);
                  xml::Reports reports(kTexts);
                  PlacesInCard places(data.size());
                  // The parity of the size picks the flag, so inputs of even and odd length try
                  // both values without using up a byte of data. The outcome is not looked at,
                  // since most mutated inputs are no proper XML.
                  reader.Read(stream, data.size() % 2 == 0, places, reports);
              });
}

TEST(Fuzz, TagsAndSchemasAreReadInBounds) {
    // The seeds put '>' and ']>' inside quotes, where a plain search for the end of a tag or
    // document type would stop too early.
    fuzz::Run({Seed("<a x='1' y = \"2 > 1\" z>"), Seed("<!-- --><!DOCTYPE a [<!ENTITY b ']>'>]><?x y?>"),
               Seed("<s:simpleContent><s:restriction base='a'/><s:restriction></s:restriction></s:simpleContent>"),
               Seed("<s:pattern value='[-][^-]\\[-]'/>")},
              [](ByteView data) {
                  std::string text(data.begin(), data.end());
                  std::vector<xml::AttributePlace> places;
                  xml::FindAttributes(text, places);
                  for (const xml::AttributePlace& place : places) ASSERT_LE(place.whole.end, text.size());
                  ASSERT_LE(xml::FindDocumentType(text).end, text.size());
                  // No result is checked; the call only has to come back. It stands last, so the
                  // places above are compared with the text they were found in.
                  xml::MendSchema(text);
              });
}

}  // namespace
}  // namespace weft
