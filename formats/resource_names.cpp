#include "formats/resource_names.h"

#include "host/typed_text.h"

namespace weft {
namespace {

std::string_view Trim(std::string_view text) {
    constexpr std::string_view kBlanks = " \t\r";
    const size_t begin = text.find_first_not_of(kBlanks);
    return begin == std::string_view::npos ? std::string_view()
                                           : text.substr(begin, text.find_last_not_of(kBlanks) - begin + 1);
}

bool IsName(std::string_view name) {
    constexpr std::string_view kHex = "0123456789ABCDEF", kLetters = "ABCDEFGHIJKLMNOPQRSTUVWXYZ_";
    const bool isByte = name.size() == 2 && name.find_first_not_of(kHex) == name.npos;
    return name.size() > 1 && !isByte && kLetters.find(name[0]) != kLetters.npos &&
           name.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ_0123456789") == name.npos;
}

}  // namespace

std::vector<std::string_view> UnknownNames(std::string_view text, std::string_view others) {
    std::vector<std::string_view> names;
    for (size_t open = text.find('%'); open != text.npos;) {
        const size_t close = text.find('%', open + 1);
        if (close == text.npos) break;
        const std::string_view name = text.substr(open, close + 1 - open);
        if (IsName(name.substr(1, name.size() - 2)) && FindFolded(others, name) == others.npos) names.push_back(name);
        open = close;
    }
    return names;
}

std::unique_ptr<ResourceNames> ResourceNames::Load(const PathArg& path) {
    auto names = std::make_unique<ResourceNames>();
    return names->Refresh(path) ? std::move(names) : nullptr;
}

bool ResourceNames::Refresh(const PathArg& path) {
    const std::optional<std::string> content = ReadTypedText(path);
    if (!content) return false;

    auto table = std::make_shared<Table>();
    for (std::string_view rest = *content; !rest.empty();) {
        const std::string_view line = Trim(rest.substr(0, rest.find('\n')));
        rest.remove_prefix(std::min(rest.find('\n'), rest.size() - 1) + 1);
        const size_t equals = line.find('=');
        if (equals == std::string_view::npos || line.front() == '#') continue;
        const std::string_view name = Trim(line.substr(0, equals));
        if (!name.empty()) table->insert_or_assign(std::string(name), std::string(Trim(line.substr(equals + 1))));
    }
    const std::lock_guard lock(mutex_);
    table_ = std::move(table);
    return true;
}

std::shared_ptr<const ResourceNames::Table> ResourceNames::Current() const {
    const std::lock_guard lock(mutex_);
    return table_;
}

std::optional<std::string> ResourceNames::Resolve(std::string_view text, std::string_view others) const {
    const std::shared_ptr<const Table> table = Current();
    std::string resolved;
    bool found = false;
    size_t done = 0;
    for (size_t open = text.find('%'); table && open != std::string_view::npos;) {
        const size_t close = text.find('%', open + 1);
        if (close == std::string_view::npos) break;
        const auto entry = table->find(text.substr(open + 1, close - open - 1));
        if (entry == table->end() || FindFolded(others, text.substr(open, close - open + 1)) != others.npos) {
            open = close;  // it may begin the next name
            continue;
        }
        resolved.append(text.substr(done, open - done)).append(entry->second);
        done = close + 1;
        open = text.find('%', done);
        found = true;
    }
    if (!found) return std::nullopt;
    return resolved.append(text.substr(done));
}

}  // namespace weft
