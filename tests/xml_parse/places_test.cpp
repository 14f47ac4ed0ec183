// Events of documents, with what lies at the places that they name.

#include <gtest/gtest.h>

#include "host/files.h"
#include "host/paths.h"
#include "host/texts.h"
#include "tests/host/scratch_folder.h"
#include "tests/xml_parse/card.h"
#include "xml/parse/document_reader.h"

namespace weft::xml::test {
namespace {

// Reads small documents through DocumentReader and compares what it tells with one expected line
// of text. A document goes into a CardServices, a CardStream leads over its bytes from a start
// place, and the reader calls a DocumentEvents object while faults gather in Reports. Writer turns
// these calls into the line and looks the places up in the card's bytes, so a wrong place shows as
// wrong text. The Read helpers return that line, or the result code as text when the document is
// refused: "-1" below means refusal. Tests with schemas or DTDs first fill a Folder and give a map
// path in it as mapPath.
constexpr ResultTexts kTexts{{"invalid", "memory"}, "warnings"};

/// <name attribute=value@bytes ...> ... text@bytes ... </name>; bytes stand only where they differ from the value.
class Writer : public DocumentEvents {
  public:
    explicit Writer(const CardServices& card) : card_(card) {}

    std::string text;

    // The begin is only kept here. EndDocument writes it together with the end, so both stand at
    // the end of the line.
    void StartDocument(uint32_t begin) override { begin_ = begin; }
    // Attributes come first, then the bytes of the whole declaration: "? version=1.0
    // encoding=UTF-8@<?xml ...?> ".
    void Declaration(std::span<const Attribute> attributes, Extent extent) override {
        text += "?";
        Add(attributes);
        text += "@" + Bytes(extent) + " ";
    }
    void DocumentType(Extent extent) override { text += "!@" + Bytes(extent) + " "; }
    // Text is not told by itself but comes with the next tag, so it has to be written before the
    // tag to keep the order of the document.
    void StartElement(const StartTag& tag, const TextRun& before) override {
        Add(before);
        text += "<" + ToUtf8(tag.name.local);
        // The prefix is not written, only what it stands for: <p:a xmlns:p='urn:p'> becomes
        // <a{urn:p} p=urn:p>.
        if (!tag.name.nameSpace.empty()) text += "{" + ToUtf8(tag.name.nameSpace) + "}";
        Add(tag.attributes);
        text += ">";
        // A tag that comes out of an entity has no bytes of its own in the card, so its extent is
        // empty.
        if (Bytes(tag.tag).empty()) text += "(in entity)";
    }
    void EndElement(Extent tag, const TextRun& before) override {
        Add(before);
        // The name is taken from the bytes, not from an event: "</a >" loses its first two
        // characters and gives "a >". An empty element has no end tag and an empty extent. There
        // substr(2) would throw, so the length is asked first and "</>" is written.
        text += "</" + (tag.Length() == 0 ? std::string() : Bytes(tag).substr(2));
        if (tag.Length() == 0) text += ">";
    }
    // The end is the place behind the last byte that belongs to the document: "<a/>text" ends at
    // 4, while a line break behind the root still counts.
    void EndDocument(uint32_t end) override { text += " " + std::to_string(begin_) + "-" + std::to_string(end); }
    bool PassesOver(uint8_t) override { return false; }

  private:
    // An extent runs from begin up to, but not including, its end. An empty one gives an empty
    // string, but a begin behind the end of the data makes substr throw and the test fail.
    std::string Bytes(Extent extent) const { return card_.data.substr(extent.begin, extent.Length()); }
    void Add(std::u16string_view value, Extent extent) {
        const std::string utf8 = ToUtf8(value);
        text += utf8;
        // Bytes are added only where they say something new: "text" stays "text", but a value <
        // that was written as &lt; becomes "<@&lt;". A value without bytes in the card, like a
        // default from a schema, ends in a bare "@", as in "kind=new@".
        if (Bytes(extent) != utf8) text += "@" + Bytes(extent);
    }
    void Add(const TextRun& run) {
        // Without text there is nothing to place, so the extent of an empty run is not looked at.
        if (!run.text.empty()) Add(run.text, run.extent);
    }
    // A declaration of a prefix is told among the attributes and appears under its local name, so
    // xmlns:p='urn:p' is written as " p=urn:p".
    void Add(std::span<const Attribute> attributes) {
        for (const Attribute& attribute : attributes) {
            text += " " + ToUtf8(attribute.name.local) + "=";
            Add(attribute.value, attribute.valueExtent);
        }
    }

    // A reference, not a copy: the card has to live as long as the writer. Read and the tests
    // declare it first for that reason.
    const CardServices& card_;
    uint32_t begin_ = 0;
};

// Reads one document with a reader that the caller may use again, so tests can see whether
// anything is left over from earlier documents. The card, stream, reports and writer are new for
// each call.
std::string Read(DocumentReader& reader, const std::string& document, uint32_t start = 0, bool isWhole = true) {
    // The dots shift the document to its start. Places count from the beginning of the card, so
    // with start 5 a document of 8 bytes is expected at 5-13.
    CardServices card(std::string(start, '.') + document);
    CardStream stream(card, start);
    Reports reports(kTexts);
    Writer writer(card);
    reader.Read(stream, isWhole, writer, reports);
    if (reports.Code() == kValid) return writer.text;
    // A refusal without a message would leave the user without a reason, so it fails the test even
    // where "-1" is expected.
    EXPECT_NE(reports.Text(), "");
    return std::to_string(reports.Code());
}

// Makes a new reader for each call, so schemas and DTDs are looked up anew. Tests of what a reader
// keeps use the other overload.
std::string Read(const std::string& document, const ParseSettings& settings = {}) {
    DocumentReader reader(settings);
    return Read(reader, document);
}

TEST(DocumentPlaces, AreThoseOfTheCard) {
    // Expected lines in the form of Writer. In the case with a comment, "two" and "three" are told
    // as one text, and its extent covers the comment between them: "twothree@two<!-- c -->three".
    // A byte order mark is not part of the document, which then begins at 3. In the case with an
    // entity, the text "x" runs into markup from the entity and is told with an empty extent,
    // while "y" behind it has its place again.
    const std::pair<const char*, const char*> kCases[] = {
        {"<a>text</a>", "<a>text</a> 0-11"},
        {"<a x='1' y = \"2 > 1\" >t</a >\n", "<a x=1 y=2 > 1>t</a > 0-29"},
        {"<a/>", "<a></> 0-4"},
        {"<a><b x='1'/>two<!-- c -->three</a>", "<a><b x=1></>twothree@two<!-- c -->three</a> 0-35"},
        {"<a>1 &lt; 2 &#233;</a>", "<a>1 < 2 \xC3\xA9@1 &lt; 2 &#233;</a> 0-22"},
        {"<a><![CDATA[<b>]]></a>", "<a><b>@<![CDATA[<b>]]></a> 0-22"},
        {"<a x='a&amp;b'/>", "<a x=a&b@a&amp;b></> 0-16"},
        {"\xEF\xBB\xBF<a>t</a>", "<a>t</a> 3-11"},
        {"<?xml version='1.0' encoding=\"UTF-8\"?>\n<!DOCTYPE a [<!ENTITY e '<b>in</b>'>]>\n<a>x&e;y</a>",
         "? version=1.0 encoding=UTF-8@<?xml version='1.0' encoding=\"UTF-8\"?> "
         "!@<!DOCTYPE a [<!ENTITY e '<b>in</b>'>]> <a>x@<b>(in entity)in@</>y</a> 0-90"},
        {"<p:a xmlns:p='urn:p'><p:b/></p:a>", "<a{urn:p} p=urn:p><b{urn:p}></></p:a> 0-33"},
        {"<a>", "-1"},
        {"<a></b>", "-1"},
        {"", "-1"},
        {"<a/>text", "<a></> 0-4"},
    };
    for (const auto& [document, expected] : kCases) EXPECT_EQ(Read(document), expected) << document;
}

TEST(DocumentPlaces, ReaderServesManyDocuments) {
    DocumentReader reader({});
    // The document is not the whole card here, so reading stops behind the root and " and more"
    // does no harm: 5 + 8 = 13.
    EXPECT_EQ(Read(reader, "<a>1</a> and more", 5, false), "<a>1</a> 5-13");
    // The reader is used on after a failure in the middle of open elements; the next documents
    // must not notice.
    EXPECT_EQ(Read(reader, "<a><b></a>"), "-1");
    EXPECT_EQ(Read(reader, "<!DOCTYPE a [<!ENTITY e '1'>]><a>&e;</a>"),
              "!@<!DOCTYPE a [<!ENTITY e '1'>]> <a>1@&e;</a> 0-40");
    // The same entity with another text: "1" from the document before would show that declarations
    // were kept.
    EXPECT_EQ(Read(reader, "<!DOCTYPE a [<!ENTITY e '2'>]><a>&e;</a>"),
              "!@<!DOCTYPE a [<!ENTITY e '2'>]> <a>2@&e;</a> 0-40");
    // Without a document type e is undeclared again, although the two documents before declared
    // it.
    EXPECT_EQ(Read(reader, "<a>&e;</a>"), "-1");
    EXPECT_EQ(Read(reader, "<a>2</a>"), "<a>2</a> 0-8");
    // A second root would be an error in a whole document, but here it belongs to whatever
    // follows, so the end is 8.
    EXPECT_EQ(Read(reader, "<a>3</a><a>4</a>", 0, false), "<a>3</a> 0-8");
}

// Places are counted in bytes of the card, not in characters. The declaration has 39 characters
// and the value of x begins 6 characters later, so with two bytes for the mark it lies at 2 + 2 *
// 45 = 92 and ends at 94.
TEST(DocumentPlaces, AreRightInTwoBytes) {
    std::string document;
    // Each character is followed by a zero byte, which is UTF-16 with the low byte first, as the
    // mark FF FE says.
    for (const char c : std::string("<?xml version='1.0' encoding='UTF-16'?><a x='1'>text</a>")) document += {c, '\0'};
    CardServices card("\xFF\xFE" + document);
    // Collects the extents themselves. Writer would compare UTF-8 values with bytes in UTF-16, and
    // these would differ everywhere.
    struct Places : Writer {
        using Writer::Writer;
        void StartElement(const StartTag& tag, const TextRun&) override {
            found.push_back(tag.attributes[0].valueExtent);
        }
        void EndElement(Extent tag, const TextRun& before) override {
            found.push_back(before.extent);
            found.push_back(tag);
        }
        std::vector<Extent> found;
    } places(card);
    CardStream stream(card, 0);
    Reports reports(kTexts);
    DocumentReader reader({});
    reader.Read(stream, true, places, reports);
    EXPECT_EQ(reports.Text(), "");
    std::string all;
    for (const Extent& extent : places.found)
        all += std::to_string(extent.begin) + "-" + std::to_string(extent.end) + " ";
    // In order: the value of x, the text, the end tag. The text begins at 2 + 2 * 48 = 98 and has
    // 4 characters, hence 98-106; the end tag follows at once with 4 more.
    EXPECT_EQ(all, "92-94 98-106 106-114 ");
    EXPECT_TRUE(reader.DocumentEncoding().UnitSize() == 2);
}

/// A folder of its own with these files, gone with the object.
class Folder {
  public:
    std::string Add(const std::string& name, std::string_view content) const {
        // A result that counts as true fails the test, so the tests below can rely on the file
        // being there.
        EXPECT_FALSE(WriteFileSafely(Path(name), content));
        return Path(name);
    }
    /// The prefix a stands for urn:a.
    void AddSchema(const char* name, const char* nameSpace, std::string_view content) const {
        // Both the namespace and the content are put in as arguments.
        Add(name, FormatTemplate("<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema' targetNamespace='%s' "
                                 "xmlns:a='urn:a'>%s</xs:schema>",
                                 nameSpace, content));
    }
    std::string Path(const std::string& name) const { return folder_ / name; }

  private:
    ScratchFolder folder_;
};

TEST(DocumentLimits, HoldForWhatIsPassedOver) {
    const auto repeated = [](std::string_view text, size_t count) {
        std::string all;
        for (size_t i = 0; i < count; ++i) all += text;
        return all;
    };
    // Nesting has a limit: 2'100 open elements are too deep even though the document is otherwise
    // right.
    EXPECT_EQ(Read(repeated("<a>", 2'100) + repeated("</a>", 2'100)), "-1");
    const std::string type = "<!DOCTYPE a [<!ENTITY e '" + std::string(100'000, 'x') + "'>]>";
    // Few bytes, much text: 250 references to 100'000 characters make 25 million. The limit holds
    // for texts and, in the next case, for the value of an attribute.
    EXPECT_EQ(Read(type + "<a>" + repeated("&e;", 250) + "</a>"), "-1");
    EXPECT_EQ(Read(type + "<a b='" + repeated("&e;", 250) + "'/>"), "-1");
    // The counterpart: the same entity used twice, 200'000 characters in all, has to pass.
    EXPECT_NE(Read(type + "<a b='&e;'>&e;</a>"), "-1");

    // What is expanded while the document type is read.
    const std::string entity = "<!DOCTYPE a [<!ENTITY e '" + std::string(100'000, 'x') + "'>";
    // A default value is expanded while its declaration is read, before any element. Here a single
    // one would have 50 million characters.
    EXPECT_EQ(Read(entity + "<!ATTLIST a b CDATA '" + repeated("&e;", 500) + "'>]><a/>"), "-1");
    // Ten declarations with 3 million characters each. They are for the same attribute, and XML
    // lets only the first one count, but expanding them costs 30 million characters all the same,
    // so the sum has to be limited.
    EXPECT_EQ(Read(entity + repeated("<!ATTLIST a b CDATA '" + repeated("&e;", 30) + "'>", 10) + "]><a/>"), "-1");
    // Entities that double: p1 refers to p0 twice, p2 to p1 twice, and so on, so p29 leads to
    // 2^29, about 537 million, uses of p0. As p0 is empty no text ever comes of it, so a limit on
    // the length of texts alone would not end this.
    std::string doubled = "<!DOCTYPE a [<!ENTITY % p0 ''>";
    for (int i = 1; i < 30; ++i) {
        // The percent sign is written as &#37; so that the reference is not resolved when the
        // entity is declared, but only when it is used.
        const std::string inner = "&#37;p" + std::to_string(i - 1) + ";";
        doubled += "<!ENTITY % p" + std::to_string(i) + " '" + inner + inner + "'>";
    }
    EXPECT_EQ(Read(doubled + "%p29;]><a/>"), "-1");

    // Attributes that each element gets
    const std::string given =
        "<!DOCTYPE a [<!ATTLIST b c CDATA '" + std::string(1'000'000, 'x') + "'>]><a>" + repeated("<b/>", 1'000);
    EXPECT_EQ(Read(given + "</a>"), "-1");
}

// The limits are for depth and expansion, not for size: millions of siblings without any entity
// must pass.
TEST(DocumentLimits, AreNoneForElementsSideBySide) {
    constexpr size_t kCount = 8'500'000;
    struct Counter : DocumentEvents {
        void StartDocument(uint32_t) override {}
        void Declaration(std::span<const Attribute>, Extent) override {}
        void DocumentType(Extent) override {}
        void StartElement(const StartTag&, const TextRun&) override {}
        // Counted at the end tag, which is told for empty elements too.
        void EndElement(Extent, const TextRun&) override { ++count; }
        void EndDocument(uint32_t) override {}
        bool PassesOver(uint8_t) override { return false; }
        size_t count = 0;
    } counter;
    std::string document = "<a>";
    for (size_t i = 0; i < kCount; ++i) document += "<b/>";
    CardServices card(document + "</a>");
    CardStream stream(card, 0);
    Reports reports(kTexts);
    // Takes the way through the parser library, as the short way of plain documents would not try
    // its limits.
    DocumentReader({.readsPlainly = false}).Read(stream, true, counter, reports);
    EXPECT_EQ(reports.Text(), "");
    // One more than the siblings, for the root around them.
    EXPECT_EQ(counter.count, kCount + 1);
}

TEST(DocumentEncodings, ThatAreNotWhatTheFileSaysAreToldAtTheirPlace) {
    Folder folder;
    folder.Add("a.xsd",
               "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'><xs:element name='a'><xs:complexType>"
               "<xs:sequence><xs:element name='b' type='xs:string' maxOccurs='unbounded'/></xs:sequence>"
               "</xs:complexType></xs:element></xs:schema>");
    std::string lines;
    // About 110'000 bytes before and behind the faulty line, so the place has to be right far into
    // the document, not just at its beginning.
    for (int i = 0; i < 10'000; ++i) lines += "\n<b>nut</b>";
    // Has the form of a character of four bytes, but F5 would begin one beyond U+10FFFF, the last
    // in Unicode.
    const std::string kBeyondUnicode = "M\xF5\x80\x80\x80ller";
    // Both wrong names are read without and with a schema.
    for (const auto& [schema, name] : {std::pair("", std::string("M\xFCller")),
                                       {"a.xsd", "M\xFCller"},
                                       {"", kBeyondUnicode},
                                       {"a.xsd", kBeyondUnicode}}) {
        CardServices card("<a>" + lines + "\n<b>Herr " + name + "</b>" + lines + "</a>");
        // Takes the place of the card's function. It has no captures and gets its card back from
        // the table. Places told to it count from 1, hence place - 1; the two bytes there show
        // which word is meant.
        card.tellFault = [](ServiceTable* table, uint32_t place, const char* text) -> int32_t {
            auto& self = *static_cast<CardServices*>(table);
            self.told += self.data.substr(place - 1, 2) + "@" + text + "\n";
            return 1;
        };
        CardStream stream(card, 0);
        Reports reports(kTexts);
        Writer writer(card);
        DocumentReader({.location = schema, .mapPath = folder.Path("map.qmc")}).Read(stream, true, writer, reports);
        reports.TellTo(card);
        // The place is that of the word, not of the bad byte: the two bytes are "M" and the first
        // wrong one. The message quotes the whole word, and must come first.
        EXPECT_EQ(card.told.find(name.substr(0, 2) + "@'" + ToUtf8(ToUtf16(name)) + "' is no UTF-8;"), 0) << card.told;
        // The first line break is also the last character, so just one fault was told and the
        // lines behind it brought no more.
        EXPECT_EQ(card.told.find('\n') + 1, card.told.size()) << card.told;
    }
}

TEST(DocumentSchemas, AreReadFromWhereTheCardSays) {
    Folder folder;
    // The import names an address at which no schema is to be had, but xml:lang is still declared,
    // as the refused value below shows.
    folder.Add("order.xsd",
               "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'><xs:import "
               "namespace='http://www.w3.org/XML/1998/namespace' schemaLocation='http://127.0.0.1:1/xml.xsd'/>"
               "<xs:element name='order'><xs:complexType>"
               "<xs:sequence><xs:element name='size' type='xs:double'/></xs:sequence>"
               "<xs:attribute name='kind' default='new'/><xs:attribute "
               "ref='xml:lang'/></xs:complexType></xs:element></xs:schema>");
    const ParseSettings settings{.location = "order.xsd", .mapPath = folder.Path("orders.qmc")};
    // The default kind='new' comes from the schema and has no bytes, hence the bare "@".
    EXPECT_EQ(Read("<order><size>12.5</size></order>", settings), "<order kind=new@><size>12.5</size></order> 0-32");
    // A document may have a document type of its own and still be checked by the schema, here with
    // the entity's text as the value.
    EXPECT_EQ(Read("<!DOCTYPE order [<!ENTITY e '1'>]><order kind='x'><size>&e;</size></order>", settings),
              "!@<!DOCTYPE order [<!ENTITY e '1'>]> <order kind=x><size>1@&e;</size></order> 0-74");
    EXPECT_EQ(Read("<order><size>1e3</size></order>", settings), "<order kind=new@><size>1e3</size></order> 0-31");
    ParseSettings classic = settings;
    classic.values = ValueRules::Classic;
    EXPECT_EQ(Read("<order><size>1e3</size></order>", classic), "-1") << "doubles have no exponent";
    EXPECT_EQ(Read("<order><price>1</price></order>", settings), "-1");
    // The space makes this no language name, so the declaration of xml:lang really is in force.
    EXPECT_EQ(Read("<order xml:lang='no language'><size>1</size></order>", settings), "-1");
    DocumentReader reader(settings);
    EXPECT_EQ(Read(reader, "<order><size>1</size></order>"), "<order kind=new@><size>1</size></order> 0-29");
    // From here on the reader can only use what it has kept.
    EXPECT_FALSE(RemoveFile(folder.Path("order.xsd")));
    EXPECT_EQ(Read(reader, "<order><size>2</size></order>"), "<order kind=new@><size>2</size></order> 0-29")
        << "the schema is read once";
    // A value beyond the size of a large text still passes the check as a double. Only the
    // beginning is compared, to tell it from "-1".
    EXPECT_EQ(Read(reader, "<order><size>" + std::string(4 * kLargeText, '1') + "</size></order>").substr(0, 6),
              "<order");
    // The schema kept from before still refuses.
    EXPECT_EQ(Read(reader, "<order><size>x</size></order>"), "-1");
    // A schema that the card asks for and that is missing is an error, unlike one that a document
    // names.
    EXPECT_EQ(Read("<order/>", {.location = "none.xsd", .mapPath = folder.Path("orders.qmc")}), "-1");

    folder.Add("list.dtd", "<!ELEMENT list (entry*)><!ELEMENT entry (#PCDATA)><!ENTITY e 'text'>");
    ParseSettings dtd{.verification = Verification::Dtd, .mapPath = folder.Path("orders.qmc")};
    // For a DTD the location gives the name of the root and then the file. The document needs no
    // document type of its own and can even use the entities of that DTD.
    dtd.location = "list list.dtd";
    EXPECT_EQ(Read("<list><entry>&e;</entry></list>", dtd), "<list><entry>text@&e;</entry></list> 0-31");
    EXPECT_EQ(Read("<list><other/></list>", dtd), "-1");
    // Without a location the document's own document type says which DTD counts.
    dtd.location.clear();
    EXPECT_EQ(Read("<!DOCTYPE list SYSTEM 'list.dtd'><list><entry>1</entry></list>", dtd),
              "!@<!DOCTYPE list SYSTEM 'list.dtd'> <list><entry>1</entry></list> 0-62");
}

/// What a schema takes in from the network was kept beside it; a type without facets is restricted by nothing.
TEST(DocumentSchemas, MayTakeInOthersAndRepeatWhatTheyLike) {
    Folder folder;
    const auto add = [&](const char* name, const char* content) {
        constexpr const char* kSchema = "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'>%s</xs:schema>";
        folder.Add(name, FormatTemplate(kSchema, content));
    };
    add("web.example.org%3A81_all_a.xsd", "<xs:include schemaLocation='b.xsd'/>");
    add("web.example.org%3A81_all_b.xsd",
        "<xs:element name='b' type='Less'/>"
        "<xs:complexType name='Any'><xs:simpleContent><xs:extension base='xs:anySimpleType'/></xs:simpleContent>"
        "</xs:complexType>"
        "<xs:complexType name='Less'><xs:simpleContent><xs:restriction base='Any'/></xs:simpleContent>"
        "</xs:complexType>");
    // The include below writes this name with %C3%B6, %C3%9F and %20, so locations have to be
    // decoded before the file is opened.
    add("größere Teile.xsd", "<xs:element name='e' type='xs:int'/>");
    add("own.xsd",
        "<xs:include schemaLocation='http://web.example.org:81/all/a.xsd'/>"
        "<xs:include schemaLocation='gr%C3%B6%C3%9Fere%20Teile.xsd'/>"
        "<xs:element name='a'><xs:complexType><xs:choice minOccurs='2' maxOccurs='99999'><xs:element ref='b'/>"
        "<xs:element name='c' maxOccurs='99999'/></xs:choice></xs:complexType></xs:element>"
        "<xs:element name='d'><xs:complexType><xs:sequence><xs:element ref='b' maxOccurs='2'/><xs:element name='c'/>"
        "<xs:element ref='b' maxOccurs='9'/></xs:sequence></xs:complexType></xs:element>");
    DocumentReader reader({.location = "own.xsd", .mapPath = folder.Path("map.qmc")});
    // The choice has to be taken at least twice: b is the first time, c the second.
    EXPECT_EQ(Read(reader, "<a><b>1</b><c/></a>"), "<a><b>1</b><c></></a> 0-19");
    // One b is one choice only, fewer than the two that are asked for.
    EXPECT_EQ(Read(reader, "<a><b>1</b></a>"), "-1");
    EXPECT_EQ(Read(reader, "<e>1</e>"), "<e>1</e> 0-8");
    // Three times b behind c is within the nine allowed there; the limit of two is for those
    // before it.
    EXPECT_EQ(Read(reader, "<d><b>1</b><c/><b>1</b><b>1</b><b>1</b></d>"),
              "<d><b>1</b><c></><b>1</b><b>1</b><b>1</b></d> 0-43");
}

/// Whoever took only the schema along to another machine learns what else it needs.
TEST(DocumentSchemas, NameTheirPartsThatAreMissing) {
    Folder folder;
    folder.Add("own.xsd",
               "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'><xs:include schemaLocation='parts/b.xsd'/>"
               "<xs:import namespace='urn:c' schemaLocation='http://web.example.org/c.xsd'/>"
               "<xs:element name='a' type='B'/></xs:schema>");
    CardServices card("<a/>");
    CardStream stream(card, 0);
    Reports reports(kTexts);
    Writer writer(card);
    DocumentReader({.location = "own.xsd", .mapPath = folder.Path("map.qmc")}).Read(stream, true, writer, reports);
    // Both are expected in the text of one reading, so the search goes on after the first missing
    // part. The one from the network is named by the file that would have to lie beside the map.
    for (const char* part : {"parts/b.xsd", "web.example.org_c.xsd"})
        EXPECT_NE(reports.Text().find("The schema " + folder.Path(part) + " cannot be opened."), std::string::npos)
            << reports.Text();
}

/// As a map that was built elsewhere names them, and they each other.
TEST(DocumentSchemas, AreFoundBelowTheMapThatMoved) {
    const auto schema = [](std::string_view content) {
        return FormatTemplate("<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'>%s</xs:schema>", content);
    };
    const std::string main =
        schema("<xs:include schemaLocation='../common/types.xsd'/><xs:element name='a' type='T'/>");
    const std::string types = schema("<xs:simpleType name='T'><xs:restriction base='xs:int'/></xs:simpleType>");
    // First the files lie below the map as they did at their old place, then all of them lie
    // directly beside it.
    for (const char* place : {"xsd/main/", ""}) {
        Folder folder;
        // The parent comes first in the list, as create_directory makes one level at a time.
        for (const char* part : {"xsd", "xsd/main", "xsd/common"}) std::filesystem::create_directory(folder.Path(part));
        folder.Add(place + std::string("a.xsd"), main);
        // In the second layout ../common/types.xsd has to be found by its name alone.
        folder.Add(*place ? "xsd/common/types.xsd" : "types.xsd", types);
        // A file of the same name beside the map must not win against the one whose folders match
        // too: it does not declare a, so the document would be refused.
        if (*place) folder.Add("a.xsd", schema("<xs:element name='other'/>"));
        const ParseSettings settings{.location = "/none/maps/xsd/main/a.xsd", .mapPath = folder.Path("map.qmc")};
        EXPECT_EQ(Read("<a>1</a>", settings), "<a>1</a> 0-8") << place;
        // The type T comes from types.xsd, so this refusal shows that the included file was really
        // read.
        EXPECT_EQ(Read("<a>x</a>", settings), "-1") << place;
    }
}

/// What a document says of its schemas refuses none; a schema of a further namespace counts.
TEST(DocumentSchemas, AreHintsInDocuments) {
    Folder folder;
    // With lax, an element of another namespace is checked only if a declaration of it is known.
    // So "x" in b passes until a schema for urn:b says that b is an int.
    folder.AddSchema(
        "own.xsd", "urn:a",
        "<xs:element name='a'><xs:complexType><xs:sequence><xs:any namespace='##other' processContents='lax'/>"
        "</xs:sequence></xs:complexType></xs:element>");
    folder.AddSchema("strict.xsd", "urn:a", "<xs:element name='a' type='xs:int'/>");
    folder.AddSchema("b.xsd", "urn:b", "<xs:element name='b' type='xs:int'/>");
    folder.AddSchema("wrong.xsd", "urn:b", "<xs:element name='b' type='none'/>");
    folder.Add("text.txt", "text");
    DocumentReader reader({.location = "own.xsd", .mapPath = folder.Path("map.qmc")});
    // Only "urn:b b.xsd" brings a usable declaration of b, and "x" is no int. The others lead to
    // nothing: a word without its partner, a schema for another namespace, one with an unknown
    // type, a file that is no schema, or none. With strict.xsd for urn:a the card's own schema
    // goes on counting, else a could hold no element.
    const std::pair<const char*, bool> kHints[] = {
        {"schemaLocation='own.xsd'", true},          {"schemaLocation='urn:a strict.xsd more'", true},
        {"schemaLocation='urn:a strict.xsd'", true}, {"schemaLocation='urn:b strict.xsd'", true},
        {"schemaLocation='urn:b wrong.xsd'", true},  {"schemaLocation='urn:b text.txt'", true},
        {"schemaLocation='urn:b none.xsd'", true},   {"noNamespaceSchemaLocation='b.xsd'", true},
        {"schemaLocation='urn:b b.xsd'", false},     {"schemaLocation='x' i:noNamespaceSchemaLocation='b.xsd'", true},
    };
    for (const auto& [hint, isValid] : kHints) {
        const std::string document = FormatTemplate(
            "<a xmlns='urn:a' xmlns:i='http://www.w3.org/2001/XMLSchema-instance' i:%s><b xmlns='urn:b'>x</b></a>",
            hint);
        EXPECT_EQ(Read(reader, document) != "-1", isValid) << hint;
    }
    // A useless hint must not hide a real error: the element is never closed.
    EXPECT_EQ(
        Read(reader, "<a xmlns='urn:a' xmlns:i='http://www.w3.org/2001/XMLSchema-instance' i:schemaLocation='x'>"),
        "-1");
}

/// The card's schemas come first: what a document names may need them, or take in another state of them.
TEST(DocumentSchemas, OfDocumentsGoWithThoseOfTheCard) {
    Folder folder;
    folder.AddSchema(
        "own.xsd", "urn:a",
        "<xs:simpleType name='Few'><xs:restriction base='xs:int'/></xs:simpleType>"
        "<xs:element name='a'><xs:complexType><xs:sequence><xs:any namespace='##other' processContents='lax'/>"
        "</xs:sequence></xs:complexType></xs:element>");
    folder.AddSchema("newer.xsd", "urn:a",
                     "<xs:simpleType name='New'><xs:restriction base='xs:int'/></xs:simpleType>"
                     "<xs:element name='a' type='xs:int'/>");
    // The import has no location, so a:Few can only come from the card's schema, which has to be
    // loaded before.
    folder.AddSchema("needs.xsd", "urn:b", "<xs:import namespace='urn:a'/><xs:element name='b' type='a:Few'/>");
    // Takes in another schema for urn:a, where a is an int. The documents have an element in a, so
    // they pass only while the card's declaration of a counts; a:New still has to be found for b.
    folder.AddSchema("newest.xsd", "urn:b",
                     "<xs:import namespace='urn:a' schemaLocation='newer.xsd'/><xs:element name='b' type='a:New'/>");
    DocumentReader reader({.location = "own.xsd", .mapPath = folder.Path("map.qmc")});
    // The order matters, as one reader takes them all: newest.xsd is used twice in a row, and
    // needs.xsd again behind it, to show that no schema of one document disturbs the next.
    const std::tuple<const char*, const char*, bool> kDocuments[] = {
        {"needs.xsd", "1", true},  {"needs.xsd", "x", false},  {"newest.xsd", "1", true},
        {"newest.xsd", "1", true}, {"newest.xsd", "x", false}, {"needs.xsd", "1", true}};
    for (const auto& [hint, value, isValid] : kDocuments) {
        const std::string document = FormatTemplate(
            "<a xmlns='urn:a' xmlns:i='http://www.w3.org/2001/XMLSchema-instance' i:schemaLocation='urn:b %s'>"
            "<b xmlns='urn:b'>%s</b></a>",
            hint, value);
        EXPECT_EQ(Read(reader, document) != "-1", isValid) << hint << " " << value;
    }
}

TEST(DocumentSchemas, DoNotStayWithTheNextDocument) {
    Folder folder;
    const auto schema = [](const char* nameSpace, const char* type) {
        return FormatTemplate(
            "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema' targetNamespace='%s'>"
            "<xs:element name='a' type='xs:%s'/></xs:schema>",
            nameSpace, type);
    };
    folder.Add("loose.xsd", schema("urn:a", "string"));
    folder.Add("strict.xsd", schema("urn:a", "integer"));
    folder.Add("other.xsd", schema("urn:b", "integer"));
    const auto document = [](const char* nameSpace, const char* hint) {
        return FormatTemplate(
            "<a xmlns='%s' xmlns:i='http://www.w3.org/2001/XMLSchema-instance' "
            "i:schemaLocation='%s %s'>x</a>",
            nameSpace, nameSpace, hint);
    };
    const ParseSettings settings{.mapPath = folder.Path("map.qmc")};
    DocumentReader reader(settings);
    // Two rounds with two schemas for the same namespace. "x" is a string but no integer, so
    // either schema would give itself away if it stayed with the reader.
    for (int i = 0; i < 2; ++i) {
        EXPECT_NE(Read(reader, document("urn:a", "loose.xsd")), "-1");
        EXPECT_EQ(Read(reader, document("urn:a", "strict.xsd")), "-1");
    }
    // Pairs of namespace and file. Both come from the card, so the document's strict.xsd does not
    // make urn:a stricter and its loose.xsd does not make urn:b looser.
    DocumentReader own({.location = "urn:a loose.xsd urn:b other.xsd", .mapPath = folder.Path("map.qmc")});
    for (int i = 0; i < 2; ++i) {
        EXPECT_NE(Read(own, document("urn:a", "strict.xsd")), "-1") << "the card's own schema counts";
        EXPECT_EQ(Read(own, document("urn:b", "loose.xsd")), "-1");
    }
}

/// Their texts would be missing. The document type itself is never fetched.
TEST(DocumentEntities, HaveToBeDeclared) {
    Folder folder;
    folder.Add("some.dtd", "<!ENTITY known 'k'><!ELEMENT a ANY><!ATTLIST a b CDATA #IMPLIED>");
    folder.Add(
        "a.xsd",
        "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'><xs:element name='a' type='xs:string'/></xs:schema>");
    const std::string path = folder.Path("map.qmc");
    // Checking only the form, the default, a schema and a DTD: the missing entity has to be an
    // error in each of these modes.
    const ParseSettings kSettings[] = {{.verification = Verification::WellFormed, .mapPath = path},
                                       {.mapPath = path},
                                       {.location = "a.xsd", .mapPath = path},
                                       {.verification = Verification::Dtd, .mapPath = path}};
    // A document type on the network, one beside the map, one that is missing, a well-known public
    // one, and one within the document. None of them declares uuml.
    for (const char* type : {"SYSTEM 'http://127.0.0.1:1/order.dtd'", "SYSTEM 'some.dtd'", "SYSTEM 'none.dtd'",
                             "PUBLIC '-//W3C//DTD XHTML 1.0 Strict//EN' 'http://127.0.0.1:1/xhtml1-strict.dtd'",
                             "[<!ENTITY known 'k'>]"}) {
        const std::string begin = "<!DOCTYPE a " + std::string(type) + ">";
        for (const ParseSettings& settings : kSettings) {
            CardServices card(begin + "<a>gl&uuml;e</a>");
            CardStream stream(card, 0);
            Reports reports(kTexts);
            Writer writer(card);
            DocumentReader(settings).Read(stream, true, writer, reports);
            EXPECT_EQ(reports.Code(), kInvalid) << type;
            EXPECT_NE(reports.Text().find("entity 'uuml' not found"), std::string::npos) << reports.Text();
        }
        // The same in the value of an attribute.
        EXPECT_EQ(Read(begin + "<a b='&uuml;'/>", kSettings[0]), "-1") << type;
        // &amp; is built into XML and &#252; is a number, so neither needs a declaration.
        EXPECT_NE(Read(begin + "<a b='&amp;'>&#252;</a>", kSettings[0]), "-1") << type;
    }
    // some.dtd lies beside the map and is read, so its entity is known.
    EXPECT_NE(Read("<!DOCTYPE a SYSTEM 'some.dtd'><a>&known;</a>", kSettings[1]), "-1");
}

/// Entities without end are in tests/cases/xml_documents.case.
TEST(DocumentSchemas, NothingElseIsOpened) {
    Folder folder;
    const std::string secret = folder.Add("secret.txt", "secret");
    const ParseSettings settings{.mapPath = "/nowhere/map.qmc"};
    // The entity names an existing file by its full path, and the document is refused rather than
    // given its text.
    EXPECT_EQ(Read("<!DOCTYPE a [<!ENTITY e SYSTEM '" + secret + "'>]><a>&e;</a>", settings), "-1");
    // Lying beside the map is no permission either: a DTD or schema is looked for there, but not
    // the text of an entity.
    EXPECT_EQ(Read("<!DOCTYPE a [<!ENTITY e SYSTEM 'secret.txt'>]><a>&e;</a>", {.mapPath = folder.Path("map.qmc")}),
              "-1");

    // A DTD beside the map lets documents add declarations: these must not bring in files as texts.
    folder.Add("local.dtd", "<!ENTITY % local ''>%local;<!ENTITY e 'text'>");
    // &#x25; is a percent sign that takes effect only when %local is used. Then f would name the
    // file and e would be made of its content.
    const std::string hostile = "<!ENTITY % local '<!ENTITY &#x25; f SYSTEM \"secret.txt\"><!ENTITY e \"&#x25;f;\">'>";
    // The DTD is brought in once by the document type itself and once by a parameter entity.
    for (const std::string& type :
         {"SYSTEM 'local.dtd' [" + hostile + "]", "[" + hostile + "<!ENTITY % l SYSTEM 'local.dtd'>%l;]"})
        EXPECT_EQ(Read("<!DOCTYPE a " + type + "><a>&e;</a>", {.mapPath = folder.Path("map.qmc")}).find("secret@"),
                  std::string::npos)
            << type;
}

/// The parser throws other things at such schemas than at documents.
TEST(DocumentSchemas, ThatCannotBeReadAreNoneForDocuments) {
    Folder folder;
    constexpr std::string_view kBegin = "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'>";
    const std::string schemas[] = {
        FormatTemplate("<?xml version='1.5'?>%s<xs:element name='a'/></xs:schema>", kBegin),
        FormatTemplate("%s<xs:element nam\U0001F600e='a'/></xs:schema>", kBegin),
        FormatTemplate("%s<xs:elem\U0001F600ent name='a'/></xs:schema>", kBegin),
    };
    // The file is written anew for each schema, with a new reader, so that nothing kept from the
    // one before can decide.
    for (const std::string& schema : schemas) {
        folder.Add("odd.xsd", schema);
        const ParseSettings settings{.mapPath = folder.Path("map.qmc")};
        DocumentReader reader(settings);
        const std::string_view hint =
            "<a xmlns:i='http://www.w3.org/2001/XMLSchema-instance' i:noNamespaceSchemaLocation='odd.xsd'/>";
        // As a mere hint the schema is passed over. The space behind "<a" shows that the
        // attributes were told, so this is no "-1".
        EXPECT_EQ(Read(reader, std::string(hint)).substr(0, 3), "<a ") << schema;
        // The failed schema must not leave the reader unusable.
        EXPECT_EQ(Read(reader, "<a/>"), "<a></> 0-4") << schema;
        // Compared as text: any negative code begins with "-", which sorts before "0", while the
        // line of an accepted document begins with "<", which sorts behind it.
        EXPECT_LT(Read("<a/>", {.location = "odd.xsd", .mapPath = settings.mapPath}), "0") << schema;
    }
}

// A restriction to simple content of a type with mixed content has to name a simple type, which is
// absent here. That must end as an ordinary refusal of the card's schema.
TEST(DocumentSchemas, EmptyRestrictionOfMixedContentIsAnError) {
    Folder folder;
    folder.Add(
        "odd.xsd",
        "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'>"
        "<xs:complexType name='base' mixed='true'><xs:sequence><xs:element name='b' minOccurs='0'/></xs:sequence>"
        "</xs:complexType><xs:complexType name='odd'><xs:simpleContent><xs:restriction base='base'/>"
        "</xs:simpleContent></xs:complexType><xs:element name='a' type='odd'/></xs:schema>");
    EXPECT_EQ(Read("<a>1</a>", {.location = "odd.xsd", .mapPath = folder.Path("map.qmc")}), "-1");
}

}  // namespace
}  // namespace weft::xml::test
