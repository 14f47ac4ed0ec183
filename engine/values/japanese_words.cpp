/*
 * Defines the date and time words as UTF-16 views of string literals, which need no storage of
 * their own.
 */
#include "engine/values/japanese_words.h"

namespace weft {

const JapaneseWords kJapaneseWords = {
    .eras = {u"明治", u"大正", u"昭和", u"平成"},
    .weekdays = {u"日", u"月", u"火", u"水", u"木", u"金", u"土"},
    .weekday = u"曜日",
    .year = u"年",
    .month = u"月",
    .day = u"日",
    .hour = u"時",
    .minute = u"分",
    .second = u"秒",
    .morning = u"午前",
    .afternoon = u"午後",
    .open = u"（",
    .close = u"）",
};

}  // namespace weft
