/*
 * Gathers sentences about values that an output card does not hold whole, and passes them to the
 * caller of the run in Tell. Both public ways in count each loss but word it only until IsFull
 * says that enough are kept; the private Add then drops sentences already there. Tell hands over
 * the kept ones with the full count and starts afresh.
 */
#include "engine/output/losses.h"

#include <algorithm>

#include "engine/report/shown_text.h"
#include "engine/rules/value_forms.h"
#include "engine/values/lost_characters.h"
#include "engine/values/text_convert.h"
#include "host/texts.h"

namespace weft::engine {
namespace {

/// " lost Ł and Ż, which LATIN1 lacks", or what stands in their place.
std::string LostCharacters(const Run& run, const Charset& set, std::string_view text) {
    // The search goes on to a fourth character only to learn whether " and others" is due, and
    // looks no further than 4096 bytes.
    constexpr size_t kMostNamed = 3, kFarthest = 4096;
    const Charset& utf8 = run.texts.Set(kCharsetUtf8);
    std::vector<std::string_view> lost;
    std::string substitute;
    text = text.substr(0, kFarthest);
    for (bool unused = false; !text.empty() && lost.size() <= kMostNamed;) {
        // At least one byte is taken, so the loop moves on even where no character is recognized.
        const std::string_view character = text.substr(0, std::max<size_t>(FirstCharacter(utf8, text, unused), 1));
        text.remove_prefix(character.size());
        auto [written, isLossy] =
            TellLosses([&] { return ConvertedText(run.texts, kCharsetUtf8, set.code, character); });
        if (!isLossy || std::ranges::find(lost, character) != lost.end()) continue;
        lost.push_back(character);
        substitute = std::move(written);
    }
    std::string names;
    for (size_t i = 0; i < lost.size() && i < kMostNamed; ++i) {
        // Three lost characters read "A, B and C"; with four, the third is not the last, which
        // gives "A, B, C and others".
        const bool isLast = i + 1 == lost.size();
        if (i != 0) names += isLast ? " and " : ", ";
        names += ReadableText(lost[i]);
    }
    if (lost.size() > kMostNamed) names += " and others";
    // Happens when what was lost lies behind the part that was searched.
    if (names.empty()) names = "characters";
    std::string sentence = " lost ";
    if (!substitute.empty()) {
        sentence = " has hex ";
        for (const char c : substitute) sentence += FormatTemplate("%02X", static_cast<uint8_t>(c));
        sentence += " in place of ";
    }
    return sentence + names + ", which " + FamiliarName(set.code) + " lacks";
}

}  // namespace

void Losses::Add(Run& run, uint32_t offset, const InputType& type, const Value& value,
                 const FieldWriter::Field& field) {
    // Asked before counting, so the hundredth loss is still looked at and the next one is only
    // counted.
    const bool isFull = IsFull();
    ++count_;
    if (isFull) return;
    const Arena::Scope scope(run.arena);
    std::string sentence = ShownValue(run, type.number, value);
    if (field.isLossy) sentence += LostCharacters(run, *type.set, TextOf(run, value, kCharsetUtf8));
    if (field.isCut) {
        sentence += field.isLossy ? ", and is cut to " : " is cut to ";
        // A room of 0 characters means that the limit is one of bytes.
        sentence += field.room.characters != 0 ? std::to_string(field.room.characters) + " characters"
                                               : std::to_string(field.room.bytes) + " bytes";
    }
    if (field.isRounded) sentence += " is rounded to " + std::to_string(type.item->number.digits.maxAll) + " digits";
    if (field.isTurned) {
        // The written bytes are read back by the item's own number rules, to show what a reader
        // will make of them.
        const auto read = ReadItemNumber(run.texts, type.item->number, field.bytes, nullptr);
        if (read) sentence += " is read as " + read->ToDecimal().ToText();
    }
    if (!field.end.empty()) sentence += " holds the delimiter " + ReadableText(field.end);
    Add(offset, std::move(sentence));
}

void Losses::AddLeftOut(const Run& run, uint32_t offset, TypeId group, TypeId part, uint32_t room) {
    const bool isFull = IsFull();
    ++count_;
    if (isFull) return;
    Add(offset, std::string(run.map.file.TypeName(group)) + " has room for only " + std::to_string(room) + " " +
                    std::string(run.map.file.TypeName(part)) + ": the others are left out");
}

// Equal texts are kept once, with the offset of the first, while count_ has already grown for each
// of them.
void Losses::Add(uint32_t offset, std::string sentence) {
    if (std::ranges::find(first_, sentence, &Loss::text) == first_.end())
        first_.push_back({offset, std::move(sentence)});
}

void Losses::Tell(Run& run, Card& card) {
    if (count_ == 0) return;
    const MapEnvironment& slots = run.environment.Slots();
    std::vector<NotedObject> shown;
    // The pointers lead into the strings of first_, so they hold only until it is cleared below.
    for (const Loss& loss : first_) shown.push_back({loss.offset, loss.text.c_str()});
    // Flushed before the file's handle is passed on, so that the data are there for whoever reads
    // through it.
    card.data.Flush();
    if (slots.losses)
        slots.losses(slots.user, card.data.File().Handle(), shown.data(), static_cast<uint32_t>(shown.size()), count_);
    *this = {};
}

}  // namespace weft::engine
