// XML schemas open as type trees.

#include "host/files.h"
#include "host/notices.h"
#include "tests/support/checked_java.h"
#include "tests/support/test_server.h"
#include "tests/treestore/open_tree.h"

namespace weft {
namespace {

using test::OpenTree;

std::string Schema(const std::string& content) {
    return "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'>" + content + "</xs:schema>";
}

// Each test gets a folder of its own, in which schemas, their caches and the copies of network
// files lie side by side. A cache bears the name of its schema with the ending qtx, so writing and
// describing the same name again goes through the cache of the earlier call.
class SchemaTrees : public testing::Test {
  protected:
    // A file of the same name is replaced, which the tests use to change a schema between two
    // calls of Describe.
    std::string Write(const std::string& name, const std::string& content) {
        const std::string path = folder_ / name;
        EXPECT_FALSE(WriteFileSafely(path, content));
        return path;
    }
    // Success and failure both come back as text, so one comparison covers either. The error is
    // asked of handle 0 because a failed open leaves no tree to ask. Each call opens the file
    // anew, and so a second call shows whether the cache was used.
    std::string Describe(const std::string& path) {
        const OpenTree tree = OpenTree::Open(path);
        return tree ? tree.Describe() : "error " + std::to_string(TDBGetLastError(0));
    }

    ScratchFolder folder_;
};

// In the expected texts, round brackets hold the types below a type and square brackets its
// components, attributes first. So a(b#c,in#,b#c_attribute) has three types below it: the hyphen
// of b-c became #, the name in got a # behind it, and the attribute took a suffix because an
// element has its name. Three wildcards, two of them for ##other, make only anyElem and anyElem2.
TEST_F(SchemaTrees, HoldWhatDocumentsMayHold) {
    struct Case {
        const char *schema, *tree;
    };
    // The first entry names Case because a braced list in a range loop takes its element type from
    // there; the entries without a type name follow it.
    for (const Case& one : {
             Case{"<xs:element name='day' type='xs:date'/>",
                  "XSD(day,Document_day(prolog(version,encoding,standalone)[version|encoding|standalone])[prolog|day])"
                  "[day]"},
             // What the network would have to tell is known.
             {"<xs:import namespace='http://www.w3.org/XML/1998/namespace' schemaLocation='http://127.0.0.1:1/x.xsd'/>"
              "<xs:element name='a'><xs:complexType><xs:attribute ref='xml:lang'/></xs:complexType></xs:element>",
              "a(lang)[lang]"},
             {"<xs:import namespace='http://www.w3.org/XML/1998/namespace'/>"
              "<xs:element name='a'><xs:complexType><xs:attribute ref='xml:space'/></xs:complexType></xs:element>",
              "a(space)[space]"},
             // An attribute gives way to an element of its name; what no rule can spell is replaced.
             {"<xs:element name='a'><xs:complexType><xs:sequence><xs:element name='b-c' type='xs:int'/><xs:element "
              "name='in' type='xs:int'/>"
              "</xs:sequence><xs:attribute name='b-c' use='required'/></xs:complexType></xs:element>",
              "a(b#c,in#,b#c_attribute)[b#c_attribute|b#c|in#]"},
             // An element keeps its name when a type has it, too.
             {"<xs:element name='x' type='a'/><xs:complexType name='a'><xs:attribute name='i' type='xs:int'/>"
              "</xs:complexType><xs:element name='a' type='xs:int'/>",
              "XSD(x[a_type],a,a_type(i)[i],"},
             // Choices, groups of any order, and sequences that repeat or stand in another group
             {"<xs:element name='a'><xs:complexType><xs:sequence><xs:choice><xs:element name='b' type='xs:int'/>"
              "<xs:sequence><xs:element name='c' type='xs:int'/></xs:sequence></xs:choice>"
              "<xs:element name='b' type='xs:int'/></xs:sequence></xs:complexType></xs:element>",
              "a(choice(b,sequence(c)[c])[b|sequence],b)[choice|b]"},
             {"<xs:element name='a'><xs:complexType><xs:all><xs:element name='b' type='xs:int'/></xs:all>"
              "</xs:complexType></xs:element>",
              "a(all(b)[b])[all]"},
             // An element that holds itself, one that stands twice, and one whose place others take
             {"<xs:element name='a'><xs:complexType><xs:sequence><xs:element ref='a' minOccurs='0'/></xs:sequence>"
              "</xs:complexType></xs:element>",
              "a(sequence[a])[sequence]"},
             {"<xs:element name='a'><xs:complexType><xs:sequence><xs:element ref='b'/><xs:element ref='c'/>"
              "<xs:element ref='b'/></xs:sequence></xs:complexType></xs:element>"
              "<xs:element name='b' type='xs:int'/><xs:element name='c' type='xs:int' substitutionGroup='b'/>",
              "XSD(a(sequence[b_choice])[b_choice|c|sequence],b,c,b_choice[b|c],"},
             {"<xs:element name='a'><xs:complexType mixed='true'><xs:sequence><xs:element name='b' type='xs:int'/>"
              "<xs:any/></xs:sequence><xs:anyAttribute/></xs:complexType></xs:element>",
              "a(choice(text,b,anyElem)[text|b|anyElem],anyAttr)[anyAttr|choice]"},
             {"<xs:element name='a'><xs:complexType mixed='true'><xs:sequence><xs:any namespace='##other'/>"
              "<xs:any namespace='##local'/><xs:any namespace='##other'/></xs:sequence></xs:complexType></xs:element>",
              "a(choice(text,anyElem,anyElem2)[text|anyElem|anyElem2])[choice]"},
             {"<xs:element name='a' type='T'/><xs:complexType name='T' abstract='true'/>"
              "<xs:complexType name='U'><xs:complexContent><xs:extension base='T'><xs:attribute name='u'/>"
              "</xs:extension></xs:complexContent></xs:complexType>",
              "a[U]"},
         }) {
        const std::string path = Write("one.xsd", Schema(one.schema));
        const std::string tree = Describe(path);
        // Each expectation is only a fragment of the description, so a case shows just the part of
        // the tree that it is about.
        EXPECT_NE(tree.find(one.tree), tree.npos) << tree;
        // All cases share the name one.xsd and so one cache. Without it, each tree has to be built
        // from the schema just written.
        std::filesystem::remove(folder_ / "one.qtx");
    }
}

/// A tree that was read from its cache bears the name that the test gave it there.
TEST_F(SchemaTrees, AreKeptBesideTheSchemaUntilOneOfItsFilesChanges) {
    // The ampersands, the blank and the umlauts have to survive on the way from the path and the
    // schemaLocation to the file. Only the reference inside the XML spells the ampersand as an
    // entity.
    std::filesystem::create_directory(folder_ / "B&B&");
    const std::string part = Write("B&B&/größere Teile&.xsd", Schema("<xs:element name='p' type='xs:int'/>"));
    const std::string path = Write("B&B&/one.xsd", Schema("<xs:include schemaLocation='größere Teile&amp;.xsd'/>"
                                                          "<xs:element name='apple' type='xs:int'/>"));
    const std::string cache = folder_ / "B&B&/one.qtx";
    // Puts a mark into the cache that the schema does not have: a later description with "cache"
    // was read from the file, one with "apple" was built from the schema. Both words have five
    // letters, so nothing in the file moves. The cache must exist already, since the result of
    // reading it is used unchecked.
    const auto markCache = [&] {
        std::string content = *ReadTextFile(cache);
        for (size_t at = content.find("apple"); at != content.npos; at = content.find("apple", at))
            content.replace(at, 5, "cache");
        EXPECT_FALSE(WriteFileSafely(cache, content));
    };
    EXPECT_NE(Describe(path).find("apple"), std::string::npos);
    markCache();
    EXPECT_NE(Describe(path).find("cache"), std::string::npos);
    {
        // Two handles for one schema are open at the same time and must describe the same tree.
        const OpenTree tree = OpenTree::Open(path), again = OpenTree::Open(path);
        char name[1000];
        ASSERT_TRUE(GetTreeFileName(tree, name, 999));
        // A tree from a schema gives its cache as its file, not the schema.
        EXPECT_EQ(name, cache);
        EXPECT_EQ(DBAnalyzedOK(tree), 1);
        EXPECT_EQ(again.Describe(), tree.Describe());
    }

    // Only the included part changes while one.xsd stays as it was, so the cache has to depend on
    // the included files, too. That apple is back shows a newly built tree.
    Write("B&B&/größere Teile&.xsd", Schema("<xs:element name='pear' type='xs:int'/>"));
    const std::string changed = Describe(path);
    EXPECT_NE(changed.find("apple"), changed.npos);
    EXPECT_NE(changed.find("pear"), changed.npos);
    markCache();
    EXPECT_NE(Describe(path).find("cache"), std::string::npos) << "the new tree is kept, too";

    // Another schema of the name has the same cache.
    markCache();
    // The schemas one.xsd and one.xml both lead to one.qtx. The marked cache must not answer for
    // one.xml, and the tree of one.xml then takes its place, which is why the last description
    // finds apple again and not the mark.
    const std::string other = Write("B&B&/one.xml", Schema("<xs:element name='other' type='xs:int'/>"));
    EXPECT_NE(Describe(other).find("other"), std::string::npos);
    EXPECT_NE(Describe(path).find("apple"), std::string::npos);
}

TEST_F(SchemaTrees, NeedNoPlaceForTheirFile) {
    const std::string path = Write("one.xsd", Schema("<xs:element name='apple' type='xs:int'/>"));
    // A folder with the name of the cache keeps the file from being written. Both opens still have
    // to succeed, and the tree must not count as changed.
    std::filesystem::create_directory(folder_ / "one.qtx");
    const OpenTree tree = OpenTree::Open(path), again = OpenTree::Open(path);
    EXPECT_EQ(GetDBChangedFlag(tree), 0) << "nobody has to save it";
    EXPECT_EQ(again.Describe(), tree.Describe());
}

// The copy of a network file lies beside the schema that needs it. Its name is made of host, port
// and path, with %3A for the colon and an underscore for each slash: parts/a.xsd on the server
// ends in _parts_a.xsd.
TEST_F(SchemaTrees, KeepWhatTheNetworkHas) {
    const ScratchFolder web;
    std::filesystem::create_directory(web / "parts");
    // The outer file names its part by a relative path, so that has to be resolved against the
    // address of all.xsd and not against the folder of one.xsd.
    EXPECT_FALSE(WriteFileSafely(web / "all.xsd", Schema("<xs:include schemaLocation='parts/a.xsd'/>")));
    EXPECT_FALSE(WriteFileSafely(web / "parts/a.xsd", Schema("<xs:element name='apple' type='xs:int'/>")));
    test::TestServer server([&](uint16_t port) {
        return std::vector<std::string>{"/usr/bin/python3", "-m", "http.server", "-b",
                                        "127.0.0.1",        "-d", web.Path(),    std::to_string(port)};
    });
    ASSERT_TRUE(server);
    const std::string host = "127.0.0.1%3A" + server.PortText();
    const std::string path =
        Write("one.xsd", Schema("<xs:include schemaLocation='http://127.0.0.1:" + server.PortText() + "/all.xsd'/>"));
    EXPECT_NE(Describe(path).find("apple"), std::string::npos);
    // From here on nothing answers at the address, so whatever still opens comes from the kept
    // copies.
    server.End();
    EXPECT_EQ(ReadTextFile(folder_ / (host + "_parts_a.xsd")), ReadTextFile(web / "parts/a.xsd"));

    // A changed copy counts as a change of the schema: pear can only come from this file, and the
    // cached tree with apple is out of date.
    Write(host + "_parts_a.xsd", Schema("<xs:element name='pear' type='xs:int'/>"));
    EXPECT_NE(Describe(path).find("pear"), std::string::npos);
    std::string told;
    // The hook holds a reference to a local string, so it has to be taken back before the test
    // ends.
    SetNoticeHook([&](std::string_view, std::string_view text) { told = text; });
    Write(host + "_parts_a.xsd", "<html><body>Who are you?</body></html>");
    // A copy that is no schema makes the open fail, and the notice names the file so that the user
    // can find it.
    EXPECT_EQ(Describe(path), "error 19");
    EXPECT_NE(told.find("It is kept as " + (folder_ / (host + "_parts_a.xsd")) + ";"), told.npos) << told;
    // With neither copy nor server the notice gives the address together with the name under which
    // the file is expected.
    std::filesystem::remove(folder_ / (host + "_parts_a.xsd"));
    EXPECT_EQ(Describe(path), "error 19");
    EXPECT_NE(told.find("/parts/a.xsd as " + (folder_ / (host + "_parts_a.xsd"))), told.npos) << told;
    SetNoticeHook({});
}

// The script answers each request with blocks of 65536 blanks and never stops, so the open returns
// only if the reader gives up by itself.
TEST_F(SchemaTrees, WaitForNoAnswerWithoutAnEnd) {
    const std::string endless =
        Write("endless.py",
              "import http.server, sys\n"
              "class Endless(http.server.BaseHTTPRequestHandler):\n"
              "    def do_GET(self):\n"
              "        self.send_response(200)\n"
              "        self.end_headers()\n"
              "        while True: self.wfile.write(b' ' * 65536)\n"
              "    def log_message(self, *_): pass\n"
              "    def log_error(self, *_): pass\n"
              "http.server.HTTPServer(('127.0.0.1', int(sys.argv[1])), Endless).serve_forever()\n");
    test::TestServer server([&](uint16_t port) {
        return std::vector<std::string>{"/usr/bin/python3", endless, std::to_string(port)};
    });
    ASSERT_TRUE(server);
    std::string told;
    SetNoticeHook([&](std::string_view, std::string_view text) { told = text; });
    // The element needs a type T that no file here defines, so error 19 alone would not show the
    // cause. The notice about 20 MB does.
    EXPECT_EQ(Describe(Write("one.xsd", Schema("<xs:include schemaLocation='http://127.0.0.1:" + server.PortText() +
                                               "/all.xsd'/><xs:element name='a' type='T'/>"))),
              "error 19");
    SetNoticeHook({});
    EXPECT_NE(told.find("\nThe server sends more than 20 MB\n"), told.npos) << told;
}

TEST_F(SchemaTrees, LeaveFilesOfOthersAlone) {
    const std::string path = Write("one.xsd", Schema("<xs:element name='a' type='xs:int'/>"));
    const std::string expected = Describe(path);
    // The first Describe has left a cache of this name, and the foreign text replaces it. The
    // schema must still open, and the file must stay as it is.
    const std::string foreign = Write("one.qtx", "<no type tree at all/>");
    EXPECT_EQ(Describe(path), expected);
    EXPECT_EQ(ReadTextFile(foreign), "<no type tree at all/>");

    // This file is a valid type tree but was not made from trade.xsd. It must neither be taken for
    // the tree of the schema nor be overwritten, though it has the name of the cache.
    ASSERT_EQ(SaveTypeDB(test::TradeTree(), (folder_ / "trade.qtx").c_str(), 0, 0), 1);
    const std::optional<std::string> tree = ReadTextFile(folder_ / "trade.qtx");
    EXPECT_NE(Describe(Write("trade.xsd", Schema("<xs:element name='a' type='xs:int'/>"))).find("XSD(a,"),
              std::string::npos);
    EXPECT_EQ(ReadTextFile(folder_ / "trade.qtx"), tree);
}

TEST_F(SchemaTrees, SayWhatIsWrong) {
    std::string told;
    SetNoticeHook([&](std::string_view, std::string_view text) { told = text; });
    struct Case {
        const char *content, *error, *notice;
    };
    const std::string secret = Write("secret.txt", "secret");
    // The entity points to a file outside the schema and is used twice, in a documentation and
    // directly below the root.
    const std::string entity = "<!DOCTYPE s [<!ENTITY e SYSTEM '" + secret + "'>]>" +
                               Schema(
                                   "<xs:element name='a'><xs:annotation><xs:documentation>&e;</xs:documentation>"
                                   "</xs:annotation></xs:element>&e;");
    const std::string part =
        "file:" + Write("part.xsd", Schema("\n\n<xs:element name='a' type='no'/>")) + ", line 3: src-resolve";
    for (const Case& wrong : {
             Case{"no markup", "error 6", ""},
             {"<order>\n<line>A</line></order>", "error 19", "This is a document, and no XML schema"},
             {"<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'/>", "error 19", "The schema has no element"},
             {"<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'>\n<xs:element name='a' type='no'/></xs:schema>",
              "error 19", "Line 2: src-resolve"},
             {"<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'><xs:include "
              "schemaLocation='part.xsd'/></xs:schema>",
              "error 19", part.c_str()},
         }) {
        // Without this, the notice of the case before could pass for the one of this case.
        told.clear();
        EXPECT_EQ(Describe(Write("wrong.xsd", wrong.content)), wrong.error) << wrong.content;
        // Only the start of the notice is compared, since the rest may hold details. An empty
        // expectation fits every notice.
        EXPECT_EQ(told.substr(0, std::string_view(wrong.notice).size()), wrong.notice) << told;
        // A schema that fails leaves no cache behind.
        EXPECT_FALSE(FileExists(folder_ / "wrong.qtx"));
    }
    std::string shared, parts, elements;
    for (int i = 0; i < 100; ++i) {
        shared += FormatTemplate("<xs:element name='e%d' type='xs:int'/>", i);
        parts += FormatTemplate("<xs:element ref='e%d'/>", i);
    }
    // 660 elements with 100 references each make 66000 parts, just above the limit of 65280. The
    // references share 100 elements, so the schema text itself stays simple.
    for (int i = 0; i < 660; ++i)
        elements += FormatTemplate(
            "<xs:element name='a%d'><xs:complexType><xs:sequence>%s</xs:sequence></xs:complexType></xs:element>", i,
            parts);
    EXPECT_EQ(Describe(Write("large.xsd", Schema(shared + elements))), "error 19");
    EXPECT_EQ(told.find("The schema makes types with more than 65280 parts, too many"), 0) << told;
    EXPECT_NE(Describe(Write("entity.xsd", entity)).find("XSD(a"), std::string::npos) << told;
    // The notices must repeat neither the content of the file nor its name, as both contain this
    // word.
    EXPECT_EQ(told.find("secret"), told.npos);
    SetNoticeHook({});
}

TEST_F(SchemaTrees, FindTypesThroughComponents) {
    const std::string path = Write("one.xsd", Schema("<xs:element name='a' type='T'/><xs:complexType name='T'>"
                                                     "<xs:sequence><xs:element name='b' type='xs:int'/></xs:sequence>"
                                                     "</xs:complexType>"));
    const OpenTree tree = OpenTree::Open(path);
    // Paths follow components, and T is a component of a, though as a type it stands beside a. So
    // XSD:a:T:b arrives at the same handle as T:b, while leaving out T finds nothing.
    EXPECT_EQ(GetTypeHandle(tree, "XSD:a:T:b"), tree.At("T:b"));
    EXPECT_EQ(GetTypeHandle(tree, "XSD:a:b"), 0);
    EXPECT_EQ(GetPrevSiblingType(tree, tree.At("T")), tree.At("a"));
}

}  // namespace
}  // namespace weft
