#include "adapters/links/data_trace.h"

#include <string>

namespace weft::links {

void TraceData(adapters::TraceLog& trace, char direction, std::string_view data) {
    constexpr size_t kLine = 64;
    if (!trace.IsOpen() || !trace.Options().detail) return;
    for (; !data.empty(); data.remove_prefix(std::min(kLine, data.size()))) {
        const std::string_view bytes = data.substr(0, kLine);
        std::string digits, text;
        for (const char c : bytes) {
            digits += FormatTemplate("%02X", static_cast<uint8_t>(c));
            text += c >= ' ' && c <= '~' ? c : '.';
        }
        digits.resize(2 * kLine, ' ');
        trace.Write(adapters::TraceLevel::Detail, direction + digits + "   ." + text);
    }
}

}  // namespace weft::links
