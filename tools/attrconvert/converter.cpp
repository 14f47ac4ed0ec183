/*
 * Opens a type tree, visits its types from the root down, rewrites items one by one, then
 * validates the tree and saves it to the source path. IsValidSourceFile sets tree_, so it has to
 * succeed before Run. Run reads the options, ConvertFrom walks the tree, and ConvertItem picks the
 * store functions and the change that Rewrite applies. An item that cannot be written back clears
 * isWhole_, which goes into the exit code.
 */
#include "tools/attrconvert/converter.h"

#include <algorithm>
#include <array>
#include <utility>

#include "host/files.h"
#include "host/paths.h"
#include "tools/attrconvert/item_texts.h"

namespace weft {
namespace {

// SetCommandOptionInfo tells these ids from those of the base class by kOptionSaveAnyway, so that
// one must stay the smallest.
enum ToolOption : unsigned { kOptionSaveAnyway = 41, kOptionPadding = 42, kOptionNoEffect = 43 };

constexpr uint16_t kBinary = 1;  ///< of StructTypeInfo::wItemFormat
constexpr uint8_t kPadDefined = 0x80, kPadBytes = 1, kPadCharacters = 2;

/// Moves a size that was meant to count characters to where they are counted. A text's size in bytes is a third field,
/// which stays.
bool MoveSize(uint16_t& size, uint16_t& characters) {
    // A character count that is already there wins. Size 10 with characters 0 becomes 0 and 10; a
    // second run then finds size 0 and changes nothing.
    if (size == 0 || characters != 0) return false;
    characters = std::exchange(size, uint16_t{0});
    return true;
}

// Takes a defined padding whose unit is 0 or 1. One that already counts characters gives false, so
// it is no reason to write the item again.
bool PadByCharacters(StructPadAttributesEx& pad) {
    if ((pad.byPadFlags & kPadDefined) == 0 || pad.byPadUsing > kPadBytes) return false;
    pad.byPadUsing = kPadCharacters;
    return true;
}

}  // namespace

AttrConvertUtility::~AttrConvertUtility() {
    if (tree_) CloseTypeDB(tree_);
}

std::string AttrConvertUtility::UsageText() const {
    return GetStringFromID("ATTRconvertUsage1") + GetStringFromID("ATTRconvertUsage2");
}
std::string AttrConvertUtility::InvalidSourceText() const {
    return GetStringFromID("ATTRconvertInvalidFileName");
}
std::string AttrConvertUtility::LogSuffix() const {
    return GetStringFromID("ATTRconvertLogFileExt");
}

// Leaves the tree open in tree_ for Run; the destructor closes it.
bool AttrConvertUtility::IsValidSourceFile(const std::string& path) {
    if (!FileExists(path)) return false;  // an open for writing would make one
    tree_ = OpenTypeDBEx(ToUtf16(path).c_str(), kTreeReadWrite);
    return tree_ != 0;
}

void AttrConvertUtility::LoadAllCommandOptions() {
    CUtility::LoadAllCommandOptions();
    AddOption("-P", kOptionPadding);
    AddOption("-L", kOptionLog);
    AddOption("-B", kOptionNoEffect);
    AddOption("-S", kOptionSaveAnyway);
}

bool AttrConvertUtility::SetCommandOptionInfo(CCommandInfo& option) {
    // The tool's own options are bare switches: naming one sets the 1 that Run compares with 0.
    if (option.id < kOptionSaveAnyway) return CUtility::SetCommandOptionInfo(option);
    option.value = 1;
    return true;
}

int AttrConvertUtility::Run() {
    constexpr int kConverted = 0, kFailed = 2;
    Log().LogMessage(GetSeparator());
    Log().LogMessage(GetHeaderString(GetStringFromID("TBConvUtilityName")));
    Log().LogMessage(GetSeparator());
    const std::string report = WithExtension(SourcePath(), GetStringFromID("TBConvErrExt"));
    if (!File(report, FileMode::Create)) Log().LogMessage(GetStringFromID("TBConvNotValidResFile") + report);

    convertsPadding_ = GetCommandInfoValue(kOptionPadding) != 0;
    isVerbose_ = GetCommandInfoValue(kOptionVerbose) != 0;
    ConvertFrom(GetRootTypeHandle(tree_));
    // Validation follows the conversion, so that it judges the tree as it would be saved.
    const bool isSound = ValidateTypeDB(tree_, nullptr, kAnalyzeRepair | kAnalyzeCheck, nullptr) != 0;
    // An unsound tree reaches Save only with -S, and even then the exit code is 2. A sound tree
    // with an item left out is saved, but isWhole_ makes the code 2 as well.
    const bool isSaved = (isSound || GetCommandInfoValue(kOptionSaveAnyway)) && Save();
    Log().LogMessage(isSound ? GetStringFromID("ATTRconvertConvertSuccess") : GetStringFromID("TBConvFailed") + report);
    return isSound && isSaved && isWhole_ ? kConverted : kFailed;
}

bool AttrConvertUtility::Save() {
    constexpr uint32_t kKeepPrevious = 1;
    Log().LogMessage(GetStringFromID("TBConvSavingTree"));
    const bool isSaved = SaveTypeDBEx(tree_, ToUtf16(SourcePath()).c_str(), kKeepPrevious, 0) != 0;
    Log().LogMessage(SourcePath());
    Log().LogMessage(GetStringFromID(isSaved ? "TBConvSavedTreeOK" : "TBConvSavedTreeFailed"));
    return isSaved;
}

void AttrConvertUtility::ConvertFrom(uint16_t root) {
    std::vector<uint16_t> waiting = {root};
    while (!waiting.empty()) {
        const uint16_t type = waiting.back();
        waiting.pop_back();
        StructTypeInfo info{};
        // When a type cannot be read, the types below it are not visited either.
        if (!GetTypeInfo(tree_, type, &info)) continue;
        ConvertItem(type, info);
        const auto first = static_cast<ptrdiff_t>(waiting.size());
        for (uint16_t sub = GetFirstSubType(tree_, type); sub != 0; sub = GetNextSiblingType(tree_, sub))
            waiting.push_back(sub);
        // Subtypes A, B, C end up as C, B, A, so A and all below it come before B. Starting at
        // first leaves the types that waited before in their order.
        std::reverse(waiting.begin() + first, waiting.end());  // the last one is taken first
    }
}

// The record points into the buffers of texts, which must therefore live until set has returned.
// The change alters only this local record; the tree keeps its attributes until set is called.
template <class Attributes, class Change>
void AttrConvertUtility::Rewrite(uint16_t type, int (*get)(TypeTreeHandle, uint16_t, Attributes*),
                                 int (*set)(TypeTreeHandle, uint16_t, const Attributes*), Change&& change) {
    ItemTexts texts;
    Attributes record{};
    texts.Provide(record);
    if (!get(tree_, type, &record) || !change(record)) return;
    // Checked before set, because a record that lacks a text must not replace the stored one.
    // Items without a change have returned by now, however long their texts are.
    if (ItemTexts::AreWhole(record) && set(tree_, type, &record)) return;
    isWhole_ = false;
    Tell(type, "TBConvTooLongMsg");
}

// Sizes are moved on each run, paddings only with -P. Binary text and number items are passed
// over; the format of date and syntax items is not looked at.
void AttrConvertUtility::ConvertItem(uint16_t type, const StructTypeInfo& info) {
    if (info.byClass != kClassItem) return;
    const bool isText = info.wItemFormat != kBinary;
    if (info.byItemType == kItemText && isText) {
        Rewrite(type, GetTextAttributesEx, SetTextAttributesEx, [&](StructTextAttributesEx& text) {
            // Both moves run before their results are joined; inside the || a moved minimum would
            // keep the maximum from being moved.
            const bool movedLeast = MoveSize(text.wMin, text.wMinChars);
            const bool movedMost = MoveSize(text.wMax, text.wMaxChars);
            const bool changedPadding = convertsPadding_ && PadByCharacters(text.paPad);
            if (movedLeast || movedMost) Tell(type, "TBConvTextMsg");
            if (changedPadding) Tell(type, "TBConvTextPadMsg");
            return movedLeast || movedMost || changedPadding;
        });
    } else if (info.byItemType == kItemNumber && isText) {
        if (!convertsPadding_) return;
        Rewrite(type, GetNumberAttributesEx, SetNumberAttributesEx, [&](StructNumberAttributesEx& number) {
            if (!PadByCharacters(number.paPad)) return false;
            Tell(type, "TBConvNumPadMsg");
            return true;
        });
    } else if (info.byItemType == kItemDateTime) {
        if (!convertsPadding_) return;
        Rewrite(type, GetDateTimeAttributesEx, SetDateTimeAttributesEx, [&](StructDateTimeAttributesEx& date) {
            if (!PadByCharacters(date.padattrib)) return false;
            Tell(type, "TBConvDTPadMsg");
            return true;
        });
    } else if (info.byItemType == kItemSyntax) {
        Rewrite(type, GetSyntaxAttributesEx, SetSyntaxAttributesEx, [&](StructSyntaxAttributesEx& syntax) {
            const bool movedLeast = MoveSize(syntax.wMin, syntax.wMinChars);
            const bool movedMost = MoveSize(syntax.wMax, syntax.wMaxChars);
            if (movedLeast || movedMost) Tell(type, "TBConvSyntaxMsg");
            return movedLeast || movedMost;
        });
    }
}

void AttrConvertUtility::Tell(uint16_t type, const char* what) {
    if (!isVerbose_) return;
    constexpr uint16_t kLongestPath = 1024;
    // One zero more than the length given to the call, so that a path of 1024 units still ends.
    std::array<char16_t, kLongestPath + 1> path{};
    GetReversePathNameEx(tree_, type, path.data(), kLongestPath);
    Log().LogMessage(GetStringFromID("TBConvMsg") + ToUtf8(TextView(path.data())) + GetStringFromID(what));
}

}  // namespace weft
