// Natives of Typesdb that leave out parts of an object's name: in "Amount:Line:Order:In" the two in the middle, when no
// other way leads from the card to an Amount. Rules write that as "Amount:.:In".

#include <algorithm>
#include <vector>

#include "com_korvane_skyloom_vrx_typesdb_Typesdb.h"
#include "design/treestore/treestore.h"
#include "java/studiolink/native.h"

using namespace weft;
using namespace weft::studio;

#define NATIVE(name) Java_com_korvane_skyloom_vrx_typesdb_Typesdb_##name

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

}  // namespace

/// The name as it is when nothing can be left out.
jstring NATIVE(ShortenTypeName)(JNIEnv* env, jclass, jstring name, jlong tree, jint, jint type) {
    return InNative([&]() -> jstring {
        if (!name) return nullptr;
        return ToJavaText(env, Shorten(TypeTreeHandle(tree), FromJavaText(env, name), uint16_t(type)).text);
    });
}

jint NATIVE(ShortenType)(JNIEnv* env, jclass, jstring name, jlong tree, jint, jint type) {
    return InNative([&]() -> jint {
        return name ? Shorten(TypeTreeHandle(tree), FromJavaText(env, name), uint16_t(type)).type : 0;
    });
}
