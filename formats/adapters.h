// What the system knows of its adapters: their ids, names and abilities.
//
// A card names its adapter by id. 0 is the file adapter, 5 the database adapter; ids from 100 up are plug-ins, which
// the resource manager loads (resources/resourcehub.h). Users add their own in adapters.ini of the home folder:
//
//     [150]
//     Name=QUEUE
//     LongName=Message queue
//     Library=/opt/queue/libqueueadapter.so
//
// or, for an adapter in Java, Java=ALIAS in place of Library.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "formats/calls/card_info.h"

namespace weft {

inline constexpr uint16_t kAdapterFile = CARD_ADAPTER_FILE;
inline constexpr uint16_t kAdapterDatabase = CARD_ADAPTER_DATABASE;
inline constexpr uint16_t kAdapterUnknown = CARD_ADAPTER_NONE;

enum class AdapterText {
    LongName,
    ShortName,  ///< as commands and exports name it, for example FILE
    Library,    ///< the plug-in's; empty when the adapter needs none
    JavaAlias,  ///< of an adapter in Java
};

/// Sets of values that a card of the adapter may choose from.
enum class AdapterChoice {
    SourceOnSuccess,  ///< 1 keep, 2 delete, 4 keep when it had content
    SourceScope,      ///< 1 map, 2 burst, 4 card
    TargetScope,
    TargetOnSuccess,  ///< 1 create, 2 do not create, 4 create with content, 8 append
    SourceOnFailure,  ///< 1 roll back, 2 commit
    TargetOnFailure,
};

enum class AdapterAbility {
    SourceWarnings,  ///< a source may ignore warnings
    TargetWarnings,
    Retry,  ///< a failed call may be tried again
    UsesResourceManager,
    SharesSource,  ///< runs that use the same source wait for each other
    SharesTarget,
};

/// The adapter that a text names at its start, up to a blank; A to Z are folded. An empty text is the file adapter.
uint16_t GetAdptFromString(std::string_view text);
/// Empty when the adapter is not known or has no such text.
std::string_view GetAdptString(uint16_t adapter, AdapterText text);
/// The bits of the values that may be chosen; 0 when the adapter does not offer the choice.
uint16_t AdptGetFlags(uint16_t adapter, AdapterChoice choice);
bool AdptTestCondition(uint16_t adapter, AdapterAbility ability);
/// The adapter whose connections this one may use, too; 0 when it has its own.
uint16_t AdapterConnectionGroup(uint16_t adapter);

/// What a plug-in's records are named after: "ftpadapter" for /usr/lib/libftpadapter.so, which has an
/// "ftpadapter_config".
std::string PluginRecordName(std::string_view library);

/// The command with "***" in place of every password: values of password options, passwords within a URL, and
/// "PWD=" and "Password=" of connection texts. For everything that people or logs get to see.
std::string GetAdptMaskedCmd(std::string_view command);

}  // namespace weft
