// The text that a function cuts up or changes, and the texts that functions look for in it.
//
//     WorkedText text(call, value);
//     SoughtText comma(call, 1, call.Argument(1), text);
//     if (const auto found = comma.Find(text.View(), 0)) return text.Part(text.View().substr(0, found->at));
//
// In sets with shift codes a character's meaning hangs on what stands before it. Their texts are worked on as UTF-16,
// so that every part of a text is a text, and go back into their own set at the end.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/functions/state.h"
#include "engine/rules/call.h"

namespace weft::engine {

/// Every byte that equals the first one of a character begins it.
inline bool CanSearchBytes(const Charset& set) {
    return set.form == CharForm::Byte || set.form == CharForm::Utf8;
}

class WorkedText {
  public:
    WorkedText(Call& call, const Value& value);

    const Charset& Set() const { return *set_; }
    std::string_view View() const { return text_; }

    /// The other value is to come into the text. When the set cannot hold it, the text becomes UTF-8.
    void MakeRoomFor(const Value& other);
    /// Another value in the text's set.
    std::string_view InSet(const Value& other) const {
        return HoldsUtf8(call_.run, other) ? other.text : TextOf(call_.run, other, Letters().code);
    }
    /// That of its letters, which an ASCII text may have in UTF-8.
    const Charset& Letters() const { return SetOfLetters(*set_, text_); }

    // Results of the same kind as the value: bytes stay bytes. An empty one is NONE.
    /// Part of View(); the text stays where it is.
    Value Part(std::string_view part) const;
    Value Changed(std::string_view text) const { return Part(call_.run.arena.Keep(text)); }

  private:
    Call& call_;
    const Value& value_;
    const Charset* set_;
    std::string_view text_;
    CharsetCode result_;
};

class SoughtText {
  public:
    /// An argument of the call and its value. Texts that are written in the rule match as literals do, all others only
    /// themselves.
    SoughtText(Call& call, size_t index, const Value& value, const WorkedText& text);

    bool IsNone() const { return !literal_ && data_.empty() && !isElsewhere_; }
    /// Empty when more has to be looked at than whether the text has these bytes.
    std::string_view Bytes() const { return isExact_ && CanSearchBytes(set_) ? data_ : std::string_view(); }

    struct Finding {
        size_t at = 0;
        size_t length = 0;

        size_t End() const { return at + length; }
    };
    /// The first place at or behind `from`, where a character begins.
    std::optional<Finding> Find(std::string_view text, size_t from);
    /// Bytes of it that the text begins with; 0 for none.
    size_t Match(std::string_view text);

  private:
    const Charset &set_, &letters_;
    TextState texts_;  // matching remembers quotes, which is nobody else's business
    const SoughtLiteral* literal_ = nullptr;
    std::string_view data_;
    bool isExact_ = false;      // comparing bytes is enough
    bool isElsewhere_ = false;  // it has characters that the text's set lacks, so no text of the set holds it
};

}  // namespace weft::engine
