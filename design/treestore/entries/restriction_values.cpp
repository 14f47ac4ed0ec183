// The values that an item may or must not have, or the ends of ranges of such values.

#include "design/treestore/schemas/kept_trees.h"
#include "design/treestore/tree/caller_texts.h"
#include "design/treestore/tree/new_texts.h"
#include "design/treestore/tree/properties.h"
#include "design/treestore/tree/restriction_value.h"

using namespace weft;
using namespace weft::treestore;

namespace {

// At the limit the list takes 65534 words, which still fits. It also keeps every position below
// kNoMember.
constexpr size_t kMaxRestrictions = 0x7FFF;  ///< the file counts the words of a list, two for each, in 16 bits
// What GetMemberIndex answers when nothing matches; DeleteMember refuses it.
constexpr uint16_t kNoMember = 0xFFFF;

// The capacity bounds the reading of the caller's fixed array, even if its text has no terminator.
template <class Char>
std::string TakeText(const Char* text) {
    return FromCaller(TextView(text, Member<Char>::kCapacity));
}

// The lengths of the second text and of the description serve only as switches: 0 means there is
// none, and otherwise the text is measured anew. The length of the first text is not looked at.
template <class Char>
Restriction MakeRestriction(NewTexts& texts, const Member<Char>& from) {
    const std::string low = TakeText(from.member);
    const std::string high = from.member2Len != 0 ? TakeText(from.member2) : std::string();
    RestrictionValue value{0, low, high};
    if (from.excludeLowLimit) value.flags |= RestrictionValue::kExcludesLow;
    if (from.excludeHighLimit) value.flags |= RestrictionValue::kExcludesHigh;
    const std::string description = from.descLen != 0 ? TakeText(from.desc) : std::string();
    return {texts.Add(Pool::Restrictions, value.Pack()), texts.Add(Pool::RestrictionDescriptions, description)};
}

// Clears only the two texts in their pools. The entry stays in the list, so the caller has to
// overwrite it, as Set does, or erase it, as DeleteMember does.
void Release(Tree& tree, Restriction& restriction) {
    tree.ClearText(Pool::Restrictions, restriction.value);
    tree.ClearText(Pool::RestrictionDescriptions, restriction.description);
}

// The length reported is that of what CopyText put into the buffer, whose capacity limits it.
template <class Char>
void GiveMemberText(std::string_view text, Char* buffer, int16_t& length) {
    length = static_cast<int16_t>(CopyText(buffer, Member<Char>::kCapacity, ToCaller<Char>(text)));
}

// Positions count from 0. A null record, a type without a list and a position past the end all
// answer 0 and leave the record untouched.
template <class Char>
int Get(TypeTreeHandle handle, uint16_t type, uint16_t position, Member<Char>* out) {
    if (!out) return 0;
    return WithType(handle, Access::Read, type, [&](const Tree& tree, uint16_t index) {
        const std::vector<Restriction>* restrictions = tree.RestrictionsOf(index);
        if (!restrictions || position >= restrictions->size()) return 0;
        const Restriction& restriction = (*restrictions)[position];
        const RestrictionValue value = RestrictionValue::Read(tree.Text(Pool::Restrictions, restriction.value));
        GiveMemberText(value.low, out->member, out->memberLen);
        // A single value has an empty upper end, so what is given here can be handed back to Set
        // and stays a single value.
        GiveMemberText(value.high, out->member2, out->member2Len);
        GiveMemberText(tree.Text(Pool::RestrictionDescriptions, restriction.description), out->desc, out->descLen);
        out->excludeLowLimit = (value.flags & RestrictionValue::kExcludesLow) != 0;
        out->excludeHighLimit = (value.flags & RestrictionValue::kExcludesHigh) != 0;
        return 1;
    });
}

template <class Char>
int Add(TypeTreeHandle handle, uint16_t type, const Member<Char>* from) {
    if (!from) return 0;
    return WithType(handle, Access::Write, type, [&](Tree& tree, uint16_t index) {
        std::vector<Restriction>* restrictions = tree.RestrictionsOf(index);
        // A type that has no list of restrictions answers 1 and stays as it was, so 1 alone does
        // not prove that a value was added.
        if (!restrictions) return 1;
        // Checked before any text is made, so a full list leaves the pools alone.
        if (restrictions->size() == kMaxRestrictions) return 0;
        NewTexts texts(tree);
        restrictions->push_back(MakeRestriction(texts, *from));
        // Only now does an entry of the list hold the ids of the new texts.
        texts.Keep();
        // The first value does not make a list; the mark is set when the second arrives.
        if (restrictions->size() > 1) tree.types[index].marks.Set(TypeMark::RestrictionList);
        tree.MarkEdited();
        return 1;
    });
}

template <class Char>
int Set(TypeTreeHandle handle, uint16_t type, uint16_t position, const Member<Char>* from) {
    if (!from) return 0;
    return WithType(handle, Access::Write, type, [&](Tree& tree, uint16_t index) {
        std::vector<Restriction>* restrictions = tree.RestrictionsOf(index);
        if (!restrictions || position >= restrictions->size()) return 0;
        NewTexts texts(tree);
        // Made before the old entry is released, so a failure while adding the texts leaves that
        // entry whole.
        const Restriction made = MakeRestriction(texts, *from);
        Release(tree, (*restrictions)[position]);
        (*restrictions)[position] = made;
        texts.Keep();
        tree.MarkEdited();
        return 1;
    });
}

}  // namespace

extern "C" {

uint16_t GetMemberCount(TypeTreeHandle handle, uint16_t type) {
    if (IsXmlTypeTree(handle)) return __GetMemberCount(handle, type);
    return WithType(handle, Access::Read, type, [](const Tree& tree, uint16_t index) {
        const std::vector<Restriction>* restrictions = tree.RestrictionsOf(index);
        // The cast loses nothing for a list grown through Add, which stops at kMaxRestrictions.
        return static_cast<uint16_t>(restrictions ? restrictions->size() : 0);
    });
}

int GetMemberEx(TypeTreeHandle handle, uint16_t type, uint16_t position, StructMemberEx* member) {
    if (IsXmlTypeTree(handle)) return __GetMemberEx(handle, type, position, member);
    return Get(handle, type, position, member);
}
int GetMember(TypeTreeHandle handle, uint16_t type, uint16_t position, StructMember* member) {
    if (IsXmlTypeTree(handle)) return GetKept(handle, type, member, position);
    return Get(handle, type, position, member);
}
int SetMemberEx(TypeTreeHandle handle, uint16_t type, uint16_t position, const StructMemberEx* member) {
    return Set(handle, type, position, member);
}
int SetMember(TypeTreeHandle handle, uint16_t type, uint16_t position, const StructMember* member) {
    return Set(handle, type, position, member);
}
int AddMemberEx(TypeTreeHandle handle, uint16_t type, const StructMemberEx* member) {
    return Add(handle, type, member);
}
int AddMember(TypeTreeHandle handle, uint16_t type, const StructMember* member) {
    return Add(handle, type, member);
}

int DeleteMember(TypeTreeHandle handle, uint16_t type, uint16_t position) {
    return WithType(handle, Access::Write, type, [&](Tree& tree, uint16_t index) {
        std::vector<Restriction>* restrictions = tree.RestrictionsOf(index);
        // Comes before the test for a list, so the result of a failed GetMemberIndex is refused
        // even for a type without one, which otherwise answers 1.
        if (position == kNoMember) return 0;
        if (!restrictions) return 1;
        if (position >= restrictions->size()) return 0;
        Release(tree, (*restrictions)[position]);
        // Later entries move down by one: after position 1 is deleted, the former 2 is found at 1.
        // Whoever deletes several by position should go from the highest to the lowest.
        restrictions->erase(restrictions->begin() + position);
        tree.MarkEdited();
        return 1;
    });
}

// The tree counts as edited even if there was nothing to clear.
int DeleteMemberList(TypeTreeHandle handle, uint16_t type) {
    return WithType(handle, Access::Write, type, [](Tree& tree, uint16_t index) {
        ClearRestrictions(tree, index);
        tree.MarkEdited();
        return 1;
    });
}

// Compares the low text of each entry exactly and answers the first match. A range is therefore
// found by its lower end only: one from 10 to 20 is found by "10", but not by "15" or "20". The
// last argument is ignored.
uint16_t GetMemberIndex(TypeTreeHandle handle, uint16_t type, const char* value, uint32_t) {
    // Set beforehand, so a handle or type that WithType turns down also ends as not found.
    uint16_t found = kNoMember;
    WithType(handle, Access::Read, type, [&](const Tree& tree, uint16_t index) {
        const std::vector<Restriction>* restrictions = tree.RestrictionsOf(index);
        // Converted as TakeText does it for stored values, so both sides of the comparison have
        // the same form.
        const std::string wanted = FromCaller(TextView(value));
        // The null test is part of the condition, so a type without a list runs no round at all.
        for (size_t i = 0; restrictions && i < restrictions->size(); ++i) {
            const std::string_view bytes = tree.Text(Pool::Restrictions, (*restrictions)[i].value);
            if (RestrictionValue::Read(bytes).low != wanted) continue;
            found = static_cast<uint16_t>(i);
            break;
        }
        return 1;
    });
    return found;
}

uint16_t GetMemberIndexEx(TypeTreeHandle handle, uint16_t type, const char16_t* value, uint32_t unused) {
    return GetMemberIndex(handle, type, ToUtf8(TextView(value)).c_str(), unused);
}

}  // extern "C"
