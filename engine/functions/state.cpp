/*
 * Keeps what a run has worked out from its patterns and sought literals, so that repeated calls
 * need not parse or convert them again. A pattern argument that is a literal is found by its place
 * in the rules; any other is fetched as text and found by that text, and parsed when it is new.
 * The patterns by text own the results, and the entries by call only point to them, so both are
 * emptied together.
 */
#include "engine/functions/state.h"

#include "engine/rules/plan.h"
#include "engine/values/date_names.h"
#include "engine/values/literal_text.h"
#include "engine/values/text_convert.h"
#include "formats/patterns.h"

namespace weft::engine {
namespace {

/// So many patterns are kept, as data may bring ever new ones.
constexpr size_t kMostPatterns = 4096;

// The site sits above 16 bits, the index in the next 8 and the variant in the lowest 8: site 5,
// index 1, variant 2 give 327938. The index must stay below 256, or it would run into the site.
uint64_t KeyOf(const Call& call, size_t index, uint8_t variant) {
    return uint64_t{call.Site()} << 16 | index << 8 | variant;
}

std::unique_ptr<const DateFormat> MakeDateFormat(const TextState& texts, std::string_view text, uint8_t language) {
    const std::optional<std::vector<uint8_t>> presentation = ParseDatePattern(text);
    if (!presentation) return nullptr;
    return std::make_unique<DateFormat>(DecodeDateFormat(texts, texts.Set(kConverterUtf8), language, *presentation));
}

std::unique_ptr<const NumberLook> MakeNumberLook(const TextState& texts, std::string_view text) {
    const std::optional<weft::NumberPattern> pattern = ParseNumberPattern(text);
    if (!pattern) return nullptr;
    auto look = std::make_unique<NumberLook>();
    look->style = DecodeNumberStyle(texts, texts.Set(kConverterUtf8), NumberPresentation(*pattern));
    look->limits.minInteger = pattern->minIntDigits;
    look->limits.maxInteger = pattern->maxIntDigits;
    look->limits.minFraction = pattern->minFracDigits;
    look->limits.maxFraction = pattern->maxFracDigits;
    return look;
}

}  // namespace

template <class Pattern>
template <class Make>
const Pattern* FunctionState::PatternShelf<Pattern>::Find(std::string name, Make&& make) {
    // A full shelf is emptied as a whole, but only for a new text. Pointers handed out before are
    // dead after that, so callers should use a pattern at once and not store it.
    if (byText.size() >= kMostPatterns && !byText.contains(name)) {
        byText.clear();
        byCall.clear();
    }
    const auto [found, isNew] = byText.try_emplace(std::move(name));
    // A pattern that cannot be parsed is kept as null, so it is not parsed again at each call.
    if (isNew) found->second = make();
    return found->second.get();
}

template <class Pattern>
template <class Look>
const Pattern* FunctionState::PatternShelf<Pattern>::FindOf(Call& call, size_t index, uint8_t language, Look&& look) {
    const bool isFixed = call.IsLiteral(index);
    const uint64_t key = KeyOf(call, index, language);
    if (isFixed) {
        const auto known = byCall.find(key);
        if (known != byCall.end()) return known->second;
    }
    const std::optional<std::string_view> text = call.TextArgument(index, kConverterUtf8);
    const Pattern* pattern = text ? look(*text) : nullptr;
    // Stored only after the lookup, which may have emptied byCall. Null is stored as well.
    if (isFixed) byCall[key] = pattern;
    return pattern;
}

const DateFormat* FunctionState::DatePattern(const TextState& texts, std::string_view pattern, uint8_t language) {
    // The language leads the key, since one pattern gives different formats in different
    // languages.
    return dates_.Find(static_cast<char>(language) + std::string(pattern),
                       [&] { return MakeDateFormat(texts, pattern, language); });
}

const DateFormat* FunctionState::DatePattern(Call& call, size_t index, uint8_t language) {
    return dates_.FindOf(call, index, language,
                         [&](std::string_view pattern) { return DatePattern(call.run.texts, pattern, language); });
}

const NumberLook* FunctionState::NumberPattern(Call& call, size_t index) {
    return numbers_.FindOf(call, index, 0, [&](std::string_view pattern) {
        return numbers_.Find(std::string(pattern), [&] { return MakeNumberLook(call.run.texts, pattern); });
    });
}

const SoughtLiteral& FunctionState::Sought(Call& call, size_t index, const RuleLiteral& literal, CharsetCode charset) {
    // The literal counts only when the key is new; later calls with the same site, index and set
    // get the first result.
    const auto [found, isNew] = sought_.try_emplace(KeyOf(call, index, charset));
    SoughtLiteral& sought = found->second;
    if (isNew) {
        const Charset& set = call.run.texts.Set(charset);
        sought.literal =
            SyntaxLiteral(set, ConvertLiteral(call.run.texts, literal.value.charset, charset, literal.coded));
        sought.literal.AddKeys(sought.keys);
    }
    return sought;
}

FunctionState& FunctionsOf(Run& run) {
    // Made at first use, so a run without such functions has no state.
    if (!run.functions) run.functions = std::make_shared<FunctionState>();
    return *run.functions;
}

}  // namespace weft::engine
