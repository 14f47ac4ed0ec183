// What an element takes along from around it when it leaves its document.

#include "engine/workspace/outer_declarations.h"

#include <gtest/gtest.h>

namespace weft::engine {
namespace {

TEST(OuterDeclarations, GoWithTheElementsThatUseThem) {
    struct Case {
        const char *document, *element, *alone;
    };
    for (const Case& one : {
             Case{"<a xmlns='urn:a' xmlns:p='urn:p' xmlns:q='urn:q'><x p:i='1'><q:y/></x></a>", "<x p:i='1'><q:y/></x>",
                  "<x xmlns='urn:a' xmlns:p='urn:p' xmlns:q='urn:q' p:i='1'><q:y/></x>"},
             {"<p:a xmlns='urn:a' xmlns:p='urn:p' xmlns:q='urn:q'><p:x>1</p:x></p:a>", "<p:x>1</p:x>",
              "<p:x xmlns:p='urn:p'>1</p:x>"},
             {"<a xmlns='urn:a'><x xmlns = \"urn:x\">></x></a>", "<x xmlns = \"urn:x\">></x>",
              "<x xmlns = \"urn:x\">></x>"},
             // The nearest one counts, and none is one, too.
             {"<a xmlns='urn:a' xmlns:p='1'><b xmlns:p='2' c='>'><b><x i='p:n'/></b></b></a>", "<x i='p:n'/>",
              "<x xmlns:p='2' xmlns='urn:a' i='p:n'/>"},
             {"<a xmlns='urn:a'><b xmlns=''><x/></b></a>", "<x/>", "<x/>"},
             // Those of elements that have ended, and what only looks like markup, mean nothing.
             {"<a><b xmlns='1'><c xmlns='2'/><c/></b><b xmlns='3'>4</b><x/></a>", "<x/>", "<x/>"},
             {"<?p <q xmlns='1'>?><!DOCTYPE a [<!-- it's <b> --><!ENTITY e '<b xmlns=\"2\">'>]><a xmlns='3'><!-- </a> "
              "-->"
              "<![CDATA[</a>]]]><x/></a>",
              "<x/>", "<x xmlns='3'/>"},
             {"<a xmlns='1'><x/><b c='", "<x/>", "<x xmlns='1'/>"},
         }) {
        std::string bytes = one.document;
        const auto size = static_cast<uint32_t>(bytes.size());
        const auto begin = static_cast<uint32_t>(bytes.rfind(one.element));
        bytes.resize(size + CardData::kBehind);
        CardData data;
        data.Lend(bytes.data(), size);
        EXPECT_EQ(OuterDeclarations(data, size).AddedTo(one.element, begin), one.alone) << one.document;
    }
}

}  // namespace
}  // namespace weft::engine
