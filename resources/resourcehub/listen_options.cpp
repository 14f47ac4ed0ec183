/*
 * Separates the options that the hub reads from the command that an adapter parses.
 * ReadListenOptions takes -lsn, -qty and -event out of a copy and turns them into numbers.
 * ParseCommand sets the first two as properties, lets the adapter validate the shortened command
 * and then puts the longer one back.
 */
#include "resources/resourcehub/listen_options.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <optional>
#include <string_view>

#include "formats/adapters.h"
#include "formats/sealed_values.h"
#include "host/texts.h"
#include "platform/object_values.h"
#include "resources/resourcehub/adapter_types.h"
#include "resources/resourcehub/command_words.h"
#include "resources/resourcehub/hub.h"
#include "resources/resourcehub/plugin_calls.h"

namespace weft::resources {
namespace {

bool MeansAll(const std::string& value) {
    return value.starts_with('s') || value.starts_with('S');
}

// Text without a number gives 0 and "-5" is clamped to 0, so a told value never becomes -1, which
// means not told.
int NumberOf(const std::string& value) {
    return static_cast<int>(
        std::clamp<long long>(std::strtoll(value.c_str(), nullptr, 10), 0, std::numeric_limits<int>::max()));
}

}  // namespace

ListenOptions ReadListenOptions(const std::string& command) {
    constexpr int kHexadecimal = 16;
    ListenOptions options{.command = command};
    const std::optional<std::string> time = TakeOption(options.command, "-lsn");
    const std::optional<std::string> quantity = TakeOption(options.command, "-qty");
    const std::optional<std::string> event = TakeOption(options.command, "-event");
    if (time && !MeansAll(*time)) options.seconds = NumberOf(*time);
    // "-qty s" passes both branches and leaves the 0 that means no limit.
    if (!quantity) {
        options.quantity = 1;
    } else if (!MeansAll(*quantity)) {
        options.quantity = NumberOf(*quantity);
    }
    if (event) options.event = static_cast<uint32_t>(std::strtoul(event->c_str(), nullptr, kHexadecimal));
    // "-qty s" alone is endless; "-qty s -lsn 10" is not, as seconds is 10.
    options.isEndless = quantity && MeansAll(*quantity) && options.seconds < 0;
    return options;
}

int32_t ParseCommand(Hub& hub, const AdapterType& type, QPIOBJ* adapter, bool isSource, ListenOptions& options) {
    const bool mayListen = isSource && type.Listens();
    std::string command = TextOf(adapter, QPI_ADAPT_COMMAND_LINE);
    if (HasSealed(command) && !AdptTestCondition(type.Id(), AdapterAbility::OpensValues)) {
        command = QuotedCommand(command);
        SetText(adapter, QPI_ADAPT_COMMAND_LINE, command);
    }
    // For other adapters options stays as the caller passed it.
    if (mayListen) {
        options = ReadListenOptions(command);
        SetInteger(adapter, QPI_ADAPT_QUANTITY, options.quantity);
        SetInteger(adapter, QPI_ADAPT_LISTEN_TIME, options.seconds);
        SetText(adapter, QPI_ADAPT_COMMAND_LINE, options.command);
    }
    hub.Trace({"rmadpt", 512}, "parsing for %p", adapter);
    const int32_t result =
        CallPlugin(hub, PluginCall::Parse, {type, adapter}, [&] { return qpiAdaptValidateProperties(adapter); });
    // Put back before the result is looked at, so a refused command is whole again too.
    if (mayListen) SetText(adapter, QPI_ADAPT_COMMAND_LINE, command);
    // QPI_ILLEGAL_CALL from the adapter does not count as a refusal.
    if (result < 0 && result != QPI_ILLEGAL_CALL) return result;
    if (!options.isEndless) return QPI_SUCCESS;
    qpiObjectSetError(adapter, QPI_INVALID_PROPERTY, "-qty s needs -lsn, the seconds after which it ends.");
    return QPI_INVALID_PROPERTY;
}

}  // namespace weft::resources
