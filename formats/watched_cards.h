// Cards of watched maps in system files, and the same cards as runs and compiled maps have them.
//
//   WatchedCard card = WatchedCardOf(ofMap);  // as the map was built
//   card.text = "in/*.txt";
//   CARDINFO ofRun = ofMap;                   // what a system file does not say stays that of the map
//   if (!Apply(card, ofRun)) ...              // a text is too long for a run
//
// A database card's text begins with its number in the compiled map, which is another one after each build. So the file
// has what stands behind the number only.

#pragma once

#include <span>
#include <string>
#include <string_view>

#include "formats/calls/card_info.h"
#include "formats/system_file.h"

namespace weft {

/// What people call a watched map: its file without folder and ending.
std::string NameOfWatch(std::string_view map);

/// A compiled map as it was built, to run by itself: several runs at once need work files of their own.
WatchDefinition WatchOfMap(const std::string& path, std::span<const CARDINFO> cards, const EXEOPTS& options);

WatchedCard WatchedCardOf(const CARDINFO& ofMap);

/// False when a text does not fit; it then is cut.
bool Apply(const WatchedCard& card, CARDINFO& info);

/// Why two watches cannot run beside each other: a folder pauses for one of them, and the other would miss what arrives
/// there meanwhile. Empty when they can.
std::string WhyWatchesClash(const WatchDefinition& a, const WatchDefinition& b);

/// The first name with a "*" for which nothing stands, as no source that starts the watch has one: each run would write
/// the same file, which is called "*.txt". Empty when there is none.
std::string FindOpenName(const WatchDefinition& watch);

}  // namespace weft
