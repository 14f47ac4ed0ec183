// What the system knows of its adapters: their ids, names and abilities, and where the data of their cards lie.
//
// A card names its adapter by id. Whoever handles cards asks here what an adapter's cards can do and never which
// adapter it is, so that a new one is a row of the table in adapters.cpp. Ids from 100 up are plug-ins, which the
// resource manager loads (resources/resourcehub.h). Users add their own in adapters.ini of the home folder:
//
//     [150]
//     Name=QUEUE
//     LongName=Message queue
//     Library=/opt/queue/libqueueadapter.so
//
// or, for an adapter in Java, Java=ALIAS in place of Library. With Documents=1 its cards are told as the parts of
// documents (formats/calls/data_handler.h).

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "formats/calls/card_info.h"

namespace weft {

inline constexpr uint16_t kAdapterFile = CARD_ADAPTER_FILE;
inline constexpr uint16_t kAdapterDatabase = CARD_ADAPTER_DATABASE;
inline constexpr uint16_t kAdapterUnknown = CARD_ADAPTER_NONE;

enum class AdapterText {
    LongName,
    ShortName,  ///< as commands and exports name it, for example FILE
    LogName,    ///< as audit logs name it
    Library,    ///< the plug-in's; empty when the adapter needs none
    JavaAlias,  ///< of an adapter in Java
    OwnPlaces,  ///< what in its commands looks like names of resources and is none: the adapter fills it
};

/// Where the data of a card lie.
enum class DataPlace : uint8_t {
    Unknown,      ///< the id is that of no card
    File,         ///< in a file of their own; targets are written beside it first
    Memory,       ///< with whoever runs the map
    PartOfFile,   ///< in a file that the calling map has open
    Stream,       ///< in a stream of the caller's map object
    Nowhere,      ///< what is written is dropped
    Application,  ///< with a library that the card's command names
    Adapter,      ///< wherever the adapter gets them from or brings them to
};

/// Sets of values that a card of the adapter may choose from.
enum class AdapterChoice {
    SourceOnSuccess,  ///< OnSuccess
    SourceScope,      ///< CardScope
    TargetScope,
    TargetOnSuccess,
    SourceOnFailure,  ///< OnFailure
    TargetOnFailure,
};

enum class AdapterAbility {
    SourceWarnings,  ///< a source may ignore warnings
    TargetWarnings,
    Retry,  ///< a failed call may be tried again
    UsesResourceManager,
    SharesSource,  ///< runs that use the same source wait for each other
    SharesTarget,
    AsksDatabases,  ///< its cards name what the compiled map knows of a database
    TellsParts,     ///< its cards are told as the parts of a document: see formats/calls/data_handler.h
    SendsAtEnd,     ///< a target's data go out once, when its scope ends; others send each burst
    Replaces,       ///< what a target gets takes the place of what was there, unless it is to be added
    PassesOver,     ///< a source that is rolled back goes on behind what it gave; others give that again
    StartsRuns,     ///< the Launcher can wait for its sources
    StartsUnnamed,  ///< what starts a run there has no name, so that no "*" can stand for it
    RunsPrograms,   ///< its commands may reach a shell
    CodesData,      ///< beside another adapter it is told what to do, -ENCODE or -DECODE
    OpensValues,    ///< it knows that values may be sealed in its commands (sealed_values.h)
};

/// The adapter that a text names at its start, up to a blank; A to Z are folded. An empty text is the file adapter.
uint16_t GetAdptFromString(std::string_view text);
/// Empty when the adapter is not known or has no such text.
std::string_view GetAdptString(uint16_t adapter, AdapterText text);
/// The bits of the values that may be chosen; 0 when the adapter does not offer the choice.
uint16_t AdptGetFlags(uint16_t adapter, AdapterChoice choice);
bool AdptTestCondition(uint16_t adapter, AdapterAbility ability);
DataPlace PlaceOfData(uint16_t adapter);
/// Whether its cards are files of their own.
inline bool IsFileAdapter(uint16_t adapter) {
    return PlaceOfData(adapter) == DataPlace::File;
}
/// Whether its cards have to say where their data are.
inline bool NeedsCommand(uint16_t adapter) {
    return IsFileAdapter(adapter) || PlaceOfData(adapter) == DataPlace::Adapter;
}
/// The adapter of a card option with this letter, as in -IF1; null for other letters.
std::optional<uint16_t> AdapterOfOption(char letter);
/// The adapter whose connections this one may use, too; 0 when it has its own.
uint16_t AdapterConnectionGroup(uint16_t adapter);

// Designers and Java programs ask by numbers. Unknown ones give nothing.

/// The adapters that a card can be given, in the order in which they are offered.
std::vector<uint16_t> GetAdptValues();
/// 0 the long name, 2 the short one, 5 the library, 6 the alias in Java.
std::string_view GetAdptStringByNumber(uint16_t adapter, int number);
/// 0 the adapter whose connections it uses; 1 and 4 OnSuccess of a source and a target, 2 and 3 the scopes, 5 and 6
/// OnFailure.
uint16_t AdptGetFlagsByNumber(uint16_t adapter, int number);
/// 1 and 10 warnings of a source and a target may be ignored, 2 retry, 3 its cards need a command, 4 fetch unit, 5 and
/// 11 runs wait for each other's targets and sources, 6 the resource manager serves it, 7 it keeps its data over
/// bursts.
bool AdptTestConditionByNumber(uint16_t adapter, int number);

/// What a plug-in's records are named after: "ftpadapter" for /usr/lib/libftpadapter.so, which has an
/// "ftpadapter_config".
std::string PluginRecordName(std::string_view library);

/// The command with "***" in place of all that lets somebody in, by the names of secrets.h: values of options, parts of
/// URLs, of header lines and of connection texts. For everything that people or logs get to see.
std::string GetAdptMaskedCmd(std::string_view command);
/// Whether the command ends with a secret: a word behind it may be the rest of one with blanks.
bool EndsInSecret(std::string_view command);
/// The same for the commands in a rule's texts.
std::string GetMaskedRule(std::string_view rule);
/// The same for what a card names: its file, which has no passwords and is shown as it is, or its adapter's command.
std::string ShownSource(uint16_t adapter, std::string_view text);

}  // namespace weft
