// Whether a reader who goes through the data from left to right can always tell where a component ends and which one
// comes next.

#include <algorithm>
#include <set>
#include <unordered_map>

#include "design/ruleparse/ruleparse.h"
#include "design/treestore/analysis/checks.h"
#include "design/treestore/analysis/restriction_sets.h"
#include "design/treestore/analysis/syntax_text.h"
#include "design/treestore/tree/components.h"
#include "design/treestore/tree/item_properties.h"
#include "design/treestore/tree/names.h"
#include "design/treestore/tree/stored_rule.h"
#include "design/treestore/tree/type_links.h"
#include "formats/presentations.h"
#include "formats/rule_code.h"

namespace weft::treestore {

namespace {

// Checks group by group whether components that may stand at the same place can be told apart and
// whether their ends can be found, and reports what fails through the Analysis. CheckDistinction
// has the names checked first if the tree asks for it, then shares one Reader among the
// GroupChecks of a run. GroupCheck picks its tests by the kind of group and marks components in
// the tree; Reader answers recursive questions about types and keeps the answers. Those answers
// hold only while types, components and rules stay unchanged, so renaming comes before the Reader
// is made.
enum Message : uint32_t {
    kDistinctionTask = 1305,
    kNeedsMaximum = 3188,
    kNeedsFixedSize = 3189,
    kEndlessPart = 3193,
    kTerminatorIsDelimiter = 3194,
    kPartsEndLikeGroup = 3195,
    kSharesDelimiter = 3196,
    kNotTold = 3199,
    kSharesDelimiterUnbounded = 3200,
    kNotRepeatable = 3201,
    kWrongName = 3221,
    kNameCut = 3250,
};

// ---- What a record says by itself

bool IsFixed(const ComponentRecord& component) {
    // A maximum of 0 means no upper limit, so 0 to 0 is not a fixed number, while 3 to 3 is.
    return component.maximum != 0 && component.maximum == component.minimum;
}

// Compares the stored numbers and not the texts behind them. Two absent objects, both 0, are not
// the same, so two types without terminators do not count as ending alike.
bool IsSame(const SyntaxObject& a, const SyntaxObject& b) {
    return a.value != 0 && a.value == b.value && a.flags.IsVariable() == b.flags.IsVariable();
}

/// A number or a date that consists of digits, signs and separators, and of the texts in its properties.
bool IsOfDigits(const Tree& tree, uint16_t type) {
    constexpr uint16_t kDecimal = 1;  // of presentations: those before it are whole numbers
    // One of these elements anywhere in the format is enough to say no, as it can put letters into
    // the data.
    constexpr DateCode kOfLetters[] = {DateCode::MonthName,   DateCode::MonthShortName, DateCode::AmPm,
                                       DateCode::ZoneName,    DateCode::DayName,        DateCode::DayShortName,
                                       DateCode::EraNameYear, DateCode::EraInitialYear};
    const TypeRecord& record = tree.types[type];
    // Binary data can hold any byte, so nothing can be said about their characters.
    if (record.format.Has(Format::Binary)) return false;
    if (const NumberRecord* number = tree.NumberOf(type)) return number->present <= kDecimal;
    const ItemRecord* item = tree.ItemOf(type);
    if (!item || !record.item.Has(ItemMark::DateTime)) return false;
    // For a date or time `minimum` is not a length but the number of the format's text in the
    // pool.
    const std::string_view format = tree.Text(Pool::Syntax, item->minimum);
    DatePresentationReader reader({reinterpret_cast<const uint8_t*>(format.data()), format.size()});
    while (const std::optional<DateElement> element = reader.Next())
        if (std::ranges::find(kOfLetters, element->code) != std::end(kOfLetters)) return false;
    // A format that could not be read to its end gives no, as the unread rest might hold letters.
    return reader.Ok();
}

/// Whether one of the texts that the item may have beside its digits has the letter.
bool HasTextWith(const Tree& tree, uint16_t type, char letter) {
    // Looks for the letter anywhere in a text and not just at its start, which errs towards yes.
    const auto has = [&](std::initializer_list<uint16_t> texts) {
        return std::ranges::any_of(
            texts, [&](uint16_t text) { return tree.Text(Pool::Syntax, text).find(letter) != std::string_view::npos; });
    };
    if (const NumberRecord* number = tree.NumberOf(type))
        return has({number->signTexts, number->zero, number->none, number->pad});
    const ItemRecord* item = tree.ItemOf(type);
    // The caller has asked IsOfDigits first, so an item that comes here is a date or time, and
    // `minimum` is the number of its format text, whose literal letters count too. Without an item
    // record the answer is yes, the careful one.
    return !item || has({item->minimum, item->zero, item->none, item->pad});
}

/// Every date of this format has the same length.
bool IsFixedFormat(std::string_view format) {
    DatePresentationReader reader({reinterpret_cast<const uint8_t*>(format.data()), format.size()});
    while (const std::optional<DateElement> element = reader.Next()) {
        // Elements listed here can be written with more or fewer characters. Those that fall to
        // the default count as having one length, so a new code of varying length has to be added
        // to the list.
        switch (element->code) {
            case DateCode::MonthName:
            case DateCode::Month:
            case DateCode::Day:
            case DateCode::Hour12:
            case DateCode::Hour24:
            case DateCode::Minute:
            case DateCode::Second:
            case DateCode::ZoneName:
            case DateCode::DayName:
            case DateCode::Week:
            case DateCode::EraNameYear:
            case DateCode::ZoneShortColon:
            case DateCode::ZoneShort:
                return false;
            case DateCode::Fraction:
                // Three to three digits keep the length, one to three do not.
                if (element->minDigits != element->maxDigits) return false;
                break;
            default:
                break;
        }
        // An optional element may be left out, which changes the length even if the element itself
        // has just one.
        if (element->optional) return false;
    }
    return reader.Ok();
}

// Says whether the length follows from the properties alone: by binary format, by padding, or by
// equal limits. A maximum of 0 is no limit and so never makes a size fixed.
bool HasFixedSize(const Tree& tree, uint16_t type) {
    const auto areEqual = [](uint16_t minimum, uint16_t maximum) { return maximum != 0 && minimum == maximum; };
    const TypeRecord& record = tree.types[type];
    if (const NumberRecord* number = tree.NumberOf(type)) {
        return record.format.Has(Format::Binary) || PadLength(tree, *number) != 0 ||
               areEqual(number->minimum, number->maximum);
    }
    const ItemRecord* item = tree.ItemOf(type);
    if (!item) return false;
    if (PadLength(tree, *item) != 0) return true;
    // Has to come before the comparison of limits, because `minimum` is the number of a text here
    // and could equal `maximum` by chance.
    if (record.item.Has(ItemMark::DateTime)) return IsFixedFormat(tree.Text(Pool::Syntax, item->minimum));
    return areEqual(item->minimum, item->maximum) || areEqual(item->minChars, item->maxChars);
}

// ---- What types can be told from each other

/// Answers questions about types. Each answer is found once; a question that leads back to itself is answered by no.
class Reader {
  public:
    explicit Reader(const Tree& tree) : tree_(tree), restrictions_(tree) {}

    /// The end of the type's data can be found from the type alone.
    bool IsBounded(uint16_t type) {
        return Ask(Question::Bounded, type, 0, [&] { return FindBounded(type); });
    }

    // Needs the whole list, since the component before can settle the question. Otherwise both the
    // number of occurrences and the end of each one must be known: 2 to 2 of a bounded type will
    // do, 0 to 1 only if a rule looks at other data, and 0 to 5 only if the component's rule names
    // it.
    bool IsComponentBounded(const std::vector<uint16_t>& components, size_t index) {
        const ComponentRecord& component = Component(components[index]);
        // Asked before the test for text, so that text after a Sized component is bounded as well.
        if (index > 0 && Component(components[index - 1]).flags.Has(ComponentFlag::Sized)) return true;
        if (component.IsText()) return false;
        const bool isCounted = IsFixed(component) || (component.maximum == 1 && IsToldByOthers(component));
        return (isCounted && IsBounded(component.type)) || IsNamedByRule(component);
    }

    /// Data of the one cannot be taken for data of the other at the same place.
    bool CanTell(uint16_t a, uint16_t b, bool byInitiatorsOnly = false) {
        // Needs no stored answer and no recursion, so pairs with different initiators neither fill
        // the table nor use up depth.
        if (BeginDifferently(a, b)) return true;
        const Question question = byInitiatorsOnly ? Question::ToldByInitiators : Question::Told;
        // The smaller number goes first in the key, so that both orders of a pair share one
        // answer.
        return Ask(question, std::min(a, b), std::max(a, b), [&] { return FindTold(a, b, byInitiatorsOnly); });
    }

    /// The end of the type's data can be found when data of `next` follows.
    bool EndsBefore(uint16_t type, uint16_t next) { return IsBounded(type) || EndsBeforeUnbounded(type, next); }

    /// One occurrence of the type can follow another.
    bool IsRepeatable(uint16_t type) {
        const TypeRecord& record = tree_.types[type];
        if (IsBounded(type)) return true;
        // An unbounded item or delimited group gives no sign where the next occurrence starts.
        // Only the parts of an undelimited group can still show it.
        if (!record.IsGroup() || record.IsCategory() || record.IsDelimited()) return false;
        // What follows is the whole type and not the same partition, as the next occurrence may be
        // of another partition.
        return AllOf(PartitionsOf(type),
                     [&](uint16_t partition) { return IsBounded(partition) || DoPartsEndBefore(partition, type); });
    }

    /// The component exists where its rule says so.
    bool IsNamedByRule(const ComponentRecord& component) const {
        // Walks through the records of the stored rule until one refers to the component: a
        // DollarName, which counts without any number, a Type with the component's type number, or
        // a TypeName with that number in one of its steps. No rule, or one that cannot be opened,
        // gives no.
        if (component.rule == 0) return false;
        const StoredRule rule = StoredRule::Read(tree_.Text(Pool::Rules, component.rule));
        const std::optional<RuleBody> body = OpenRule(rule.code);
        if (!body) return false;
        RuleReader reader(body->code);
        while (auto record = reader.Next()) {
            if (record->Is(Opcode::DollarName)) return true;
            // The size is tested first, because the number is loaded from two bytes of the record.
            if (record->Is(Opcode::Type) && record->data.size() >= sizeof(uint16_t) &&
                LoadLe16(record->data.data()) == component.type) {
                return true;
            }
            if (!record->Is(Opcode::TypeName)) continue;
            const auto steps = ReadObjectSteps(record->data);
            if (steps && std::any_of(steps->begin(), steps->end(),
                                     [&](const ObjectStep& step) { return step.number == component.type; })) {
                return true;
            }
        }
        return false;
    }

    /// Other data, which come before the component, say whether it is there.
    bool IsToldByOthers(const ComponentRecord& component) const {
        // Rules that name the component itself are sorted out here, so any reference to a type
        // found below is one to other data. A rule without such a reference, for example one that
        // compares constants only, gives no.
        if (component.rule == 0 || IsNamedByRule(component)) return false;
        const StoredRule rule = StoredRule::Read(tree_.Text(Pool::Rules, component.rule));
        const std::optional<RuleBody> body = OpenRule(rule.code);
        if (!body) return false;
        RuleReader reader(body->code);
        while (auto record = reader.Next())
            if (record->Is(Opcode::Type) || record->Is(Opcode::TypeName)) return true;
        return false;
    }

  private:
    // The value becomes part of the key in Ask, so the strict and the looser comparison of one
    // pair are kept apart.
    enum class Question : uint8_t { Bounded, Told, ToldByInitiators, InitiatorsDiffer, EndsBefore };

    // Looks the answer up or finds it with `find`, which may itself ask further questions through
    // this method. Types can contain themselves, so this is also where endless recursion is
    // stopped.
    template <class Find>
    bool Ask(Question question, uint16_t a, uint16_t b, Find&& find) {
        // The question stands above two type numbers of 16 bits each: Told, which is 1, for types
        // 3 and 5 gives 0x100030005.
        const uint64_t key = static_cast<uint64_t>(question) << 32 | static_cast<uint64_t>(a) << 16 | b;
        if (const auto known = answers_.find(key); known != answers_.end()) return known->second;
        // Cleared only when no question is open. During a nested one the table holds the
        // provisional answers that stop recursion, and they must not be lost.
        if (depth_ == 0 && answers_.size() >= kManyAnswers) answers_.clear();
        // At either limit the answer is no, and it is not stored, so the same question can still
        // be answered properly from a lesser depth.
        if (depth_ == kMaxDepth || answers_.size() == kMaxAnswers) return false;
        // Stands in for the answer while it is being found: a nested question with the same key
        // finds this and gets no.
        answers_.emplace(key, false);
        ++depth_;
        const bool answer = find();
        --depth_;
        return answers_[key] = answer;
    }

    const ComponentRecord& Component(uint16_t number) const { return tree_.components[number]; }

    // Null both for a type without a syntax record and for one whose initiator is 0, so callers
    // need only one test.
    const SyntaxObject* InitiatorOf(uint16_t type) const {
        const SyntaxRecord* syntax = tree_.SyntaxOf(type);
        return syntax && syntax->initiator.value != 0 ? &syntax->initiator : nullptr;
    }
    bool HasTerminator(uint16_t type) const {
        const SyntaxRecord* syntax = tree_.SyntaxOf(type);
        return syntax && syntax->terminator.value != 0;
    }

    /// The partitions of a partitioned type, else the type.
    std::vector<uint16_t> PartitionsOf(uint16_t type) const {
        if (!tree_.types[type].IsPartitioned()) return {type};
        return tree_.ChildrenOf(type);
    }
    template <class Test>
    static bool AllOf(const std::vector<uint16_t>& types, Test&& test) {
        // Unlike std::all_of this is false for an empty list: a partitioned type without
        // partitions or a group without leading parts proves nothing.
        return !types.empty() && std::all_of(types.begin(), types.end(), test);
    }

    // The order matters: a partitioned type is judged by its partitions before its own terminator
    // is looked at, and a terminator settles the matter before item or group properties do.
    bool FindBounded(uint16_t type) {
        const TypeRecord& record = tree_.types[type];
        if (tree_.XmlOf(type)) return true;
        if (record.IsCategory()) return false;
        if (record.IsPartitioned()) {
            return AllOf(tree_.ChildrenOf(type), [&](uint16_t partition) { return IsBounded(partition); });
        }
        if (HasTerminator(type)) return true;
        if (record.IsItem()) {
            const std::vector<Restriction>* values = tree_.RestrictionsOf(type);
            // A list of allowed values is enough to find the end, even when the values differ in
            // length.
            return record.format.Has(Format::Binary) || (values && !values->empty()) || HasFixedSize(tree_, type);
        }
        if (record.format.Has(Format::Fixed)) return true;
        const GroupRecord* group = tree_.GroupOf(type);
        const std::vector<uint16_t> components = tree_.ComponentsOf(type);
        if (!group || components.empty()) return false;
        // Any of the alternatives may be the one present, so the end of every one must be known.
        if (group->marks.Has(GroupMark::Choice)) {
            for (size_t i = 0; i < components.size(); ++i) {
                if (!IsComponentBounded(components, i)) return false;
            }
            return true;
        }
        // When a delimiter also follows the last component, a fixed number of them shows the end,
        // even if the component's own type is unbounded.
        const bool endsWithDelimiter = record.IsDelimited() && group->marks.Has(GroupMark::Postfix);
        // Without that, the group ends where its last component ends, so the earlier ones are not
        // asked about here.
        return (endsWithDelimiter && IsFixed(Component(components.back()))) ||
               IsComponentBounded(components, components.size() - 1);
    }

    /// Settles most pairs of a group with thousands of components at once.
    bool BeginDifferently(uint16_t a, uint16_t b) const {
        const auto initiatorOf = [&](uint16_t type) {
            const TypeRecord& record = tree_.types[type];
            // Categories and partitioned types are left to the full search, which looks at their
            // partitions instead of at an initiator of their own.
            return record.IsCategory() || record.IsPartitioned() ? nullptr : InitiatorOf(type);
        };
        const SyntaxObject *first = initiatorOf(a), *second = initiatorOf(b);
        return first && second && !IsSame(*first, *second);
    }

    // Follows partitions and first components down until both sides have an initiator to compare.
    // A side where none can be found gives no.
    bool InitiatorsDiffer(uint16_t a, uint16_t b) {
        return Ask(Question::InitiatorsDiffer, std::min(a, b), std::max(a, b), [&] {
            for (const auto& [type, other] : {std::pair(a, b), std::pair(b, a)}) {
                if (!tree_.types[type].IsPartitioned()) continue;
                // Only the first partitioned side is opened here; if the other is partitioned too,
                // the nested question opens it.
                return AllOf(tree_.ChildrenOf(type),
                             [&, other = other](uint16_t partition) { return InitiatorsDiffer(partition, other); });
            }
            const SyntaxObject *first = InitiatorOf(a), *second = InitiatorOf(b);
            if (first && second) return !IsSame(*first, *second);
            for (const auto& [type, other] : {std::pair(a, b), std::pair(b, a)}) {
                const std::vector<uint16_t> components = tree_.ComponentsOf(type);
                if (InitiatorOf(type) || components.empty()) continue;
                const ComponentRecord& begin = Component(components.front());
                // A group without an initiator borrows that of its first component, but only if
                // that one must be there and must come first. With a first part beginning with
                // "A:" and a minimum of 1, the group differs from a type that begins with "B:";
                // with a minimum of 0 the data might begin with the second part.
                return !begin.IsText() && begin.minimum > 0 && !IsInAnyOrder(type) &&
                       InitiatorsDiffer(begin.type, other);
            }
            return false;
        });
    }

    // For these groups the first component in the list need not be the first in the data, so
    // nothing may be concluded from its position.
    bool IsInAnyOrder(uint16_t type) const {
        const GroupRecord* group = tree_.GroupOf(type);
        return group && (group->marks.Has(GroupMark::Choice) || group->marks.Has(GroupMark::Unordered));
    }

    /// The components with which the group's data can begin.
    std::vector<uint16_t> LeadingOf(uint16_t group) const {
        std::vector<uint16_t> leading;
        for (uint16_t number : tree_.ComponentsOf(group)) {
            leading.push_back(number);
            // Stops after the first component that has to be there or that its own rule names.
            // Minimums of 0, 0, 1, 1 give the first three. In any order all of them are leading.
            if (!IsInAnyOrder(group) && (Component(number).minimum > 0 || IsNamedByRule(Component(number)))) break;
        }
        return leading;
    }

    // Goes from cheap and certain signs to costly ones. Initiators and first characters come
    // first, then values of items, then lengths, and last the leading parts of two groups, each
    // against each.
    bool FindTold(uint16_t a, uint16_t b, bool byInitiatorsOnly) {
        if (tree_.XmlOf(a) || tree_.XmlOf(b)) return true;
        const TypeRecord &first = tree_.types[a], &second = tree_.types[b];
        // Comes after the test for XML, so a type with XML properties can be told even from
        // itself, and any other cannot.
        if (a == b || first.IsCategory() || second.IsCategory()) return false;
        if (first.IsPartitioned() || second.IsPartitioned()) {
            return AllOf(PartitionsOf(a), [&](uint16_t x) {
                // Goes back through CanTell, so each pair of partitions gets a stored answer of
                // its own.
                return AllOf(PartitionsOf(b), [&](uint16_t y) { return CanTell(x, y, byInitiatorsOnly); });
            });
        }
        if (InitiatorsDiffer(a, b) || CannotBeginLike(a, b) || CannotBeginLike(b, a)) return true;
        if (first.IsItem() && second.IsItem()) return AreItemsTold(a, b, byInitiatorsOnly);
        // What follows judges by content, which must not count when only initiators may decide.
        // Items were let through because AreItemsTold heeds the flag itself.
        if (byInitiatorsOnly) return false;
        if (first.IsItem()) return IsToldFromParts(a, b);
        if (second.IsItem()) return IsToldFromParts(b, a);
        if (HaveOtherLengths(a, b)) return true;
        const std::vector<uint16_t> parts = LeadingOf(a), others = LeadingOf(b);
        return AllOf(parts, [&](uint16_t x) {
            return AllOf(others, [&](uint16_t y) { return ArePartsTold(Component(x), Component(y)); });
        });
    }

    /// `other` has an initiator that begins with a letter, data of `type` with a number or a date of digits.
    bool CannotBeginLike(uint16_t type, uint16_t other) const {
        constexpr size_t kDeepest = 16;
        const SyntaxObject* const initiator = InitiatorOf(other);
        // The text of a variable initiator is not known here, so its first letter is not either.
        if (!initiator || initiator->flags.IsVariable()) return false;
        const std::string_view text = LocalText::Read(tree_.Text(Pool::Syntax, initiator->value)).text;
        const char letter = text.empty() ? '\0' : UpperAscii(text[0]);
        if (letter < 'A' || letter > 'Z') return false;
        // Goes down through first components to the item the data begin with. The limit ends it
        // for a group that begins with itself, and a type with an initiator leaves the loop with
        // no, as initiators are compared elsewhere.
        for (size_t depth = 0; depth < kDeepest && !InitiatorOf(type); ++depth) {
            const TypeRecord& record = tree_.types[type];
            if (record.IsPartitioned() || record.IsCategory() || tree_.XmlOf(type)) return false;
            // A whole number cannot be taken for an initiator "NAME", unless one of its own texts,
            // such as a "NONE" for a missing value, has an N.
            if (record.IsItem()) return IsOfDigits(tree_, type) && !HasTextWith(tree_, type, text[0]);
            const std::vector<uint16_t> components = tree_.ComponentsOf(type);
            if (components.empty() || IsInAnyOrder(type)) return false;
            const ComponentRecord& first = Component(components.front());
            if (first.IsText() || first.minimum == 0) return false;
            type = first.type;
        }
        return false;
    }

    struct Extent {
        size_t least = 0;  ///< bytes that the data have at least
        // With this `least` is the whole length, without it only a lower bound.
        bool isExact = false;
    };

    /// Of an item, or of a group of fixed format without its terminator.
    Extent ExtentOf(uint16_t type, size_t depth = 0) const {
        constexpr size_t kDeepest = 16, kMost = 1 << 20;
        const TypeRecord& record = tree_.types[type];
        if (record.IsItem()) {
            const auto sizeOf = [&](const auto& item, bool isExact) -> Extent {
                // A padded item is as long as its padding says: a minimum of 3 padded to 10 gives
                // exactly 10. Unpadded, the length is exact only if the caller says so.
                const size_t padded = PadLength(tree_, item);
                return {std::max<size_t>(padded, item.minimum), padded != 0 || isExact};
            };
            if (const NumberRecord* number = tree_.NumberOf(type)) return sizeOf(*number, false);  // its signs
            const ItemRecord* item = tree_.ItemOf(type);
            const bool isText = item && !record.item.Has(ItemMark::DateTime);
            // Dates and times give nothing, as their `minimum` is no length.
            return isText ? sizeOf(*item, item->minimum != 0 && item->minimum == item->maximum) : Extent{};
        }
        if (record.IsPartitioned() || !record.format.Has(Format::Fixed) || depth == kDeepest) return {};
        const SyntaxObject* const initiator = InitiatorOf(type);
        const bool isPlain = initiator && !initiator->flags.IsVariable();
        const std::string_view text = isPlain ? tree_.Text(Pool::Syntax, initiator->value) : std::string_view();
        // A variable initiator adds 0 to the length and makes it inexact, since its text can
        // change. Having no initiator is exact.
        Extent extent{isPlain ? SyntaxLength(ToUtf16(LocalText::Read(text).text)) : 0, !initiator || isPlain};
        for (const uint16_t number : tree_.ComponentsOf(type)) {
            const ComponentRecord& component = Component(number);
            const Extent part = component.IsText() ? Extent{} : ExtentOf(component.type, depth + 1);
            // Parts of 4 bytes three times and 2 bytes once give 14. The cap at each level keeps
            // the products of nested groups small; two extents that both reach it compare as
            // equal, so neither is taken for the shorter.
            extent.least = std::min(extent.least + part.least * component.maximum, kMost);
            // One part of unknown length makes the whole inexact, and a text component always
            // does.
            extent.isExact &= part.isExact;
        }
        return extent;
    }

    /// Records of fixed format that end in the same way, the one sooner than the other.
    bool HaveOtherLengths(uint16_t a, uint16_t b) const {
        const SyntaxRecord *first = tree_.SyntaxOf(a), *second = tree_.SyntaxOf(b);
        if (!first || !second || !IsSame(first->terminator, second->terminator)) return false;
        const Extent one = ExtentOf(a), other = ExtentOf(b);
        // Only a strictly shorter exact length tells them apart. If one has exactly 10 bytes and
        // the other at least 14, the terminator after byte 10 shows which it is; 10 against at
        // least 10 shows nothing.
        return (one.isExact && one.least < other.least) || (other.isExact && other.least < one.least);
    }

    // If just one item has an initiator, the allowed values of the other must not clash with it.
    // Two different initiators were settled in CanTell, so otherwise only the values are left to
    // compare.
    bool AreItemsTold(uint16_t a, uint16_t b, bool byInitiatorsOnly) {
        const SyntaxObject *first = InitiatorOf(a), *second = InitiatorOf(b);
        if (first && !second) return restrictions_.AreDisjoint(b, *first);
        if (second && !first) return restrictions_.AreDisjoint(a, *second);
        return !byInitiatorsOnly && restrictions_.AreDisjoint(a, b);
    }

    // If the group has an initiator, only that is set against the item's values. If not, each part
    // the group may begin with must differ from the item, or be named by its rule while the item
    // has a list of values.
    bool IsToldFromParts(uint16_t item, uint16_t group) {
        if (const SyntaxObject* const initiator = InitiatorOf(group))
            return !InitiatorOf(item) && restrictions_.AreDisjoint(item, *initiator);
        const std::vector<Restriction>* values = tree_.RestrictionsOf(item);
        const bool isOfValues = values && !values->empty();
        return AllOf(LeadingOf(group), [&](uint16_t number) {
            const ComponentRecord& part = Component(number);
            return !part.IsText() && ((isOfValues && IsNamedByRule(part)) || CanTell(item, part.type));
        });
    }

    /// Also when one is a group that begins with the other's type, and rules say which value there is.
    bool ArePartsTold(const ComponentRecord& a, const ComponentRecord& b, size_t depth = 0) {
        // Needed because this method calls itself directly and not through Ask, whose stored
        // answers would stop a circle.
        constexpr size_t kDeepest = 16;
        if (a.IsText() || b.IsText() || depth == kDeepest) return false;
        // The same type on both sides can only be told by its rules, so two equal rules, or none
        // on either side, give no.
        if (a.type == b.type) return a.rule != b.rule;
        if (CanTell(a.type, b.type)) return true;
        const bool isGroup = tree_.types[a.type].IsGroup();
        // Two items or two groups were fully compared by CanTell just above. Only an item against
        // a group leaves more to try.
        if (isGroup == tree_.types[b.type].IsGroup()) return false;
        const ComponentRecord &group = isGroup ? a : b, &item = isGroup ? b : a;
        return !InitiatorOf(group.type) && !tree_.types[group.type].IsPartitioned() &&
               AllOf(LeadingOf(group.type),
                     [&](uint16_t number) { return ArePartsTold(Component(number), item, depth + 1); });
    }

    bool EndsBeforeUnbounded(uint16_t type, uint16_t next) {
        // The order of the two is kept in the key, as the question is not the same the other way
        // round.
        return Ask(Question::EndsBefore, type, next, [&] { return FindEndBefore(type, next); });
    }

    bool FindEndBefore(uint16_t type, uint16_t next) {
        const TypeRecord& record = tree_.types[type];
        if (record.IsPartitioned()) {
            return AllOf(tree_.ChildrenOf(type), [&](uint16_t partition) { return EndsBefore(partition, next); });
        }
        // Asked before the parts of a group are looked at: a partitioned successor is compared as
        // a whole, partition by partition.
        if (tree_.types[next].IsPartitioned()) return CanTell(type, next);
        return record.IsItem() ? CanTell(type, next) : DoPartsEndBefore(type, next);
    }

    // Goes back from the last component to every one that may be the last in the data. If A must
    // occur once and B may be missing, `next` can follow either, so B is examined first and then
    // A.
    bool DoPartsEndBefore(uint16_t group, uint16_t next) {
        const std::vector<uint16_t> components = tree_.ComponentsOf(group);
        const bool inAnyOrder = IsInAnyOrder(group);
        for (size_t i = components.size(); i-- > 0;) {
            const ComponentRecord& component = Component(components[i]);
            if (IsComponentBounded(components, i)) {
                // In any order each component can be the last, so one good answer settles nothing
                // and the search goes on.
                if (inAnyOrder) continue;
                return true;
            }
            if (component.IsText() || !EndsBefore(component.type, next)) return false;
            if (inAnyOrder) continue;
            if (IsFixed(component)) return true;
            // When the number varies, the reader has to decide after each occurrence whether
            // another one or `next` comes, so their data must differ.
            if (!CanTell(component.type, next)) return false;
            // A component that must be there shields those before it from what follows the group.
            if (component.minimum > 0) return true;
        }
        // Reached when no component was enough to stop the search and none failed. An empty group
        // gives no.
        return !components.empty();
    }

    /// No tree that people make comes near these; in others some components are said not to be told apart.
    static constexpr size_t kMaxDepth = 250, kMaxAnswers = 2'000'000, kManyAnswers = kMaxAnswers / 2;

    const Tree& tree_;
    RestrictionSets restrictions_;
    // Counts the questions now open in Ask; only at 0 may the answers be cleared.
    size_t depth_ = 0;
    std::unordered_map<uint64_t, bool> answers_;
};

// ---- The components of one group

class GroupCheck {
  public:
    // The type must have a group record, because it is dereferenced here; CheckDistinction tests
    // that beforehand.
    GroupCheck(Analysis& analysis, Reader& reader, uint16_t group)
        : analysis_(analysis),
          tree_(analysis.tree),
          reader_(reader),
          group_(group),
          record_(tree_.types[group]),
          properties_(*tree_.GroupOf(group)),
          components_(tree_.ComponentsOf(group)) {}

    void Run() {
        for (size_t i = 0; i < components_.size(); ++i) {
            if (EndsList(i)) break;
            if (!At(i).IsText()) CheckComponent(i);
        }
        CheckEnd();
    }

  private:
    // Gives the tree's own record and not a copy, so that Mark changes what is stored.
    ComponentRecord& At(size_t index) { return tree_.components[components_[index]]; }
    /// What follows the identifier is the subtypes' own.
    bool EndsList(size_t index) { return At(index).flags.Has(ComponentFlag::Identifier) && record_.firstChild != 0; }

    // Choice and any order are tested first, because they decide which components can follow
    // whatever the format is.
    void CheckComponent(size_t index) {
        if (properties_.marks.Has(GroupMark::Choice)) return CheckChoice(index);
        if (properties_.marks.Has(GroupMark::Unordered)) return CheckUnordered(index);
        if (record_.format.Has(Format::Fixed)) return CheckFixed(index);
        if (!record_.IsDelimited()) return CheckImplicit(index);
        return properties_.marks.Has(GroupMark::PlaceHolder) ? CheckExplicit(index) : CheckDelimited(index);
    }

    void CheckChoice(size_t index) {
        // An alternative whose end is already known is neither compared nor marked.
        if (reader_.IsComponentBounded(components_, index)) return;
        TellFromFollowing(index);
        Mark(index);
    }

    // Two searches: whether the component can be told from the others, and, without delimiters,
    // whether its end can be found before any of them.
    void CheckUnordered(size_t index) {
        const size_t foundBefore = reported_.size();
        const uint16_t type = At(index).type;
        for (size_t other = 0; other < components_.size(); ++other) {
            if (other == index) continue;
            Expect(index, other, [&](uint16_t candidate) { return reader_.CanTell(type, candidate); });
            if (StopsSearch(other)) break;
        }
        if (record_.IsDelimited()) return Mark(index);
        // The number of reports before and after the first search shows whether this component
        // caused a new one; only without one is it marked.
        if (reported_.size() == foundBefore) Mark(index);
        if (reader_.IsBounded(type)) return;
        // Starts at the first component again, since in any order an earlier one in the list may
        // also come next.
        for (size_t other = 0; other < components_.size(); ++other) {
            if (other == index) continue;
            Expect(index, other, [&](uint16_t next) { return reader_.EndsBefore(type, next); });
        }
        CheckRepetition(index);
    }

    // Fixed formats have no separators, so each part needs a known number of occurrences and a
    // known size. Messages count components from 1.
    void CheckFixed(size_t index) {
        const ComponentRecord& component = At(index);
        const TypeRecord& type = tree_.types[component.type];
        const Subject subject(group_, component.type);
        if (component.maximum == 0) analysis_.Error(kNeedsMaximum, subject, index + 1);
        const bool isFixed = type.IsItem() ? HasFixedSize(tree_, component.type) : type.format.Has(Format::Fixed);
        if (!isFixed) analysis_.Error(kNeedsFixedSize, subject, index + 1);
    }

    void CheckImplicit(size_t index) {
        const ComponentRecord& component = At(index);
        const bool isBounded = reader_.IsBounded(component.type);
        if (!isBounded) {
            for (size_t next = index + 1; next < components_.size(); ++next) {
                Expect(index, next, [&](uint16_t type) { return reader_.EndsBefore(component.type, type); });
                // A required component ends the list of possible successors. If an optional and
                // then a required one follow, both are compared and nothing after them.
                if (At(next).minimum > 0) break;
            }
        }
        // The number is settled here, so neither a further occurrence nor a missing component has
        // to be recognised from the data.
        if (IsFixed(component) || reader_.IsNamedByRule(component)) return;
        if (!isBounded) CheckRepetition(index);
        // Only a component that may be missing can be confused with its successors at its own
        // place.
        if (component.minimum == 0) {
            TellFromFollowing(index);
            Mark(index);
        }
    }

    void CheckExplicit(size_t index) {
        const ComponentRecord& component = At(index);
        const TypeRecord& type = tree_.types[component.type];
        // Delimiters count off the positions, so an endless component is allowed only as the last
        // one: no later position could be counted.
        if (component.maximum == 0 && index + 1 < components_.size()) {
            analysis_.Error(kEndlessPart, {group_, component.type}, index + 1);
        }
        const SyntaxObject* terminator = CheckTerminator(component.type);
        const GroupRecord* inner = tree_.GroupOf(component.type);
        // A delimited group without place holders can leave out delimiters. If it uses those of
        // the outer group and has no terminator, a comma in "a,b,c" could belong to either.
        const bool isImplicit = type.IsDelimited() && inner && !inner->marks.Has(GroupMark::PlaceHolder);
        if (!terminator && isImplicit && IsSame(inner->delimiter, properties_.delimiter)) {
            const std::string name = ReversePathName(tree_, group_);
            analysis_.Warning(kSharesDelimiter, {group_, component.type}, index + 1, name, index + 1);
        }
    }

    void CheckDelimited(size_t index) {
        const ComponentRecord& component = At(index);
        CheckTerminator(component.type);
        const GroupRecord* inner = tree_.GroupOf(component.type);
        const bool sharesDelimiter =
            inner && tree_.types[component.type].IsDelimited() && IsSame(inner->delimiter, properties_.delimiter);
        // Sharing the delimiter does no harm if the end of the inner group can be found in another
        // way.
        if (sharesDelimiter && !reader_.IsBounded(component.type)) {
            analysis_.Warning(kSharesDelimiterUnbounded, {group_, component.type}, index + 1);
        }
        if (IsFixed(component) || reader_.IsNamedByRule(component)) return;
        TellFromFollowing(index);
        Mark(index);
    }

    /// Null when the type has none.
    const SyntaxObject* CheckTerminator(uint16_t type) {
        const SyntaxRecord* syntax = tree_.SyntaxOf(type);
        if (!syntax || syntax->terminator.value == 0) return nullptr;
        // Reads the group's delimiter, so it is called for delimited groups only. The terminator
        // is returned even after a warning, as callers need to know that there is one.
        if (CanBeMistaken(tree_, properties_.delimiter, syntax->terminator)) {
            analysis_.Warning(kTerminatorIsDelimiter, {group_, type});
        }
        return &syntax->terminator;
    }

    void CheckRepetition(size_t index) {
        const ComponentRecord& component = At(index);
        // A maximum of 0 is included, as it allows any number of occurrences.
        if (component.maximum != 1 && !reader_.IsRepeatable(component.type)) {
            analysis_.Warning(kNotRepeatable, {group_, component.type}, index + 1);
        }
    }

    // Asked after the comparison, so the component that stops the search has itself been compared.
    // Those behind it cannot stand directly at the place in question.
    bool StopsSearch(size_t index) { return At(index).flags.Has(ComponentFlag::Identifier) || At(index).minimum > 0; }

    void TellFromFollowing(size_t index) {
        if (reader_.IsToldByOthers(At(index))) return;
        const bool byInitiatorsOnly = At(index).distinguished.Has(Distinguished::ByInitiator);
        for (size_t next = index + 1; next < components_.size(); ++next) {
            Expect(index, next, [&](uint16_t type) { return reader_.CanTell(At(index).type, type, byInitiatorsOnly); });
            if (StopsSearch(next)) break;
        }
    }

    /// Other data say which of the two is there: Protocol = 6, Protocol = 17.
    bool AreToldByOthers(const ComponentRecord& a, const ComponentRecord& b) const {
        // Both rules have to look at other data and must differ; with the same rule both
        // components would be there together.
        return a.rule != b.rule && reader_.IsToldByOthers(a) && reader_.IsToldByOthers(b);
    }

    /// A pair of components is reported once.
    template <class Test>
    void Expect(size_t index, size_t other, Test&& test) {
        if (AreToldByOthers(At(index), At(other))) return;
        // The order is needed: the pair is entered only after the test has failed, so `reported_`
        // holds failures alone and CheckUnordered can count them.
        if (At(other).IsText() || test(At(other).type) || !reported_.insert({index, other}).second) return;
        analysis_.Warning(kNotTold, {group_, At(index).type}, ComponentName(tree_, group_, At(index)),
                          ComponentName(tree_, group_, At(other)));
    }

    void Mark(size_t index) { At(index).distinguished.Set(Distinguished::ByContent); }

    /// The group's terminator must not look like a delimiter inside its last components.
    void CheckEnd() {
        const SyntaxRecord* syntax = tree_.SyntaxOf(group_);
        const bool endsWithDelimiter = record_.IsDelimited() && properties_.marks.Has(GroupMark::Postfix);
        // Left out are groups where this question does not arise, such as one whose own delimiter
        // already closes the last component.
        if (!syntax || syntax->terminator.value == 0 || record_.IsPartitioned() || record_.format.Has(Format::Fixed) ||
            endsWithDelimiter) {
            return;
        }
        for (size_t i = components_.size(); i-- > 0;) {
            const ComponentRecord& component = At(i);
            if (component.IsText()) continue;
            const GroupRecord* inner = tree_.GroupOf(component.type);
            if (inner && tree_.types[component.type].IsDelimited() && IsSame(inner->delimiter, syntax->terminator)) {
                analysis_.Warning(kPartsEndLikeGroup, {group_, component.type}, i + 1);
            }
            // What comes before a bounded component cannot run on to the group's end, so the
            // search stops here, after this component has been tested too.
            if (reader_.IsComponentBounded(components_, i)) break;
        }
    }

    Analysis& analysis_;
    Tree& tree_;
    Reader& reader_;
    uint16_t group_;
    const TypeRecord& record_;
    const GroupRecord& properties_;
    std::vector<uint16_t> components_;
    // Keeps the two searches of CheckUnordered from reporting the same index and successor twice.
    std::set<std::pair<size_t, size_t>> reported_;
};

// ---- Names

/// False when a name is none that rules could use, or could not be cut.
bool CheckNames(Analysis& analysis) {
    constexpr size_t kMaxName = 128;
    Tree& tree = analysis.tree;
    bool areValid = true;
    for (size_t i = 0; i < tree.types.Size(); ++i) {
        if (!tree.Type(i)) continue;
        const uint16_t type = static_cast<uint16_t>(i);
        const std::u16string name = ToUtf16(tree.Name(type));
        const std::u16string_view cut = CutText(std::u16string_view(name), kMaxName);
        if (cut.size() < name.size()) {
            // Taken before the renaming, since the message has to show the name the user knows.
            const std::string oldName = ReversePathName(tree, type);
            // Ends the whole check at once. The result is false, so the tree goes on asking for a
            // name check.
            if (!RenameType(tree, type, ToUtf8(cut))) return false;
            analysis.Warning(kNameCut, type, oldName);
        }
        // The test needs a terminated string, while `cut` is a view that may end inside `name`,
        // hence the copy.
        if (IsTypeName(std::u16string(cut).c_str())) continue;
        analysis.Error(kWrongName, type);
        // Goes on to the next type, so that one run reports all the wrong names.
        areValid = false;
    }
    return areValid;
}

}  // namespace

void CheckDistinction(Analysis& analysis) {
    Tree& tree = analysis.tree;
    analysis.BeginTask(kDistinctionTask, tree.types.used);
    // The wish is withdrawn only after every name has passed; otherwise the next run checks them
    // again.
    if (tree.wantsNameCheck && CheckNames(analysis)) tree.wantsNameCheck = false;
    Reader reader(tree);
    analysis.ForEachType([&](uint16_t type) {
        // The test for a group record is what GroupCheck's constructor relies on.
        const bool isGroup = tree.types[type].IsGroup() && tree.GroupOf(type) && !tree.ComponentsOf(type).empty();
        if (isGroup && HasOwnData(tree, type)) GroupCheck(analysis, reader, type).Run();
    });
}

}  // namespace weft::treestore
