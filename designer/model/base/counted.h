// "1 rule", "3 rules": a number with what it counts.
#pragma once

#include <QString>

namespace weft::designer {

inline QString Counted(qsizetype count, const char* one, const char* many) {
    return QString::number(count) + ' ' + (count == 1 ? one : many);
}

}  // namespace weft::designer
