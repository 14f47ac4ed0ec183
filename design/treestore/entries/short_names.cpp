// Names of objects without the parts in their middle that rules can do without: in "Amount:Line:Order:In" both, when no
// other way leads from the card to an Amount. Rules write that as "Amount:.:In".

#include <algorithm>
#include <new>
#include <span>
#include <vector>

#include "design/treestore/treestore.h"
#include "host/blocks.h"
#include "host/texts.h"

using namespace weft;

namespace {

struct ShortName {
    std::string text;
    uint16_t type;  ///< behind the part that was left out, else the one that the last component belongs to
};

/// From the innermost object to the card. A partition stays with its type: "Local<>Order".
std::vector<std::string> PartsOf(std::string_view name) {
    std::vector<std::string> parts;
    while (true) {
        const size_t end = name.find(':');
        parts.emplace_back(name.substr(0, end));
        if (end == name.npos) return parts;
        name.remove_prefix(end + 1);
    }
}

std::string Joined(std::span<const std::string> parts) {
    std::string name;
    for (const std::string& part : parts) name += part + ':';
    name.pop_back();
    return name;
}

/// "Order" of "Local<>Order": what is a component itself.
std::string ComponentOf(const std::string& part) {
    const size_t partition = part.rfind("<>");
    return partition == part.npos ? part : part.substr(partition + 2);
}

bool HasIndex(const std::string& part) {
    return part.find('[') != part.npos;
}

/// `type` is that of the card.
ShortName Shorten(TypeTreeHandle tree, const std::string& name, uint16_t type) {
    const std::vector<std::string> parts = PartsOf(name);
    const std::span all(parts);
    if (parts.size() > 1 && parts.back().find("<>") != std::string::npos) return {name, 0};
    for (size_t outer = parts.size() - 1; outer > 1 && type != 0; --outer) {
        for (size_t inner = 0; inner + 1 < outer; ++inner) {
            const auto leftOut = all.subspan(inner + 1, outer - inner - 1);
            if (std::ranges::any_of(leftOut, HasIndex)) continue;
            const uint16_t found = TestEllipsis(tree, ComponentOf(parts[inner]).c_str(), type);
            if (found) return {Joined(all.first(inner + 1)) + ":.:" + Joined(all.subspan(outer)), found};
        }
        type = GetTypeHandleFromComponent(tree, type, parts[outer - 1].c_str(), 0);
    }
    return {name, type};
}

template <class Char>
Char* Keep(const std::basic_string<Char>& text) {
    return static_cast<Char*>(Block::CopyOf(text.c_str(), (text.size() + 1) * sizeof(Char)).Release());
}

}  // namespace

extern "C" {

char* ShortenObjectName(TypeTreeHandle tree, const char* name, uint16_t cardType, uint16_t* found) {
    try {
        const ShortName made = Shorten(tree, std::string(TextView(name)), cardType);
        if (found) *found = made.type;
        return Keep(made.text);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

char16_t* ShortenObjectNameEx(TypeTreeHandle tree, const char16_t* name, uint16_t cardType, uint16_t* found) {
    try {
        const ShortName made = Shorten(tree, ToUtf8(TextView(name)), cardType);
        if (found) *found = made.type;
        return Keep(ToUtf16(made.text));
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

}  // extern "C"
