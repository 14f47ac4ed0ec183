#include "querycatalog/query_file.h"

#include "host/files.h"
#include "host/texts.h"
#include "querycatalog/querycatalog.h"

namespace weft::querycatalog {
namespace {

bool BeginsWithVersion(std::string_view text) {
    for (const std::string_view start : {"<QDQ>\r\n<VERSION>00", "<QDQ>\n<VERSION>00"}) {
        if (text.starts_with(start) && text.size() > start.size()) {
            return text[start.size()] == '6' || text[start.size()] == '7';
        }
    }
    return false;
}

}  // namespace

std::string TextOf(std::string_view stored) {
    return IsUtf8(stored) ? std::string(stored) : ToUtf8(ToUtf16(stored));
}

int ReadQueryFile(const std::string& path, QueryFile& file) {
    const std::optional<std::string> content = ReadTextFile(path);
    if (!content) return kQueryFileOpen;
    std::string_view text = *content;
    if (constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF"; text.starts_with(kByteOrderMark)) {
        text.remove_prefix(kByteOrderMark.size());
    }
    if (text.starts_with('[')) return ReadKeyForm(text, file);
    if (BeginsWithVersion(text)) return ReadTagForm(text, file);
    if (text.starts_with('<')) return ReadXmlForm(text, file);
    return ReadRecordForm(text, file);
}

}  // namespace weft::querycatalog
