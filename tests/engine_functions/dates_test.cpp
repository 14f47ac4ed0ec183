// Functions about dates and times.

#include "host/clock.h"
#include "tests/engine_functions/value_table.h"

namespace weft::test {
namespace {

// Pins what the date and time functions give by turning their results into text inside the rule.
// Fixed dates go through Check, which compares the output with a literal. The clock functions have
// no fixed answer, so their values come raw from ValuesOf and are compared with one another and
// with LocalNow.
TEST(Dates, TextsAndBack) {
    // A text that is no real date gives nothing: 2023 has no 29 February, and "2024" is too short.
    // Six digits get the century 20, so "991231" is 2099. A format must match the whole text, so
    // one blank after "31/12/1999" is enough to fail.
    Check({
        {R"(DATETOTEXT(TEXTTODATE("20240229")))", "20240229"},
        {R"(DATETOTEXT(TEXTTODATE("20230229")))", "NONE"},
        {R"(DATETOTEXT(TEXTTODATE("991231")))", "20991231"},
        {R"(DATETOTEXT(TEXTTODATE("20240131235959")))", "20240131235959"},
        {R"(DATETOTEXT(TEXTTODATE("2024")))", "NONE"},
        {R"(DATETOTEXT(TEXTTODATE("")))", "NONE"},
        {R"(TIMETOTEXT(TEXTTOTIME("1359")))", "135900"},
        {R"(TIMETOTEXT(TEXTTOTIME("235959")))", "235959"},
        {R"(TIMETOTEXT(TEXTTOTIME("2560")))", "NONE"},
        {R"(TIMETOTEXT(TEXTTODATE("20240131235959")))", "235959"},
        {R"(FROMDATETIME(TEXTTODATE("20240131"), "{DD.MM.CCYY}"))", "31.01.2024"},
        {R"(FROMDATETIME(TEXTTODATE("20240131"), "{DAY, D MONTH CCYY} {HH24:MM}"))",
         "Wednesday, 31 January 2024 00:00"},
        {R"(FROMDATETIME(TEXTTODATE("19890107"), "{EEYY}"))", "昭和64"},
        {R"(FROMDATETIME(TEXTTODATE("20240131"), "?"))", "NONE"},
        {R"(FROMDATETIME(TEXTTODATE("20240131")))", "20240131000000"},
        {R"(FROMDATETIME(TEXTTODATE(""), "{CCYY}"))", "NONE"},
        {R"(DATETOTEXT(TODATETIME("31/12/1999", "{DD/MM/CCYY}")))", "19991231"},
        {R"(DATETOTEXT(TODATETIME("31/12/1999", "{MM/DD/CCYY}")))", "NONE"},
        {R"(DATETOTEXT(TODATETIME("31/12/1999 ", "{DD/MM/CCYY}")))", "NONE"},
        {R"(DATETOTEXT(TODATETIME("31/12/1999", "?")))", "NONE"},
        {R"(DATETOTEXT(TODATETIME("19991231")))", "19991231"},
        {R"(DATETOTEXT(TODATETIME("Jan 7, 1999 11:05 PM", "{MON D, CCYY} {HH12:MM AM/PM}")))", "19990107230500"},
    });
}

TEST(Dates, Arithmetic) {
    // 1900 is no leap year but 2000 is, so the day after 28 February differs. A time without a
    // date wraps at midnight: 00:10 less 20 minutes is 23:50. Day numbers start with 1 at
    // 18650101; 1865 has 365 days, so 18660101 is 366, and an earlier date gives 0.
    Check({
        {R"(DATETOTEXT(ADDDAYS(TEXTTODATE("20000228"), 1)))", "20000229"},
        {R"(DATETOTEXT(ADDDAYS(TEXTTODATE("19000228"), 1)))", "19000301"},
        {R"(DATETOTEXT(ADDDAYS(TEXTTODATE("20041231"), 0)))", "20041231"},
        {R"(DATETOTEXT(ADDDAYS(TEXTTODATE("20010101"), -1)))", "20001231"},
        {R"(DATETOTEXT(ADDDAYS(TEXTTODATE("20010101"), 1.5)))", "NONE"},
        {R"(DATETOTEXT(ADDDAYS(TEXTTODATE("20010101"), TEXTTONUMBER(""))))", "NONE"},
        {R"(DATETOTEXT(ADDDAYS(TEXTTODATE(""), 1)))", "NONE"},
        {R"(DATETOTEXT(ADDDAYS(TEXTTOTIME("1200"), 1)))", "NONE"},
        {R"(DATETOTEXT(ADDHOURS(TEXTTODATE("20001231233000"), 1)))", "20010101003000"},
        {R"(TIMETOTEXT(ADDHOURS(TEXTTOTIME("2330"), 1)))", "003000"},
        {R"(TIMETOTEXT(ADDHOURS(TEXTTODATE("20001231"), 1)))", "NONE"},
        {R"(TIMETOTEXT(ADDMINUTES(TEXTTOTIME("1059"), 61)))", "120000"},
        {R"(TIMETOTEXT(ADDMINUTES(TEXTTOTIME("0010"), -20)))", "235000"},
        {R"(FROMDATETIME(ADDDAYS(TEXTTODATE("19890107"), 1), "{EEYY}"))", "平成01"},
        {R"(NUMBERTOTEXT(DATETONUMBER(TEXTTODATE("18650101"))))", "1"},
        {R"(NUMBERTOTEXT(DATETONUMBER(TEXTTODATE("18660101"))))", "366"},
        {R"(NUMBERTOTEXT(DATETONUMBER(TEXTTODATE("18000101"))))", "0"},
        {R"(NUMBERTOTEXT(DATETONUMBER(TEXTTODATE(""))))", "NONE"},
        {R"(DATETOTEXT(NUMBERTODATE(366)))", "18660101"},
        {R"(DATETOTEXT(NUMBERTODATE(0)))", "NONE"},
    });
}

TEST(Dates, Now) {
    const std::vector<std::string> values = ValuesOf({
        {"DATETOTEXT(CURRENTDATE())"},
        {"TIMETOTEXT(CURRENTTIME())"},
        {"DATETOTEXT(CURRENTDATETIME())"},
        {R"(DATETOTEXT(CURRENTDATETIME("{CCYY-MM-DD}")))"},
        {R"(DATETOTEXT(ADDDAYS(CURRENTDATETIME("{CCYY-MM-DD}"), 0)))"},
        {R"(FROMDATETIME(CURRENTDATETIME(), "{CCYY-MM-DD}"))"},
        {R"(DATETOTEXT(CURRENTDATETIME("?")))"},
        {"NUMBERTOTEXT(DATETONUMBER(CURRENTDATE()))"},
    });
    const std::string &date = values[0], &time = values[1];
    // Read after the map has run, so the year may have changed in between; hence the tolerance of
    // 1 below.
    const CalendarTime now = LocalNow();
    EXPECT_NEAR(now.year, std::stoi(date.substr(0, 4)), 1);
    EXPECT_EQ(date.size(), 8u);
    EXPECT_EQ(time.size(), 6u);
    EXPECT_EQ(values[2], date + time);
    const std::string written = date.substr(0, 4) + "-" + date.substr(4, 2) + "-" + date.substr(6);
    EXPECT_EQ(values[3], written);
    // Adding zero days keeps the dashes, so the presentation travels with the value.
    EXPECT_EQ(values[4], written);
    EXPECT_EQ(values[5], written);
    // ValuesOf leaves nothing as an empty text; only Check turns it into "NONE".
    EXPECT_EQ(values[6], "");
    // 2024-02-29 has the number 58133, so 50000 was passed in 2001.
    EXPECT_GT(std::stoi(values[7]), 50000);
}

}  // namespace
}  // namespace weft::test
