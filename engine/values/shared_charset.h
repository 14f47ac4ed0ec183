// The one character set that several texts have, if there is one:
//
//     SharedCharset shared;
//     for (const Item& item : items) shared.Add(item.charset);
//     if (shared.Code() != kCharsetNative) ...
//
// Texts in ASCII are also in each set that has ASCII at its place.

#pragma once

#include "engine/values/charset.h"

namespace weft {

class SharedCharset {
  public:
    /// False when that changes nothing.
    bool Add(CharsetCode code) {
        const CharsetCode before = code_;
        const bool differed = differs_;
        if (code == kCharsetNative || (code_ != kCharsetNative && !IsSame(code))) {
            differs_ = true;
        } else if (code_ == kCharsetNative || code_ == kCharsetAscii) {
            code_ = code;
        }
        return code_ != before || differs_ != differed;
    }
    bool Add(const SharedCharset& other) {
        if (other.differs_) return Add(kCharsetNative);
        return other.code_ != kCharsetNative && Add(other.code_);
    }

    /// The native code when there is no text, and when their sets differ.
    CharsetCode Code() const { return differs_ ? kCharsetNative : code_; }
    bool HasTexts() const { return differs_ || code_ != kCharsetNative; }

  private:
    bool IsSame(CharsetCode code) const {
        const Charset &own = GetCharset(code_), &other = GetCharset(code);
        if (code == code_ || (own.form == CharForm::Utf8 && other.form == CharForm::Utf8)) return true;
        return own.plainAscii && other.plainAscii && (code == kCharsetAscii || code_ == kCharsetAscii);
    }

    CharsetCode code_ = kCharsetNative;
    bool differs_ = false;
};

}  // namespace weft
