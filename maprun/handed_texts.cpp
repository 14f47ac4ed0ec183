/*
 * Brings what a rule hands to another map into the character set of the input card that receives
 * it. CharsetOfCard picks the target for all three public functions, so they agree on it.
 * IsSameInCard tells whether a text can go over unchanged; otherwise TextForCard converts a text
 * of one set, and DataForCard converts sealed values part by part. Both put the target's byte
 * order mark, if it has one, in front at the end.
 */
#include "maprun/handed_texts.h"

#include <algorithm>

#include "engine/values/lost_characters.h"
#include "engine/values/text_convert.h"
#include "formats/sealed_values.h"
#include "host/paths.h"
#include "host/remarks.h"
#include "host/texts.h"
#include "maprun/outcome.h"

namespace weft::maprun {
namespace {

// The number counts input cards alone, from 1: with input, output, input, number 2 is the third
// card. A card with the native set, or a number that no card has, gives UTF-8.
CharsetCode CharsetOfCard(const MapRun& map, uint16_t number) {
    uint16_t seen = 0;
    for (const CARDINFO& info : map.cardInfo)
        if ((info.byFlag & CARD_INPUT) != 0 && ++seen == number && info.byCharset != kCharsetNative)
            return info.byCharset;
    return kConverterUtf8;
}

std::string Converted(const MapRun& map, uint16_t card, CharsetCode from, CharsetCode to, std::string text) {
    if (!IsWestern(to)) from = SetOfLetters(GetCharset(from), text).code;
    auto [converted, isLossy] = TellLosses([&] { return ConvertedText({}, from, to, text); });
    if (isLossy) {
        const std::string_view name = SplitPath(std::string_view(map.path)).Name();
        TellLoss("A text lost characters on its way to " + CardName(true, card) + " of " + std::string(name),
                 "the card's character set lacks them");
    }
    return converted;
}

std::string WithMark(CharsetCode charset, std::string text) {
    return text.insert(0, ByteOrderMark(GetCharset(charset)));
}

}  // namespace

bool IsSameInCard(const MapRun& map, uint16_t card, CharsetCode from, CardFile& text) {
    const CharsetCode to = CharsetOfCard(map, card);
    const Charset &source = GetCharset(from), &target = GetCharset(to);
    // A target with a byte order mark needs the mark put in front, so even a text of the same set
    // is not the same there.
    if (!ByteOrderMark(target).empty()) return false;
    if (from == to || (IsWestern(from) && IsWestern(to))) return true;
    if (!source.plainAscii || !target.plainAscii) return false;
    if (source.form == CharForm::Utf8 && target.form == CharForm::Utf8) return true;
    std::string piece(size_t{64} << 10, '\0');
    // Two sets that share plain ASCII differ only in other characters, so the first piece of 64
    // KiB that holds one settles it, and no more than a piece is in memory.
    for (uint64_t at = 0; at < text.Size(); at += piece.size()) {
        const size_t size = text.Read(at, piece.data(), piece.size());
        if (size == 0 || !IsAscii({piece.data(), size})) return size == 0;
    }
    return true;
}

std::string TextForCard(const MapRun& map, uint16_t card, CharsetCode from, std::string text) {
    const CharsetCode to = CharsetOfCard(map, card);
    return WithMark(to, Converted(map, card, from, to, std::move(text)));
}

std::string DataForCard(const MapRun& map, uint16_t card, std::string_view sealed) {
    CharsetCode to = CharsetOfCard(map, card);
    std::vector<OpenedPart> parts = OpenedParts(sealed);
    const bool holdsUtf8 = std::ranges::any_of(
        parts, [](const OpenedPart& part) { return part.kind == SealedAs::Western && IsUtf8(part.text); });
    if (IsWestern(to) && holdsUtf8) to = kConverterUtf8;  // western items take that, too, and a part of them comes so
    std::string data;
    bool isText = false;
    for (OpenedPart& part : parts) {
        isText |= part.kind != SealedAs::Bytes;
        const CharsetCode from = part.kind == SealedAs::Western ? kCharsetAscii : kConverterUtf8;
        if (part.kind != SealedAs::Bytes) part.text = Converted(map, card, from, to, std::move(part.text));
        AppendText(GetCharset(to), data, part.text);
    }
    // The mark goes in front once, after the joining, and only if some part was a text: data made
    // of bytes alone must not gain any.
    return isText ? WithMark(to, std::move(data)) : data;
}

}  // namespace weft::maprun
