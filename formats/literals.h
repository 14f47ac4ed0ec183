// Coded literals: initiators, terminators, delimiters, release characters, restriction values and the string literals
// of rules. They mix text in the literal's character set with symbols that stand for white space or quotes.
//
// A literal is a row of elements that ends with its length or with a zero byte:
//
//   1 n <n bytes>                          text
//   2  3  4  5                             white space, optional white space, opening quote, closing quote
//   6 n <part> n <part> n <part>           ignored text: what may begin it, what is written, what may end it
//
// The three parts are literals themselves.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "formats/record_fields.h"
#include "host/bytes.h"

namespace weft {

enum class LiteralCode : uint8_t {
    End = 0,
    Text = 1,
    WhiteSpace = 2,
    OptionalWhiteSpace = 3,
    OpeningQuote = 4,
    ClosingQuote = 5,
    Ignored = 6,
};

/// The most bytes that one text element, or one part of ignored text, can hold.
inline constexpr size_t kLiteralPieceSize = 255;

struct LiteralElement {
    LiteralCode code = LiteralCode::End;  ///< any byte above 6 is an element of its own that stands for itself
    ByteView text;                        ///< of Text, or the one byte that stands for itself
    std::array<ByteView, 3> parts;        ///< of Ignored

    ByteView Written() const { return parts[1]; }
};

/// for (LiteralReader reader(literal); auto element = reader.Next();) ...
class LiteralReader {
  public:
    explicit LiteralReader(ByteView literal) : in_(literal) {}

    /// Null at the end, and at an element that is longer than the literal.
    std::optional<LiteralElement> Next() {
        if (in_.Remaining() == 0) return std::nullopt;
        const size_t start = in_.Position();
        LiteralElement element{static_cast<LiteralCode>(in_.U8())};
        if (element.code == LiteralCode::End) return std::nullopt;
        if (element.code == LiteralCode::Text) {
            element.text = in_.Take(in_.U8());
        } else if (element.code == LiteralCode::Ignored) {
            for (ByteView& part : element.parts) part = in_.Take(in_.U8());
        } else if (element.code > LiteralCode::Ignored) {
            in_.Seek(start);
            element.text = in_.Take(1);
        }
        return in_.Ok() ? std::optional(element) : std::nullopt;
    }

    /// False after an element that was longer than the literal.
    bool Ok() const { return in_.Ok(); }

  private:
    ByteReader in_;
};

/// Width by which values of a restriction list are ordered and empty literals are measured: white space, optional or
/// not, counts 512.
size_t LiteralWidth(ByteView literal);

/// Adds text, in as many elements as it needs. A text above 255 bytes is cut between characters by the caller.
void AppendLiteralText(std::vector<uint8_t>& literal, ByteView text);
void AppendLiteralSymbol(std::vector<uint8_t>& literal, LiteralCode symbol);
/// False, and nothing added, when a part has more than 255 bytes.
bool AppendIgnoredText(std::vector<uint8_t>& literal, ByteView before, ByteView written, ByteView after);

/// The text that fills a padded item is no literal, but its entry in Pool::Literals stands among them: a length, then
/// the text. Empty when damaged.
ByteView ReadPadText(ByteView entry);
std::vector<uint8_t> WritePadText(ByteView text, ByteOrder order = ByteOrder::Little);

}  // namespace weft
