#include "host/similar_names.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include "host/texts.h"

namespace weft {

size_t LettersBetween(std::string_view a, std::string_view b) {
    const auto isSame = [&](size_t i, size_t j) { return UpperAscii(a[i]) == UpperAscii(b[j]); };
    std::vector<size_t> last(b.size() + 1), row(b.size() + 1), next(b.size() + 1);
    std::iota(row.begin(), row.end(), size_t{0});
    for (size_t i = 0; i < a.size(); ++i) {
        next[0] = i + 1;
        for (size_t j = 0; j < b.size(); ++j) {
            next[j + 1] = std::min({row[j] + !isSame(i, j), row[j + 1] + 1, next[j] + 1});
            if (i > 0 && j > 0 && isSame(i, j - 1) && isSame(i - 1, j))
                next[j + 1] = std::min(next[j + 1], last[j - 1] + 1);
        }
        last.swap(row);
        row.swap(next);
    }
    return row.back();
}

bool IsLike(std::string_view a, std::string_view b) {
    return LettersBetween(a, b) <= std::max<size_t>(1, std::min(a.size(), b.size()) / 3);
}

}  // namespace weft
