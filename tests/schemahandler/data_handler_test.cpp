// Cards whose data a program tells and hears as the parts of documents.

#include "formats/calls/data_handler.h"

#include "formats/charsets.h"
#include "formats/run_codes.h"
#include "host/libraries.h"
#include "platform/api.h"
#include "platform/object_values.h"
#include "tests/schemahandler/workplace.h"

namespace weft::test {
namespace {

// A root holds one customer and then parts and notes in any mix; a Part may hold one further Part,
// so parts nest to any depth. The id is required on root and on parts. HearNamespaces edits this
// text by searching for the first "><xs:element", which has to stay the end of the opening
// xs:schema tag.
constexpr const char* kSchema =
    "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'><xs:element name='root'><xs:complexType><xs:sequence>"
    "<xs:element name='customer' type='xs:string'/>"
    "<xs:choice maxOccurs='unbounded'><xs:element name='part' type='Part'/><xs:element name='note' type='xs:string'/>"
    "</xs:choice></xs:sequence><xs:attribute name='id' use='required'/></xs:complexType></xs:element>"
    "<xs:complexType name='Part'><xs:sequence><xs:element name='part' type='Part' minOccurs='0'/></xs:sequence>"
    "<xs:attribute name='id' use='required'/></xs:complexType></xs:schema>";

/// The functions that a handler calls.
struct Telling {
    // Declared before the pointers because members are initialised in order of declaration, and
    // the pointers below are looked up in it.
    Library library{"schemahandler"};
    decltype(StartDocument)* startDocument = library.Find<decltype(StartDocument)>("StartDocument");
    decltype(EndDocument)* endDocument = library.Find<decltype(EndDocument)>("EndDocument");
    decltype(StartElement)* startElement = library.Find<decltype(StartElement)>("StartElement");
    decltype(EndElement)* endElement = library.Find<decltype(EndElement)>("EndElement");
    decltype(DocCharacters)* docCharacters = library.Find<decltype(DocCharacters)>("DocCharacters");
};

/// Tells "<root @id=7 <customer=Ann > >", where x:name is a name of "urn:x", and writes down in the same form what it
/// hears.
struct Program {
    // The document is what Traverse tells, heard is what the callbacks of Handler write down, and
    // answers gets one "-" for a call that was not answered with 0. Nothing clears heard or
    // answers between runs, so a Program used twice gathers both.
    std::string document, heard, answers;
    Telling telling;
    bool isDeaf = false;

    static Program& Of(void* handler) { return *static_cast<Program*>(handler); }

    // Goes through the words once. A word with "=" is told at once as start, text and end; a word
    // without it opens an item that stays in the list of open names until its ">" comes.
    static void Traverse(InputTraversal* call) {
        Program& self = Of(call->handler);
        EXITPARAM* parameters = call->parameters;
        // An answer of 0 adds nothing, so an empty string at the end means that no call was
        // refused.
        const auto note = [&](int32_t answer) { self.answers += answer == 0 ? "" : "-"; };
        note(self.telling.startDocument(parameters, nullptr));
        std::vector<std::string> open;
        for (const std::string_view word : Words(self.document)) {
            // Closes the innermost open item, so the list must not be empty here. A refused item
            // without "=" is never put on the list, and its ">" would then close its parent; the
            // documents here have refusals only for words with values.
            if (word == ">") {
                const ItemInformationRecord about{.isComplex = 1, .typeName = open.back().c_str()};
                // The record points into the last string of the list, so the name is removed only
                // after the call.
                note(self.telling.endElement(parameters, &about));
                open.pop_back();
                continue;
            }
            // Only the first "=" divides, so a value may hold others. Without one, equals is npos,
            // and npos - 1 is still longer than any word, so the name is the whole rest: "@id=7"
            // gives "id", and "<root" gives "root".
            const size_t equals = word.find('=');
            const std::string name(word.substr(1, equals - 1));
            const size_t colon = name.find(':');
            // "x:price" gives the prefix "x", the address "urn:x" and the type name "price".
            // Without a colon the prefix is empty and typeUri stays null, although nameSpace then
            // holds "urn:".
            const std::string prefix = name.substr(0, colon == name.npos ? 0 : colon);
            const std::string nameSpace =
                prefix == "xsi" ? "http://www.w3.org/2001/XMLSchema-instance" : "urn:" + prefix;
            // The record borrows its texts from name and nameSpace, which live until the end of
            // this round; the same record serves the start, both pieces of text and the end.
            ItemInformationRecord about{.isComplex = equals == word.npos,
                                        .isAttribute = word[0] == '@',
                                        .dataType = ITEM_TEXT,
                                        .codePage = kCharsetUtf8,
                                        .typeName = name.c_str() + (colon == name.npos ? 0 : colon + 1),
                                        .typeUri = prefix.empty() ? nullptr : nameSpace.c_str()};
            CopyText(about.typePrefix, sizeof about.typePrefix, prefix);
            const int32_t answer = self.telling.startElement(parameters, &about);
            note(answer);
            // A refused item gets neither text nor end, so it leaves exactly one "-" in answers.
            if (answer != 0) continue;
            if (equals == word.npos) {
                open.push_back(name);
                continue;
            }
            const std::string_view value = word.substr(equals + 1);
            // Halved by bytes, not by characters: the two bytes of "\xC3\xAB" come in two calls
            // with one byte each. A single character makes the first piece empty, and the empty
            // value of "@k=" makes two calls of length 0.
            const size_t half = value.size() / 2;
            note(self.telling.docCharacters(parameters, &about, value.data(), static_cast<int32_t>(half)));
            note(self.telling.docCharacters(parameters, &about, value.data() + half,
                                            static_cast<int32_t>(value.size() - half)));
            note(self.telling.endElement(parameters, &about));
        }
        note(self.telling.endDocument(parameters, nullptr));
    }

    // Splits at blanks, so a value can't contain one, and several blanks in a row yield no empty
    // words. The views point into the given text, which must not change while they are in use.
    static std::vector<std::string_view> Words(std::string_view text) {
        std::vector<std::string_view> words;
        // Drops the word and the blank behind it. The last word may have no blank, and the limit
        // keeps end + 1 from going past the end of the text.
        for (size_t end = 0; !text.empty(); text.remove_prefix(std::min(end + 1, text.size()))) {
            end = std::min(text.find(' '), text.size());
            if (end != 0) words.push_back(text.substr(0, end));
        }
        return words;
    }

    // The handler keeps the address of this Program, which therefore has to stay in place until
    // the run is over. The callbacks are lambdas without captures, because they become plain
    // function pointers, and they find their Program through call->handler.
    DataHandler Handler() {
        DataHandler handler{.handler = this, .traverseInput = Traverse};
        if (isDeaf) return handler;
        handler.startDocument = [](DataHandler* call, ItemInformationRecord*) {
            Of(call->handler).heard += "{";
            return 0;
        };
        handler.endDocument = [](DataHandler* call, ItemInformationRecord*) { Of(call->handler).heard += "}"; };
        handler.startElement = [](DataHandler* call, ItemInformationRecord* about) {
            std::string& heard = Of(call->handler).heard;
            // The kind picks the sign: 0 is an element "<", 1 an attribute "@" and 2 a namespace
            // declaration "#".
            heard += "<@#"[about->isAttribute];
            if (about->typePrefix[0]) heard += std::string(about->typePrefix) + ":";
            heard += about->typeName;
            // The occurrence is written only when it is not the first, so that a document without
            // repetitions is heard in the same words in which it was told.
            if (about->iteration != 1) heard += "#" + std::to_string(about->iteration);
            // What has a value ends in "=", so that the text of docCharacters follows directly;
            // anything else ends in a blank before its first part.
            heard += about->isComplex ? " " : "=";
            return 0;
        };
        handler.endElement = [](DataHandler* call, ItemInformationRecord* about) {
            Of(call->handler).heard += about->isComplex ? "> " : " ";
            return 0;
        };
        handler.docCharacters = [](DataHandler* call, ItemInformationRecord* about, const void* bytes, int32_t length,
                                   int32_t) {
            const std::string_view text(static_cast<const char*>(bytes), static_cast<size_t>(length));
            constexpr int32_t kDeclaration = 2;  // whose text is UTF-16
            const auto* wide = static_cast<const char16_t*>(bytes);
            // The length counts bytes, so it is divided by the size of a unit: the ten bytes of
            // "urn:s" are five units of UTF-16.
            Of(call->handler).heard += about->isAttribute == kDeclaration
                                           ? ToUtf8(std::u16string_view(wide, text.size() / sizeof(char16_t)))
                                           : std::string(text);
            return 0;
        };
        return handler;
    }
};

class DataHandlers : public testing::Test {
  protected:
    // Starting and ending the API in the constructor and destructor puts one such pair around each
    // test.
    DataHandlers() { EXPECT_EQ(qpiInitAPI(nullptr), 0); }
    ~DataHandlers() override { EXPECT_EQ(qpiTermAPI(), 0); }
    // Builds Copying.qmc from kSchema before the test body; tests that need another schema call
    // MakeMap again.
    void SetUp() override { place.MakeMap(kSchema); }

    // Overrides the card's adapter with "XML" and sets the handler on the adapter object that the
    // card then returns. The ASSERT leaves this function before a missing adapter could be used;
    // the caller goes on.
    static void Attach(QPIOBJ* card, DataHandler* handler) {
        QPIOBJ* adapter = nullptr;
        EXPECT_EQ(qpiCardOverrideAdapter(card, "XML", 0), 0);
        ASSERT_EQ(qpiCardGetAdapterObject(card, &adapter), 0);
        EXPECT_EQ(qpiAdaptSetExternalDataHandler(adapter, handler), 0);
    }

    /// Null: the card keeps its file.
    int Run(DataHandler* source, DataHandler* target, const char* name = "Copying.qmc") {
        QPIOBJ *map = nullptr, *card = nullptr;
        EXPECT_EQ(qpiMapLoadFile(&map, place.Path(name).c_str()), 0);
        // Handlers are attached between loading and running, and only to this loaded map: the next
        // Run loads the file again and starts without them.
        if (source && qpiMapGetInputCardObject(map, 1, &card) == 0) Attach(card, source);
        if (target && qpiMapGetOutputCardObject(map, 1, &card) == 0) Attach(card, target);
        EXPECT_EQ(qpiMapRun(map), 0);
        // Code and message are asked of the map, so both are read before it is unloaded. The
        // message is kept in the fixture for tests to print when the code is not the expected one.
        const int code = IntegerOf(map, QPI_ERROR_CODE);
        message = TextOf(map, QPI_ERROR_MSG);
        EXPECT_EQ(qpiMapUnload(map), 0);
        return code;
    }

    Workplace place;
    std::string message;
};

TEST_F(DataHandlers, TellAndHearDocuments) {
    const char* const kDocument =
        "<root @id=7 <customer=Zo\xC3\xAB&Sons <part @id=a <part @id=b > > <note=1<2 <part @id=c > >";
    Program program{.document = kDocument};
    DataHandler handler = program.Handler();
    EXPECT_EQ(Run(&handler, nullptr), kMapCompleted) << message;
    EXPECT_EQ(program.answers, "");
    // Text is told as it is and escaped on writing: "&Sons" becomes "&amp;Sons", and "1<2" becomes
    // "1&lt;2".
    EXPECT_EQ(
        ReadTextFile(place.Path("Target")),
        "<root id=\"7\">\r\n<customer>Zo\xC3\xAB&amp;Sons</customer>\r\n<part id=\"a\">\r\n<part id=\"b\"></part>\r\n"
        "</part>\r\n<note>1&lt;2</note>\r\n<part id=\"c\"></part>\r\n</root>\r\n");

    // The first run had no target handler, so heard is still empty here and holds the second run
    // only.
    EXPECT_EQ(Run(&handler, &handler), kMapCompleted) << message;
    std::string expected = kDocument;
    // Of the three parts, only the last is a second occurrence: "b" is the first within "a", and
    // the note between "a" and "c" does not restart the count. The five characters "<part" become
    // "<part#2".
    expected.replace(expected.find("<part @id=c"), 5, "<part#2");
    EXPECT_EQ(program.heard, "{" + expected + " }");
}

/// Each text comes in two pieces, which may divide a character.
TEST_F(DataHandlers, TellWhatFilesHold) {
    // The parts of this schema serve the pairs below: c has text with an optional attribute, n may
    // be nil, B extends A for xsi:type, and the wildcards admit the names with the prefixes x and
    // y.
    place.MakeMap(
        "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'><xs:element name='root'><xs:complexType><xs:sequence>"
        "<xs:element name='c' minOccurs='0' maxOccurs='9'><xs:complexType><xs:simpleContent>"
        "<xs:extension base='xs:string'><xs:attribute name='k'/></xs:extension></xs:simpleContent></xs:complexType>"
        "</xs:element><xs:element name='day' type='xs:date' minOccurs='0'/>"
        "<xs:element name='n' type='xs:int' nillable='true' minOccurs='0'/><xs:element name='a' type='A' "
        "minOccurs='0'/>"
        "<xs:any namespace='##other' processContents='lax' minOccurs='0' maxOccurs='9'/></xs:sequence>"
        "<xs:anyAttribute processContents='lax'/></xs:complexType></xs:element><xs:complexType name='A'/>"
        "<xs:complexType name='B'><xs:complexContent><xs:extension base='A'><xs:attribute name='b'/></xs:extension>"
        "</xs:complexContent></xs:complexType></xs:schema>");
    // On the left a document as it is told, on the right the same one as a file. The XML
    // declaration is told as an item "prolog" with its version as an attribute.
    constexpr std::pair<const char*, const char*> kDocuments[] = {
        {"<root <c=\xC3\xAB <day=2024-01-02 >", "<root><c>\xC3\xAB</c><day>2024-01-02</day></root>"},
        {"<root <c @k= > <c > <c @k=1 > <c > >", "<root><c k=''/><c/><c k='1'/><c/></root>"},
        {"<prolog @version=1.0 > <root <c > >", "<?xml version='1.0'?><root><c/></root>"},
        {"<root <c=a <n @xsi:nil=true > >",
         "<root xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance'><c>a</c><n xsi:nil='true'/></root>"},
        {"<root <a @b=1 @xsi:type=B > >",
         "<root xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance'><a b='1' xsi:type='B'/></root>"},
        {"<root @id=7 @x:id=8 <x:price @x:of=1<2 <deep=a&b > <y:size=6 >",
         R"(<root id="7" xmlns:x="urn:x" x:id="8"><x:price x:of="1&lt;2"><deep>a&amp;b</deep></x:price>)"
         R"(<y:size xmlns:y="urn:y">6</y:size></root>)"},
    };
    for (const auto& [told, file] : kDocuments) {
        Program program{.document = told};
        DataHandler handler = program.Handler();
        EXPECT_EQ(Run(&handler, nullptr), kMapCompleted) << message;
        EXPECT_EQ(program.answers, "") << told;
        // Read before the next line, since place.Run writes the same file Target from the document
        // on the right.
        const std::optional<std::string> copied = ReadTextFile(place.Path("Target"));
        EXPECT_EQ(place.Run(file), 0) << file;
        EXPECT_EQ(copied, ReadTextFile(place.Path("Target")));
    }
}

/// Its own type may be told, or its parts at once.
TEST_F(DataHandlers, TellCardsWithoutASchema) {
    const std::string orders = WEFT_EXAMPLES "/orders/";
    // Both runs below load the MakeInvoices.qmc that this command builds, so the test stops if it
    // fails.
    ASSERT_EQ(RunCommand({WEFT_BUILDMAP, orders + "trade.qts", orders + "trade.xml", "MakeInvoices", place.Path("")}),
              0);
    const std::string order = "<Order <OrderId=A2 <Customer=miller <OrderDate=20240301 <Quantity=12 <Price=9.99 >";
    // The order is told first by itself and then inside an OrderFile; both must give the same
    // invoice, whose amount is 12 * 9.99 = 119.88.
    for (const std::string& document : {order, "<OrderFile " + order + " >"}) {
        Program program{.document = document};
        DataHandler handler = program.Handler();
        EXPECT_EQ(Run(&handler, nullptr, "MakeInvoices.qmc"), kMapCompleted) << message;
        EXPECT_EQ(program.answers, "");
        EXPECT_EQ(ReadTextFile(place.Path("invoices.txt")), "A2,MILLER,2024-03-31,119.88,BULK\n");
    }
}

TEST_F(DataHandlers, TellLargeDocuments) {
    constexpr int kNotes = 100'000;
    Program program{.document = "<root @id=7 <customer=Ann "};
    // Values count from 0 and occurrences from 1, so the last note is heard as
    // "<note#100000=99999".
    for (int i = 0; i < kNotes; ++i) program.document += "<note=" + std::to_string(i) + " ";
    program.document += ">";
    const std::string document = program.document;
    DataHandler handler = program.Handler();
    EXPECT_EQ(Run(&handler, &handler), kMapCompleted) << message;
    // Whoever hears them is told which occurrence each one is.
    EXPECT_GT(program.heard.size(), document.size());
    EXPECT_NE(program.heard.find("<note#100000=99999 > }"), std::string::npos);
}

TEST_F(DataHandlers, HearNamespaces) {
    std::string schema = kSchema;
    // Puts the types into the namespace "urn:s" and makes it the default one, without which the
    // unprefixed type='Part' would no longer find its type. Elements inside root stay without a
    // namespace, so customer and note have no prefix below.
    schema.insert(schema.find("><xs:element"), " targetNamespace='urn:s' xmlns='urn:s'");
    place.MakeMap(schema, "urn:s&s urn:t&t");
    const std::string document = "<s:root xmlns:s='urn:s' id='7'><customer>Ann</customer><note>n</note></s:root>";
    ASSERT_FALSE(WriteFileSafely(place.Path("Source"), document));
    Program program;
    DataHandler handler = program.Handler();
    EXPECT_EQ(Run(nullptr, &handler), kMapCompleted) << message;
    // Both pairs given to MakeMap are heard as declarations, ahead of the id, though the file
    // itself declares only "s".
    EXPECT_EQ(program.heard, "{<s:root #s=urn:s #t=urn:t @id=7 <customer=Ann <note=n > }");
}

TEST_F(DataHandlers, KnowWhatHasNoPlace) {
    // The schema knows neither the attribute size nor the element price. Each is refused with one
    // "-", while the items around them are still taken and the map completes.
    Program program{.document = "<root @id=7 @size=8 <price=1 <customer=Ann <note=n >"};
    DataHandler handler = program.Handler();
    EXPECT_EQ(Run(&handler, nullptr), kMapCompleted) << message;
    EXPECT_EQ(program.answers, "--");
    program.document = "<root @id=7 <note=n >";
    EXPECT_EQ(Run(&handler, nullptr), kMapInContainsErrWarn) << "a required part is missing";
    // One handler has a function that tells nothing, the other has no function at all; both make
    // the input invalid.
    DataHandler silent{.traverseInput = [](InputTraversal*) {}}, nobody{};
    EXPECT_EQ(Run(&silent, nullptr), kMapInputInvalid);
    EXPECT_EQ(Run(&nobody, nullptr), kMapInputInvalid);
}

}  // namespace
}  // namespace weft::test
