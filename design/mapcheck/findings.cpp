/*
 * Loads the analyzer's texts on first use, and gathers, counts, orders and prints what an analysis
 * finds.
 */
#include "design/mapcheck/findings.h"

#include <algorithm>

#include "host/immortal.h"
#include "textcodec/bundle.h"

namespace weft::mapcheck {

std::u16string Text(const std::string& key) {
    static Immortal<TextSource> texts(std::string("analyzeres"));
    return texts->Get(key);
}

void Findings::Add(Finding finding) {
    // A suppressed warning leaves no trace, not even in the count.
    if (!finding.IsError() && suppressesWarnings_) return;
    // A repeated text is not counted again, yet its finding is still kept for the listener.
    if (texts_.insert(finding.text).second) ++(finding.IsError() ? errors_ : warnings_);
    all_.push_back(std::move(finding));
}

void Findings::Sort() {
    // Stable, so findings of equal order stay as they were added.
    std::ranges::stable_sort(all_, {}, &Finding::order);
}

std::string Findings::Report() const {
    constexpr size_t kMostTexts = 1000;
    std::string report;
    std::unordered_set<std::u16string_view> written;
    for (const Finding& finding : all_) {
        if (written.size() == kMostTexts) break;
        if (written.insert(finding.text).second) report += ToUtf8(finding.text) + "\r\n\r\n";
    }
    return report;
}

}  // namespace weft::mapcheck
