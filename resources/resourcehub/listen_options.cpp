#include "resources/resourcehub/listen_options.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <optional>
#include <string_view>

#include "host/texts.h"
#include "resources/resourcehub/command_words.h"

namespace weft::resources {
namespace {

bool MeansAll(const std::string& value) {
    return value.starts_with('s') || value.starts_with('S');
}

int NumberOf(const std::string& value) {
    return int(std::clamp<long long>(std::strtoll(value.c_str(), nullptr, 10), 0, std::numeric_limits<int>::max()));
}

}  // namespace

ListenOptions ReadListenOptions(const std::string& command) {
    constexpr int kHexadecimal = 16;
    ListenOptions options{.command = command};
    const std::optional<std::string> time = TakeOption(options.command, "-lsn");
    const std::optional<std::string> quantity = TakeOption(options.command, "-qty");
    const std::optional<std::string> event = TakeOption(options.command, "-event");
    if (time && !MeansAll(*time)) options.seconds = NumberOf(*time);
    if (!quantity) {
        options.quantity = 1;
    } else if (!MeansAll(*quantity)) {
        options.quantity = NumberOf(*quantity);
    }
    if (event) options.event = uint32_t(std::strtoul(event->c_str(), nullptr, kHexadecimal));
    options.isEndless = quantity && MeansAll(*quantity) && options.seconds < 0;
    return options;
}

}  // namespace weft::resources
