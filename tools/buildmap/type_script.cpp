#include "tools/buildmap/type_script.h"

#include <cstdint>
#include <cstdio>
#include <string_view>

#include "design/treesmith/treesmith.h"
#include "host/texts.h"

using namespace weft;

namespace {

/// What helps with some messages of the type-tree maker.
std::string HintsFor(const std::string& messages) {
    std::string hints;
    if (messages.starts_with("Invalid Type Tree Maker script!")) hints = "Its first line must be <PI>UTF-8,ANALYZE\n";
    bool hasDate = false, hasNumber = false;
    constexpr std::string_view kPattern = ": '{";
    for (size_t at = 0; (at = messages.find(kPattern, at)) != messages.npos; ++at) {
        const bool isNumber = messages.substr(at, messages.find('\n', at) - at).find('#') != messages.npos;
        (isNumber ? hasNumber : hasDate) = true;
    }
    if (hasDate) hints += "Dates and times are written as in {CCYY-MM-DD} and {HH24:MM:SS}.\n";
    if (hasNumber) hints += "Numbers are written as in {####}, {####V2} and {####'.'2##2}.\n";
    return hints;
}

}  // namespace

bool MakeTree(const std::string& script, const std::string& treePath, std::string& warnings) {
    char tree[4096] = {};
    CopyText(tree, sizeof tree, treePath);
    std::string messages;
    SetTreeMakerCallback(
        [](const TreeMakerProgress* progress, void* user) {
            if (progress->message) *static_cast<std::string*>(user) += progress->message;
        },
        &messages);
    uint16_t errorCount = 0, warningCount = 0;
    std::string quoted = script;
    for (size_t at = 0; (at = quoted.find('\'', at)) != quoted.npos; at += 2) quoted.insert(at, 1, '\'');
    int32_t isOldKept = 0;
    ImportMtsInPlace(("'" + quoted + "' -a").c_str(), &errorCount, &warningCount, tree, &isOldKept);
    if (errorCount != 0) std::fputs((messages + HintsFor(messages)).c_str(), stderr);
    if (warningCount != 0) warnings = messages;
    return errorCount == 0;
}
