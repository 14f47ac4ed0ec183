#include "design/compiler/model/syntax_texts.h"

#include <algorithm>
#include <optional>
#include <span>

#include "design/compiler/model/target_texts.h"
#include "formats/literals.h"
#include "formats/named_characters.h"
#include "host/texts.h"

namespace weft::compiler {
namespace {

enum class Symbol : uint8_t {
    Text,
    Byte,
    NarrowBlank,  ///< one byte 0x20, whatever the character set
    WhiteSpace,
    OptionalWhiteSpace,
    OpeningQuote,
    ClosingQuote,
    Ignored,
};

struct Element {
    Symbol symbol = Symbol::Text;
    std::u16string text;
    uint8_t byte = 0;
    std::array<std::u16string, 3> parts;  ///< of Ignored
};

int HexDigit(char16_t digit) {
    if (digit >= u'0' && digit <= u'9') return digit - u'0';
    const char16_t upper = UpperAscii(digit);
    return upper >= u'A' && upper <= u'F' ? upper - u'A' + 10 : -1;
}

class SyntaxParser {
  public:
    SyntaxParser(std::u16string_view text, std::string_view lineEnd) : rest_(text), lineEnd_(lineEnd) {}

    std::vector<Element> Parse() {
        while (!rest_.empty()) {
            if (rest_.front() == u'<' && (TakeByte() || TakeName())) continue;
            AddText(rest_.substr(0, 1));
            rest_.remove_prefix(1);
        }
        return std::move(elements_);
    }

  private:
    void AddText(std::u16string_view text) {
        if (elements_.empty() || elements_.back().symbol != Symbol::Text) elements_.emplace_back();
        elements_.back().text += text;
    }

    /// <<0D>>
    bool TakeByte() {
        constexpr size_t kLength = 6;
        if (rest_.size() < kLength || rest_[kLength - 1] != u'>') return false;
        const int byte = NumberedByte(rest_.substr(1, kLength - 2));
        if (byte < 0) return false;
        Element element{Symbol::Byte};
        element.byte = static_cast<uint8_t>(byte);
        elements_.push_back(element);
        rest_.remove_prefix(kLength);
        return true;
    }

    bool TakeName() {
        constexpr size_t kLongestName = 8;
        const std::string written = ToUtf8(rest_.substr(1, kLongestName));
        for (size_t i = 0; i < std::size(kSymbolNames); ++i) {
            const std::string_view name = kSymbolNames[i];
            const bool isNamed = EqualFolded(std::string_view(written).substr(0, name.size()), name);
            if (!isNamed || rest_.size() < name.size() + 2) continue;
            if (rest_[name.size() + 1] != u'>') {
                if (i == kIgnoredTextSymbol && TakeIgnoredParts(name.size() + 1)) return true;
                continue;
            }
            rest_.remove_prefix(name.size() + 2);
            if (i < kLineEndSymbol) {
                const auto character = static_cast<char16_t>(i);
                AddText({&character, 1});
            } else if (i == kLineEndSymbol) {
                AddText(std::u16string(lineEnd_.begin(), lineEnd_.end()));
            } else {
                elements_.push_back(
                    {static_cast<Symbol>(static_cast<size_t>(Symbol::NarrowBlank) + i - kNarrowBlankSymbol)});
            }
            return true;
        }
        return false;
    }

    /// <IGNORE/begin/written/end>, with any character in place of "/".
    bool TakeIgnoredParts(size_t at) {
        const char16_t border = rest_[at++];
        Element element{Symbol::Ignored};
        for (size_t part = 0; part < 2; ++part) {
            const size_t end = rest_.find(border, at);
            if (end == rest_.npos) return false;
            element.parts[part] = rest_.substr(at, end - at);
            at = end + 1;
        }
        size_t end = at;
        for (int open = 1; end < rest_.size(); ++end) {
            if (rest_[end] == u'<') ++open;
            if (rest_[end] == u'>' && --open == 0) break;
        }
        if (end == rest_.size()) return false;
        element.parts[2] = rest_.substr(at, end - at);
        elements_.push_back(std::move(element));
        rest_.remove_prefix(end + 1);
        return true;
    }

    std::u16string_view rest_;
    std::string_view lineEnd_;
    std::vector<Element> elements_;
};

/// Texts and single bytes share segments, until one holds 200 bytes of UTF-16 or its length byte is used up.
class SegmentWriter {
  public:
    explicit SegmentWriter(const TextTarget& target) : target_(target) {}

    void AddText(std::u16string_view text) {
        while (!text.empty()) {
            std::u16string_view piece = CutText(text, (kSourceLimit - source_) / sizeof(char16_t));
            if (piece.empty()) {
                Close();
                continue;
            }
            std::string bytes = ToCharset(target_.charset, piece);
            while (bytes.size() > kLiteralPieceSize) {
                piece = CutText(piece, piece.size() / 2);
                bytes = ToCharset(target_.charset, piece);
            }
            AddBytes(bytes, piece.size() * sizeof(char16_t));
            text.remove_prefix(piece.size());
        }
    }
    void AddBytes(std::string_view bytes, size_t source) {
        if (segment_.size() + bytes.size() > kLiteralPieceSize) Close();
        segment_ += bytes;
        source_ += source;
        if (source_ >= kSourceLimit) Close();
    }
    void AddSymbol(LiteralCode symbol) {
        Close();
        AppendLiteralSymbol(literal_, symbol);
    }
    void AddIgnored(const std::array<std::u16string, 3>& texts) {
        Close();
        std::array<std::vector<uint8_t>, 3> parts;
        for (size_t i = 0; i < parts.size(); ++i) {
            // What does not fit is cut between characters.
            std::u16string_view text = texts[i];
            parts[i] = CodeLiteral(target_, text);
            while (parts[i].size() > kLiteralPieceSize) {
                text = CutText(text, text.size() - 1);
                parts[i] = CodeLiteral(target_, text);
            }
        }
        AppendIgnoredText(literal_, parts[0], parts[1], parts[2]);
    }

    std::vector<uint8_t> Take() {
        Close();
        return std::move(literal_);
    }

  private:
    static constexpr size_t kSourceLimit = 200;

    void Close() {
        AppendLiteralText(literal_, {reinterpret_cast<const uint8_t*>(segment_.data()), segment_.size()});
        segment_.clear();
        source_ = 0;
    }

    const TextTarget& target_;
    std::vector<uint8_t> literal_;
    std::string segment_;
    size_t source_ = 0;
};

/// A byte named by its number.
std::string NamedByte(const TextTarget& target, uint8_t byte) {
    std::string bytes(1, static_cast<char>(byte));
    if (target.charset == kConverterUtf16Le && target.widensBytes) bytes += '\0';
    return bytes;
}

std::optional<LiteralCode> LiteralSymbol(Symbol symbol) {
    switch (symbol) {
        case Symbol::WhiteSpace:
            return LiteralCode::WhiteSpace;
        case Symbol::OptionalWhiteSpace:
            return LiteralCode::OptionalWhiteSpace;
        case Symbol::OpeningQuote:
            return LiteralCode::OpeningQuote;
        case Symbol::ClosingQuote:
            return LiteralCode::ClosingQuote;
        default:
            return std::nullopt;
    }
}

}  // namespace

int ControlCharacter(std::u16string_view name) {
    const auto controls = std::span(kSymbolNames).first(kLineEndSymbol);
    const std::string written = ToUtf8(name);
    const auto found = std::ranges::find_if(controls, [&](auto control) { return EqualFolded(control, written); });
    return found == controls.end() ? -1 : static_cast<int>(found - controls.begin());
}

int NumberedByte(std::u16string_view text) {
    if (text.size() != 4 || text.front() != u'<' || text.back() != u'>') return -1;
    const int high = HexDigit(text[1]), low = HexDigit(text[2]);
    return high < 0 || low < 0 ? -1 : high << 4 | low;
}

std::vector<uint8_t> CodeLiteral(const TextTarget& target, std::u16string_view text) {
    SegmentWriter writer(target);
    for (const Element& element : SyntaxParser(text, target.lineEnd).Parse()) {
        if (const auto symbol = LiteralSymbol(element.symbol)) {
            writer.AddSymbol(*symbol);
        } else if (element.symbol == Symbol::Text) {
            writer.AddText(element.text);
        } else if (element.symbol == Symbol::Ignored) {
            writer.AddIgnored(element.parts);
        } else if (element.symbol == Symbol::NarrowBlank) {
            writer.AddBytes(" ", 1);
        } else {
            const std::string bytes = NamedByte(target, element.byte);
            writer.AddBytes(bytes, bytes.size());
        }
    }
    return writer.Take();
}

std::vector<uint8_t> FlatText(const TextTarget& target, std::u16string_view text) {
    // From white space down to ignored text.
    constexpr uint8_t kWhiteSpaceByte = 254;
    std::string bytes;
    for (const Element& element : SyntaxParser(text, target.lineEnd).Parse()) {
        if (element.symbol == Symbol::Text) {
            bytes += ToCharset(target.charset, element.text);
        } else if (element.symbol == Symbol::NarrowBlank) {
            bytes += ToCharset(target.charset, u" ");
        } else if (element.symbol == Symbol::Byte) {
            bytes += NamedByte(target, element.byte);
        } else if (element.symbol == Symbol::Ignored && element.parts != std::array<std::u16string, 3>{}) {
            SegmentWriter writer(target);
            writer.AddIgnored(element.parts);
            const std::vector<uint8_t> ignored = writer.Take();
            bytes.append(ignored.begin(), ignored.end());
        } else {
            bytes += static_cast<char>(kWhiteSpaceByte -
                                       (static_cast<int>(element.symbol) - static_cast<int>(Symbol::WhiteSpace)));
        }
    }
    return {bytes.begin(), bytes.end()};
}

std::vector<uint8_t> WrittenForm(CharsetCode charset, ByteView literal) {
    const auto append = [charset](std::vector<uint8_t>& out, std::u16string_view text) {
        const std::string bytes = ToCharset(charset, text);
        AppendLiteralText(out, {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
    };
    std::vector<uint8_t> written;
    for (LiteralReader reader(literal); const auto element = reader.Next();) {
        switch (element->code) {
            case LiteralCode::WhiteSpace:
                append(written, u" ");
                break;
            case LiteralCode::OptionalWhiteSpace:
                break;
            case LiteralCode::OpeningQuote:
            case LiteralCode::ClosingQuote:
                append(written, u"\"");
                break;
            case LiteralCode::Ignored: {
                const std::vector<uint8_t> part = WrittenForm(charset, element->Written());
                written.insert(written.end(), part.begin(), part.end());
                break;
            }
            default:
                AppendLiteralText(written, element->text);
                break;
        }
    }
    return written;
}

}  // namespace weft::compiler
