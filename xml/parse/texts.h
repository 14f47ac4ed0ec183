// Texts of documents in the character sets of the map's items, and back.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "formats/charsets.h"

struct UConverter;

namespace weft::xml {

/// One character set or encoding. Belongs to one thread at a time.
class Encoding {
  public:
    /// A code of the map. Plain ASCII takes UTF-8, as such items take any character.
    explicit Encoding(CharsetCode code);
    /// A name as documents have it. Look whether it is known.
    explicit Encoding(const std::string& name);
    ~Encoding();
    Encoding(Encoding&&) noexcept;
    Encoding& operator=(Encoding&&) noexcept;

    explicit operator bool() const { return isUtf8_ || converter_; }
    bool IsUtf8() const { return isUtf8_; }
    /// ASCII characters are one byte and stand for themselves.
    bool HoldsAscii() const { return holdsAscii_; }
    /// Bytes of "<".
    uint32_t UnitSize() const { return unitSize_; }
    /// "UTF-16" leaves the order of bytes open: a mark tells it, or the first bytes of the text.
    bool BeginsWithMark() const { return beginsWithMark_; }
    bool IsSameAs(const Encoding& other) const;

    /// Appends; false when the set lacks a character.
    bool Encode(std::u16string_view text, std::string& out);
    /// The same, but characters that the set lacks become references: "&#8364;". False when the text is damaged.
    bool EncodeValue(std::u16string_view text, std::string& out);
    void Decode(std::string_view bytes, std::u16string& out);
    /// With the byte at which each unit begins, and where the text ends.
    void Decode(std::string_view bytes, std::u16string& out, std::vector<uint32_t>& offsets);

  private:
    void LookAtAscii();
    bool Convert(std::u16string_view text, size_t room, std::string& out);

    bool isUtf8_ = false;
    bool holdsAscii_ = false;
    bool beginsWithMark_ = false;
    uint32_t unitSize_ = 1;
    struct Close {
        void operator()(UConverter* converter) const;
    };
    std::unique_ptr<UConverter, Close> converter_;
};

/// The encodings of a map's items, each opened once.
class ItemEncodings {
  public:
    /// `native`: what code 0 means.
    explicit ItemEncodings(CharsetCode native) : native_(native) {}
    Encoding& Of(CharsetCode code) {
        const CharsetCode set = code == kCharsetNative || code == kCharsetMixed ? native_ : code;
        return set < byCode_.size() && byCode_[set] ? *byCode_[set] : Open(set);
    }

  private:
    Encoding& Open(CharsetCode set);

    CharsetCode native_;
    std::vector<std::unique_ptr<Encoding>> byCode_;
};

void AppendUtf8(std::u16string_view text, std::string& out);
void AppendAscii(std::string_view text, std::u16string& out);
bool IsSameAscii(std::u16string_view text, std::string_view bytes);
/// How much of the bytes is UTF-8, from their beginning on.
size_t LengthOfUtf8(std::string_view bytes);
/// What stands around a place, up to blanks and markup.
std::string_view WordAt(std::string_view bytes, size_t place);
/// Nothing but what may stand between elements.
bool IsBlank(std::u16string_view text);

}  // namespace weft::xml
