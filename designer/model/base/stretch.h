// Where two versions of a list differ: what stands before and behind is the same. So a change is written, told and
// painted as one stretch, not as a whole list.
#pragma once

#include <QList>
#include <algorithm>

namespace weft::designer {

struct Stretch {
    int at = 0, oldCount = 0, newCount = 0;
    bool IsEmpty() const { return oldCount == 0 && newCount == 0; }
};

template <class Value>
Stretch DifferenceOf(const QList<Value>& old, const QList<Value>& now) {
    const qsizetype shorter = std::min(old.size(), now.size());
    qsizetype start = 0, end = 0;
    while (start < shorter && old[start] == now[start]) ++start;
    while (end < shorter - start && old[old.size() - 1 - end] == now[now.size() - 1 - end]) ++end;
    return {int(start), int(old.size() - start - end), int(now.size() - start - end)};
}

}  // namespace weft::designer
