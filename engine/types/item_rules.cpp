#include "engine/types/item_rules.h"

#include <string>

#include "engine/values/charset_reader.h"
#include "engine/values/text_convert.h"
#include "formats/character_pairs.h"

namespace weft::engine {

std::string_view WithoutPads(const InputItem& item, std::string_view data) {
    const std::string& pad = item.pad.text;
    const size_t least = item.pad.isZero ? std::max<size_t>(item.minBytes, pad.size()) : 0;
    std::string_view value = data;
    size_t pads = 0;
    for (; value.size() >= least + pad.size(); ++pads) {
        if (item.pad.left ? !value.starts_with(pad) : !value.ends_with(pad)) break;
        item.pad.left ? value.remove_prefix(pad.size()) : value.remove_suffix(pad.size());
    }
    if (value.empty() || value.size() >= item.minBytes) return value;
    const size_t missing = (item.minBytes - value.size() + pad.size() - 1) / pad.size();
    const size_t back = std::min(missing, pads) * pad.size();
    return data.substr(item.pad.left ? data.size() - value.size() - back : 0, value.size() + back);
}

bool FitsCharacters(const TextState& state, const InputRestriction& restriction, const Charset& set,
                    std::string_view value) {
    if (restriction.sets) {
        std::u16string text;
        return DecodeText(state, set, value, text) && restriction.sets->Fit(text);
    }
    constexpr uint8_t kMayBegin = 1, kMayFollow = 2;
    const ByteView table = restriction.characters->table;
    uint8_t wanted = kMayBegin;
    for (CharacterReader reader(set, value); !reader.AtEnd(); wanted = kMayFollow) {
        reader.Next();
        const std::string_view bytes = reader.Bytes();
        const char32_t character = set.form == CharForm::Byte ? static_cast<uint8_t>(bytes[0]) : reader.CodePoint();
        if (character >= table.size() || !(table[character] & wanted)) return false;
    }
    return true;
}

size_t EndOfSubstituted(TextState& state, const CharacterClass& characters, const Charset& set, const StopSet& stops,
                        std::string_view data) {
    bool doubleByte = false;
    for (size_t at = 0; at < data.size();) {
        const std::string_view rest = data.substr(at);
        std::optional<CharacterPair> pair;
        if (characters.Word(KeyOf(set, data, at)) & kBeginsData)
            pair = FindCharacterPair(characters.firstPairs, AsBytes(rest));
        if (pair && !pair->from.empty()) {
            at += pair->from.size();
            continue;
        }
        if (stops.Keys().Has(data[at]) && stops.LongestAt(state, rest) != 0) return at;
        at += std::max<size_t>(FirstCharacter(set, rest, doubleByte), 1);
    }
    return data.size();
}

}  // namespace weft::engine
