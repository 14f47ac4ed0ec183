// The map command line: maps, each followed by its options.
//
//     /data/Orders.qmc -AE -TI=orders.trc -IF1 monday.txt 'name with blanks.qmc' -W/M @commands.txt
//
// White space of any kind parts names and options; "'" quotes a name, "''" within quotes is one "'". A ";" at the start
// of a line begins a comment. "@" names a file with more of the same and ends the line. An option's letter may be in
// either case, and its settings follow without a blank. Card options (-I, -O) are explained in card_options.cpp.

#pragma once

#include <span>
#include <string_view>

#include "maprun/run_records.h"

namespace weft::maprun {

/// Adds the maps of the text to the call. When something is wrong, `refused` is its run code, `wrong` the place, and
/// the call has no maps. The text must outlive the call: data of cards may lie in it. With the path of a `map`, the
/// text begins with that map's options.
void ParseCommandLine(std::string_view text, RunCall& call, bool isCommandFile, const std::string& map = {});
/// The same, with the command file that the text may name. The run code of what cannot be run; it is also echoed.
int32_t ReadMaps(std::string_view text, RunCall& call, const std::string& map = {});
/// The same of a shell's arguments: each is one map, option or value, whatever it holds. They must outlive the call.
int32_t ReadArguments(std::span<const char* const> arguments, RunCall& call);

/// Reads the map's cards and options through an environment of its own; false, with the run code, when that fails.
bool ReadMapInformation(MapRun& map, uint16_t& error);
/// Clears the parts of the options that are switched off and takes the names of files from the rest.
void BeginWithOptions(MapRun& map);

}  // namespace weft::maprun
