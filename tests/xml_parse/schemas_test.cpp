// Schemas as others publish them, and what documents say of theirs.

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <map>

#include "host/files.h"
#include "tests/host/scratch_folder.h"
#include "tests/xml_parse/card.h"
#include "xml/parse/document_reader.h"

namespace weft::xml::test {
namespace {

// Each test writes schemas into a scratch folder, reads small documents against them and compares
// what people would be told. Read makes a new reader, card and report on each call, so calls
// within a test share just the files written so far, and writing s.xsd again replaces the schema
// for the reads that follow. A valid document must yield no text. For an invalid one some tests
// also look for the rejected value in the text, because a schema that could not be loaded would
// yield a text as well.
constexpr ResultTexts kTexts{{"invalid", "memory"}, "warnings"};

// The content starts inside the opening tag: it brings further attributes, if any, and must close
// the tag itself before the first element.
std::string Schema(const std::string& content) {
    return "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema' " + content + "</xs:schema>";
}

// The byte order mark comes first, then two bytes for each character: 'A' becomes 00 41 with the
// high byte first, else 41 00. Filling in a zero as the high byte is right for ASCII only.
std::string Utf16(std::string_view ascii, bool isHighFirst) {
    std::string bytes(isHighFirst ? "\xFE\xFF" : "\xFF\xFE");
    for (const char c : ascii) {
        if (isHighFirst) bytes += '\0';
        bytes += c;
        if (!isHighFirst) bytes += '\0';
    }
    return bytes;
}

class PublishedSchemas : public testing::Test {
  protected:
    void Write(const std::string& name, const std::string& content) const {
        EXPECT_FALSE(WriteFileSafely(folder_ / name, content));
    }
    /// What people are told of the document.
    std::string Read(const std::string& document, Verification verification = Verification::Schema,
                     const char* location = "s.xsd") const {
        // Of the options, only mapPath names the scratch folder; the location is a bare name such
        // as s.xsd.
        DocumentReader reader({.verification = verification, .location = location, .mapPath = folder_ / "map.qmc"});
        CardServices card(document);
        CardStream stream(card, 0);
        Reports reports(kTexts);
        Nothing nothing;
        reader.Read(stream, true, nothing, reports);
        // Hands the gathered reports to the card, so it has to run before `told` is returned.
        reports.TellTo(card);
        return card.told;
    }

    const ScratchFolder folder_;
};

/// "s" of urn:a takes in "b" of urn:b, which needs the type Long of urn:a.
TEST_F(PublishedSchemas, TakeInPartsThatLookBack) {
    const std::string number = "<xs:simpleType name='Long'><xs:restriction base='xs:int'/></xs:simpleType>";
    const std::string ofA = "targetNamespace='urn:a' xmlns:b='urn:b'>", element = "<xs:element name='r' type='b:T'/>";
    const std::string takesB = "<xs:import namespace='urn:b' schemaLocation='b.xsd'/>";
    struct Case {
        const char *what, *imported;
        std::string own;
        std::map<std::string, std::string> others;
    };
    // In each case b.xsd imports urn:a from the place in `imported`, and Long must still be found.
    // In the first two, that place is a t.xsd without any type, while Long is in u.xsd, which only
    // s.xsd includes; the second u.xsd has no target namespace and takes on that of the schema
    // including it. The next two name places that the test never writes, so Long has to come from
    // s.xsd itself. In the last, only the import in b.xsd leads to the file with Long.
    for (const Case& one : {
             Case{"another part of the schema",
                  "t.xsd",
                  takesB + "<xs:include schemaLocation='t.xsd'/><xs:include schemaLocation='u.xsd'/>" + element,
                  {{"t.xsd", Schema("targetNamespace='urn:a'>")},
                   {"u.xsd", Schema("targetNamespace='urn:a'>" + number)}}},
             {"a part without a namespace",
              "t.xsd",
              takesB + "<xs:include schemaLocation='t.xsd'/><xs:include schemaLocation='u.xsd'/>" + element,
              {{"t.xsd", Schema("targetNamespace='urn:a'>")}, {"u.xsd", Schema(">" + number)}}},
             {"the schema where it was published", "http://127.0.0.1:1/s.xsd", takesB + number + element, {}},
             {"the schema under an old name", "old/s-1.xsd", takesB + number + element, {}},
             {"a file that the schema itself leaves out",
              "t.xsd",
              takesB + element,
              {{"t.xsd", Schema("targetNamespace='urn:a'>" + number)}}},
         }) {
        Write("s.xsd", Schema(ofA + one.own));
        Write("b.xsd", Schema("targetNamespace='urn:b' xmlns:a='urn:a'><xs:import namespace='urn:a' schemaLocation='" +
                              std::string(one.imported) +
                              "'/><xs:complexType name='T'><xs:attribute name='y' type='a:Long'/></xs:complexType>"));
        for (const auto& [name, content] : one.others) Write(name, content);
        EXPECT_EQ(Read("<r xmlns='urn:a' y='5'/>"), "") << one.what;
        EXPECT_NE(Read("<r xmlns='urn:a' y='five'/>").find("'five'"), std::string::npos) << one.what;
        // The document may be the one who names it.
        const std::string named =
            " xmlns:i='http://www.w3.org/2001/XMLSchema-instance' i:schemaLocation='urn:a s.xsd'/>";
        // The attribute pairs a namespace with a place, here urn:a with s.xsd.
        EXPECT_EQ(Read("<r xmlns='urn:a' y='5'" + named, Verification::Schema, ""), "") << one.what;
        EXPECT_NE(Read("<r xmlns='urn:a' y='five'" + named, Verification::Schema, ""), "") << one.what;
    }
}

TEST_F(PublishedSchemas, ImportWithoutAPlaceWhatOthersFind) {
    // This import names urn:c but no place. The place stands only in s.xsd, which imports both
    // namespaces, so Long resolves only if the two imports are seen together.
    Write("b.xsd", Schema("targetNamespace='urn:b' xmlns:c='urn:c'><xs:import namespace='urn:c'/>"
                          "<xs:complexType name='T'><xs:attribute name='y' type='c:Long'/></xs:complexType>"));
    const std::string number =
        Schema("targetNamespace='urn:c'><xs:simpleType name='Long'><xs:restriction base='xs:int'/></xs:simpleType>");
    Write("c.xsd", number);
    // The file name is the web address used below without its scheme, the colon written as %3A and
    // the slash as an underscore.
    Write("127.0.0.1%3A1_c.xsd", number);
    for (const std::string place : {"c.xsd", "http://127.0.0.1:1/c.xsd"}) {
        Write("s.xsd", Schema("xmlns:b='urn:b'><xs:import namespace='urn:b' schemaLocation='b.xsd'/>"
                              "<xs:import namespace='urn:c' schemaLocation='" +
                              place + "'/><xs:element name='r' type='b:T'/>"));
        EXPECT_EQ(Read("<r y='5'/>"), "") << place;
        EXPECT_NE(Read("<r y='five'/>").find("'five'"), std::string::npos) << place;
    }
}

TEST_F(PublishedSchemas, MayHaveAHyphenAloneInBrackets) {
    // The pattern wants an optional hyphen, one character other than a hyphen, the literal text
    // [-], and last an apostrophe or a letter from a to z. The same brackets also stand in a
    // comment and in a fixed value, which are no patterns and must keep their meaning. The prefix
    // x is bound to the same namespace as xs, so patterns cannot be known by the prefix xs alone.
    const std::string schema = Schema(
        "xmlns:x='http://www.w3.org/2001/XMLSchema'><!-- <x:pattern value='[-]'> --><xs:element name='r'>"
        "<xs:complexType><xs:attribute name='kind' fixed='[-]'/><xs:attribute name='y'><x:simpleType>"
        "<x:restriction base='xs:string'><x:pattern id='p' value=\"[-]?[^-]\\[-\\]['a-z-[-]]\"/></x:restriction>"
        "</x:simpleType></xs:attribute></xs:complexType></xs:element>");
    const std::string declared = "<?xml version='1.0' encoding='UTF-16'?>" + schema;
    for (const std::string& form : {schema, Utf16(declared, false), Utf16(declared, true)}) {
        Write("s.xsd", form);
        // '-5[-]a' uses each part once: hyphen, 5, [-], a. It also gives `kind` exactly its fixed
        // value. Below, '--[-]a' fails at its second hyphen and '-5[-]-' at its last.
        EXPECT_EQ(Read("<r kind='[-]' y='-5[-]a'/>"), "");
        EXPECT_NE(Read("<r y='--[-]a'/>"), "");
        EXPECT_NE(Read("<r y='-5[-]-'/>"), "");
    }
}

TEST_F(PublishedSchemas, KnowTheAttributesOfXmlWithoutAPlace) {
    // The reference to xml:space needs a declaration, yet the import gives no place for one. The
    // attribute allows only "default" and "preserve", so 'none' shows that its type is checked
    // too.
    Write("s.xsd", Schema("><xs:import namespace='http://www.w3.org/XML/1998/namespace'/><xs:element name='r'>"
                          "<xs:complexType><xs:attribute ref='xml:space'/></xs:complexType></xs:element>"));
    EXPECT_EQ(Read("<r xml:space='preserve'/>"), "");
    EXPECT_NE(Read("<r xml:space='none'/>"), "");
}

TEST_F(PublishedSchemas, NameTheWayOutWhenTheyCannotBeRead) {
    Write("s.xsd", Schema("><xs:element name='r' type='none'/>"));
    // The type 'none' is declared nowhere, which spoils the schema and not the document. The hint
    // must open the text, hence position 0.
    EXPECT_EQ(Read("<r/>").find("the schema cannot be read; with <DocumentVerification>"), 0);
    EXPECT_EQ(Read("<r/>", Verification::WellFormed), "");
    Write("s.xsd", Schema("><xs:element name='r' type='xs:int'/>"));
    // Here the schema is sound and the document is wrong, so advice to change the verification
    // would mislead.
    EXPECT_EQ(Read("<r>x</r>").find("<DocumentVerification>"), std::string::npos);
}

TEST_F(PublishedSchemas, CountMoreThanTheDocumentType) {
    Write("s.xsd", Schema("><xs:element name='r' type='xs:int'/>"));
    Write("r.dtd", "<!ELEMENT r (#PCDATA)>");
    // The document type names project but the root is r, which breaks a rule of DTD validity.
    // Under schema verification only the type xs:int decides: 5 passes and x does not.
    EXPECT_EQ(Read("<!DOCTYPE project><r>5</r>"), "");
    EXPECT_NE(Read("<!DOCTYPE project><r>x</r>"), "");
    // With DTD verification the same mismatch of names must be reported, though r.dtd declares r
    // and its content is fine.
    EXPECT_NE(Read("<!DOCTYPE project SYSTEM 'r.dtd'><r>5</r>", Verification::Dtd, "r.dtd"), "");
    // Whoever opened it would wait for its other end.
    ASSERT_EQ(mkfifo((folder_ / "pipe").c_str(), S_IRUSR | S_IWUSR), 0);
    EXPECT_EQ(Read("<!DOCTYPE r SYSTEM 'pipe'><r>5</r>"), "");
}

}  // namespace
}  // namespace weft::xml::test
