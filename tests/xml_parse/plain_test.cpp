// Documents without schema and document type are read the short way: all that is told of them is the same as what the
// parser library tells.

#include <gtest/gtest.h>

#include <random>

#include "host/texts.h"
#include "tests/xml_parse/card.h"
#include "xml/parse/document_reader.h"

namespace weft::xml::test {
namespace {

// Reads the same document by two DocumentReaders, one with the default settings and one with
// readsPlainly off, and expects the same from both. Record writes the events down with names,
// values, prefixes and places, and Readers adds the messages and the code, so a difference in any
// of these fails. The documents come from a fixed list, right and wrong ones, from random damage
// to that list, and from very large or attribute-rich ones. The last test looks at how much of a
// large text is handed over.
constexpr ResultTexts kTexts{{"invalid", "memory"}, "warnings"};

/// Writes down everything, places included.
class Record : public DocumentEvents {
  public:
    std::string text;

    void StartDocument(uint32_t begin) override { text += std::to_string(begin) + "\n"; }
    void Declaration(std::span<const Attribute> attributes, Extent extent) override { Add("?", attributes, extent); }
    void DocumentType(Extent extent) override { Add("!", {}, extent); }
    void StartElement(const StartTag& tag, const TextRun& before) override {
        // The text before a tag comes with the tag and is written first, even when empty.
        Add(before);
        text += "<" + NameOf(tag.name);
        Add("", tag.attributes, tag.tag);
        text += " " + TextOf(tag.attributeArea);
        std::vector<Prefixes::Binding> bindings = prefixes->All();
        // The order in which a reader lists its prefixes is no part of the comparison, so they are
        // sorted.
        std::ranges::sort(bindings, {}, &Prefixes::Binding::prefix);
        // These two prefixes are fixed in XML and would say nothing about the document.
        for (const Prefixes::Binding& binding : bindings)
            if (binding.prefix != u"xml" && binding.prefix != u"xmlns")
                text += " " + ToUtf8(binding.prefix) + "=" + ToUtf8(binding.nameSpace);
        text += "\n";
    }
    void EndElement(Extent tag, const TextRun& before) override {
        Add(before);
        text += ">" + TextOf(tag) + "\n";
    }
    void EndDocument(uint32_t end) override { text += std::to_string(end) + "\n"; }
    bool PassesOver(uint8_t) override { return false; }

  private:
    static std::string TextOf(Extent extent) { return std::to_string(extent.begin) + "-" + std::to_string(extent.end); }
    static std::string NameOf(const Name& name) {
        return "{" + ToUtf8(name.nameSpace) + "}" + ToUtf8(name.prefix) + ":" + ToUtf8(name.local);
    }
    void Add(const char* kind, std::span<const Attribute> attributes, Extent extent) {
        text += kind + TextOf(extent);
        for (const Attribute& attribute : attributes)
            text += " " + NameOf(attribute.name) + "='" + ToUtf8(attribute.value) + "'" + TextOf(attribute.whole) +
                    "," + TextOf(attribute.valueExtent);
    }
    void Add(const TextRun& run) {
        // The brackets stand for empty text too. Its extent is left out, so readers may differ in
        // it.
        text += "[" + ToUtf8(run.text) + "]";
        if (!run.text.empty()) text += TextOf(run.extent);
    }
};

class Readers {
  public:
    // Both readers serve one document after another, so something left over from an earlier one
    // shows up here as well.
    void Compare(const std::string& document, bool isWhole = true) {
        EXPECT_EQ(Read(plain_, document, isWhole), Read(exact_, document, isWhole)) << document;
    }

  private:
    static std::string Read(DocumentReader& reader, const std::string& document, bool isWhole) {
        CardServices card(document);
        CardStream stream(card, 0);
        Reports reports(kTexts);
        Record record;
        reader.Read(stream, isWhole, record, reports);
        // What was told before a fault is compared as well: both must stop at the same event with
        // the same message.
        return record.text + reports.Text() + std::to_string(reports.Code());
    }

    // They differ in this one setting. Turning it off in both, or in neither, would compare a
    // reader with itself.
    DocumentReader plain_{{}}, exact_{{.readsPlainly = false}};
};

// Besides right documents there are faulty ones of many kinds: double attributes, unknown
// prefixes, forbidden characters, bad comments, wrong nesting. They matter as much, since the
// messages have to agree.
const char* const kDocuments[] = {
    "<a>text</a>",
    "<a x='1' y = \"2 > 1\" >t</a >\n",
    "<a/>",
    "<a ><b  x='1'/ >",
    "<a><b x='1'/>two<!-- c -->three<!----></a><!-- behind -->\n",
    "<a><!-- x -->1 &lt; 2 &#233;&#x1F600;<c/></a>",
    "<a>&lt;<b>&amp;</b>&gt;&quot;&apos;</a>",
    "<a><![CDATA[<b>]] ]]>x<![CDATA[]]></a>",
    "<a x='a&amp;b&#10;\t\r\n\"'/>",
    "<a>one\r\ntwo\rthree ]] > ]]]</a>",
    "\xEF\xBB\xBF<a>caf\xC3\xA9 \xF0\x9F\x98\x80</a>",
    "<?xml version='1.0' encoding=\"UTF-8\"?>\n<!-- c --><?p i?><a><?p in side?>x</a>",
    "<p:a xmlns:p='urn:p' xmlns='urn:d'><b p:c='1' c='2'/><b xmlns=''><p:d xmlns:p='urn:q'/></b><p:e/></p:a>",
    "<a xml:lang='de' xmlns:xml='http://www.w3.org/XML/1998/namespace'/>",
    "<a b='1' b='2'/>",
    "<a xmlns:p='u' xmlns:q='u' p:b='1' q:b='2'/>",
    "<a p:b='1'/>",
    "<p:a/>",
    "<a xmlns:p=''/>",
    "<a xmlns:xmlns='u'/>",
    "<a:b:c xmlns:a='u'/>",
    "<\xC3\xA4 \xC3\xB6='1'>x</\xC3\xA4>",
    "<a>]]></a>",
    "<a>&x;</a>",
    "<a>&#0;</a>",
    "<a>&#xD800;</a>",
    "<a>\x01</a>",
    "<a>\xFF</a>",
    "<a>\xEF\xBF\xBE</a>",
    "<a b=1/>",
    "<a b='<'/>",
    "<a b='1'c='2'/>",
    "<a><!-- -- --></a>",
    "<a></b>",
    "<a>",
    "<a/>text",
    "<a/><b/>",
    "<a/><!-- ",
    "<a><1/></a>",
    "<a><-/></a>",
    "<a i:schemaLocation='u x.xsd' xmlns:i='http://www.w3.org/2001/XMLSchema-instance'/>",
};

TEST(PlainDocuments, AreToldAsTheLibraryTellsThem) {
    Readers readers;
    for (const char* document : kDocuments) {
        readers.Compare(document);
        // As part of a card, where what follows the root, such as "text" in "<a/>text", need not
        // be an error.
        readers.Compare(document, false);
        // Within a root the same text can mean something else: an XML declaration is no longer at
        // the beginning, and two roots become two children.
        readers.Compare("<r>" + std::string(document) + "</r>");
    }
}

TEST(PlainDocuments, MayHaveManyAttributes) {
    constexpr int kMany = 100'000, kNameSpaces = 1'000;
    // p and q stand for the same namespace, so p:a7 and q:a7 are the same attribute although their
    // names look different.
    std::string few = "<r><e xmlns:p='u' xmlns:q='u'", many = "<r><e", bound = many, used;
    for (int i = 0; i < kMany; ++i) {
        const std::string number = std::to_string(i);
        if (i < 30) few += " p:a" + number + "='" + number + "'";
        many += " a" + number + "='" + number + "'";
        // The attributes without prefix go on to 100'000, those with a namespace of their own stop
        // at 1'000.
        if (i >= kNameSpaces) continue;
        bound += " xmlns:p" + number + "='u" + number + "'";
        used += " p" + number + ":a='" + number + "'";
    }
    Readers readers;
    // Of the names p:a0 to p:a29, q:a30 is new and q:a7 is a repetition, so the second ending has
    // to pass and the third has to fail in both readers.
    for (const char* last : {"", " q:a30='x'", " q:a7='x'"}) readers.Compare(few + last + "/></r>");
    // The same for a search among 100'000 names: a7 at the very end repeats one from the
    // beginning.
    for (const char* last : {"", " a7='x'"}) readers.Compare(many + last + "/></r>");
    // Each of these attributes has the local name a, but in a namespace of its own, so none is a
    // repetition.
    readers.Compare(bound + used + "/></r>");
}

TEST(PlainDocuments, StayTheSameWhenTheyAreDamaged) {
    constexpr int kRounds = 2'000;
    // The last two bytes form one letter but are put in singly, so broken UTF-8 comes up as well.
    constexpr std::string_view kPieces = "<>/='\"&;:![]-?x \r\n\t\xC3\xA9";
    // The fixed start value gives the same documents in each run, so a failure can be repeated.
    // The loop ends at the first one, whose document is printed.
    std::minstd_rand random(11);
    Readers readers;
    for (int i = 0; i < kRounds && !testing::Test::HasFailure(); ++i) {
        std::string document = "<r>";
        for (int n = 0; n < 3; ++n) document += kDocuments[random() % std::size(kDocuments)];
        document += "</r>";
        // None, one or two places are damaged, so some documents stay as they were put together.
        for (int n = random() % 3; n != 0; --n) {
            const size_t at = random() % document.size();
            // Half of the time one to three bytes are removed before one is put in, which replaces
            // instead of only adding.
            if (random() % 2 == 0) document.erase(at, 1 + random() % 3);
            document.insert(std::min(at, document.size()), 1, kPieces[random() % kPieces.size()]);
        }
        // One in four is read as part of a card.
        readers.Compare(document, random() % 4 != 0);
    }
}

/// Texts and tags that lie across the blocks in which a card is read.
TEST(PlainDocuments, MayBeLarge) {
    std::string document = "<r>";
    // The lengths change from 0 to 96, so references, line breaks of two characters and tags fall
    // on ever different places within a block.
    for (int i = 0; document.size() < 1'500'000; ++i)
        document += "<e a='" + std::to_string(i) + "'>" + std::string(i % 97, 'x') + "&amp;\r\n</e><!-- -->";
    document += "<long>" + std::string(700'000, 'y') + "</long></r>\n";
    Readers().Compare(document);
    // A comment behind a large text: what follows it still belongs to the same text.
    Readers().Compare("<r>" + std::string(5 * kLargeText, 'x') + "<!-- -->behind</r>");
}

/// Their bytes are in the card.
TEST(PlainDocuments, KeepOnlyTheBeginningOfLargeTexts) {
    struct Texts : Record {
        void EndElement(Extent, const TextRun& before) override {
            // The sizes are those of the text in memory; "+" marks one of which the rest has to be
            // fetched from the card.
            sizes += std::to_string(before.text.size()) + (before.place == TextRun::Place::Card ? "+ " : " ");
            // The extent covers the full text even where only its beginning was handed over.
            size = before.extent.Length();
        }
        std::string sizes;
        size_t size = 0;
    };
    const std::string large(5 * kLargeText, 'x');
    for (const bool readsPlainly : {true, false}) {
        DocumentReader reader({.readsPlainly = readsPlainly});
        const auto read = [&](const std::string& text) {
            CardServices card("<r>" + text + "</r>");
            CardStream stream(card, 0);
            Reports reports(kTexts);
            Texts texts;
            reader.Read(stream, true, texts, reports);
            EXPECT_EQ(reports.Code(), kValid);
            EXPECT_EQ(texts.size, text.size());
            return texts.sizes;
        };
        const std::string sizes = read(large), whole = std::to_string(large.size());
        // stoul stops at the "+", so this is the length of the kept beginning: at most twice
        // kLargeText, out of five times as much.
        EXPECT_LT(std::stoul(sizes), 2 * kLargeText + 1) << sizes;
        EXPECT_EQ(sizes.back(), ' ');
        EXPECT_NE(sizes.find('+'), sizes.npos);
        // The text differs from its bytes, as &amp; is one character, so it could not be taken
        // from the card and has to be complete.
        EXPECT_EQ(read(large + "&amp;"), std::to_string(large.size() + 1) + " ");
        // The letter has two bytes but counts as one, hence twice the size and 1.
        EXPECT_EQ(read(large + "\xC3\xA9" + large), std::to_string(2 * large.size() + 1) + " ");
        EXPECT_EQ(read(large + "<!-- -->"), whole + " ");
        // A lone carriage return is read as a line feed, so here too the bytes are not the text.
        EXPECT_EQ(read("\r" + large), std::to_string(large.size() + 1) + " ");
        // Blanks at the beginning do not let the text be cut: it comes whole, although it is
        // longer than the limit above.
        EXPECT_EQ(read(std::string(2 * kLargeText, ' ') + "x"), std::to_string(2 * kLargeText + 1) + " ");

        // Each piece is looked at once, however many there are.
        std::string pieces;
        for (int i = 0; i < 200'000; ++i) pieces += "&lt;b&gt;";
        // A piece has 9 bytes but 3 characters, "<b>", so 200'000 of them add 600'000.
        EXPECT_EQ(read(large + pieces), std::to_string(large.size() + 600'000) + " ");
    }
}

}  // namespace
}  // namespace weft::xml::test
