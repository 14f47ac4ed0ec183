#include "formats/adapters.h"

#include <gtest/gtest.h>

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

TEST(Adapters, AnswerToNumbers) {
    const std::vector<uint16_t> all = GetAdptValues();
    EXPECT_EQ(all.front(), kAdapterFile);
    for (const uint16_t id : all) EXPECT_NE(GetAdptStringByNumber(id, 2), "") << id;
    EXPECT_EQ(GetAdptStringByNumber(kAdapterDatabase, 0), "Database");
    EXPECT_EQ(GetAdptStringByNumber(kAdapterDatabase, 99), "");
    EXPECT_EQ(AdptGetFlagsByNumber(kAdapterFile, 4), AdptGetFlags(kAdapterFile, AdapterChoice::TargetOnSuccess));
    EXPECT_EQ(AdptGetFlagsByNumber(kAdapterFile, 99), 0);
    EXPECT_TRUE(AdptTestConditionByNumber(kAdapterDatabase, 6));
    EXPECT_FALSE(AdptTestConditionByNumber(kAdapterFile, 6));
    EXPECT_TRUE(AdptTestConditionByNumber(kAdapterFile, 3));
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
        {"-cmd 'load -password secret x' -x", "-cmd 'load -password *** x' -x"},
        {"-ADDCMD \"--yes --passphrase secret\"", "-ADDCMD \"--yes --passphrase ***\""},
        {"-URL me:secret@host/a:b@c me:other@host", "-URL me:***@host/a:b@c me:other@host"},
        {"<url>anna:x@h/y</url><pass>my secret</pass><t/>", "<url>anna:***@h/y</url><pass>***</pass><t/>"},
        {"-url ftp://me:se?cr#et@host/x -acct secret", "-url ftp://me:***@host/x -acct ***"},
        {"-url ftp://me:sec/ret@host:21/x -url h:21/a@b", "-url ftp://me:***@host:21/x -url h:21/a@b"},
        {"-password:secret -x", "-password:*** -x"},
        {"-PW:'my secret' -x", "-PW:*** -x"},
        {"load --token secret --password secret -x", "load --token *** --password *** -x"},
        {"--token=secret -x", "--token=*** -x"},
        {"curl -u me:secret --user 'me:my (secret)' -u me", "curl -u me:*** --user 'me:***' -u me"},
        {"-cmd \"curl -H 'Authorization: Bearer x' -H \\\"X-Api-Key: y\\\" u\"",
         "-cmd \"curl -H 'Authorization:***' -H \\\"X-Api-Key:***\" u\""},
        {"-URL 'https://h/a?access_token=x&page=2&apiKey=y#z' -url h?token=x",
         "-URL 'https://h/a?access_token=***&page=2&apiKey=***#z' -url h?token=***"},
        {"-cmd 'openssl cms -passin pass:secret -in x'", "-cmd 'openssl cms -passin *** -in x'"},
        {"-cmd 'cat x' -DECODE PGP(-PW secret -ACTION x)", "-cmd 'cat x' -DECODE PGP(-PW *** -ACTION x)"},
        {"-TRANSPORT HTTP (-URL ftp://me:a(b@host -PW a(b)", "-TRANSPORT HTTP (-URL ftp://me:***@host -PW ***"},
        {"-URL 'ftp://me:my secret@host/x y' -session s1", "-URL 'ftp://me:***@host/x y' -session ***"},
        {"-URL https://h/a?sig=x&code=y&postcode=123 -x", "-URL https://h/a?sig=***&code=***&postcode=123 -x"},
        {"-URL https://hooks.example.com/T1/B2/x -x", "-URL https://hooks.example.com/*** -x"},
        {"-URL https://h/bot12:secret/send?a=b", "-URL https://h/***/send?a=b"},
        {"-pass 'don''t' -x", "-pass *** -x"},
        {"curl -d token=secret -d 'a=1&client_secret=x&b=2' u", "curl -d token=*** -d 'a=1&client_secret=***&b=2' u"},
        {"MY_API_KEY=secret load --api-key x --key file", "MY_API_KEY=*** load --api-key *** --key file"},
        {R"(curl -d '{"password": "my secret", "keyword": 1}')", R"(curl -d '{"password":***, "keyword": 1}')"},
        {"-echo Cookie: a=1; b=2\r\nX-Api-Key: x\r\n\r\nText", "-echo Cookie:***\r\nX-Api-Key:***\r\n\r\nText"},
        {"in.txt", "in.txt"},
        {"-pw", "-pw"},
        {"", ""},
    };
    for (const auto& [command, masked] : cases) EXPECT_EQ(GetAdptMaskedCmd(command), masked);
    const std::pair<const char*, const char*> rules[] = {
        {R"(GET("HTTP", "-url ""http://me:secret@h/?a=" + Name + """ -pass " + "secret", "x"))",
         R"(GET("HTTP", "-url ""http://me:***@h/?a=" + Name + """ -pass " + "***", "x"))"},
        {R"(IF(Key:Row = "x", "pass"))", R"(IF(Key:Row = "x", "pass"))"},
    };
    for (const auto& [rule, masked] : rules) EXPECT_EQ(GetMaskedRule(rule), masked);
    EXPECT_EQ(ShownSource(kAdapterFile, "a -pw secret"), "a -pw secret");  // the name of a file
    EXPECT_EQ(ShownSource(CARD_ADAPTER_FIRST_BY_NUMBER, "-pw secret"), "-pw ***");
}
