// The syntax of groups: delimiters, comments and white space, as their format has them.

#include "design/treestore/tree/properties.h"
#include "design/treestore/tree/references.h"
#include "design/treestore/tree/syntax_values.h"

using namespace weft;
using namespace weft::treestore;

namespace {

// In bytes and not characters, so it allows 1500 UTF-16 units.
constexpr size_t kMaxDelimiterBytes = 3000;  ///< in UTF-16
// The position in this array is the byDelimiterLoc that callers use: 0 is prefix, 1 infix, 2
// postfix. A new order here would change the meaning of their numbers.
constexpr GroupMark kPlaces[] = {GroupMark::Prefix, GroupMark::Infix, GroupMark::Postfix};

// Without a buffer from the caller one is provided for the text, and the length is then taken from
// that block instead of from what the caller's record held.
template <class Char>
void GiveGroupText(Char*& buffer, int32_t& length, std::string_view text) {
    if (!buffer) {
        ProvideBuffer(buffer, text);
        length = static_cast<int32_t>(BlockSize(buffer));
    }
    GiveSizedText(buffer, length, text);
}

// ---- Comments: a text, or a type of the tree

struct Comment {
    // An id in Pool::Texts, or a record number when isType is set. 0 without isType is no comment.
    uint16_t value = 0;
    bool isType = false;
};

// A name that leads from the group to a type wins over plain text; only a text that names no type
// goes into the pool.
Comment MakeComment(NewTexts& texts, const Tree& tree, uint16_t group, const std::string& text) {
    if (text.empty()) return {};
    const std::optional<uint16_t> found = FindByRelativeName(tree, group, text, Use::Comment);
    return found ? Comment{*found, true} : Comment{texts.Add(Pool::Texts, text)};
}

// The old value may be cleared as a text only when it was one: a type's record number given to
// ClearText would hit an unrelated text. So the mark is read before it is set anew.
void ReplaceComment(Tree& tree, uint16_t type, GroupRecord& group, const Comment& comment) {
    Flags<TypeMark>& marks = tree.types[type].marks;
    if (!marks.Has(TypeMark::CommentIsType)) tree.ClearText(Pool::Texts, group.comment);
    group.comment = comment.value;
    marks.Set(TypeMark::CommentIsType, comment.isType);
}

// The mark alone is not enough: with a comment of 0 there is no type to name, and hCommentType is
// 0. Otherwise it is a handle, so record 4 is given as 5, and the text is the type's name relative
// to the group.
template <class Attributes>
void GiveComment(const Tree& tree, uint16_t type, const GroupRecord& group, Attributes& out) {
    const bool isType = tree.types[type].marks.Has(TypeMark::CommentIsType) && group.comment != 0;
    out.hCommentType = isType ? group.comment + 1 : 0;
    const std::string text =
        isType ? RelativeName(tree, type, group.comment) : std::string(tree.Text(Pool::Texts, group.comment));
    GiveGroupText(out.lpszComment, out.nCommentLen, text);
}

// ---- Delimited groups

template <class Char>
int GetDelimited(TypeTreeHandle handle, uint16_t type, DelimitedAttributes<Char>* out) {
    if (!out) return 0;
    // An XML tree has no such record to read, so the answer is an empty delimiter without a
    // comment, and it counts as success.
    if (IsXmlTypeTree(handle)) {
        GiveSyntaxValue({}, out->ccDelimiter);
        out->nCommentLen = 0;
        out->hCommentType = 0;
        return 1;
    }
    return WithType(handle, Access::Read, type, [&](const Tree& tree, uint16_t index) {
        const GroupRecord* group = tree.types[index].IsDelimited() ? tree.GroupOf(index) : nullptr;
        if (!group) return 0;
        GiveSyntaxValue(ReadSyntaxObject(tree, index, group->delimiter), out->ccDelimiter);
        // The record keeps the opposite, so a delimiter without the flag reads as one to be found.
        out->ccDelimiter.bFind = !group->delimiter.flags.Has(ValueFlag::NotFind);
        // Stays 0, the same as prefix, when none of the three marks is set. With Infix set, the
        // loop gives 1.
        out->byDelimiterLoc = 0;
        for (uint8_t place = 0; place < std::size(kPlaces); ++place) {
            if (group->marks.Has(kPlaces[place])) out->byDelimiterLoc = place;
        }
        out->bPlaceHolder = group->marks.Has(GroupMark::PlaceHolder);
        GiveComment(tree, index, *group, *out);
        return 1;
    });
}

// The checks and the new texts come first and the group record is changed after them, so a refusal
// returns with the old delimiter and comment still in place.
template <class Char>
int SetDelimited(TypeTreeHandle handle, uint16_t type, const DelimitedAttributes<Char>* from) {
    if (!from) return 0;
    return WithType(handle, Access::Write, type, [&](Tree& tree, uint16_t index) {
        const SyntaxValue value = TakeSyntaxValue(from->ccDelimiter);
        // The delimiter's type is a handle and 0 means that there is none: 5 is looked up as
        // record 4.
        if (!tree.types[index].IsDelimited() || (value.type != 0 && !tree.Type(value.type - 1u))) return 0;
        // 1500 units make 3000 bytes and pass; 1501 make 3002 and are refused. A character outside
        // the basic plane takes two units.
        if (ToUtf16(value.text).size() * sizeof(char16_t) > kMaxDelimiterBytes) {
            tree.lastError = kTreeErrorDelimiterLength;
            return 0;
        }
        NewTexts texts(tree);
        SyntaxObject delimiter = MakeSyntaxObject(texts, tree, index, value, Use::Delimiter);
        const Comment comment = MakeComment(texts, tree, index, FromCaller(TextView(from->lpszComment)));

        GroupRecord& group = TakeGroup(tree, index);
        delimiter.flags.Set(ValueFlag::NotFind, !from->ccDelimiter.bFind);
        // Carried over from the delimiter that is about to be replaced, so it must be read before
        // ReplaceSyntaxObject puts the new one there.
        delimiter.flags.Set(ValueFlag::IgnoreCase, group.delimiter.flags.Has(ValueFlag::IgnoreCase));
        ReplaceSyntaxObject(tree, group.delimiter, delimiter);
        // A value of 0, 1 or 2 sets one mark and clears the other two. A larger one clears all
        // three, which GetDelimited then reports as 0.
        for (uint8_t place = 0; place < std::size(kPlaces); ++place) {
            group.marks.Set(kPlaces[place], from->byDelimiterLoc == place);
        }
        // The delimiter field now holds a real delimiter. With the mark left on, it would still be
        // described as a set of white space.
        group.marks.Clear(GroupMark::WhiteSpace);
        group.marks.Set(GroupMark::PlaceHolder, from->bPlaceHolder);
        ReplaceComment(tree, index, group, comment);
        // Called last, when the group already refers to the texts that were added.
        texts.Keep();
        tree.MarkEdited();
        return 1;
    });
}

// ---- Implicit groups. Their set of white space stands in place of a delimiter: its character set, then the text.

bool IsImplicit(const TypeRecord& type) {
    // There is no format bit for it in this test: a group that is neither fixed nor delimited is
    // implicit.
    return type.IsGroup() && !type.format.Has(Format::Fixed) && !type.format.Has(Format::Delimited);
}

template <class Char>
int GetImplied(TypeTreeHandle handle, uint16_t type, ImpliedAttributes<Char>* out) {
    if (!out) return 0;
    if (IsXmlTypeTree(handle)) {
        out->nCommentLen = out->nWhiteSpaceLen = 0;
        out->hCommentType = 0;
        out->bWhiteSpace = 0;
        return 1;
    }
    return WithType(handle, Access::Read, type, [&](const Tree& tree, uint16_t index) {
        const GroupRecord* group = IsImplicit(tree.types[index]) ? tree.GroupOf(index) : nullptr;
        if (!group) return 0;
        GiveComment(tree, index, *group, *out);
        out->bWhiteSpace = group->marks.Has(GroupMark::WhiteSpace);
        // One stored string holds both parts: the first byte is the character set and the rest is
        // the text. It is read only under the WhiteSpace mark, since the same field holds the
        // delimiter of other groups.
        const std::string_view set =
            out->bWhiteSpace ? tree.Text(Pool::Syntax, group->delimiter.value) : std::string_view();
        if (!set.empty()) out->byWSCharSet = static_cast<uint8_t>(set.front());
        // substr throws when it starts behind the end, so an empty set starts at 0. A set of one
        // byte gives its character set and an empty text.
        GiveGroupText(out->lpszWhiteSpace, out->nWhiteSpaceLen, set.substr(std::min<size_t>(set.size(), 1)));
        return 1;
    });
}

template <class Char>
int SetImplied(TypeTreeHandle handle, uint16_t type, const ImpliedAttributes<Char>* from) {
    if (!from) return 0;
    return WithType(handle, Access::Write, type, [&](Tree& tree, uint16_t index) {
        if (!IsImplicit(tree.types[index])) return 0;
        // Both the flag and a text pointer are needed. If either is missing, the group ends up
        // with an empty delimiter and without the mark.
        const bool hasWhiteSpace = from->bWhiteSpace && from->lpszWhiteSpace;
        NewTexts texts(tree);
        const Comment comment = MakeComment(texts, tree, index, FromCaller(TextView(from->lpszComment)));
        SyntaxObject whiteSpace;
        if (hasWhiteSpace) {
            // The character set goes in front, where GetImplied looks for it. An empty text that
            // is not null still stores this one byte.
            const std::string set = static_cast<char>(from->byWSCharSet) + FromCaller(TextView(from->lpszWhiteSpace));
            whiteSpace.value = texts.Add(Pool::Syntax, set);
        }
        GroupRecord& group = TakeGroup(tree, index);
        ReplaceSyntaxObject(tree, group.delimiter, whiteSpace);
        // Every mark outside the subclass bits goes at once. WhiteSpace is set after this, so that
        // the mask cannot take it away again.
        group.marks.bits &= kGroupSubClassBits;
        group.marks.Set(GroupMark::WhiteSpace, hasWhiteSpace);
        ReplaceComment(tree, index, group, comment);
        texts.Keep();
        tree.MarkEdited();
        return 1;
    });
}

}  // namespace

extern "C" {

int GetDelimitedAttributesEx(TypeTreeHandle handle, uint16_t type, StructDelimitedAttributesEx* record) {
    return GetDelimited(handle, type, record);
}
int SetDelimitedAttributesEx(TypeTreeHandle handle, uint16_t type, const StructDelimitedAttributesEx* record) {
    return SetDelimited(handle, type, record);
}
// The narrow forms insist on a buffer for the comment.
int GetDelimitedAttributes(TypeTreeHandle handle, uint16_t type, StructDelimitedAttributes* record) {
    // A null comment is refused before the tree is looked up. The Ex forms accept one, and
    // GiveGroupText then provides the buffer.
    return record && record->lpszComment ? GetDelimited(handle, type, record) : 0;
}
int SetDelimitedAttributes(TypeTreeHandle handle, uint16_t type, const StructDelimitedAttributes* record) {
    return record && record->lpszComment ? SetDelimited(handle, type, record) : 0;
}

int GetImpliedAttributesEx(TypeTreeHandle handle, uint16_t type, StructImpliedAttributesEx* record) {
    return GetImplied(handle, type, record);
}
// Unlike the narrow delimited form, this one takes a record without a comment buffer.
int GetImpliedAttributes(TypeTreeHandle handle, uint16_t type, StructImpliedAttributes* record) {
    return GetImplied(handle, type, record);
}
int SetImpliedAttributesEx(TypeTreeHandle handle, uint16_t type, const StructImpliedAttributesEx* record) {
    return SetImplied(handle, type, record);
}
int SetImpliedAttributes(TypeTreeHandle handle, uint16_t type, const StructImpliedAttributes* record) {
    return SetImplied(handle, type, record);
}

// The type must be a fixed group already, as the format itself is not changed here. The delimiter,
// the place marks and the white space go; the comment and the PlaceHolder mark stay.
int SetFixedAttributes(TypeTreeHandle handle, uint16_t type) {
    return WithType(handle, Access::Write, type, [](Tree& tree, uint16_t index) {
        const TypeRecord& record = tree.types[index];
        if (!record.IsGroup() || !record.format.Has(Format::Fixed)) return 0;
        GroupRecord& group = TakeGroup(tree, index);
        ReplaceSyntaxObject(tree, group.delimiter, {});
        for (GroupMark place : kPlaces) group.marks.Clear(place);
        group.marks.Clear(GroupMark::WhiteSpace);
        tree.MarkEdited();
        return 1;
    });
}

}  // extern "C"
