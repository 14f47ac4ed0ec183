#include "querycatalog/query_file.h"

#include <algorithm>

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

/// A database whose own elements were being read when the file turned out to be wrong.
void DropUnfinished(QueryFile& file) {
    if (file.databases.empty()) return;
    const std::string& name = file.databases.back().name;
    const auto isOf = [&](const auto& object) { return object.database == name; };
    const bool hasObjects = std::ranges::any_of(file.queries, isOf) || std::ranges::any_of(file.keys, isOf);
    if (!hasObjects) file.databases.pop_back();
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
    if (BeginsWithVersion(text)) {
        const int status = ReadTagForm(text, file);
        if (status != 0) DropUnfinished(file);
        const size_t dropped = std::erase_if(file.databases, [](const Database& database) { return !database.type; });
        return dropped > 0 && status == 0 ? static_cast<int>(kQueryFileInvalid) : status;
    }
    if (text.starts_with('<')) return ReadXmlForm(text, file);
    return ReadRecordForm(text, file);
}

}  // namespace weft::querycatalog
