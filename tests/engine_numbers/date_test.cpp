/*
 * Checks how dates and times are read from text, written, moved, compared and stored as bytes of
 * an item. Format decodes a pattern, and Turn reads a text by one format and writes it by another,
 * so a row of a table tests both directions. Read yields the bare value for the tests of
 * arithmetic, the calendar and items. The rules are passed in with a fixed year, so no result
 * depends on the clock.
 */
#include <gtest/gtest.h>

#include <array>
#include <string>

#include "engine/values/date_text.h"
#include "engine/values/item_date.h"
#include "formats/charsets.h"
#include "formats/literals.h"
#include "formats/patterns.h"

namespace weft {
namespace {

// A fixed year keeps the century of two-digit years the same in every run: "240131" is 20240131.
constexpr DateRules kRules = {.currentYear = 2024};

DateFormat Format(std::string_view pattern, CharsetCode charset = kCharsetAscii, uint8_t language = 0) {
    const auto presentation = ParseDatePattern(pattern);
    EXPECT_TRUE(presentation) << pattern;
    const TextState state;
    DateFormat format = DecodeDateFormat(state, GetCharset(charset), language, *presentation);
    EXPECT_TRUE(format.ok) << pattern;
    return format;
}

DateFormat With(DateFormat format, std::string none, std::string zero) {
    format.noneText = std::move(none);
    format.zeroText = std::move(zero);
    return format;
}

/// "INVALID", "NONE", or the text in another pattern.
std::string Turn(const DateFormat& from, std::string_view text, const DateFormat& to, const DateRules& rules = kRules) {
    const DateReading reading = ReadDate(from, rules, text);
    // Reading must use up the whole text. A ninth digit behind CCYYMMDD leaves a byte over and
    // makes a date invalid that would otherwise be good.
    if (!reading.Complete(text.size())) return "INVALID";
    std::string out;
    // A null value stands for no value. It writes the text the format has for that, and nothing if
    // it has none, which shows as "NONE".
    AppendDate(to, rules, reading.kind == DateReading::Kind::None ? nullptr : &reading.value, out);
    return out.empty() ? "NONE" : out;
}

// Fields are checked against each other, not just one by one. Day 60 of 2024 is 29 February (31 +
// 29), and day 366 is refused for 2023, which has 365. A weekday must fit its date, so "Thu" fails
// for 31 January 2024, a Wednesday.
TEST(DateText, ReadsAndWrites) {
    struct Case {
        std::string_view from, text, to, result;
    };
    // A field whose value is missing is written as one "#" for each of its places: a year alone
    // gives "##/2024". A part in brackets is left out instead, while seconds that a pattern
    // demands become 00. Digits of a fraction are cut or filled to the range in the pattern: .25
    // by SS.3-6 gives "30.250". Eras change within a year, so 29 July 1912 is M45 and the next day
    // T01.
    const Case cases[] = {
        {"CCYYMMDD", "20240229", "CCYY-MM-DD", "2024-02-29"},
        {"CCYYMMDD", "20230229", "CCYY-MM-DD", "INVALID"},
        {"CCYYMMDD", "19000229", "CCYY-MM-DD", "INVALID"},
        {"CCYYMMDD", "20000229", "D.M.YY", "29.2.00"},
        {"CCYYMMDD", "20240001", "CCYY-MM-DD", "INVALID"},
        {"CCYYMMDD", "20241301", "CCYY-MM-DD", "INVALID"},
        {"CCYYMMDD", "2024013", "CCYY-MM-DD", "INVALID"},
        {"CCYYMMDD", "202401311", "CCYY-MM-DD", "INVALID"},
        {"YYMMDD", "240131", "CCYYMMDD", "20240131"},
        {"M/D/CCYY", "1/31/2024", "MM/DD/YY", "01/31/24"},
        {"CCYYDDD", "2024060", "CCYYMMDD", "20240229"},
        {"CCYYDDD", "2023366", "CCYYMMDD", "INVALID"},
        {"CCYYMMDD", "20241231", "DDD WW Q", "366 52 Q4"},
        {"DD MONTH CCYY", "5 JANUARY 2024", "CCYYMMDD", "INVALID"},
        {"DD MONTH CCYY", "05 JANUARY 2024", "MON D", "Jan 5"},
        {"D MON CCYY", "5 sep 2024", "MONTH", "September"},
        {"DY D.M.CCYY", "Wed 31.1.2024", "DAY", "Wednesday"},
        {"DY D.M.CCYY", "Thu 31.1.2024", "DAY", "INVALID"},
        {"HH24:MM", "10:99", "HH24MM", "INVALID"},
        {"HH24:MM", "25:00", "HH24MM", "INVALID"},
        {"HH24:MM", "23:59", "HH12:MM AM/PM", "11:59 PM"},
        {"HH24:MM", "00:05", "H12:MM AM/PM", "12:05 AM"},
        {"HH12:MM AM/PM", "11:00 pm", "HH24:MM", "23:00"},
        {"HH12:MM AM/PM", "12:30 AM", "HH24:MM", "00:30"},
        {"HH24:MM[:SS]", "10:20", "HH24:MM[:SS]", "10:20"},
        {"HH24:MM[:SS]", "10:20:30", "HH24:MM[:SS]", "10:20:30"},
        {"HH24:MM[:SS]", "10:20", "HH24MMSS", "102000"},
        {"HH24:MM:SS.0-3", "10:20:30", "HH24MMSS", "102030"},
        {"HH24:MM:SS.0-3", "10:20:30.25", "SS.3-6", "30.250"},
        {"HH24:MM:SS.1-9", "10:20:30.123456789", "SS.1-3", "30.123"},
        {"{CCYYMMDD} {HH24MMSS}", "20240131 235958", "HH24:MM", "23:59"},
        {"{CCYYMMDD} {HH24MMSS}", "20240131", "HH24:MM", "INVALID"},
        {"CCYYMMDD", "20240131", "{CCYYMMDD}T{HH24MMSS}", "20240131T000000"},
        {"CCYYMMDD", "20240131", "{CCYYMMDD}[T]{HH24MMSS}", "20240131"},
        {"CCYYMMDD", "20240131", "{CCYYMMDD}[T]{HH24MMSS.3-3+/-ZZZZ}", "20240131"},
        {"CCYYMMDD", "20240131", "{CCYYMMDD}[ ]{HH12:MM AM/PM}", "20240131"},
        {"HH24MM", "1200", "CCYYMMDD", "########"},
        {"CCYY", "2024", "MM/CCYY", "##/2024"},
        {"HH24:MM +/-ZZZZ", "10:20 -0530", "+/-ZZ:ZZ", "-05:30"},
        {"HH24:MM +/-ZZ:ZZ", "10:20 Z", "+/-ZZZZ", "+0000"},
        {"HH24:MM ZZZ", "10:20 EST", "+/-ZZZZ", "-0500"},
        {"HH24:MM ZZZ", "10:20 JST", "+/-ZZZZ ZZZ", "+0900 JST"},
        {"HH24:MM ZZZ", "10:20 PDT", "+/-ZZZZ ZZZ", "-0800 PDT"},
        {"HH24:MM ZZZ", "10:20 NZT", "+/-ZZZZ", "+1200"},
        {"HH24:MM +/-ZZZZ", "10:20 +9900", "ZZZ", "###"},
        {"EYMMDD", "S640107", "CCYYMMDD", "19890107"},
        {"CCYYMMDD", "19120729", "EY", "M45"},
        {"CCYYMMDD", "19120730", "EY", "T01"},
        {"CCYYMMDD", "18000101", "EY", "###"},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(Turn(Format(c.from), c.text, Format(c.to)), c.result) << c.from << ' ' << c.text << " -> " << c.to;
    }
}

TEST(DateText, RulesOfTheRun) {
    const DateFormat twoDigits = Format("YYMMDD"), full = Format("CCYYMMDD");
    // Years below the pivot of 50 fall into the century after the base, the others into the base
    // century: 49 gives 2049 and 50 gives 1950.
    const DateRules sliding = {.currentYear = 2024, .slidingCentury = true, .baseCentury = 19, .pivot = 50};
    EXPECT_EQ(Turn(twoDigits, "490101", full, sliding), "20490101");
    EXPECT_EQ(Turn(twoDigits, "500101", full, sliding), "19500101");
    EXPECT_EQ(Turn(full, "00000101", full), "00000101");
    // Year 0000 is a valid year unless the rules refuse it.
    EXPECT_EQ(Turn(full, "00000101", full, {.refuseYearZero = true}), "INVALID");
}

TEST(DateText, TextsForNoValueAndZero) {
    // "00000000" is no date, since month and day are 0. Just the format that names it as its text
    // for zero can read it, yet the plain format writes such a value as zeros.
    const DateFormat format = With(Format("CCYYMMDD"), "NULL", "00000000"), plain = Format("CCYYMMDD");
    EXPECT_EQ(Turn(format, "NULL", format), "NULL");
    EXPECT_EQ(Turn(format, "NULL", plain), "NONE");
    EXPECT_EQ(Turn(format, "00000000", format), "00000000");
    EXPECT_EQ(Turn(format, "00000000", plain), "00000000");
    EXPECT_EQ(Turn(plain, "00000000", plain), "INVALID");
}

TEST(DateText, OtherLanguages) {
    const DateFormat date = Format("CCYYMMDD");
    EXPECT_EQ(Turn(date, "20240131", Format("DAY DY", kCharsetUtf8, 1)), "水曜日 （水）");
    EXPECT_EQ(Turn(date, "19890107", Format("EEYY", kCharsetUtf8)), "昭和64");
    // 7 January 1989 is the last day of its era, so year 64 is still right here.
    EXPECT_EQ(Turn(Format("EEYYMMDD", kCharsetUtf8), "昭和640107", date), "19890107");
    EXPECT_EQ(Turn(Format("HH12MM AM/PM", kCharsetUtf8), "1130 午後", Format("HH24MM")), "2330");
    constexpr uint8_t kGerman = 3;
    EXPECT_EQ(Turn(date, "20240301", Format("MONTH", kConverterUtf8, kGerman)), "März");
    // Turn compares bytes, not characters, and "ä" takes two of them in UTF-8.
    EXPECT_EQ(Turn(Format("D MONTH CCYY", kConverterUtf8, kGerman), "1 März 2024", date), "20240301");
}

TEST(DateText, TellsWhereTextIsWrong) {
    // `used` ends before the first thing that does not fit. The "x" stands at offset 7. In the
    // second text the letter O spoils the year, and the whole field counts as unread, so the
    // result is 0 and not 1.
    EXPECT_EQ(ReadDate(Format("CCYY-MM-DD"), kRules, "2024-01x31").used, 7u);
    EXPECT_EQ(ReadDate(Format("CCYY-MM-DD"), kRules, "2O24-01-31").used, 0u);
}

TEST(DateText, ZoneOfAClock) {
    CalendarTime summer;
    // The offset already contains the summer hour: 240 minutes west is -0400. The daylight flag
    // decides on the name EDT, and the date is that of a default CalendarTime.
    summer.minutesWest = 4 * 60;
    summer.daylight = true;
    const DateTime value = FromCalendar(summer);
    std::string text;
    AppendDate(Format("CCYYMMDD ZZZ +/-ZZZZ"), kRules, &value, text);
    EXPECT_EQ(text, "19700101 EDT -0400");
}

DateTime Read(std::string_view pattern, std::string_view text) {
    const DateReading reading = ReadDate(Format(pattern), kRules, text);
    EXPECT_TRUE(reading.Complete(text.size())) << text;
    return reading.value;
}

TEST(DateArithmetic, Moves) {
    struct Case {
        std::string_view pattern, text;
        // Returns false if the value cannot be moved, which the table shows as "NONE".
        bool (*move)(DateTime&, int64_t);
        int64_t by;
        std::string_view result;
    };
    constexpr std::string_view kDate = "CCYYMMDD", kTime = "HH24MM", kBoth = "CCYYMMDDHH24MM";
    // Days need a complete date, and the move fails behind 9999-12-31 or for a count as large as
    // INT64_MIN. Hours and minutes need a time. With a full date they carry into the next day, and
    // with no date they wrap at midnight, so 23:30 plus an hour is 00:30. A year without month and
    // day can do neither and fails. 1900 is no leap year, so 28 February is followed by 1 March.
    const Case cases[] = {
        {kDate, "20000228", AddDays, 1, "20000229"},
        {kDate, "19000228", AddDays, 1, "19000301"},
        {kDate, "20041231", AddDays, 0, "20041231"},
        {kDate, "20010101", AddDays, -1, "20001231"},
        {kDate, "99991231", AddDays, 1, "NONE"},
        {kDate, "20000101", AddDays, INT64_MIN, "NONE"},
        {"CCYY", "2024", AddDays, 1, "NONE"},
        {kBoth, "202401312330", AddHours, 1, "202402010030"},
        {kBoth, "202401312300", AddHours, 2, "202402010100"},
        {kTime, "2330", AddHours, 1, "0030"},
        {kTime, "0030", AddHours, -1, "2330"},
        {"CCYYHH24MM", "20242330", AddHours, 1, "NONE"},
        {kDate, "20240131", AddHours, 1, "NONE"},
        {kTime, "1059", AddMinutes, 61, "1200"},
        {kBoth, "202401010000", AddMinutes, -1, "202312312359"},
    };
    for (const Case& c : cases) {
        DateTime value = Read(c.pattern, c.text);
        std::string result = "NONE";
        // The assignment empties `result` before AppendDate adds to it. It happens only after a
        // successful move, so "NONE" stays otherwise.
        if (c.move(value, c.by)) AppendDate(Format(c.pattern), kRules, &value, result = "");
        EXPECT_EQ(result, c.result) << c.text << " by " << c.by;
    }
    // The era belongs to the new day.
    DateTime value = Read("CCYYMMDD", "19890107");
    // The day after 7 January 1989 begins a new era, so the era has to follow the moved date and
    // not the text that was read.
    AddDays(value, 1);
    EXPECT_EQ(EraOf(value).number, 4);
    EXPECT_EQ(EraOf(value).year, 1);
}

TEST(DateArithmetic, Calendar) {
    // Sunday is 1 and Saturday 7. Days before 1601 have no weekday and give 0.
    EXPECT_EQ(DayOfWeek(Read("CCYYMMDD", "20000101")), 7);
    EXPECT_EQ(DayOfWeek(Read("CCYYMMDD", "16010101")), 2);
    EXPECT_EQ(DayOfWeek(Read("CCYYMMDD", "16001231")), 0);
    EXPECT_EQ(QuarterOfYear(Read("CCYYMMDD", "20240331")), 1);
    // Days are counted from 1 January 1865, which is 1, and 365 days later comes 366. 0 means that
    // there is no number, so it does not turn back into a date either.
    EXPECT_EQ(DateToNumber(Read("CCYYMMDD", "18650101")), 1u);
    EXPECT_EQ(DateToNumber(Read("CCYYMMDD", "18660101")), 366u);
    EXPECT_EQ(DateToNumber(Read("CCYYMMDD", "18000101")), 0u);
    const uint32_t number = DateToNumber(Read("CCYYMMDD", "20240229"));
    EXPECT_EQ(Compare(*NumberToDate(number), Read("CCYYMMDD", "20240229"), DateParts::Both), 0);
    EXPECT_FALSE(NumberToDate(0));
    // The same time read by a 24-hour and a 12-hour pattern must be equal.
    EXPECT_EQ(Compare(Read("HH24MM", "1300"), Read("HH12MM AM/PM", "0100 PM"), DateParts::Both), 0);
    EXPECT_EQ(Compare(Read("HH24MM", "1300"), Read("HH24MM", "1201"), DateParts::Time), 1);
}

TEST(ItemDate, Fields) {
    const TextState state;
    TypeRecord type;
    type.classes.Set(TypeClass::Item);
    type.item.format.Set(ItemFormat::DateTime);
    type.item.maxSize = 8;
    const auto presentation = *ParseDatePattern("CCYYMMDD");
    const DateTime value = Read("CCYYMMDD", "20240131");
    // Decodes the item anew on each call, so it sees the changes made to `type` in between, and
    // reads back what it wrote.
    const auto write = [&](ByteView pad = {}) {
        const DateItem item = DecodeDateItem(state, type, presentation, pad, false);
        std::string bytes;
        EXPECT_TRUE(AppendItemDate(state, item, kRules, value, bytes));
        const DateReading back = ReadItemDate(state, item, kRules, bytes);
        EXPECT_EQ(Compare(back.value, value, DateParts::Both), 0);
        return bytes;
    };
    type.item.padFlags.Set(PadFlag::Padded);
    type.item.paddedSize = 10;
    const std::array<uint8_t, 1> blank = {' '};
    // Eight digits are filled with two blanks to the padded size of 10. The later calls pass no
    // pad and get no filling, although the Padded flag stays set.
    EXPECT_EQ(write(WritePadText(blank)), "20240131  ");
    type.item.charset = kCharsetEbcdic;
    EXPECT_EQ(write(), "\xF2\xF0\xF2\xF4\xF0\xF1\xF3\xF1");
    type.item.charset = kCharsetUtf16Be;
    // Eight characters of two bytes each.
    EXPECT_EQ(write().size(), 16u);

    type.classes.Set(TypeClass::Binary);
    type.item.flags.bits = static_cast<uint8_t>(BinaryKind::Packed);
    // The eight digits and the sign F take nine half bytes, so a 0 goes in front to fill five
    // bytes: 02 02 40 13 1F. The charset set above plays no part in binary items.
    EXPECT_EQ(write(), "\x02\x02\x40\x13\x1F");
    const DateItem packed = DecodeDateItem(state, type, presentation, {}, false);
    // The first text has an A where a digit belongs, the second the sign D instead of F.
    for (const char* damaged : {"\x02\x02\x4A\x13\x1F", "\x02\x02\x40\x13\x1D"})
        EXPECT_EQ(ReadItemDate(state, packed, kRules, damaged).kind, DateReading::Kind::Invalid);
    std::string missing;
    // A time has no date to write. The call fails but still fills the five bytes of the item with
    // "#".
    EXPECT_FALSE(AppendItemDate(state, packed, kRules, Read("HH24MM", "1200"), missing));
    EXPECT_EQ(missing, "#####");
    type.item.flags.bits = static_cast<uint8_t>(BinaryKind::BinaryCoded);
    // Two digits to a byte without a sign, so four bytes are enough.
    EXPECT_EQ(write(), "\x20\x24\x01\x31");
    const DateItem coded = DecodeDateItem(state, type, presentation, {}, false);
    // The string is emptied first, because the call appends and the "#" of the packed item are
    // still in it.
    EXPECT_FALSE(AppendItemDate(state, coded, kRules, Read("HH24MM", "1200"), missing = ""));
    EXPECT_EQ(missing, "####");
}

}  // namespace
}  // namespace weft
