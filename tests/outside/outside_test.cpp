#include <gtest/gtest.h>

#include "host/files.h"
#include "outside/adaptcore/adaptcore.h"
#include "outside/msgtable/msgtable.h"
#include "outside/rulemsgs/rulemsgs.h"

using namespace weft;

TEST(Adapters, AreFoundByTheNameInFront) {
    EXPECT_EQ(GetAdptFromString(""), kAdapterFile);
    EXPECT_EQ(GetAdptFromString("file"), kAdapterFile);
    EXPECT_EQ(GetAdptFromString("DB -X 1"), kAdapterDatabase);
    EXPECT_EQ(GetAdptFromString("DBX"), kAdapterUnknown);
    EXPECT_EQ(GetAdptString(kAdapterDatabase, AdapterText::ShortName), "DB");
    EXPECT_EQ(GetAdptString(199, AdapterText::ShortName), "");
    EXPECT_TRUE(AdptTestCondition(kAdapterDatabase, AdapterAbility::Retry));
    EXPECT_FALSE(AdptTestCondition(199, AdapterAbility::Retry));
    EXPECT_EQ(AdptGetFlags(199, AdapterChoice::SourceScope), 0);
}

TEST(Adapters, CommandsShowNoPassword) {
    const std::pair<const char*, const char*> cases[] = {
        {"-USER me -PASSWORD secret -T", "-USER me -PASSWORD *** -T"},
        {"-pass 'my secret'  -x", "-pass ***  -x"},
        {"-URL ftp://me:secret@host/a:b@c -T", "-URL ftp://me:***@host/a:b@c -T"},
        {"-URL ftp://me:se@cret@host", "-URL ftp://me:***@host"},
        {"-URL http://host:80/x", "-URL http://host:80/x"},
        {"-C \"DSN=x;PWD=secret;A=1\"", "-C \"DSN=x;PWD=***;A=1\""},
        {"DSN=x;Password={a;b};A=1", "DSN=x;Password=***;A=1"},
        {"PWD='", "PWD=***"},
        {"in.txt", "in.txt"},
        {"-pw", "-pw"},
        {"", ""},
    };
    for (const auto& [command, masked] : cases) EXPECT_EQ(GetAdptMaskedCmd(command), masked);
}

TEST(ResourceNames, StandForTheirValues) {
    const std::string path = testing::TempDir() + "names.txt";
    ASSERT_FALSE(WriteFileSafely(path, "# places\r\nIN = /data/in\r\n\r\nno value\nBoth=%IN%=x\nIN=/new\nLast=1"));
    const auto names = ResourceNames::Load(path);
    ASSERT_TRUE(names);
    const std::pair<const char*, std::optional<std::string>> cases[] = {
        {"%in%/a.txt", "/new/a.txt"}, {"%Both%%LAST%", "%IN%=x1"}, {"100%in%", "100/new"}, {"%x%IN%", "%x/new"},
        {"%unknown%", std::nullopt},  {"50%", std::nullopt},       {"", std::nullopt},
    };
    for (const auto& [text, resolved] : cases) EXPECT_EQ(names->Resolve(text), resolved) << text;

    ASSERT_FALSE(RemoveFile(path));
    EXPECT_FALSE(names->Refresh(path));
    EXPECT_EQ(names->Resolve("%IN%"), "/new");
    EXPECT_FALSE(ResourceNames::Load(path));
}

TEST(RuleMessages, HaveNumbers) {
    EXPECT_EQ(RuleMessage(1), u"The rule is valid.");
    EXPECT_EQ(RuleMessage(1091), u"current date and time");
    EXPECT_EQ(RuleMessage(1009), u"");
    EXPECT_EQ(RuleMessage(-1), u"");
}
