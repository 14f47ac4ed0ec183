/*
 * Looks up types by a path seen from a context type and hands them out as handles, which are one
 * above the record numbers, so that 0 can mean no result. The UTF-16 entries turn their path into
 * UTF-8 before the search. The lambdas work on record numbers and add one on the way out. The
 * searches differ in what they give back: one type, a list, or the single route to a type.
 */
#include "design/treestore/tree/reach.h"
#include "host/blocks.h"
#include "host/texts.h"

using namespace weft;
using namespace weft::treestore;

namespace {

constexpr uint16_t kSchemaAnswer = 2;

// Record 0 becomes handle 1, which keeps it apart from the 0 for no type.
uint16_t HandleOf(const std::optional<uint16_t>& type) {
    return type ? *type + 1 : 0;
}

/// Layout of the block that GetEllipsisWorkArea hands out, in words.
constexpr size_t kAreaTarget = 2, kAreaRoutes = 3, kAreaDepth = 4, kAreaTypes = 5, kAreaWords = 130;
constexpr uint16_t kOneRoute = 2;

}  // namespace

extern "C" {

uint16_t TestINFunc(TypeTreeHandle handle, const char* path, uint16_t context) {
    if (IsXmlTypeTree(handle)) return kSchemaAnswer;
    return WithType(handle, Access::Read, context,
                    [&](Tree& tree, uint16_t index) { return HandleOf(FindInside(tree, index, TextView(path))); });
}

uint16_t TestINFuncEx(TypeTreeHandle handle, const char16_t* path, uint16_t context) {
    return TestINFunc(handle, ToUtf8(TextView(path)).c_str(), context);
}

uint16_t FindTypesInsideEx(TypeTreeHandle handle, const char16_t* path, uint16_t context, uint16_t* types,
                           uint16_t room) {
    return WithType(handle, Access::Read, context, [&](Tree& tree, uint16_t index) {
        const std::vector<uint16_t> found = FindAllInside(tree, index, ToUtf8(TextView(path)));
        // At most `room` handles are written, but the result counts what was found: with 5 found
        // and room for 2, two are written and 5 is returned.
        for (size_t i = 0; i < found.size() && i < room; ++i) types[i] = found[i] + 1;
        return static_cast<uint16_t>(found.size());
    });
}

uint16_t TestEllipsis(TypeTreeHandle handle, const char* path, uint16_t context) {
    return WithType(handle, Access::Read, context, [&](Tree& tree, uint16_t index) -> uint16_t {
        const std::optional<Route> route = FindOnlyRoute(tree, index, TextView(path));
        return route ? route->target + 1 : 0;
    });
}

uint16_t TestEllipsisEx(TypeTreeHandle handle, const char16_t* path, uint16_t context) {
    return TestEllipsis(handle, ToUtf8(TextView(path)).c_str(), context);
}

uint16_t* GetEllipsisWorkArea(TypeTreeHandle handle, const char* path, uint16_t context) {
    return WithType(handle, Access::Read, context, [&](Tree& tree, uint16_t index) -> uint16_t* {
        const std::optional<Route> route = FindOnlyRoute(tree, index, TextView(path));
        if (!route) return nullptr;
        // The words hold the target, the route count, the depth, the types on the way and then
        // `last`. With three types the depth is 3, they fill words 5 to 7, and `last` goes to word
        // 8. Release hands the block to the caller.
        Block area(kAreaWords * sizeof(uint16_t));
        uint16_t* words = area.As<uint16_t>();
        words[kAreaTarget] = route->target + 1;
        words[kAreaRoutes] = kOneRoute;
        words[kAreaDepth] = static_cast<uint16_t>(route->types.size());
        for (size_t i = 0; i < route->types.size(); ++i) words[kAreaTypes + i] = route->types[i] + 1;
        words[kAreaTypes + route->types.size()] = route->last;
        return static_cast<uint16_t*>(area.Release());
    });
}

uint16_t* GetEllipsisWorkAreaEx(TypeTreeHandle handle, const char16_t* path, uint16_t context) {
    return GetEllipsisWorkArea(handle, ToUtf8(TextView(path)).c_str(), context);
}

}  // extern "C"
