/*
 * Reads a text through ReadTextFile and cuts one UTF-8 mark, three bytes, from its beginning; null
 * passes through.
 */
#include "host/typed_text.h"

#include "host/files.h"

namespace weft {

std::optional<std::string> ReadTypedText(const PathArg& path, std::error_code* error) {
    constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";
    std::optional<std::string> text = ReadTextFile(path, error);
    if (text && text->starts_with(kUtf8Mark)) text->erase(0, kUtf8Mark.size());
    return text;
}

}  // namespace weft
