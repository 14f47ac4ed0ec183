/*
 * Has the type-tree maker build a tree from a script and collects what it says. The basic function
 * gathers messages and counts through a callback. The other one builds on it: errors go to stderr
 * at once, followed by hints for common mistakes, while warnings are handed to the caller.
 */
#include "tools/buildmap/type_script.h"

#include <cstdint>
#include <cstdio>
#include <string_view>

#include "design/treesmith/treesmith.h"
#include "formats/quoted_path.h"
#include "host/files.h"
#include "host/texts.h"

using namespace weft;

namespace {

/// What helps with some messages of the type-tree maker about a script with this text.
std::string HintsFor(const std::string& messages, const std::string& text) {
    std::string hints;
    if (messages.starts_with("Invalid Type Tree Maker script!")) hints = "Its first line must be <PI>UTF-8,ANALYZE\n";
    bool hasDate = false, hasNumber = false, hasSet = false;
    constexpr std::string_view kPassage = ": '";
    // Looks at each passage that a message quotes behind a colon. One that begins with a brace is
    // a format: with a "#" in the rest of the line it is a number, otherwise a date. Others count
    // as character sets only if the script has them behind <Western>. The flags make each hint
    // appear once, however many messages call for it.
    for (size_t at = 0; (at = messages.find(kPassage, at)) != messages.npos;) {
        at += kPassage.size();
        const std::string line = messages.substr(at, messages.find('\n', at) - at);
        const std::string passage = line.substr(0, line.find('\''));
        if (line.starts_with('{'))
            (line.find('#') != line.npos ? hasNumber : hasDate) = true;
        else
            hasSet |= !passage.empty() && text.find("<Western>" + passage + ']') != text.npos;
    }
    if (hasDate) hints += "Dates and times are written as in {CCYY-MM-DD} and {HH24:MM:SS}.\n";
    if (hasNumber) hints += "Numbers are written as in {####}, {####V2} and {####'.'2##2}.\n";
    if (hasSet) hints += "Character sets are UTF8, LATIN1, windows-1252 and others that examples/types.md lists.\n";
    return hints;
}

}  // namespace

TreeMaking MakeTree(const std::string& script, const std::string& treePath) {
    char tree[4096] = {};
    CopyText(tree, sizeof tree, treePath);
    TreeMaking making;
    // Must be set before the import, as the messages arrive while that runs. The lambda captures
    // nothing, so it reaches the string through the `user` pointer, and pieces are joined as they
    // come.
    SetTreeMakerCallback(
        [](const TreeMakerProgress* progress, void* user) {
            if (progress->message) *static_cast<std::string*>(user) += progress->message;
        },
        &making.messages);
    int32_t isOldKept = 0;
    // The path is quoted because an option follows it in the same string, where a blank in the
    // path would otherwise end it early.
    ImportMtsInPlace((QuotedPath(script) + " -a").c_str(), &making.errors, &making.warnings, tree, &isOldKept);
    return making;
}

bool MakeTree(const std::string& script, const std::string& treePath, std::string& warnings) {
    const TreeMaking making = MakeTree(script, treePath);
    const std::string& messages = making.messages;
    if (making.errors != 0)
        std::fputs((messages + HintsFor(messages, ReadTextFile(script).value_or(""))).c_str(), stderr);
    // Left as it was when there are no warnings, so the caller should pass an empty string.
    if (making.warnings != 0) warnings = messages;
    return making.errors == 0;
}
