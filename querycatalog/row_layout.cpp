#include "querycatalog/row_layout.h"

#include <algorithm>
#include <cstring>
#include <set>

#include "design/number_format.h"
#include "design/treestore/text_buffers.h"
#include "formats/date_widths.h"
#include "formats/named_characters.h"
#include "formats/patterns.h"
#include "host/texts.h"

namespace weft::querycatalog {
namespace {

constexpr uint16_t kBinary = 1;  ///< StructTypeInfo::wItemFormat

class RowFinder {
  public:
    explicit RowFinder(TypeTreeHandle tree) : tree_(tree) {}

    /// 0 when there is none.
    uint16_t Find(uint16_t type) {
        for (const bool byName : {true, false}) {
            seen_.clear();
            if (const uint16_t group = FindBelow(type, byName)) return group;
        }
        return 0;
    }

    std::vector<uint16_t> Items(uint16_t group) {
        seen_.clear();
        std::vector<uint16_t> items;
        CollectItems(group, items);
        return items;
    }

    /// Whether the last item of a row stands for any number of columns.
    bool LastRepeats(uint16_t row) const {
        StructComponentEx last{};
        const uint16_t count = GetComponentCount(tree_, row);
        return count > 0 && GetComponentEx(tree_, row, static_cast<uint16_t>(count - 1), &last) && last.hType != 0 &&
               last.lMax != 1 && Info(last.hType).byClass == kClassItem;
    }

    /// The groups from a type down to the row, without that itself; empty when the type is the row.
    std::vector<uint16_t> WayTo(uint16_t row, uint16_t type) {
        seen_.clear();
        std::vector<uint16_t> way;
        FindWay(row, type, way);
        return way;
    }

    std::vector<uint16_t> Parts(uint16_t group) const {
        std::vector<uint16_t> parts;
        for (uint16_t i = 0; i < GetComponentCount(tree_, group); ++i) {
            StructComponentEx component{};
            if (GetComponentEx(tree_, group, i, &component) && component.hType != 0) parts.push_back(component.hType);
        }
        return parts;
    }

    StructTypeInfo Info(uint16_t type) const {
        StructTypeInfo info{};
        GetTypeInfo(tree_, type, &info);
        return info;
    }

  private:
    uint16_t FindBelow(uint16_t type, bool byName) {
        const StructTypeInfo info = Info(type);
        if (info.byClass != kClassGroup || !seen_.insert(type).second) return 0;  // groups may hold themselves
        if (byName ? HasRowName(type) : info.wGroupFormat != kFormatImplicit) return type;
        for (const uint16_t part : Parts(type)) {
            if (const uint16_t found = FindBelow(part, byName)) return found;
        }
        return 0;
    }

    bool HasRowName(uint16_t type) const {
        constexpr uint16_t kLongest = 32;
        char16_t buffer[kLongest + 1] = {};
        GetTypeNameEx(tree_, type, buffer, kLongest);
        const std::u16string_view name = buffer;
        return name == u"Row" || name == u"ProcedureCall";
    }

    bool FindWay(uint16_t row, uint16_t type, std::vector<uint16_t>& way) {
        if (type == row) return true;
        if (Info(type).byClass != kClassGroup || !seen_.insert(type).second) return false;
        way.push_back(type);
        for (const uint16_t part : Parts(type)) {
            if (FindWay(row, part, way)) return true;
        }
        way.pop_back();
        return false;
    }

    void CollectItems(uint16_t group, std::vector<uint16_t>& items) {
        if (!seen_.insert(group).second) return;
        const bool isDelimited = Info(group).wGroupFormat == kFormatDelimited;
        bool tellsSize = false;
        for (uint16_t i = 0; i < GetComponentCount(tree_, group); ++i) {
            StructComponentEx component{};
            if (!GetComponentEx(tree_, group, i, &component) || component.hType == 0) continue;
            const StructTypeInfo info = Info(component.hType);
            if (info.byClass == kClassGroup) CollectItems(component.hType, items);
            // The length of bytes is no column, nor is an item that excludes values and names none.
            const bool isExcluded = info.bRuleExclude && GetMemberCount(tree_, component.hType) == 0;
            const bool isColumn = info.byClass == kClassItem && !isExcluded;
            if (tellsSize && isColumn && info.byItemType == kItemText && info.wItemFormat == kBinary) items.pop_back();
            if (isColumn) items.push_back(component.hType);
            tellsSize = isColumn && isDelimited && component.bSized;
        }
        seen_.erase(group);  // it may stand in the row a second time
    }

    TypeTreeHandle tree_;
    std::set<uint16_t> seen_;
};

// ---- Delimiter, terminator, release character

std::string Decoded(std::u16string_view text, std::string_view lineEnd) {
    const std::string stored = ToUtf8(text);
    std::string out;
    for (std::string_view rest = stored; !rest.empty();) {
        if (const auto named = TakeNamedCharacter(rest, lineEnd)) {
            out += *named;
            continue;
        }
        out += rest.front();
        rest.remove_prefix(1);
    }
    return out;
}

template <size_t kLength, size_t kSize>
void PutSyntax(char (&length)[kLength], char (&field)[kSize], std::string_view bytes) {
    constexpr size_t kLongest = 32;
    const size_t size = std::min(bytes.size(), kLongest);
    std::memcpy(field, bytes.data(), size);
    PutNumber(length, size);
}

std::string DelimiterOf(TypeTreeHandle tree, uint16_t group, std::string_view lineEnd) {
    TextBuffers buffers;
    StructDelimitedAttributesEx delimited{};
    buffers.LendTo(delimited.ccDelimiter);
    delimited.lpszComment = buffers.Next();
    delimited.nCommentLen = TextBuffers::kBytes;
    if (!GetDelimitedAttributesEx(tree, group, &delimited)) return {};
    return Decoded(delimited.ccDelimiter.byInput, lineEnd);
}

std::string ControlOf(TypeTreeHandle tree, uint16_t group, ControlKind kind, std::string_view lineEnd) {
    TextBuffers buffers;
    StructControlCharEx control{};
    buffers.LendTo(control);
    return GetControlEx(tree, group, kind, &control) ? Decoded(control.byInput, lineEnd) : std::string();
}

void DescribeSyntax(TypeTreeHandle tree, uint16_t group, uint16_t format, std::string_view lineEnd, Row& row) {
    if (format == kFormatFixed) row.form = 'F';
    if (format == kFormatDelimited)
        PutSyntax(row.layout.nDelimiter, row.layout.Delimiter, DelimiterOf(tree, group, lineEnd));
    row.release = ControlOf(tree, group, kControlRelease, lineEnd)[0];
    if (row.release != '\0') row.layout.cHasRelease = '0';
    PutSyntax(row.layout.nTerminator, row.layout.Terminator, ControlOf(tree, group, kControlTerminator, lineEnd));
}

std::string NameOf(TypeTreeHandle tree, uint16_t type) {
    constexpr uint16_t kLongest = 255;
    char name[kLongest + 1] = {};
    GetTypeName(tree, type, name, kLongest);
    return name;
}

// ---- Columns

constexpr uint8_t kIsPadded = 0x80;

/// Rows of fixed columns are cut by these sizes.
size_t SizeOf(const StructNumberAttributesEx& number) {
    constexpr uint8_t kEachLeading = 2, kEachTrailing = 3, kPlusAndMinus = 3;
    if ((number.paPad.byPadFlags & kIsPadded) != 0 && number.paPad.wLength > 0) return number.paPad.wLength;
    const size_t decimal = TextView(number.lpbyDecSep).size();
    const size_t whole = number.wMax - std::min(number.wMax, number.wRightMax);
    size_t size = number.wMax + decimal;
    if (whole > 0) size += (whole - 1) / 3 * TextView(number.lpbyNumSep).size();
    if (number.bySign == kEachLeading || number.bySign == kEachTrailing) ++size;
    if ((number.bySignFlags & kPlusAndMinus) == kPlusAndMinus) {
        size += TextView(number.ssSignPlus.lpbyLeading).size() + TextView(number.ssSignPlus.lpbyTrailing).size();
    }
    return size;
}

size_t SizeOf(const StructDateTimeAttributesEx& date) {
    if ((date.padattrib.byPadFlags & kIsPadded) != 0 && date.padattrib.wLength > 0) return date.padattrib.wLength;
    size_t size = 0;
    const auto length = static_cast<size_t>(std::clamp<int>(date.nDTLen, 0, TextBuffers::kBytes));
    for (DatePresentationReader format(ByteView(date.byDTDString, length)); const auto element = format.Next();) {
        size += element->code == DateCode::Literal ? element->text.size()
                                                   : WidthOf(*element, date.byLanguage, date.byCharset).maximum;
    }
    return size;
}

/// Answers the pattern, if there is more to it than what databases write.
std::string DescribeNumber(TypeTreeHandle tree, uint16_t type, bool isBinary, ColumnEntry& column) {
    constexpr uint8_t kUnsigned = 4;
    TextBuffers buffers;
    StructNumberAttributesEx number{};
    for (StructSignStringEx* sign : {&number.ssSignPlus, &number.ssSignMinus, &number.ssSignZero}) {
        sign->lpbyLeading = buffers.Next();
        sign->lpbyTrailing = buffers.Next();
    }
    number.lpbyNumSep = buffers.Next();
    number.lpbyDecSep = buffers.Next();
    number.paPad.lpbyPad = buffers.Next();
    GetNumberAttributesEx(tree, type, &number);
    PutNumber(column.nPresentation, number.wPresent);
    column.cSigned = number.bySign == kUnsigned ? 'N' : 'Y';
    constexpr uint16_t kHighestFirst = 2;
    std::string size = std::to_string(isBinary ? number.wMin : SizeOf(number));
    if (isBinary && number.wPresent == ColumnPresentation::Integer && number.wMax == kHighestFirst) size += 'B';
    const uint16_t withPlaces = isBinary ? ColumnPresentation::Packed : ColumnPresentation::Zoned;
    if (number.wPresent == withPlaces) size += '.' + std::to_string(number.wRightMin);
    size.copy(column.nSize, sizeof column.nSize);
    const bool hasPattern = !isBinary && number.wPresent != ColumnPresentation::Zoned;
    return hasPattern ? NumberInRows(NumberPatternOf(number)) : std::string();
}

void DescribeText(TypeTreeHandle tree, uint16_t type, bool isBinary, ColumnEntry& column) {
    TextBuffers buffers;
    StructTextAttributesEx text{};
    text.paPad.lpbyPad = buffers.Next();
    GetTextAttributesEx(tree, type, &text);
    const bool isPadded = (text.paPad.byPadFlags & kIsPadded) != 0 && text.paPad.wLength > 0;
    PutNumber(column.nPresentation, isBinary ? ColumnPresentation::Bytes : 0);
    column.cSigned = ' ';
    PutNumber(column.nSize, isPadded ? static_cast<size_t>(text.paPad.wLength) : text.wMaxBytes);
    PutNumber(column.nLanguage, text.byLanguage);
    PutNumber(column.nCharset, text.byCharSet);
}

std::string DescribeDate(TypeTreeHandle tree, uint16_t type, ColumnEntry& column) {
    TextBuffers buffers;
    StructDateTimeAttributesEx date{};
    date.byDTDString = reinterpret_cast<uint8_t*>(buffers.Next());
    date.padattrib.lpbyPad = buffers.Next();
    GetDateTimeAttributesEx(tree, type, &date);
    PutNumber(column.nSize, SizeOf(date));
    return DatePatternText(
        ByteView(date.byDTDString, static_cast<size_t>(std::clamp<int>(date.nDTLen, 0, TextBuffers::kBytes))));
}

void Describe(TypeTreeHandle tree, uint16_t type, const StructTypeInfo& info, Row& row) {
    ColumnEntry& column = row.columns.emplace_back();
    std::string& pattern = row.patterns.emplace_back();
    constexpr uint16_t kLongest = sizeof column.szName - 1;
    char name[kLongest + 1] = {};
    GetTypeName(tree, type, name, kLongest);
    CopyText(column.szName, sizeof column.szName, name);
    const bool isBinary = info.wItemFormat == kBinary;
    column.cBinary = isBinary ? 'Y' : 'N';
    PutNumber(column.nKind, info.byItemType);
    if (info.byItemType == kItemNumber) pattern = DescribeNumber(tree, type, isBinary, column);
    if (info.byItemType == kItemText) DescribeText(tree, type, isBinary, column);
    if (info.byItemType == kItemDateTime) pattern = DescribeDate(tree, type, column);
}

}  // namespace

bool DescribeRow(TypeTreeHandle tree, uint16_t type, std::string_view lineEnd, Row& row) {
    if (tree == 0) return true;
    RowFinder finder(tree);
    const uint16_t group = finder.Find(type);
    if (group == 0) return false;
    DescribeSyntax(tree, group, finder.Info(group).wGroupFormat, lineEnd, row);
    for (const uint16_t item : finder.Items(group)) Describe(tree, item, finder.Info(item), row);
    if (!row.columns.empty() && finder.LastRepeats(group)) {
        char(&size)[sizeof ColumnEntry::nSize] = row.columns.back().nSize;
        (std::string(TextView(size, sizeof size)) + '+').copy(size, sizeof size);
    }
    return true;
}

std::string FindNoRow(TypeTreeHandle tree, uint16_t type, std::string_view lineEnd) {
    RowFinder finder(tree);
    const uint16_t row = tree == 0 ? 0 : finder.Find(type);
    if (row == 0) return {};
    const std::vector<uint16_t> way = finder.WayTo(row, type);
    for (size_t i = 0; i < way.size(); ++i) {
        const uint16_t next = i + 1 < way.size() ? way[i + 1] : row;
        for (const uint16_t part : finder.Parts(way[i])) {
            if (part != next) return NameOf(tree, part) + " stands beside the rows";
        }
    }
    if (finder.Info(row).wGroupFormat != kFormatDelimited) return {};
    const std::string delimiter = DelimiterOf(tree, row, lineEnd);
    for (const uint16_t part : finder.Parts(row)) {
        const StructTypeInfo info = finder.Info(part);
        const bool hasOwnDelimiter = info.byClass == kClassGroup && info.wGroupFormat == kFormatDelimited &&
                                     DelimiterOf(tree, part, lineEnd) != delimiter;
        // Objects and lists of databases stand between "[" and "]".
        if (hasOwnDelimiter && ControlOf(tree, part, kControlInitiator, lineEnd) != "[")
            return "the parts of " + NameOf(tree, part) + " are no columns, as they have a delimiter of their own";
    }
    return {};
}

}  // namespace weft::querycatalog
