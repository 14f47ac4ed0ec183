#include "engine/rules/joined_text.h"

#include <algorithm>
#include <cstring>

#include "engine/values/text_convert.h"

namespace weft::engine {
namespace {

bool IsPlain(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return static_cast<signed char>(c) >= 0; });
}

/// The set that can hold both texts as they are; 0 when one has to be converted.
CharsetCode CommonSet(const TextState& texts, CharsetCode first, bool firstIsPlain, CharsetCode second,
                      bool secondIsPlain) {
    if (first == second) return first;
    if (!texts.Set(first).plainAscii || !texts.Set(second).plainAscii) return 0;
    return secondIsPlain ? first : firstIsPlain ? second : 0;
}

}  // namespace

void JoinedText::Add(const Value& value) {
    std::string_view text = TextOf(run_, value);
    const CharsetCode charset = CharsetOf(run_, value);
    const bool isPlain = run_.texts.Set(charset).plainAscii && IsPlain(text);
    const bool isRaw = value.kind == Value::Kind::Bytes && !isPlain;
    const CharsetCode before = charset_;
    if (charset_ == 0) charset_ = charset;
    if (isRaw ? isPlain_ || isRaw_ : isRaw_ && isPlain) {
        isRaw_ = true;
    } else if (isRaw || isRaw_) {
        if (!isRaw_) Become(kConverterUtf8);
        charset_ = kConverterUtf8;
        isRaw_ = false;
        text = TextOf(run_, value, charset_);
    } else if (const CharsetCode common = CommonSet(run_.texts, charset_, isPlain_, charset, isPlain)) {
        charset_ = common;
    } else {
        if (!CanTakeIn(run_, charset_, isPlain_, value)) Become(RoomierSet(charset));
        text = TextOf(run_, value, charset_);
    }
    isPlain_ = isPlain_ && isPlain;
    keepsSet_ = (keepsSet_ && charset_ == before) || (charset_ == charset && KeepsSet(run_, value));
    AppendText(run_.texts.Set(charset_), text_, text);
}

/// Where it holds what is there, the double-byte set of the next text: host records have mixed fields.
CharsetCode JoinedText::RoomierSet(CharsetCode next) const {
    const CharForm form = run_.texts.Set(next).form;
    const bool isWide = form == CharForm::Shifted || form == CharForm::MultiByte;
    return isWide && FitsCharset(run_, MakeText(text_, charset_), next) ? next : kConverterUtf8;
}

void JoinedText::Become(CharsetCode charset) {
    text_ = ConvertedText(run_.texts, charset_, charset, text_);
    charset_ = charset;
}

Value JoinedText::Result() {
    const std::string_view kept = run_.arena.Keep(text_);
    Value result = isRaw_ ? MakeBytes(kept) : MakeText(kept, charset_);
    result.keepsSet = keepsSet_;
    return result;
}

Value JoinedText::ResultIn(CharsetCode charset) {
    const std::string text = isRaw_ ? text_ : ConvertedText(run_.texts, charset_, charset, text_);
    Value result = MakeText(run_.arena.Keep(text), run_.texts.Resolve(charset));
    result.keepsSet = true;
    return result;
}

Value JoinTexts(Run& run, const Value& first, const Value& second) {
    const std::string_view left = TextOf(run, first), right = TextOf(run, second);
    const CharsetCode charset =
        CommonSet(run.texts, CharsetOf(run, first), IsPlain(left), CharsetOf(run, second), IsPlain(right));
    const bool hasBytes = first.kind == Value::Kind::Bytes || second.kind == Value::Kind::Bytes;
    if (charset == 0 || hasBytes || run.texts.Set(charset).form == CharForm::Shifted) {
        JoinedText joined(run);
        joined.Add(first);
        joined.Add(second);
        return joined.Result();
    }
    char* joined = run.arena.Take(left.size() + right.size());
    if (!left.empty()) std::memcpy(joined, left.data(), left.size());
    if (!right.empty()) std::memcpy(joined + left.size(), right.data(), right.size());
    Value result = MakeText({joined, left.size() + right.size()}, charset);
    for (const Value* part : {&first, &second})
        if (CharsetOf(run, *part) == charset && KeepsSet(run, *part)) result.keepsSet = true;
    return result;
}

}  // namespace weft::engine
