#include "designer/model/text/rule_differences.h"

#include <algorithm>
#include <vector>

namespace weft::designer {
namespace {

constexpr int kMostSteps = 1000;  ///< beyond it all between the equal ends counts as different

struct Word {
    QStringView text;
    Passage place;
    bool operator==(const Word& other) const { return text == other.text; }
};
using Words = std::vector<Word>;

Words WordsOf(const QString& rule, Blanks blanks) {
    Words words;
    for (const RuleScan::Token& token : RuleScan::Of(rule).tokens) {
        if (blanks == Blanks::Ignored && token.kind >= kClassLineFeed) continue;
        words.push_back({QStringView(rule).sliced(token.start, token.length), {token.start, token.length}});
    }
    return words;
}

/// The shortest way from one list to the other by dropping and adding words. `reach[step][k]` is how far it comes in
/// the first list with that many changes, when it has dropped k words more than it has added.
class ShortestWay {
  public:
    ShortestWay(const Word* first, int firstSize, const Word* second, int secondSize)
        : first_(first), second_(second), firstSize_(firstSize), secondSize_(secondSize) {}

    /// Marks what each list has for itself. False: too many steps.
    bool Find(std::vector<char>& ownOfFirst, std::vector<char>& ownOfSecond) {
        for (int step = 0; step <= kMostSteps; ++step) {
            reach_.emplace_back(2 * step + 1);
            for (int k = -step; k <= step; k += 2) {
                int x = step == 0 ? 0 : Begin(step, k);
                while (x < firstSize_ && x - k < secondSize_ && first_[x] == second_[x - k]) ++x;
                reach_.back()[size_t(k + step)] = x;
                if (x >= firstSize_ && x - k >= secondSize_) {
                    GoBack(step, ownOfFirst, ownOfSecond);
                    return true;
                }
            }
        }
        return false;
    }

  private:
    int Reach(int step, int k) const { return reach_[size_t(step)][size_t(k + step)]; }
    /// Whether the last change before this place was a word added, not dropped.
    bool IsAdded(int step, int k) const {
        return k == -step || (k != step && Reach(step - 1, k - 1) < Reach(step - 1, k + 1));
    }
    int Begin(int step, int k) const { return IsAdded(step, k) ? Reach(step - 1, k + 1) : Reach(step - 1, k - 1) + 1; }
    void GoBack(int step, std::vector<char>& ownOfFirst, std::vector<char>& ownOfSecond) const {
        for (int k = firstSize_ - secondSize_; step > 0; --step) {
            const int begin = Begin(step, k);
            if (IsAdded(step, k)) {
                ownOfSecond[size_t(begin - k - 1)] = true;
                ++k;
            } else {
                ownOfFirst[size_t(begin - 1)] = true;
                --k;
            }
        }
    }

    const Word *first_, *second_;
    int firstSize_, secondSize_;
    std::vector<std::vector<int>> reach_;
};

/// Neighbours become one passage, with the blanks between them.
QList<Passage> Marked(const Words& words, size_t from, const std::vector<char>& isOwn) {
    QList<Passage> passages;
    for (size_t i = 0; i < isOwn.size(); ++i) {
        if (!isOwn[i]) continue;
        const Passage& word = words[from + i].place;
        if (i == 0 || !isOwn[i - 1]) passages.append({word.start, 0});
        passages.back().length = word.start + word.length - passages.back().start;
    }
    return passages;
}

}  // namespace

RuleDifferences CompareRules(const QString& first, const QString& second, Blanks blanks) {
    const Words a = WordsOf(first, blanks), b = WordsOf(second, blanks);
    const size_t shorter = std::min(a.size(), b.size());
    size_t from = 0, behind = 0;
    while (from < shorter && a[from] == b[from]) ++from;
    while (behind < shorter - from && a[a.size() - 1 - behind] == b[b.size() - 1 - behind]) ++behind;
    std::vector<char> ownOfFirst(a.size() - from - behind), ownOfSecond(b.size() - from - behind);
    ShortestWay way(a.data() + from, int(ownOfFirst.size()), b.data() + from, int(ownOfSecond.size()));
    if (!way.Find(ownOfFirst, ownOfSecond)) {
        std::ranges::fill(ownOfFirst, true);
        std::ranges::fill(ownOfSecond, true);
    }
    return {Marked(a, from, ownOfFirst), Marked(b, from, ownOfSecond)};
}

}  // namespace weft::designer
