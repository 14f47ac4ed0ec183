#include "platform/base/printf.h"

#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "host/texts.h"

namespace weft::platform {
namespace {

/// One place of a format: "%-*.3ld" is {"-8", ".3", "l", 'd'} once its width has been read from the arguments.
struct Directive {
    std::string width, precision, length;
    char letter = 0;
};

class Formatter {
  public:
    explicit Formatter(va_list arguments) { va_copy(arguments_, arguments); }
    Formatter(const Formatter&) = delete;
    ~Formatter() { va_end(arguments_); }

    std::string Run(const char* at) {
        while (*at) {
            if (*at != '%') {
                out_ += *at++;
                continue;
            }
            Directive place;
            place.width = Take(++at, "-+ #0'");
            place.width += TakeNumber(at);
            if (*at == '.') place.precision = "." + TakeNumber(++at);
            // A negative precision counts as none.
            if (place.precision.starts_with(".-")) place.precision.clear();
            place.length = Take(at, "hlqjztL");
            if (!*at) break;
            place.letter = *at++;
            Fill(place);
        }
        return std::move(out_);
    }

  private:
    static std::string Take(const char*& at, std::string_view set) {
        const char* start = at;
        while (*at && set.find(*at) != set.npos) ++at;
        return {start, at};
    }
    std::string TakeNumber(const char*& at) {
        if (*at != '*') return Take(at, "0123456789");
        ++at;
        return std::to_string(va_arg(arguments_, int));
    }

    void Fill(const Directive& place) {
        const bool isLong = place.length.find_first_of("lqjzt") != std::string::npos;
        switch (place.letter) {
            case '%':
                out_ += '%';
                return;
            case 'd':
            case 'i':
            case 'u':
            case 'o':
            case 'x':
            case 'X':
                return isLong ? Add(place, va_arg(arguments_, long)) : Add(place, va_arg(arguments_, int));
            case 'a':
            case 'A':
            case 'e':
            case 'E':
            case 'f':
            case 'F':
            case 'g':
            case 'G':
                return place.length == "L" ? Add(place, va_arg(arguments_, long double))
                                           : Add(place, va_arg(arguments_, double));
            case 'p':
                return Add({place.width, ".16", "l", 'X'}, va_arg(arguments_, long));
            case 's':
                if (!isLong) return Add(place, va_arg(arguments_, const char*));
                [[fallthrough]];
            case 'S':
                return AddWide(place, va_arg(arguments_, const char16_t*));
            case 'c':
                if (!isLong) return Add(place, va_arg(arguments_, int));
                [[fallthrough]];
            case 'C': {
                const char16_t text[] = {static_cast<char16_t>(va_arg(arguments_, int)), 0};
                return AddWide(place, text);
            }
            case 'n':
                va_arg(arguments_, void*);
        }
    }

    /// The precision counts units of the text, as reading must stop there.
    void AddWide(const Directive& place, const char16_t* text) {
        const size_t limit = place.precision.empty() ? SIZE_MAX : std::strtoul(&place.precision[1], nullptr, 10);
        const std::string narrow = text ? ToUtf8(TextView(text, limit)) : "(null)";
        Add({place.width, "", "", 's'}, narrow.c_str());
    }

    template <class Value>
    void Add(const Directive& place, Value value) {
        const std::string own = "%" + place.width + place.precision + place.length + place.letter;
        const int length = std::snprintf(nullptr, 0, own.c_str(), value);
        if (length <= 0) return;
        const size_t start = out_.size();
        out_.resize(start + static_cast<size_t>(length) + 1);
        std::snprintf(&out_[start], static_cast<size_t>(length) + 1, own.c_str(), value);
        out_.pop_back();
    }

    std::string out_;
    va_list arguments_;
};

}  // namespace

std::string PrintfText(const char* format, va_list arguments) {
    return Formatter(arguments).Run(format);
}

}  // namespace weft::platform
