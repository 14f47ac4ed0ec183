#include <algorithm>
#include <bitset>
#include <utility>

#include "formats/named_characters.h"
#include "formats/pattern_scanner.h"
#include "formats/patterns.h"
#include "formats/presentations.h"

namespace weft {
namespace {

bool IsLetter(char c) {
    return UpperAscii(c) >= 'A' && UpperAscii(c) <= 'Z';
}

enum class Part : uint8_t { Date, Month, Minute, Hour, Second, AmPm };

struct DateWord {
    std::string_view word;
    DateCode code;
    Part part = Part::Date;
};

// The first word that fits counts, so longer ones stand before their beginnings.
constexpr DateWord kDateWords[] = {
    {"CCYY", DateCode::Year4},
    {"YY", DateCode::Year2},
    {"MONTH", DateCode::MonthName},
    {"MON", DateCode::MonthShortName},
    {"MM", DateCode::Month2, Part::Month},
    {"MM", DateCode::Minute2, Part::Minute},
    {"M", DateCode::Month, Part::Month},
    {"M", DateCode::Minute, Part::Minute},
    {"DAY", DateCode::DayName},
    {"DY", DateCode::DayShortName},
    {"DDD", DateCode::DayOfYear3},
    {"DD", DateCode::Day2},
    {"D", DateCode::Day},
    {"EEYY", DateCode::EraNameYear},
    {"EY", DateCode::EraInitialYear},
    {"HH24", DateCode::Hour24Of2, Part::Hour},
    {"H24", DateCode::Hour24, Part::Hour},
    {"HH12", DateCode::Hour12Of2, Part::Hour},
    {"H12", DateCode::Hour12, Part::Hour},
    {"SS", DateCode::Second2, Part::Second},
    {"S", DateCode::Second, Part::Second},
    {"AM/PM", DateCode::AmPm, Part::AmPm},
    {"Q", DateCode::Quarter},
    {"WW", DateCode::Week2},
    {"W", DateCode::Week},
    {"ZZZ", DateCode::ZoneName},
    {"+/-ZZZZ", DateCode::ZoneOffset},
    {"+/-ZZ:ZZ", DateCode::ZoneOffsetColon},
    {"+/-ZZ[:ZZ]", DateCode::ZoneShortColon},
    {"+/-ZZ[ZZ]", DateCode::ZoneShort},
};

/// What begins with "<": the text of <NL> and its like, the byte of <<41>>, or "<" itself.
std::string TakeEscape(PatternScanner& in) {
    if (const std::optional<std::string> text = TakeNamedCharacter(in.rest, "\r\n")) return *text;
    in.TakeChar();
    return "<";
}

class DateParser {
  public:
    explicit DateParser(std::string_view text) : in_(text) {}

    std::optional<std::vector<uint8_t>> Parse() {
        while (!in_.AtEnd()) {
            if (!ParseNext()) return std::nullopt;
        }
        if (inBraces_ || RepeatsField()) return std::nullopt;
        return std::move(out_);
    }

  private:
    enum Progress : uint8_t { kNothing, kAmPm, kHour, kMinute, kSecond };

    static constexpr size_t kMaxLiteral = 119;

    /// Nobody writes a field twice but by mistake, as in YYYY for CCYY.
    bool RepeatsField() const {
        std::bitset<UINT8_MAX + 1> seen;
        for (DatePresentationReader reader(out_); const auto element = reader.Next();) {
            if (element->code == DateCode::Literal || element->code == DateCode::Separator) continue;
            if (seen.test(static_cast<uint8_t>(element->code))) return true;
            seen.set(static_cast<uint8_t>(element->code));
        }
        return false;
    }

    bool ParseNext() {
        if (in_.Take("[")) {
            OpenBracket();
            return true;
        }
        if (in_.Take("]")) return depth_-- > 0;
        if (in_.Take("{")) return !std::exchange(inBraces_, true);
        if (in_.Take("}")) return EndPart();
        if (IsDigit(in_.Peek())) return ParseFraction();
        if (IsLetter(in_.Peek()) || in_.Peek() == '+') return ParseField();
        return ParseLiteral();
    }

    void OpenBracket() {
        ++depth_;
        optional_ = true;
    }

    void AddField(DateElement element) {
        element.optional = std::exchange(optional_, false);
        AppendDateElement(out_, element);
        afterField_ = hasField_ = true;
    }

    bool ParseField() {
        if (parted_ && !inBraces_) return false;
        for (const DateWord& word : kDateWords) {
            if (!in_.Sees(word.word)) continue;
            // MM and M stand twice in the table: minutes behind an hour, else months.
            if (word.part == Part::Month && progress_ == kHour) continue;
            if (!MayFollow(word.part)) return false;
            in_.Take(word.word);
            if (word.part == Part::Month) monthAt_ = out_.size();
            AddField({word.code});
            return true;
        }
        return false;
    }

    /// Notes how far the time has come; false for a field that is out of order.
    bool MayFollow(Part part) {
        const unsigned before = progress_;
        switch (part) {
            case Part::Date:
                return true;
            case Part::Month:
                return before == kNothing;
            case Part::AmPm:
                ++progress_;
                return true;
            case Part::Hour:
                progress_ = kHour;
                return before < kHour;
            case Part::Minute:
                progress_ = kMinute;
                return before == kHour;
            case Part::Second:
                if (before == kNothing) MonthBecomesMinute();
                progress_ = kSecond;
                return before == kNothing || before == kMinute;
        }
        return false;
    }

    /// "MM:SS" are minutes, which shows only at the seconds.
    void MonthBecomesMinute() {
        if (!monthAt_) return;
        uint8_t& code = out_[*monthAt_];
        constexpr int kApart = static_cast<int>(DateCode::Minute2) - static_cast<int>(DateCode::Month2);
        code = static_cast<uint8_t>(code + kApart);
        monthAt_.reset();
    }

    bool ParseFraction() {
        constexpr unsigned kMostDigits = 9;
        const auto least = in_.TakeNumber(kMostDigits);
        const bool isRange = in_.Take("-");
        const auto most = in_.TakeNumber(kMostDigits);
        if (progress_ != kSecond || !least || !isRange || !most) return false;
        DateElement element{DateCode::Fraction};
        element.minDigits = *least;
        element.maxDigits = *most;
        AddField(element);
        return true;
    }

    bool ParseLiteral() {
        std::string text;
        while (!in_.AtEnd()) {
            const char c = in_.Peek();
            if (IsLetter(c) || IsDigit(c) || std::string_view("{}[]").find(c) != std::string_view::npos) break;
            if (in_.Sees("+/-")) break;
            text += c == '<' ? TakeEscape(in_) : std::string(1, in_.TakeChar());
        }
        if (!afterField_) return false;
        return AddLiteral(text);
    }

    bool AddLiteral(std::string_view text) {
        if (text.size() > kMaxLiteral) return false;
        while (!text.empty()) {
            const size_t size = std::max<size_t>(1, CutText(text, kDateLiteralSize).size());
            DateElement element{DateCode::Literal};
            element.optional = optional_;
            element.text = AsBytes(text.substr(0, size));
            AppendDateElement(out_, element);
            text.remove_prefix(size);
        }
        afterField_ = false;
        return true;
    }

    /// Behind the first "}" stands what parts date and time.
    bool EndPart() {
        if (!inBraces_ || !hasField_) return false;
        inBraces_ = hasField_ = false;
        progress_ = kNothing;
        monthAt_.reset();
        while (depth_ > 0 && in_.Take("]")) --depth_;
        if (std::exchange(parted_, true) || in_.AtEnd()) return true;

        if (in_.Take("[")) OpenBracket();
        DateElement element{DateCode::Separator};
        element.optional = optional_;
        AppendDateElement(out_, element);
        std::string text;
        while (!in_.AtEnd() && in_.Peek() != '{' && !(depth_ > 0 && in_.Peek() == ']'))
            text += in_.Peek() == '<' ? TakeEscape(in_) : std::string(1, in_.TakeChar());
        return AddLiteral(text);
    }

    PatternScanner in_;
    std::vector<uint8_t> out_;
    unsigned progress_ = kNothing;
    int depth_ = 0;
    bool optional_ = false;  // of the next field and the text before it
    bool afterField_ = false;
    bool hasField_ = false;  // in these braces
    bool inBraces_ = false;
    bool parted_ = false;
    std::optional<size_t> monthAt_;  // of a month that may turn out to be minutes
};

std::string EscapedDateText(ByteView text, bool betweenBraces) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    std::string result;
    for (uint8_t byte : text) {
        const char c = static_cast<char>(byte);
        const bool special = std::string_view("{}[]<").find(c) != std::string_view::npos || byte < ' ' || byte == 0x7F;
        if (special || (!betweenBraces && (IsLetter(c) || IsDigit(c) || c == '+'))) {
            result += {'<', '<', kDigits[byte >> 4], kDigits[byte & 15], '>', '>'};
        } else {
            result += c;
        }
    }
    return result;
}

std::string DateWordOf(const DateElement& element) {
    if (element.code == DateCode::Fraction)
        return std::to_string(element.minDigits) + "-" + std::to_string(element.maxDigits);
    const auto* word = std::find_if(std::begin(kDateWords), std::end(kDateWords),
                                    [&](const DateWord& word) { return word.code == element.code; });
    return word == std::end(kDateWords) ? std::string() : std::string(word->word);
}

}  // namespace

std::optional<std::vector<uint8_t>> ParseDatePattern(std::string_view text) {
    return DateParser(text).Parse();
}

std::string DatePatternText(ByteView presentation) {
    std::string out = "{";
    bool between = false;        // behind "}" and before the next "{"
    bool bracketOpen = false;    // closed behind the field that it makes optional
    bool optionalPart = false;   // a bracket around the separator and the time, closed at the end
    bool impliedByPart = false;  // that bracket also makes the time's first field optional
    DatePresentationReader reader(presentation);
    while (const auto element = reader.Next()) {
        if (element->code == DateCode::None || element->code == DateCode::Zero) continue;
        if (element->code == DateCode::Separator) {
            out += element->optional ? "}[" : "}";
            between = true;
            optionalPart = impliedByPart = element->optional;
            continue;
        }
        if (element->code == DateCode::Literal && between) {
            out += EscapedDateText(element->text, true);
            continue;
        }
        if (std::exchange(between, false)) out += '{';
        if (element->optional && !bracketOpen && !impliedByPart) {
            out += '[';
            bracketOpen = true;
        }
        if (element->code == DateCode::Literal) {
            out += EscapedDateText(element->text, false);
            continue;
        }
        out += DateWordOf(*element);
        if (std::exchange(bracketOpen, false)) out += ']';
        impliedByPart = false;
    }
    if (bracketOpen) out += ']';
    if (!between) out += '}';
    if (optionalPart) out += ']';
    return out == "{}" ? std::string() : out;
}

}  // namespace weft
