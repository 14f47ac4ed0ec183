/*
 * Checks three ways of keeping settings as text: a small XML document, INI files, and settings
 * stored in such an XML document. Texts are parsed, changed and written out again, and the result
 * is compared character by character, line ends included. Written and Value are the short ways to
 * a document's text and to one INI value. The file tests work in a scratch folder and go through
 * save and load. Note that the INI functions return 1 for success, whereas loading and saving XML
 * settings returns 0.
 */
#include <gtest/gtest.h>

#include "host/files.h"
#include "platform/ini.h"
#include "platform/xml_ini.h"
#include "tests/host/scratch_folder.h"

namespace {

using weft::ScratchFolder;

// ----------------------------------------------------------------------------------------------------------------- XML

std::string Written(const CQpiXml& document, bool indent) {
    std::string text;
    document.Generate(text, indent);
    return text;
}

TEST(SmallXml, ComesBackAsWritten) {
    // Without indenting, the input comes back exactly: the kind of quotes, the entity and the
    // choice between a short tag and a separate end tag are all kept. With indenting, each node
    // gets its own line ending in CR LF, with one tab a level.
    const struct {
        const char *text, *indented;
    } kCases[] = {
        {"<a x=\"1\"><b/>text</a>", "<a x=\"1\">\r\n\t<b/>\r\n\ttext\r\n</a>\r\n"},
        {"<a></a>", "<a>\r\n</a>\r\n"},
        {"<?xml version=\"1.0\"?><!DOCTYPE a><!-- c --><a>x &amp; y</a>",
         "<?xml version=\"1.0\"?>\r\n<!DOCTYPE a>\r\n<!-- c -->\r\n<a>\r\n\tx &amp; y\r\n</a>\r\n"},
        {"<a x='say \"b\"'/>", "<a x='say \"b\"'/>\r\n"},
    };
    for (const auto& c : kCases) {
        CQpiXml document;
        EXPECT_EQ(document.Parse(c.text), 0) << c.text;
        EXPECT_EQ(Written(document, false), c.text);
        EXPECT_EQ(Written(document, true), c.indented);
    }
    CQpiXml document;
    EXPECT_EQ(document.Parse("<?xml?><a/>", true), 0);
    // The declaration stands first in the text, yet the root is the element.
    EXPECT_EQ(document.GetRoot()->name, "a");
}

TEST(SmallXml, TellsWhatIsWrongAndWhere) {
    const struct {
        const char* text;
        int code, line, column;
    } kCases[] = {
        {"<a>\n<b x=1/>", QPI_XML_SYNTAX, 2, 6},
        {"<a_b/>", QPI_XML_SYNTAX, 1, 3},
        {"<a><![CDATA[x]]></a>", QPI_XML_SYNTAX, 1, 5},
        {"<a></b>", QPI_XML_TAGS_MISMATCH, 1, 7},
        {"<a/><b/>", QPI_XML_MANY_TOP_LEVEL, 1, 6},
        {"x<a/>", QPI_XML_INVALID_ELEMENT, 1, 2},
        {"<a>", QPI_XML_NO_TOP_LEVEL, 1, 4},
        {"", QPI_XML_NO_TOP_LEVEL, 1, 1},
        {"<a x", QPI_XML_END_OF_BUFFER, 1, 5},
        {"<a x=\"1", QPI_XML_END_OF_BUFFER, 1, 8},
        {"<a x=\"<\"/>", QPI_XML_SYNTAX, 1, 7},
        {"<!-- a -- b --><a/>", QPI_XML_SYNTAX, 1, 8},
    };
    for (const auto& c : kCases) {
        CQpiXml document;
        EXPECT_EQ(document.Parse(c.text), c.code) << c.text;
        EXPECT_EQ(document.GetErrLine(), c.line) << c.text;
        EXPECT_EQ(document.GetErrColumn(), c.column) << c.text;
    }
    // Unlike the lone start tag in the table, this open element already has a finished child when
    // the text ends.
    EXPECT_EQ(CQpiXml().Parse("<a><b/>"), 0) << "open elements end with the text";
}

TEST(SmallXml, MayBeDeepButNotEndless) {
    // Each start tag has 3 characters. All 10,000 plus the inner element make 10,001 levels, one
    // too many; substr(3) drops one tag and brings it to the 10,000 allowed.
    std::string deep;
    for (int i = 0; i < 10'000; ++i) deep += "<a>";
    CQpiXml document;
    EXPECT_EQ(document.Parse(deep + "<b/>"), QPI_XML_INTERNAL);
    EXPECT_EQ(document.Parse(deep.substr(3) + "<b/>"), 0);
    // Each of the 9,999 outer elements takes 7 characters with its end tag, and the inner one
    // takes 4.
    EXPECT_EQ(Written(document, false).size(), 9'999 * 7 + 4u);
    CQpiXmlNode* node = &document.NewRoot();
    // Nodes added by calls are not held to the parser's limit. Leaving the test frees a tree of
    // 200,000 levels, which could exhaust the stack if every level needed a nested call.
    for (int i = 0; i < 200'000; ++i) node = &node->NewAsFirstChild();
}

TEST(SmallXml, IsCopiedWhole) {
    CQpiXml document, other;
    const std::string text = "<a x=\"1\"><b><c/>text</b><!-- d --><e><f></f></e></a>";
    ASSERT_EQ(document.Parse(text), 0);
    CQpiXml copy(document);
    other = copy;
    // Emptied before the copies are looked at, so nodes shared with them would be noticed.
    document.Empty();
    EXPECT_EQ(Written(copy, false), text);
    EXPECT_EQ(Written(other, false), text);
    // The assignment below takes its source from inside the tree it replaces, so the last child
    // has to outlive the removal of the old children.
    QPIXMLNODE* root = other.GetRoot();
    *root = *root->LastChild();
    EXPECT_EQ(Written(other, false), "<e><f></f></e>") << "a part in place of the whole";
    // The children taken over must point to the node they now hang under, not to the one they came
    // from.
    EXPECT_EQ(root->FirstChild()->Parent(), root);
}

TEST(SmallXml, IsBuiltNodeByNode) {
    QPIXML document;
    QPIXMLNODE *root, *child, *node;
    EXPECT_EQ(qpiXmlNewRoot(&root, &document), 0);
    qpiXmlSetElemName(root, "a");
    // Asks for the short form without an end tag, but this takes effect only while the element is
    // empty; the child added next brings the end tag back.
    qpiXmlSetElemHasEnd(root, 0);
    EXPECT_EQ(qpiXmlNewAsLastChild(&child, root), 0);
    qpiXmlSetElemNameW(child, u"b");
    EXPECT_EQ(qpiXmlNewBefore(&node, child), 0);
    qpiXmlSetElemName(node, "x");
    qpiXmlSetElemValue(node, "1");
    // Attributes are nodes among the children, so this type turns the sibling before b into an
    // attribute of a.
    qpiXmlSetElemType(node, QPI_XML_ATTRIBUTE);
    EXPECT_EQ(Written(document, false), "<a x=\"1\"><b></b></a>") << "an element with content has an end";
    EXPECT_EQ(qpiXmlGetPrevSibling(&node, child), 0);
    EXPECT_STREQ(qpiXmlElemName(node), "x");
    // Walking past the last sibling is no error: the code is 0 and the node null.
    EXPECT_EQ(qpiXmlGetNextSibling(&node, child), 0);
    EXPECT_EQ(node, nullptr);
    // Even the root has a parent, an internal node holding the top level. Nothing may be put
    // beside that node, as the refusal below shows.
    EXPECT_EQ(qpiXmlGetParent(&node, root), 0);
    EXPECT_STREQ(qpiXmlElemName(node), "QpiXmlInternalRoot");
    EXPECT_EQ(qpiXmlNewAfter(&child, node), QPI_ONE_TOP_LEVEL);

    // Starts with content to show that generating appends to the text.
    QPISTR text("> ");
    // A second root is accepted here and reported only when the document is generated. The first
    // root has been written by then, so text is not empty after the failure.
    EXPECT_EQ(qpiXmlNewRoot(&node, &document), 0);
    EXPECT_EQ(qpiXmlGenerate(&document, &text, 0, 0), QPI_XML_MANY_TOP_LEVEL);
    EXPECT_EQ(text.GetView(), "> <a x=\"1\"><b></b></a>");
}

// ----------------------------------------------------------------------------------------------------------- INI files

std::string Value(const std::string& text, const char* section, const char* key) {
    // ini and out live until the result has been turned into a std::string, so the caller never
    // holds a pointer into them.
    CQpiIni ini;
    ini.SetContent(text);
    CQpiString<char> out;
    return ini.GetText(section, key, "default", out);
}

TEST(IniFiles, AnswerByNamesInAnyCase) {
    const std::string kText =
        "Outside=1\r\n[Execution]\r\nlocale=fr_FR\r\n Blank=1\r\nPath = C:\\x ;comment\r\nTwo=a  ;x\r\n"
        "None=;x\r\nSemicolon=a;b\r\nMaxCount=5\r\n; note\r\n\r\nCount=3\r\nMinSize=7\r\n"
        "\t[ Odd]\r\n[Resource Manager]\r\nCentralMgmt=1\r\n[Last]\r\nA=1\nB=2";
    // The default stands for a missing section or a null key; a missing key in an existing section
    // gives an empty text. A semicolon starts a comment after a blank or directly after the equals
    // sign, so a;b stays whole. One blank before the comment is dropped, which leaves one of the
    // two in Two. Count prefers its own line to MaxCount, while Size, having none, is answered by
    // MinSize. In a text with CR LF a bare LF ends no line, so B is not found.
    const struct {
        const char *section, *key, *value;
    } kCases[] = {
        {"execution", "LOCALE", "fr_FR"},
        {"Execution", "Outside", ""},
        {"Execution", "Blank", ""},
        {"Execution", "Path", "C:\\x"},
        {"Execution", "Two", "a "},
        {"Execution", "None", ""},
        {"Execution", "Semicolon", "a;b"},
        {"Execution", "Count", "3"},
        {"Execution", "Size", "7"},
        {"Resource Manager", "CentralMgmt", "1"},
        {"Last", "A", "1"},
        {"Last", "B", ""},
        {"Missing", "A", "default"},
        {"Execution", nullptr, "default"},
    };
    for (const auto& c : kCases) EXPECT_EQ(Value(kText, c.section, c.key), c.value) << (c.key ? c.key : "null");
    EXPECT_EQ(Value("[a]\nB=2\nC=3\n", "A", "c"), "3") << "lines of this machine";

    CQpiIni ini;
    ini.SetContent(kText);
    EXPECT_EQ(ini.GetInt("Execution", "MaxCount", 9), 5);
    // An empty value gives the default, but one that is not a number gives 0.
    EXPECT_EQ(ini.GetInt("Execution", "None", 9), 9);
    EXPECT_EQ(ini.GetInt("Execution", "Path", 9), 0);
}

TEST(IniFiles, ChangeOnlyWhatIsSet) {
    // A new key goes to the end of its section after an empty line, and line ends follow the text,
    // with CR LF for an empty one. A changed key keeps its spelling and its comment. Where the
    // comment directly followed the equals sign a blank is added, because new;why would be read as
    // one value. Names must match whole, so MaxCount and MyS are left alone.
    const struct {
        const char *before, *section, *key, *value, *after;
    } kCases[] = {
        {"", "S", "Key", "5", "\r\n[S]\r\nKey=5\r\n"},
        {"[S]\r\nA=1\r\n", "s", "Key", "5", "[S]\r\nA=1\r\n\r\nKey=5\r\n"},
        {"[S]\r\n[T]\r\n", "S", "Key", "5", "[S]\r\n\r\nKey=5\r\n[T]\r\n"},
        {"[S]\r\nkey = old ;why\r\n", "S", "Key", "new", "[S]\r\nkey = new ;why\r\n"},
        {"[S]\r\nKey=;why\r\n", "S", "Key", "new", "[S]\r\nKey=new ;why\r\n"},
        {"[S]\r\nMaxCount=9\r\n", "S", "Count", "5", "[S]\r\nMaxCount=9\r\n\r\nCount=5\r\n"},
        {"[MyS]\nA=1\n", "S", "A", "5", "[MyS]\nA=1\n\n[S]\nA=5\n"},
    };
    for (const auto& c : kCases) {
        CQpiIni ini;
        ini.SetContent(c.before);
        EXPECT_EQ(ini.SetText(c.section, c.key, c.value), 1);
        EXPECT_EQ(ini.GetContent(), c.after);
        // What was written must also be found by the reading side.
        EXPECT_EQ(Value(ini.GetContent(), c.section, c.key), c.value);
    }
    CQpiIni ini;
    // Each of these would read back differently or break up the file: a line break could start a
    // section, a semicolon a comment, and outer blanks would be lost. They are refused with 0 and
    // the content stays as it was.
    for (const char* value : {"5\r\n[T]", ";5", "5 ;x", " 5", "5\t"}) EXPECT_EQ(ini.SetText("S", "Key", value), 0);
    for (const char* key : {"Key\n[T]", "[T]", "a=b", static_cast<const char*>(nullptr)})
        EXPECT_EQ(ini.SetText("S", key, "5"), 0);
    EXPECT_EQ(ini.GetContent(), "");
}

TEST(IniFiles, AreSavedWhole) {
    ScratchFolder folder;
    std::string path = folder / "product.ini";
    QPIINI ini;
    // A missing file gives 0, but ini remains usable, so a first start can fill and save it.
    EXPECT_EQ(qpiIniLoad(&ini, path.c_str()), 0);
    EXPECT_EQ(qpiIniSetInt(&ini, "Server", "Port", 80), 1);
    EXPECT_EQ(qpiIniSave(&ini, path.c_str()), 1);
    EXPECT_EQ(qpiIniSave(&ini, (folder / "missing/product.ini").c_str()), 0);
    QPIINI again;
    EXPECT_EQ(qpiIniLoad(&again, path.c_str()), 1);
    EXPECT_EQ(qpiIniGetInt(&again, "Server", "Port", 0), 80);
}

// ----------------------------------------------------------------------------------------------------- Settings in XML

TEST(XmlSettings, AreAttributesOrElements) {
    ScratchFolder folder;
    std::string path = folder / "settings.xml";
    const struct {
        unsigned options;
        const char* text;
    } kCases[] = {
        {QPI_XML_INI_ATTRIBUTES, "<Settings Port=\"80\"/>\r\n"},
        {0, "<Settings>\r\n\t<Port>\r\n\t\t80\r\n\t</Port>\r\n</Settings>\r\n"},
    };
    for (const auto& c : kCases) {
        QPIXMLINI settings;
        // Clears every flag except the wanted one. With options 0 the mask has all bits set, so
        // nothing is left and elements are written.
        qpiXmlIniClearOptionFlags(&settings, ~c.options);
        // The names form a path from the top and end with a null pointer. The null before them is
        // the starting position, here the document itself.
        EXPECT_EQ(qpiXmlIniSetText(&settings, "80", nullptr, "Settings", "Port", nullptr), 1);
        EXPECT_EQ(qpiXmlIniSave(&settings, path.c_str()), 0);
        EXPECT_EQ(weft::ReadTextFile(path), c.text);
        int line = 0;
        EXPECT_EQ(qpiXmlIniLoad(&settings, path.c_str(), &line), 0);
        EXPECT_STREQ(qpiXmlIniGetText(&settings, "", nullptr, "Settings", "Port", nullptr), "80");
        // The element form is saved with line breaks and tabs around 80. If these were read as
        // part of the value, each round of loading and saving would add more.
        EXPECT_EQ(qpiXmlIniSave(&settings, path.c_str()), 0);
        EXPECT_EQ(weft::ReadTextFile(path), c.text) << "does not grow";

        EXPECT_EQ(qpiXmlIniSetText(&settings, "", nullptr, "Settings", "Port", nullptr), 1);
        EXPECT_EQ(qpiXmlIniSave(&settings, path.c_str()), 0);
        EXPECT_EQ(qpiXmlIniLoad(&settings, path.c_str(), &line), 0);
        // An empty value counts as set, so the default is not used.
        EXPECT_STREQ(qpiXmlIniGetText(&settings, "default", nullptr, "Settings", "Port", nullptr), "");
    }
}

TEST(XmlSettings, RefuseWhatAFileCannotHold) {
    QPIXMLINI settings;
    // The first value holds a character that would open a tag. The second holds both kinds of
    // quotes, so neither could enclose it as an attribute. One kind alone is accepted, as the last
    // line shows.
    for (const char* value : {"a<b", "'\""})
        EXPECT_EQ(qpiXmlIniSetText(&settings, value, nullptr, "Settings", "Port", nullptr), 0) << value;
    // The XML parser refuses underscores in names, so a file with this one could not be loaded
    // again.
    EXPECT_EQ(qpiXmlIniSetText(&settings, "1", nullptr, "Settings", "Max_Count", nullptr), 0);
    EXPECT_EQ(qpiXmlIniSetText(&settings, "1", nullptr, nullptr), 0);
    // The refused calls created nothing on the way, not even Settings.
    EXPECT_EQ(settings.GetDocument().GetRoot(), nullptr);
    EXPECT_EQ(qpiXmlIniSetText(&settings, "a & \"b\"", nullptr, "Settings", "Port", nullptr), 1);
}

TEST(XmlSettings, AreWalkedByEqualNames) {
    QPIXMLINI settings;
    constexpr const char* kText = "<s><job n=\"1\"/><!-- job --><other/><job n=\"2\"/></s>";
    ASSERT_EQ(settings.GetDocument().Parse(kText), 0);
    QPIXMLNODE* first = qpiXmlIniGetFirstPos(&settings, nullptr, "s", "job", nullptr);
    QPIXMLNODE* last = qpiXmlIniGetLastPos(&settings, nullptr, "s", "job", nullptr);
    EXPECT_EQ(qpiXmlIniGetInt(&settings, 0, first, "n", nullptr), 1);
    // Steps to the next element of the same name, past the comment and other.
    EXPECT_EQ(qpiXmlIniGetNextPos(&settings, first), last);
    EXPECT_EQ(qpiXmlIniGetPrevPos(&settings, last), first);
    EXPECT_EQ(qpiXmlIniGetNextPos(&settings, last), nullptr);
    QPIXMLNODE* made = qpiXmlIniGetNextPosCreate(&settings, last);
    EXPECT_EQ(qpiXmlIniSetInt(&settings, 3, made, "n", nullptr), 1);
    // The position is the root itself. A sibling would be a second top-level element, so nothing
    // is made and the result is null.
    EXPECT_EQ(qpiXmlIniGetNextPosCreate(&settings, qpiXmlIniGetFirstPos(&settings, nullptr, "s", nullptr)), nullptr);
    EXPECT_EQ(Written(settings.GetDocument(), false),
              "<s><job n=\"1\"/><!-- job --><other/><job n=\"2\"/><job n=\"3\"/></s>");
}

TEST(XmlSettings, TellWhyTheyCannotBeLoaded) {
    ScratchFolder folder;
    std::string path = folder / "settings.xml";
    QPIXMLINI settings;
    int line = 0;
    EXPECT_EQ(qpiXmlIniLoad(&settings, path.c_str(), &line), QPI_FILE_OPEN_FAILED);
    weft::WriteFileSafely(path, std::string_view("<a>\n<b>\n</c></a>"));
    EXPECT_EQ(qpiXmlIniLoad(&settings, path.c_str(), &line), QPI_XML_TAGS_MISMATCH);
    EXPECT_EQ(line, 3);
    EXPECT_EQ(qpiXmlIniSave(&settings, (folder / "missing/settings.xml").c_str()), QPI_FILE_OPEN_FAILED);
}

}  // namespace
