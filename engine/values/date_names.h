// The words of dates, in UTF-8: names of months and days, halves of the day, zones.

#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "engine/values/charset.h"

namespace weft {

struct DateNames {
    std::array<std::string, 12> months, shortMonths;
    std::array<std::string, 7> days, shortDays;  ///< Sunday first
    std::array<std::string, 2> halves;           ///< before and after noon
    std::string missingHalf = "##";
    std::string missingEra = "####";
    bool hasEras = false;  ///< the character set can write their names
};

/// Items of the engine's own character sets have English or Japanese names, all others those of their locale.
const DateNames& GetDateNames(const Charset& set, uint8_t language);

// Words that dates of any language may have.
inline constexpr std::array<std::string_view, 2> kEnglishHalves = {"AM", "PM"}, kJapaneseHalves = {"午前", "午後"};
inline constexpr std::array<std::string_view, 5> kEraNames = {"明治", "大正", "昭和", "平成", "令和"};
inline constexpr std::array<std::string_view, 7> kJapaneseWeekdays = {"日", "月", "火", "水", "木", "金", "土"};
inline constexpr std::string_view kWeekdayWord = "曜日";  ///< may stand behind them
inline constexpr std::string_view kWideOpen = "（", kWideClose = "）";

/// Zone n is n hours west of GMT, or 24 - n hours east from 12 on; those from kFirstDaylightZone on are daylight saving
/// times.
inline constexpr std::array<std::string_view, 28> kZoneNames = {
    "GMT", "WAT", "AT ", "###", "AST", "EST", "CST", "MST", "PST", "YST", "HST", "NT ", "NZT", "###",
    "GST", "JST", "CCT", "WAT", "ZP6", "ZP5", "ZP4", "BT ", "EET", "CET", "EDT", "CDT", "MDT", "PDT"};
inline constexpr int kFirstDaylightZone = 24;

}  // namespace weft
