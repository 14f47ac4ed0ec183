// Settings files and property texts of the platform API.
#include <gtest/gtest.h>

#include "platform/ini.h"
#include "platform/objects.h"
#include "platform/xml_ini.h"
#include "tests/fuzz/driver.h"

namespace weft {
namespace {

std::string ToText(ByteView data) {
    return std::string(data.begin(), data.end());
}

fuzz::Bytes Seed(std::string_view text) {
    return fuzz::Bytes(text.begin(), text.end());
}

std::string Written(const CQpiXml& document) {
    std::string text;
    document.Generate(text);
    return text;
}

// Compares the second writing with the first and not with the input, since a document need not be
// written the way it was typed. Once written, a text must parse and come out the same again.
TEST(Fuzz, SmallXmlComesBackAsWritten) {
    fuzz::Run({Seed("<?xml version=\"1.0\"?><!DOCTYPE a><!-- c --><a x='1' y=\"2\">text<b/><c>more</c></a>")},
              [](ByteView data) {
                  CQpiXmlIni settings;
                  CQpiXml& document = settings.GetDocument();
                  if (document.Parse(ToText(data)) != QPI_SUCCESS) return;
                  std::string text = Written(document);
                  ASSERT_EQ(document.Parse(text), QPI_SUCCESS) << text;
                  ASSERT_EQ(Written(document), text);
                  const char* const kNames[] = {"a", "Port"};
                  // A refusal to set the value is accepted here. If it was set, the changed
                  // document must still parse.
                  if (!settings.SetText("80", nullptr, kNames)) return;
                  ASSERT_EQ(document.Parse(Written(document)), QPI_SUCCESS);
              });
}

// Sets a number in whatever the damaged text left, then checks that it can be found again, also
// after a second section was written to.
TEST(Fuzz, IniFilesKeepWhatWasSet) {
    fuzz::Run({Seed("[Execution]\r\nlocale = fr ;why\r\nCount=;x\r\n[Other Part]\r\nMaxCount=5\r\n"),
               Seed("; note\n[Count]\nExecution=1\n[Execution]\nCount=2\n")},
              [](ByteView data) {
                  std::string text = ToText(data);
                  if (text.ends_with('\r')) return;  // would make a CR LF of the first LF added
                  CQpiIni ini;
                  ini.SetContent(text);
                  ASSERT_EQ(ini.SetInt("Execution", "Count", 77), 1);
                  // The default is 0, so a key that cannot be found shows up as a difference from
                  // 77.
                  ASSERT_EQ(ini.GetInt("Execution", "Count", 0), 77) << ini.GetContent();
                  ASSERT_EQ(ini.SetText("Other Part", "locale", "de"), 1);
                  // Writing to another section may move text about, but must not touch the value
                  // set before.
                  ASSERT_EQ(ini.GetInt("Execution", "Count", 0), 77) << ini.GetContent();
              });
}

TEST(Fuzz, PropertyTextsSetOnlyWhatTheyMay) {
    fuzz::Run({Seed("<Map><x id='0' type='int'>7</x><y id=\"1\" type=\"text\">a &amp; b&#xD;</y></Map>")},
              [](ByteView data) {
                  CQpiObject map(QPI_KIND_MAP);
                  int code = qpiPropertySetPropertiesXML(&map, ToText(data).c_str());
                  // Other error codes go on on purpose: a text refused halfway may have set some
                  // properties, and what the map holds by then must still be written as a text
                  // that it accepts itself.
                  if (code == QPI_XML_LIBRARY_FAILED) return;
                  CQpiString<char> text;
                  map.GetAllPropertiesXML(text, 1);
                  ASSERT_EQ(qpiPropertySetPropertiesXML(&map, text.GetPtr()), QPI_SUCCESS) << text.GetPtr();
              });
}

}  // namespace
}  // namespace weft
