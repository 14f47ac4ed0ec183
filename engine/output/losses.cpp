#include "engine/output/losses.h"

#include "engine/report/shown_text.h"
#include "host/texts.h"

namespace weft::engine {

void Losses::Add(const Run& run, uint32_t offset, uint16_t type, std::string_view text) {
    constexpr size_t kMostKept = 5, kLongestShown = 40;
    ++count_;
    if (first_.size() == kMostKept) return;
    const std::string_view shown = CutText(text, kLongestShown);
    std::string sentence(run.map.file.TypeName(type));
    sentence += " lost characters of '";
    AppendShownData(sentence, shown, false);
    sentence += shown.size() < text.size() ? "...'" : "'";
    first_.push_back({offset, sentence + " that its character set lacks"});
}

void Losses::Tell(Run& run, Card& card) {
    if (count_ == 0) return;
    const MapEnvironment& slots = run.environment.Slots();
    std::vector<InvalidObject> shown;
    for (const Loss& loss : first_) shown.push_back({loss.offset, loss.text.c_str()});
    card.data.Flush();
    if (slots.invalidObjects)
        slots.invalidObjects(slots.user, card.data.File().Handle(), shown.data(), static_cast<uint32_t>(shown.size()),
                             count_);
    *this = {};
}

}  // namespace weft::engine
