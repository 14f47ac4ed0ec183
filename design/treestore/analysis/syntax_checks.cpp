// Initiators, terminators, release characters, delimiters, separators and comments: what they are made of, and whether
// the types that they refer to may be used there.

#include <algorithm>
#include <string>

#include "design/treestore/analysis/checks.h"
#include "design/treestore/analysis/syntax_text.h"
#include "design/treestore/tree/new_texts.h"
#include "design/treestore/tree/properties.h"
#include "design/treestore/tree/references.h"
#include "design/treestore/tree/restriction_value.h"
#include "design/treestore/tree/separators.h"
#include "design/treestore/tree/syntax_values.h"

namespace weft::treestore {

namespace {

enum Message : uint32_t {
    kWrongComment = 3115,
    kMistakenDelimiter = 3194,
    kDelimitsNothing = 3204,
    kFirstPartMayMiss = 3206,
    kNoPlace = 3208,
    kCommentOfNoGroup = 3213,
    kNameTooLong = 3215,
    kNoDelimiter = 3222,
    kOnlyDefaultDelimiter = 3223,
    kDefaultDelimiterTooLong = 3245,
};

/// The first five messages of a use follow each other: type not found or out of reach, no default value, default value
/// not among the values of the type, no syntax item, no values.
struct UseMessages {
    Use use;
    // The other four are reached by adding 1 to 4, so the numbers must stay consecutive. For
    // kRelease they run from 3110 to 3114, and first + 2 is 3112, the default value that is not
    // allowed.
    uint32_t first;
    uint32_t onlyDefault;  ///< there is a default value, but no type
    uint32_t nothing;      ///< the object says nothing, and goes
};
// The 0 is not reported: CheckObject returns for a variable delimiter without text before it comes
// to onlyDefault.
constexpr UseMessages kDelimiter = {Use::Delimiter, 3105, 0, kNoDelimiter};
constexpr UseMessages kRelease = {Use::Release, 3110, 3224, 3218};
constexpr UseMessages kInitiator = {Use::Initiator, 3116, 3225, 3219};
constexpr UseMessages kTerminator = {Use::Terminator, 3121, 3226, 3220};
constexpr UseMessages kDecimal = {Use::Decimal, 3231, 3227, 3229};
constexpr UseMessages kThousands = {Use::Thousands, 3236, 3228, 3230};

constexpr size_t kMaxLength = 3000;

// ---- Types that give a value

/// A type may be used where its name, seen from here, leads to it.
bool IsInReach(const Tree& tree, uint16_t type, uint16_t used, Use use) {
    // This is a round trip: the relative name is made and then looked up again. If the lookup ends
    // at another type, the reference does not mean what it says. The test of the id comes first,
    // so that no name is made for a type that does not exist.
    return tree.Type(used) && FindByRelativeName(tree, type, RelativeName(tree, type, used), use) == used;
}

// Needs an item with a list of restrictions, because the pointer is dereferenced without a test.
// CheckUsedType makes sure of that.
bool IsAllowed(const Tree& tree, uint16_t item, std::string_view value) {
    const TypeRecord& record = tree.types[item];
    const std::vector<Restriction>& values = *tree.RestrictionsOf(item);
    const bool isListed = std::any_of(values.begin(), values.end(), [&](const Restriction& restriction) {
        const std::string_view low = RestrictionValue::Read(tree.Text(Pool::Restrictions, restriction.value)).low;
        return record.item.Has(ItemMark::IgnoreCase) ? EqualFolded(low, value) : low == value;
    });
    // An included list must contain the value, an excluded list must not. With excluded values "+"
    // and "*", the value ":" is not listed and the mode is not Included, so both sides are false
    // and the value is allowed.
    return isListed == record.restrictionMode.Has(RestrictionMode::Included);
}

// Checks a type that supplies a value, where standIn is the default value. A type out of reach
// ends the check, since nothing about it would matter. The later steps go from the kind of item to
// its list of values and then to the default value, as each relies on the one before.
void CheckUsedType(Analysis& analysis, uint16_t type, uint16_t used, std::string_view standIn, const UseMessages& say) {
    const Tree& tree = analysis.tree;
    if (!IsInReach(tree, type, used, say.use)) return analysis.Error(say.first, type);
    // Goes on after this error, so that faults of the used type are reported in the same run.
    if (standIn.empty()) analysis.Error(say.first + 1, type);
    const std::vector<Restriction>* values = tree.RestrictionsOf(used);
    // Categories on either side, and types that can hold no restrictions, need no list of values.
    if (tree.types[type].IsCategory() || tree.types[used].IsCategory() || !values) return;
    const ItemRecord* item = tree.ItemOf(used);
    if (!item || !item->flags.Has(ItemFlag::Syntax)) return analysis.Error(say.first + 3, type);
    if (values->empty()) return analysis.Error(say.first + 4, type);
    if (!standIn.empty() && !IsAllowed(tree, used, standIn)) analysis.Error(say.first + 2, type);
}

// ---- Syntax objects

void DropDelimiter(Tree& tree, uint16_t type) {
    GroupRecord& group = *tree.GroupOf(type);
    ReplaceSyntaxObject(tree, group.delimiter, {});
    for (GroupMark mark : {GroupMark::Prefix, GroupMark::Infix, GroupMark::Postfix, GroupMark::PlaceHolder}) {
        group.marks.Clear(mark);
    }
    tree.types[type].format.Clear(Format::Delimited);
}

// Checks one syntax object and repairs it where it can: an object that says nothing is removed
// with a warning, and a name is bound to its type. The object is changed in place, so callers see
// the result in their own record.
void CheckObject(Analysis& analysis, uint16_t type, SyntaxObject& object, const UseMessages& say) {
    Tree& tree = analysis.tree;
    const SyntaxValue value = ReadSyntaxObject(tree, type, object);
    const bool isVariable = object.flags.IsVariable();
    // A literal without a text id was simply not given. A variable goes on, because it may still
    // have a default value.
    if (object.value == 0 && !isVariable) return;
    if (value.text.empty()) {
        const bool isDelimiter = say.use == Use::Delimiter;
        // A variable delimiter without a text is accepted as it is, and no type is asked for.
        if (isVariable && isDelimiter) return;
        // The default value shows that a variable was meant, so this is an error and the object
        // stays. Only an object without either is removed below.
        if (isVariable && !value.output.empty()) return analysis.Error(say.onlyDefault, type);
        if (isDelimiter) {
            DropDelimiter(tree, type);
        } else {
            ReplaceSyntaxObject(tree, object, {});
        }
        return analysis.Warning(say.nothing, type);
    }
    if (!isVariable) return;
    if (object.flags.IsName()) SetVariable(tree, type, object, value.text, say.use);
    // The flags are read again, since SetVariable gets the object to turn the name into a type. If
    // it is still no type, the name was not found.
    if (!object.flags.IsType()) return analysis.Error(say.first, type);
    CheckUsedType(analysis, type, object.value, value.output, say);
}

void CheckSeparator(Analysis& analysis, uint16_t type, bool isDecimal, const UseMessages& say) {
    Tree& tree = analysis.tree;
    // Fetches the record anew at each call, so that no reference to the separator is kept across
    // the steps that change the tree.
    const auto separator = [&]() -> Separator& {
        NumberRecord& number = *tree.NumberOf(type);
        return isDecimal ? number.decimal : number.thousands;
    };
    // Only a separator that is taken from an item refers to a type, so there is nothing to check
    // for others.
    if (!separator().flags.Has(SeparatorFlag::Item)) return;
    const SeparatorValue value = ReadSeparator(tree, *tree.NumberOf(type), separator());
    if (value.text.empty()) return analysis.Error(say.onlyDefault, type);
    if (separator().flags.Has(SeparatorFlag::Text)) {
        NewTexts texts(tree);
        // The new separator is complete before the old text is cleared and the record is
        // overwritten. If making it throws, these steps have not begun.
        const Separator made = MakeSeparator(texts, tree, type, *tree.NumberOf(type), value, say.use);
        tree.ClearText(Pool::Syntax, separator().value);
        separator() = made;
        texts.Keep();
    }
    // After the step above, a separator that was given by name is looked at in its new form. A
    // type of 0 means that the name led to nothing.
    const uint16_t used = SeparatorType(tree, separator());
    if (used == 0) return analysis.Error(say.first, type);
    CheckUsedType(analysis, type, used, value.standIn, say);
}

bool IsTooLong(const Tree& tree, uint16_t id, size_t limit) {
    const std::string_view text = LocalText::Read(tree.Text(Pool::Syntax, id)).text;
    // The length in bytes is compared first because it is cheap and cannot be less than the
    // counted length. Only a text over the limit in bytes is converted and counted: "<CR>" has 4
    // bytes but counts as 1, so it passes a limit of 1.
    return text.size() > limit && SyntaxLength(ToUtf16(text)) > limit;
}

void CheckFrame(Analysis& analysis, uint16_t type) {
    Tree& tree = analysis.tree;
    SyntaxRecord* syntax = tree.SyntaxOf(type);
    if (!syntax) return;
    struct Limit {
        SyntaxObject SyntaxRecord::*object;
        size_t length;
        uint32_t value, standIn;
    };
    // The release character may have a length of 1, which a symbol such as "<<0D>>" also meets.
    // The initiator and the terminator share the larger limit.
    for (const Limit& limit : {Limit{&SyntaxRecord::initiator, kMaxLength, 3241, 3242},
                               {&SyntaxRecord::terminator, kMaxLength, 3243, 3244},
                               {&SyntaxRecord::release, 1, 3246, 3247}}) {
        const SyntaxObject& object = syntax->*limit.object;
        // The value of a variable is a type or a name and not the text itself, so only its default
        // value in output is measured.
        if (!object.flags.IsVariable() && IsTooLong(tree, object.value, limit.length))
            analysis.Error(limit.value, type);
        if (IsTooLong(tree, object.output, limit.length)) analysis.Error(limit.standIn, type);
    }
    // These calls come after the lengths are measured, because they may remove or rewrite the
    // objects.
    CheckObject(analysis, type, syntax->release, kRelease);
    CheckObject(analysis, type, syntax->initiator, kInitiator);
    CheckObject(analysis, type, syntax->terminator, kTerminator);
}

// ---- Groups

void CheckDelimitedParts(Analysis& analysis, uint16_t type, const GroupRecord& group) {
    const Tree& tree = analysis.tree;
    const std::vector<uint16_t> components = tree.ComponentsOf(type);
    if (components.empty()) return;
    const Flags<ValueFlag> flags = group.delimiter.flags;
    // With such a delimiter, a first part that may be absent earns a warning.
    const bool isSearched = flags.Has(ValueFlag::Variable) && !flags.Has(ValueFlag::NotFind);
    if (isSearched && tree.components[components.front()].minimum == 0) analysis.Warning(kFirstPartMayMiss, type);

    const ComponentRecord& last = tree.components[components.back()];
    // When the last part occurs a fixed number of times, such as 3 to 3, the count tells where the
    // group ends, and a delimiter that looks like the terminator does no harm. A maximum of 0 does
    // not count as fixed.
    const bool isFixed = last.maximum != 0 && last.maximum == last.minimum;
    const SyntaxRecord* syntax = tree.SyntaxOf(type);
    if (!isFixed && syntax && CanBeMistaken(tree, group.delimiter, syntax->terminator)) {
        analysis.Warning(kMistakenDelimiter, type);
    }
}

void CheckDelimiter(Analysis& analysis, uint16_t type, GroupRecord& group) {
    Tree& tree = analysis.tree;
    const TypeRecord& record = tree.types[type];
    SyntaxObject& delimiter = group.delimiter;
    // A delimiter left on a type that is not delimited is removed, unless the group is marked for
    // white space. Without a text id there is nothing to remove.
    if (!record.IsGroup() || !record.format.Has(Format::Delimited)) {
        if (delimiter.value == 0 || group.marks.Has(GroupMark::WhiteSpace)) return;
        DropDelimiter(tree, type);
        return analysis.Warning(kDelimitsNothing, type);
    }
    if (delimiter.value == 0) {
        // A default value alone is an error to be solved by the user. With neither value nor
        // default, the group loses its delimited format and gets a warning.
        if (delimiter.output != 0) return analysis.Error(kOnlyDefaultDelimiter, type);
        DropDelimiter(tree, type);
        return analysis.Warning(kNoDelimiter, type);
    }
    if (IsTooLong(tree, delimiter.output, kMaxLength)) analysis.Error(kDefaultDelimiterTooLong, type);
    // A name is measured as stored, in bytes, because symbols in angle brackets do not stand for
    // characters there.
    if (delimiter.flags.IsName() && tree.Text(Pool::Syntax, delimiter.value).size() > kMaxLength) {
        analysis.Error(kNameTooLong, type);
    }
    const bool hasPlace =
        group.marks.Has(GroupMark::Prefix) || group.marks.Has(GroupMark::Infix) || group.marks.Has(GroupMark::Postfix);
    if (!record.IsCategory() && !hasPlace) analysis.Error(kNoPlace, type);
    // CheckObject comes first because it can bind the name or drop the delimiter.
    // CheckDelimitedParts then reads what is left in the same record.
    CheckObject(analysis, type, delimiter, kDelimiter);
    CheckDelimitedParts(analysis, type, group);
}

void CheckComment(Analysis& analysis, uint16_t type, GroupRecord& group) {
    Tree& tree = analysis.tree;
    const TypeRecord& record = tree.types[type];
    if (group.comment == 0) return;
    // A comment needs a group that is not of fixed format. Elsewhere it is cleared with a warning,
    // so there is no need to look at its type.
    if (!record.IsGroup() || record.format.Has(Format::Fixed)) {
        SetComment(tree, type, {});
        return analysis.Warning(kCommentOfNoGroup, type);
    }
    if (!record.marks.Has(TypeMark::CommentIsType)) {
        // Sets the same comment again, which gives SetComment the chance to find the type of that
        // name. The text is copied first, since the view points into the pool that the call may
        // change.
        SetComment(tree, type, std::string(tree.Text(Pool::Texts, group.comment)));
    }
    // Read after SetComment, which may have set the mark. From here on group.comment is a type id
    // if the mark is there, and a text id if not.
    const bool isType = record.marks.Has(TypeMark::CommentIsType);
    if (!isType || !IsInReach(tree, type, group.comment, Use::Comment)) analysis.Error(kWrongComment, type);
}

}  // namespace

// Runs the checks of one type, each only where the type has the record for it: CheckSeparator
// dereferences the number record without a test. CheckFrame looks for its own record, so it can be
// called for any type.
void CheckSyntax(Analysis& analysis, uint16_t type) {
    if (analysis.tree.NumberOf(type)) {
        CheckSeparator(analysis, type, true, kDecimal);
        CheckSeparator(analysis, type, false, kThousands);
    }
    if (GroupRecord* group = analysis.tree.GroupOf(type)) {
        CheckDelimiter(analysis, type, *group);
        CheckComment(analysis, type, *group);
    }
    CheckFrame(analysis, type);
}

}  // namespace weft::treestore
