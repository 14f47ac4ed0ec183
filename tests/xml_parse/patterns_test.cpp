// Values and the patterns of their types.

#include <gtest/gtest.h>

#include <chrono>
#include <random>
#include <regex>

#include "host/files.h"
#include "host/paths.h"
#include "host/texts.h"
#include "tests/host/scratch_folder.h"
#include "tests/xml_parse/card.h"
#include "xml/parse/document_reader.h"

namespace weft::xml::test {
namespace {

constexpr ResultTexts kTexts{{"invalid", "memory"}, "warnings"};

/// A schema whose element "v" is of the type that is given.
class Values {
  public:
    // The text given must define a type named "t", since the element refers to it. The members are
    // built before this body runs, so reader_ exists before its schema file does and needs it at
    // the first Read.
    explicit Values(const std::string& type) {
        EXPECT_FALSE(WriteFileSafely(folder_ / "v.xsd",
                                     "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'><xs:element name='v' "
                                     "type='t'/>" +
                                         type + "</xs:schema>"));
    }
    // The object is built in place in the caller and not copied, so its folder and reader are made
    // just once.
    static Values OfPattern(const std::string& pattern) {
        return Values("<xs:simpleType name='t'><xs:restriction base='xs:string'><xs:pattern value=\"" +
                      Escaped(pattern) + "\"/></xs:restriction></xs:simpleType>");
    }

    // Card, stream and reports are new for each value, while the reader and its schema are used
    // again. The member text holds the messages of the latest call alone, so look at it before
    // reading the next value.
    int16_t Read(const std::string& value, bool isStopped = false) {
        CardServices card("<v>" + Escaped(value) + "</v>");
        CardStream stream(card, 0);
        card.isStopped = isStopped;
        Reports reports(kTexts);
        Nothing nothing;
        reader_.Read(stream, true, nothing, reports);
        text = reports.Text();
        return reports.Code();
    }
    std::string text;

  private:
    static std::string Escaped(std::string text) {
        for (size_t at = 0; (at = text.find_first_of("<&\"", at)) != text.npos;)
            text.replace(at, 1, "&#" + std::to_string(text[at]) + ";");
        return text;
    }

    // Must stay above reader_: members are built in the order of their declaration, and reader_
    // takes its path from this folder.
    const ScratchFolder folder_;
    DocumentReader reader_{{.location = "v.xsd", .mapPath = folder_ / "map.qmc"}};
};

// Nested repetitions such as "(a*)*" can split the same letters in a huge number of ways. An
// engine that tries them one after another would not come to an end with 200,000 letters, above
// all where the value does not fit.
TEST(ValuePatterns, TakeNoLongerThanTheirValues) {
    const std::string letters(200'000, 'a');
    struct Case {
        const char* pattern;
        std::string value;
        bool fits;
    };
    // The number of letters is even, so "([a-z][a-z])*" takes them in pairs, and one letter more
    // leaves a single one over. The branches that may be empty, as in "(|a)+", check that a
    // repetition of nothing comes to an end.
    const Case kCases[] = {
        {"([0-9a-zA-Z]([-.\\w]*[0-9a-zA-Z])*@([0-9a-zA-Z][-\\w]*[0-9a-zA-Z]\\.)+[a-zA-Z]{2,9})", letters, false},
        {"([0-9a-zA-Z]([-.\\w]*[0-9a-zA-Z])*@([0-9a-zA-Z][-\\w]*[0-9a-zA-Z]\\.)+[a-zA-Z]{2,9})",
         letters + "@example.org", true},
        {"(a*)*b|a*", letters, true},
        {"(a|b*)*", letters, true},
        {"(|a)+", letters + "b", false},
        {"([a-z][a-z])*", letters, true},
        {"([a-z][a-z])*", letters + "a", false},
    };
    for (const Case& one : kCases) {
        // The time includes writing the schema and building the reader. The limit is wide, so that
        // a slow machine passes and endless trying does not.
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_EQ(Values::OfPattern(one.pattern).Read(one.value), one.fits ? kValid : kInvalid) << one.pattern;
        EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(20)) << one.pattern;
    }
}

TEST(ValuePatterns, AreThoseOfAllTypesThatAValueHas) {
    // Patterns within one restriction are alternatives, but those of a base type hold as well: a
    // "pair" is letters alone or digits alone, and two characters long. In a list each item is
    // checked by itself, and a union needs one member that fits.
    Values values(
        "<xs:simpleType name='code'><xs:restriction base='xs:token'><xs:pattern value='[A-Z]+'/><xs:pattern "
        "value='\\d+'/></xs:restriction></xs:simpleType>"
        "<xs:simpleType name='pair'><xs:restriction base='code'><xs:pattern value='..'/></xs:restriction>"
        "</xs:simpleType>"
        "<xs:simpleType name='pairs'><xs:list itemType='pair'/></xs:simpleType>"
        "<xs:simpleType name='large'><xs:restriction base='xs:int'><xs:pattern value='.{4}'/></xs:restriction>"
        "</xs:simpleType>"
        "<xs:simpleType name='t'><xs:union memberTypes='large pairs'/></xs:simpleType>");
    // "1234" and "-123" fit "large", the others fit "pairs".
    for (const char* right : {"AB", "12", "AB 12 CD", "1234", "-123"}) EXPECT_EQ(values.Read(right), kValid) << right;
    // "123" is too short for "large" and too long for a "pair". "A1" has the right length but
    // mixes letters and digits. "AB 1" has four characters but is no number, and its second item
    // is too short.
    for (const char* wrong : {"ABC", "A1", "AB 1", "123", "12345", "ABCD"})
        EXPECT_EQ(values.Read(wrong), kInvalid) << wrong;
    // Looks at the report of "ABCD", the last value of the loop above.
    EXPECT_NE(values.text.find("value 'ABCD' does not match regular expression facet '..'"), std::string::npos)
        << values.text;
}

/// Patterns and values of a few letters each, as they come: another engine says the same about them.
TEST(ValuePatterns, FitAsExpressionsDo) {
    constexpr int kPatterns = 100, kValues = 60;
    const char* const kPieces[] = {"a", "b",      "(a|b)",  "(ab|a)", "[^a]",   "(a?b)", ".",
                                   "c", "(a*b)*", "(|ab)c", "[a-c]",  "(x{2})", "\\.",   "(a|b*)"};
    // The empty text is there three times, so that about three pieces in ten have no count.
    const char* const kCounts[] = {"", "", "", "*", "+", "?", "{2}", "{0,2}", "{1,}", "{1,3}"};
    // The last letter takes four bytes in UTF-8 but is one character, so "." must take it whole.
    // The other engine sees it as one wchar_t, which needs a wchar_t of 32 bits.
    constexpr std::pair<const char*, wchar_t> kLetters[] = {
        {"a", L'a'}, {"b", L'b'}, {"c", L'c'}, {"x", L'x'}, {".", L'.'}, {"\xF0\x9F\x98\x80", L'\U0001F600'}};
    // A fixed seed, so that a failure can be seen again on the next run.
    std::minstd_rand random(3);
    int fitting = 0;
    for (int i = 0; i < kPatterns; ++i) {
        std::string pattern;
        for (size_t n = 1 + random() % 4; n != 0; --n)
            pattern += "(" + std::string(kPieces[random() % std::size(kPieces)]) + ")" +
                       kCounts[random() % std::size(kCounts)];
        // The bar binds weakest, so this is an alternative to the whole pattern before it, not
        // just to the last piece.
        if (random() % 4 == 0) pattern += "|b+a";
        Values values = Values::OfPattern(pattern);
        // The pieces are ASCII, so the pattern may be widened character by character.
        const std::wregex expression(std::wstring(pattern.begin(), pattern.end()));
        for (int k = 0; k < kValues; ++k) {
            std::string value;
            std::wstring wide;
            // From none to four letters, so empty values occur too.
            for (size_t n = random() % 5; n != 0; --n) {
                const auto& [letter, code] = kLetters[random() % std::size(kLetters)];
                value += letter;
                wide += code;
            }
            // Calls regex_match and not regex_search, because a schema's pattern has to fit the
            // whole value.
            const bool fits = std::regex_match(wide, expression);
            fitting += fits;
            ASSERT_EQ(values.Read(value) == kValid, fits) << pattern << " " << value;
        }
    }
    // More than 500 of the 6,000 values must fit. Otherwise the two engines might agree on little
    // else than refusals.
    EXPECT_GT(fitting, kPatterns * 5);
}

TEST(ValuePatterns, KnowTheClassesOfSchemas) {
    // Where schemas differ from other expressions: "-[aeiou]" takes letters out of a class, so the
    // "a" in "xaz" fails, and "^" and "$" are plain characters, so "^$" fits itself and not the
    // empty value. "\i" is a character that may begin a name, which "1" may not, and "." takes no
    // line feed.
    const std::tuple<const char*, const char*, const char*> kCases[] = {
        {"[a-z-[aeiou]]+", "xyz", "xaz"},           {"\\i\\c*", "a-1", "1-a"}, {"\\p{Lu}\\P{Lu}", "\xC3\x89x", "xx"},
        {"\\p{IsGreek}+", "\xCE\xB1\xCE\xB2", "a"}, {"^$", "^$", ""},          {".", "x", "\n"},
        {"\\s\\S\\d\\D\\w\\W", " x1xx ", "xx1xx "},
    };
    for (const auto& [pattern, right, wrong] : kCases) {
        Values values = Values::OfPattern(pattern);
        EXPECT_EQ(values.Read(right), kValid) << pattern;
        EXPECT_EQ(values.Read(wrong), kInvalid) << pattern;
    }
}

TEST(ElementCounts, AreToldWhenTheyAreTooHigh) {
    const ScratchFolder folder;
    ASSERT_FALSE(
        WriteFileSafely(folder / "v.xsd",
                        "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'><xs:element name='v'>"
                        "<xs:complexType><xs:sequence><xs:element name='a' maxOccurs='3'/><xs:element name='b'/>"
                        "</xs:sequence></xs:complexType></xs:element></xs:schema>"));
    DocumentReader reader({.location = "v.xsd", .mapPath = folder / "map.qmc"});
    // The report gives the length of the whole run, 5, and not the 4 at which the limit is first
    // passed. For "b" the limit is 1, the default of a schema. An "a" after "b" is told as not
    // allowed, since there its place is wrong and not its number.
    const std::pair<const char*, const char*> kCases[] = {
        {"<a/><a/><a/><b/>", ""},
        {"<a/><a/><a/><a/><a/><b/>", "element 'a' is there 5 times, but 3 is the most"},
        {"<a/><b/><b/>", "element 'b' is there 2 times, but 1 is the most"},
        {"<a/><b/><a/>", "element 'a' is not allowed"},
        {"<b/>", "element 'b' is not allowed"},
    };
    for (const auto& [parts, told] : kCases) {
        CardServices card("<v>" + std::string(parts) + "</v>");
        CardStream stream(card, 0);
        Reports reports(kTexts);
        Nothing nothing;
        reader.Read(stream, true, nothing, reports);
        EXPECT_EQ(reports.HasErrors(), *told != '\0') << parts;
        // An empty text is found in any report, so for the right document the check above is the
        // one that counts.
        EXPECT_NE(reports.Text().find(told), std::string::npos) << parts << reports.Text();
    }
}

TEST(WrongDates, AreToldWithTheTypeOfTheSchema) {
    // Digits without separators count as incomplete, but a date in another order as invalid. The
    // month 13 is told with the range that it breaks.
    const std::tuple<const char*, const char*, const char*> kCases[] = {
        {"date", "20240131", "incomplete date value '20240131'"},
        {"date", "31.01.2024", "invalid date value '31.01.2024'"},
        {"dateTime", "31.01.2024T10:00:00", "invalid dateTime value '31.01.2024T10:00:00'"},
        {"gYearMonth", "202401", "gYearMonth value '202401'"},
        {"date", "2024-13-01", "must be between 1 and 12"},
    };
    for (const auto& [type, value, told] : kCases) {
        // The type "t" adds nothing to its base, and the message has to name the base, such as
        // "gYearMonth", because that tells people which form is wanted.
        Values values("<xs:simpleType name='t'><xs:restriction base='xs:" + std::string(type) + "'/></xs:simpleType>");
        EXPECT_EQ(values.Read(value), kInvalid);
        EXPECT_NE(values.text.find(told), std::string::npos) << values.text;
    }
}

TEST(LackingTypes, NameTheWayOutWhenTheSchemaAllowsWhatIsThere) {
    const ScratchFolder folder;
    ASSERT_FALSE(WriteFileSafely(folder / "v.xsd",
                                 "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'><xs:element name='v'/>"
                                 "</xs:schema>"));
    // The same document once with a schema and once without. The advice to build the map again
    // makes sense just where a schema has accepted the document, so without one the plain text is
    // told.
    for (const char* schema : {"v.xsd", ""}) {
        DocumentReader reader({.location = schema, .mapPath = folder / "map.qmc"});
        CardServices card("<v/>");
        CardStream stream(card, 0);
        Reports reports(kTexts);
        Nothing nothing;
        reader.Read(stream, true, nothing, reports);
        reports.TellOfTypes(0, "no type");
        reports.TellTo(card);
        // The line feed at the end comes from CardServices, which adds one to each message.
        EXPECT_EQ(card.told,
                  *schema ? "no type, but the schema allows it: if that is newer, build the map again\n" : "no type\n");
    }
}

TEST(ValuePatterns, DoNotKeepARunThatHasToEnd) {
    Values values = Values::OfPattern("[a-z]*");
    EXPECT_EQ(values.Read("abc"), kValid);
    // The value is the one that was valid above, so the different result comes from the stop
    // alone. The card answers mustStop from isStopped.
    EXPECT_EQ(values.Read("abc", true), kAborted);
}

}  // namespace
}  // namespace weft::xml::test
