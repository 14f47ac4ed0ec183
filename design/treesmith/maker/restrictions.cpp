// Statements that say which values an item may have, or may not have.

#include <memory>

#include "design/treesmith/maker/maker.h"
#include "host/texts.h"

namespace weft::treesmith {

namespace {

// One byte less than the buffer, so the longest text asked of a field is still shorter than the
// array that Put fills.
constexpr size_t kValueSize = StructMember::kCapacity - 1;

// The buffer is passed as a reference to an array; for a plain pointer, sizeof would give the size
// of the pointer.
void Put(const std::string& text, char (&buffer)[StructMember::kCapacity], int16_t& length) {
    length = static_cast<int16_t>(CopyText(buffer, sizeof buffer, text));
}

StructMember MakeMember(const std::string& first, const std::string& second, const std::string& description = {}) {
    StructMember member{};
    Put(first, member.member, member.memberLen);
    Put(second, member.member2, member.member2Len);
    Put(description, member.desc, member.descLen);
    return member;
}

}  // namespace

// Writes the info at once instead of leaving it to Complete, so callers set bIgnoreCase before the
// call. WriteInfo does nothing unless hasNewInfo is set.
void Maker::ReadExclusion(Fields& in, RestrictionKind kind) {
    current_.info.byRestrictionType = kind;
    current_.info.bRuleExclude = in.Choose<bool>({{Word::Include, false}, {Word::Exclude, true}}, false);
    current_.hasNewInfo = true;
    WriteInfo();
}

void Maker::RestrictToValues(Fields& in) {
    current_.info.bIgnoreCase = in.IsYes();
    ReadExclusion(in, kRestrictValues);
}

void Maker::RestrictToRanges(Fields& in) {
    ReadExclusion(in, kRestrictRanges);
}

void Maker::RestrictToCharacters(Fields& in) {
    current_.info.bIgnoreCase = in.IsYes();
    current_.item.allowedCharacters = in.Text();
    ReadExclusion(in, kRestrictCharacters);
    // The |= keeps a flag that BeginType has set, so an empty text does not drop the pending item.
    current_.hasNewItem |= current_.isDefinedHere && !current_.item.allowedCharacters.empty();
}

void Maker::AddRestriction(const StructMember& member) {
    if (!AddMember(tree_, current_.type, &member)) log_.Report(kRestriction);
}

void Maker::AddValue(Fields& in) {
    // Declarators are initialized from left to right, which keeps the order of the fields; as
    // arguments of one call they could be read in another order.
    const std::string value = in.Text(kValueSize), description = in.Text(kValueSize);
    AddRestriction(MakeMember(value, {}, description));
}

void Maker::AddRange(Fields& in) {
    const std::string low = in.Text(kValueSize), high = in.Text(kValueSize), description = in.Text(kValueSize);
    StructMember range = MakeMember(low, high, description);
    range.excludeLowLimit = in.IsYes();
    range.excludeHighLimit = in.IsYes();
    AddRestriction(range);
}

// A character restriction has a text for the beginning of a value and one for what follows. Each may be missing, and
// stands in a statement of its own.

void Maker::AddFirstCharacter() {
    // The exchange empties the pending text, so it is added just once although Complete,
    // SetFirstCharacter and AddCharacter all come here.
    const std::string first = std::exchange(firstCharacter_, {});
    if (!first.empty()) AddRestriction(MakeMember(first, {}));
}

void Maker::SetFirstCharacter(Fields& in) {
    AddFirstCharacter();
    firstCharacter_ = in.Text(kValueSize);
}

// After a first text "A", a following "B" makes one member ("A", "B"). With nothing pending it
// makes ("", "B"), and an empty following text adds "A" alone.
void Maker::AddCharacter(Fields& in) {
    const std::string next = in.Text(kValueSize);
    if (next.empty()) return AddFirstCharacter();
    AddRestriction(MakeMember(std::exchange(firstCharacter_, {}), next));
}

void Maker::AddExclusion(Fields& in) {
    const std::string first = in.Text(kValueSize), second = in.Text(kValueSize);
    AddRestriction(MakeMember(first, second));
}

}  // namespace weft::treesmith
