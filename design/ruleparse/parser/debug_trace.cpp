/*
 * Writes trace text as UTF-16 units with CR LF line ends to yydebug.txt in the current folder,
 * opened with Create until one open succeeds and with Append from then on.
 */
#include "design/ruleparse/parser/debug_trace.h"

#include <string>

#include "host/files.h"
#include "host/process.h"

namespace weft::ruleparse {

void DebugTrace::Write(std::u16string_view text) {
    if (!isOn_) return;
    std::string bytes;
    for (char16_t unit : text) {
        if (unit == '\n') AppendLe(bytes, uint16_t{'\r'});
        AppendLe(bytes, static_cast<uint16_t>(unit));
    }
    File file(JoinPath(CurrentFolder(), "yydebug.txt"), hasFile_ ? FileMode::Append : FileMode::Create);
    if (!file) return;
    hasFile_ = true;
    file.Write(bytes);
}

}  // namespace weft::ruleparse
