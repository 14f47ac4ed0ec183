/*
 * Turns coded literals into the text they stand for, and plain data back into coded form. Both
 * walks over coded bytes take one element at a time from a LiteralReader and recurse where an
 * ignored element holds literals of its own. Plain text becomes coded in one place, which cuts it
 * into runs short enough for a one-byte length.
 */
#include "engine/values/literal_text.h"

#include <algorithm>

#include "engine/values/text_convert.h"

namespace weft {
namespace {

/// Runs that conversion made are cut here, as every reader takes them.
constexpr size_t kRunSize = 254;

// Yields an apostrophe just for an apostrophe; every other value, an unset one included, gives the
// double quote.
std::string Quote(const Charset& set, char32_t quote) {
    return EncodeAscii(set, quote == U'\'' ? "'" : "\"");
}

void AppendRuns(std::string_view text, std::string& coded) {
    // 600 bytes become runs of 254, 254 and 92, each behind its code and its length. Empty text
    // adds nothing.
    for (; !text.empty(); text.remove_prefix(std::min(text.size(), kRunSize))) {
        const std::string_view run = text.substr(0, kRunSize);
        coded.push_back(static_cast<char>(LiteralCode::Text));
        coded.push_back(static_cast<char>(run.size()));
        coded.append(run);
    }
}

}  // namespace

void WriteLiteral(const TextState& state, const Charset& set, std::string_view coded, std::string& out) {
    for (LiteralReader elements(AsBytes(coded)); const auto element = elements.Next();) {
        switch (element->code) {
            case LiteralCode::WhiteSpace:
                out += EncodeAscii(set, " ");
                break;
            case LiteralCode::OptionalWhiteSpace:
                break;
            case LiteralCode::OpeningQuote:
                out += Quote(set, U'"');
                break;
            case LiteralCode::ClosingQuote:
                out += Quote(set, state.openQuote);
                break;
            // The written part is itself a coded literal, so it takes the same walk and appends to
            // the same output.
            case LiteralCode::Ignored:
                WriteLiteral(state, set, AsText(element->Written()), out);
                break;
            default:
                out += AsText(element->text);
        }
    }
}

std::string LiteralText(const TextState& state, const Charset& set, std::string_view coded) {
    std::string text;
    WriteLiteral(state, set, coded, text);
    return text;
}

std::string CodeLiteral(std::string_view text) {
    std::string coded;
    AppendRuns(text, coded);
    return coded;
}

std::string ConvertLiteral(const TextState& state, CharsetCode from, CharsetCode to, std::string_view coded) {
    std::string out;
    for (LiteralReader elements(AsBytes(coded)); const auto element = elements.Next();) {
        if (element->code == LiteralCode::Ignored) {
            out.push_back(static_cast<char>(element->code));
            for (const ByteView part : element->parts) {
                std::string converted = ConvertLiteral(state, from, to, AsText(part));
                // The part's length precedes it in one byte, so a conversion that grew past the
                // piece size is dropped and the part keeps its former bytes.
                if (converted.size() > kLiteralPieceSize) converted = AsText(part);
                out.push_back(static_cast<char>(converted.size()));
                out += converted;
            }
        } else if (element->code == LiteralCode::Text || element->code > LiteralCode::Ignored) {
            AppendRuns(ConvertedText(state, from, to, AsText(element->text)), out);
        } else {
            out.push_back(static_cast<char>(element->code));
        }
    }
    return out;
}

}  // namespace weft
