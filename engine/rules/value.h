// What an expression of a rule gives: nothing, a text, raw bytes, a number, or a date and time.
//
// A value that was read from an object remembers it, so that functions can ask where it stands, and keeps the item's
// text as it is: "0012.50" becomes a number only when somebody computes with it (value_forms.h).

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/values/date_time.h"
#include "engine/values/item_number.h"
#include "engine/values/text_bidi.h"
#include "engine/workspace/objects.h"
#include "formats/charsets.h"
#include "formats/compiled_map.h"

namespace weft::engine {

struct Card;

struct Value {
    enum class Kind : uint8_t {
        None,
        Text,
        Bytes,  ///< of a binary item in the form that its type tells, or a stream without a type
        Number,
        DateTime,
    };

    Kind kind = Kind::None;
    CharsetCode charset = 0;   ///< of a text; never the native code 0
    Flags<ItemFormat> format;  ///< what rules take it for: a number, a text or a date. A group's text has none.
    bool isGroup = false;      ///< the data of a whole group, with all syntax inside it
    bool hasSyntax = false;    ///< a whole object as a text: delimiters in it are its own
    bool isLeft = false;       ///< the text is large and was left in the card: see FindObject
    /// Of a whole file or card in UTF-8: a byte order mark stood before the text. It is none of its letters, but goes
    /// into files with it (value_forms.h).
    bool isBehindMark = false;
    /// What a text is when it leaves the map (value_forms.h).
    enum class Leaves : uint8_t {
        AsText,    ///< letters, in the set of whoever gets it
        AsItCame,  ///< the bytes of an answer; what is made of it is a text
        AsAnswer,  ///< likewise, but other maps get the letters of the map that answered
        InItsSet,  ///< bytes: a rule asked for the set, or they are a whole record. So is what is made of it.
    };
    Leaves leaves = Leaves::AsText;
    TypeId type{};  ///< the type whose presentation text or bytes have; none for computed values
    BidiForm bidi;  ///< of a text that a function has brought into an order

    /// Two digits a byte, as PACK and TEXTTOBCD write them. Of an item its type tells that.
    enum class Digits : uint8_t { None, Packed, BinaryCoded };
    Digits digits = Digits::None;

    /// Text and Bytes: valid until the rule's evaluation is over. Empty only when it was read from a card whose empty
    /// items count as present; anywhere else an empty text is NONE. DateTime: the pattern (formats/patterns.h) in which
    /// it is written; when empty, its type says that, if it has one.
    std::string_view text;
    weft::Number number;
    const weft::DateTime* date = nullptr;  ///< lives as long as a text

    /// The object that the value was read from; null and 0 for computed values.
    Card* card = nullptr;
    ObjectRef object;

    bool IsNone() const { return kind == Kind::None; }
    bool IsNumeric() const { return format.Has(ItemFormat::Number); }
    bool IsDate() const { return format.Has(ItemFormat::DateTime); }
    /// Bytes that stand for nothing that people write.
    bool IsRaw() const { return kind == Kind::Bytes && !IsNumeric() && !IsDate(); }
};

/// A value whose text and date are its own, so that it outlives the evaluation that gave it.
class KeptValue {
  public:
    KeptValue() = default;
    explicit KeptValue(const Value& original) { Set(original); }
    KeptValue(const KeptValue& other) { Set(other); }
    KeptValue& operator=(const KeptValue& other) {
        if (this != &other) Set(other);
        return *this;
    }

    void Set(const Value& original) {
        value_ = original;
        text_ = original.text;
        value_.text = text_;
        if (!original.date) return;
        date_ = *original.date;
        value_.date = &date_;
    }
    operator const Value&() const { return value_; }
    const Value* operator->() const { return &value_; }

  private:
    Value value_;
    std::string text_;
    DateTime date_;
};

}  // namespace weft::engine
