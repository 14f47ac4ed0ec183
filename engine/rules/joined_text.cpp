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
    const bool isPlain = IsPlain(text);
    if (charset_ == 0) charset_ = charset;
    if (const CharsetCode common = CommonSet(run_.texts, charset_, isPlain_, charset, isPlain)) {
        charset_ = common;
    } else {
        text = TextOf(run_, value, charset_);
    }
    isPlain_ = isPlain_ && isPlain;
    AppendText(run_.texts.Set(charset_), text_, text);
}

Value JoinedText::ResultIn(CharsetCode charset) {
    return MakeText(run_.arena.Keep(ConvertedText(run_.texts, charset_, charset, text_)), run_.texts.Resolve(charset));
}

Value JoinTexts(Run& run, const Value& first, const Value& second) {
    const std::string_view left = TextOf(run, first);
    std::string_view right = TextOf(run, second);
    const CharsetCode leftSet = CharsetOf(run, first), rightSet = CharsetOf(run, second);
    CharsetCode charset = CommonSet(run.texts, leftSet, IsPlain(left), rightSet, IsPlain(right));
    if (charset == 0) {
        charset = leftSet;
        right = TextOf(run, second, charset);
    }
    if (run.texts.Set(charset).form == CharForm::Shifted) {
        std::string joined(left);
        AppendText(run.texts.Set(charset), joined, right);
        return MakeText(run.arena.Keep(joined), charset);
    }
    char* joined = run.arena.Take(left.size() + right.size());
    if (!left.empty()) std::memcpy(joined, left.data(), left.size());
    if (!right.empty()) std::memcpy(joined + left.size(), right.data(), right.size());
    return MakeText({joined, left.size() + right.size()}, charset);
}

}  // namespace weft::engine
