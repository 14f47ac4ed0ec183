/*
 * Mends a tree in a fixed order of steps that all work on the one tree held by the analysis. The
 * uses of texts are counted before anything changes; then come the tables, the links between types
 * and the types that cannot be reached. References to what is gone are cleared after that, names
 * are linked anew to their bearers, and components are mended. Last, the counts from the start
 * serve to report texts that are unused or counted wrongly. A later step relies on the earlier
 * ones, so they cannot be swapped freely.
 */
#include "design/treestore/analysis/repair.h"

#include <algorithm>

#include "design/treestore/tree/component_rules.h"
#include "design/treestore/tree/names.h"
#include "design/treestore/tree/new_texts.h"
#include "design/treestore/tree/properties.h"
#include "design/treestore/tree/references.h"
#include "design/treestore/tree/stored_rule.h"
#include "design/treestore/tree/syntax_values.h"

namespace weft::treestore {

namespace {

// The numbers from 1200 on are tasks, counted up by RepairTree; those from 2100 on are findings.
// Some findings have no name here and stand as plain numbers at their calls or in kPoolMessages.
enum Message : uint32_t {
    kFirstTask = 1200,
    kNoName = 2100,
    kNoDescription = 2113,
    kNoComment = 2115,
    kUnusedName = 2117,
    kWrongName = 2118,
    kNameCount = 2119,
    kNamesRelinked = 2120,
    kNoValue = 2122,
    kNoValueDescribed = 2123,
    kNoValueDescription = 2126,
    kNoRule = 2129,
    kUnusedRuleWithNames = 2148,
    kNoLocation = 2167,
};

// ---- What types refer to

class ReferenceRepair {
  public:
    explicit ReferenceRepair(Analysis& analysis) : analysis_(analysis), tree_(analysis.tree) {}

    void Run(uint16_t type) {
        TypeRecord& record = tree_.types[type];
        if (!Has(Pool::TypeNames, record.name)) {
            // A type without a name cannot be named in the message, so the error goes to its
            // parent with the place among the siblings, counted from 1. The lost name itself stays
            // in the record.
            const std::vector<uint16_t> siblings = tree_.ChildrenOf(record.parent);
            const auto place = std::find(siblings.begin(), siblings.end(), type);
            analysis_.Error(kNoName, record.parent, place - siblings.begin() + 1);
        }
        RepairRestrictions(type);
        if (GroupRecord* group = tree_.GroupOf(type)) {
            // The number given is for a lost value, the next one for a lost output: 2103 and 2104
            // for the delimiter, 2105 and 2106 for the release, and so on in steps of two.
            if (!group->marks.Has(GroupMark::WhiteSpace)) RepairObject(type, group->delimiter, 2103);
            RepairComment(type, *group);
        }
        if (SyntaxRecord* syntax = tree_.SyntaxOf(type)) {
            RepairObject(type, syntax->release, 2105);
            RepairObject(type, syntax->initiator, 2107);
            RepairObject(type, syntax->terminator, 2109);
        }
        // The release is a type number only when HasReleaseType says so; otherwise it must not be
        // looked up among the types. A lost one is reset without a message.
        if (ItemRecord* item = tree_.ItemOf(type);
            item && HasReleaseType(record, *item) && !tree_.Type(item->release)) {
            item->SetRelease(0, false);
        }
        // Has to run before the visit below. That sets any lost id it meets to 0 in silence, and
        // RepairText takes 0 for no text at all, so the warning would be missing.
        RepairText(type, record.description, kNoDescription);
        RepairText(type, record.location, kNoLocation);
        // What is left has nothing to say when its text is gone.
        VisitTexts(tree_, type, [&](Pool pool, uint16_t& id) {
            if (pool != Pool::TypeNames && !Has(pool, id)) id = 0;
        });
        RepairRules(type);
    }

  private:
    bool Has(Pool pool, uint16_t id) const { return tree_.Texts(pool).Has(id); }

    void RepairText(uint16_t type, uint16_t& id, uint32_t message) {
        if (id == 0 || Has(Pool::Texts, id)) return;
        id = 0;
        analysis_.Warning(message, type);
    }

    void RepairRestrictions(uint16_t type) {
        std::vector<Restriction>* restrictions = tree_.RestrictionsOf(type);
        if (!restrictions) return;
        // A restriction whose value is lost is dropped, and its description, if still there, is
        // quoted in the warning. One that lost just its description stays with description 0. The
        // rest keep their order.
        std::vector<Restriction> kept;
        for (Restriction restriction : *restrictions) {
            const bool isDescribed = Has(Pool::RestrictionDescriptions, restriction.description);
            if (!Has(Pool::Restrictions, restriction.value)) {
                const std::string_view text = tree_.Text(Pool::RestrictionDescriptions, restriction.description);
                if (isDescribed) {
                    analysis_.Warning(kNoValueDescribed, type, text);
                } else {
                    analysis_.Warning(kNoValue, type);
                }
                continue;
            }
            if (restriction.description != 0 && !isDescribed) {
                restriction.description = 0;
                analysis_.Warning(kNoValueDescription, type);
            }
            kept.push_back(restriction);
        }
        *restrictions = std::move(kept);
    }

    /// The message behind the one given is that of the output.
    void RepairObject(uint16_t type, SyntaxObject& object, uint32_t message) {
        // An object that is neither a type nor a text is not looked up anywhere, so its value
        // stays as it is.
        const bool isLost = object.flags.IsType() ? !tree_.Type(object.value)
                                                  : object.flags.IsText() && !Has(Pool::Syntax, object.value);
        if (object.value != 0 && isLost) {
            object.value = 0;
            // The flags go back to literal together with the value, so that they no longer claim a
            // type or text that is gone.
            object.flags.SetLiteral();
            analysis_.Error(message, type);
        }
        // The output is judged apart from the value, so one object can lead to two errors.
        if (object.output != 0 && !Has(Pool::Syntax, object.output)) {
            object.output = 0;
            analysis_.Error(message + 1, type);
        }
    }

    void RepairComment(uint16_t type, GroupRecord& group) {
        Flags<TypeMark>& marks = tree_.types[type].marks;
        const bool isType = marks.Has(TypeMark::CommentIsType);
        const bool isKnown = isType ? tree_.Type(group.comment) != nullptr : Has(Pool::Texts, group.comment);
        if (isKnown || group.comment == 0) return;
        group.comment = 0;
        // The mark has to go with the number. If it stayed, HasEndlessComments would follow the 0
        // to the root as if that were the comment.
        marks.Clear(TypeMark::CommentIsType);
        analysis_.Warning(kNoComment, type);
    }

    void RepairRules(uint16_t type) {
        size_t position = 0;
        for (uint16_t number : tree_.ComponentsOf(type)) {
            // Counted before the test, so that components with nothing to mend still count for the
            // position in the message.
            ++position;
            uint16_t& rule = tree_.components[number].rule;
            if (rule == 0 || Has(Pool::Rules, rule)) continue;
            rule = 0;
            analysis_.Warning(kNoRule, type, position);
        }
    }

    Analysis& analysis_;
    Tree& tree_;
};

// ---- Names: each leads to the types that bear it

void RepairName(Analysis& analysis, uint16_t name, const std::vector<uint16_t>& bearers) {
    Tree& tree = analysis.tree;
    const std::string text(tree.Text(Pool::TypeNames, name));
    std::vector<uint16_t> linked = tree.TypesNamed(name);
    const auto isWrong = [&](uint16_t type) { return tree.types[type].name != name; };
    const bool hasWrong = std::any_of(linked.begin(), linked.end(), isWrong);
    if (hasWrong) analysis.Error(kWrongName, {}, text);
    // Types that bear another name are taken out before the comparison, so the second message is
    // about the remaining links alone.
    std::erase_if(linked, isWrong);
    // The bearers were gathered in ascending order; without sorting, a chain that merely runs the
    // other way would look wrong.
    std::sort(linked.begin(), linked.end());
    const bool areAllLinked = linked == bearers;
    if (!areAllLinked) analysis.Warning(kNamesRelinked, {}, text);
    if (!hasWrong && areAllLinked) return;
    // Links are type numbers plus 1, with 0 as the end. For the bearers 3 and 8, type 3 gets 0,
    // type 8 gets 4, and the name leads to 9: from there the way is 8, then 3.
    uint16_t next = 0;
    for (uint16_t type : bearers) {
        tree.types[type].nextSameName = next;
        next = type + 1;
    }
    tree.Texts(Pool::TypeNames).SetChain(name, next);
}

void RepairNames(Analysis& analysis, const TextUses& uses) {
    Tree& tree = analysis.tree;
    // One list for each possible 16-bit id, so a name id that is itself damaged still falls within
    // the vector.
    std::vector<std::vector<uint16_t>> bearers(size_t{UINT16_MAX} + 1);
    for (size_t i = 0; i < tree.types.Size(); ++i) {
        if (tree.Type(i)) bearers[tree.types[i].name].push_back(static_cast<uint16_t>(i));
    }
    size_t position = 0;
    for (uint16_t name : tree.Texts(Pool::TypeNames).Ids()) {
        ++position;
        const auto [stored, found] = uses.Of(Pool::TypeNames, name);
        const std::string_view text = tree.Text(Pool::TypeNames, name);
        if (found == 0) {
            analysis.Warning(kUnusedName, {}, text, position);
            continue;
        }
        if (stored != found) analysis.Warning(kNameCount, {}, stored, found, text);
        RepairName(analysis, name, bearers[name]);
    }
}

// ---- Texts that are counted wrongly, or that nothing uses

struct PoolMessages {
    Pool pool;
    uint32_t wrongCount, unused;
};
// Type names are left out, as RepairNames reports on them.
constexpr PoolMessages kPoolMessages[] = {{Pool::Restrictions, 2124, 2121},
                                          {Pool::RestrictionDescriptions, 2127, 2125},
                                          {Pool::Syntax, 2111, 2102},
                                          {Pool::Texts, 2114, 2112},
                                          {Pool::Rules, 2130, 2128}};

bool HasReferences(std::string_view rule) {
    return StoredRule::Read(rule).text.find(StoredRule::kReference) != std::string::npos;
}

/// What a person can read of it.
std::string ShownText(const Tree& tree, Pool pool, uint16_t id) {
    // A rule is shown through RuleText because its stored form holds marks in place of references;
    // other texts are shown as stored.
    std::string text = pool == Pool::Rules ? RuleText(tree, id) : std::string(tree.Text(pool, id));
    // The cast matters where char is signed: a byte such as 0xE4 would be negative there, less
    // than a space, and letters beyond ASCII would vanish.
    std::erase_if(text, [](char c) { return static_cast<uint8_t>(c) < ' '; });
    return text;
}

void ReportTexts(Analysis& analysis, const TextUses& uses) {
    const Tree& tree = analysis.tree;
    for (const PoolMessages& say : kPoolMessages) {
        size_t position = 0;
        for (uint16_t id : tree.Texts(say.pool).Ids()) {
            ++position;
            const auto [stored, found] = uses.Of(say.pool, id);
            if (found == stored || stored == 0) continue;  // one that the mending brought has no count
            const std::string text = ShownText(tree, say.pool, id);
            // Stored 2 and found 0 means unused; stored 3 and found 2 means a wrong count,
            // reported with both numbers.
            if (found == 0) {
                const bool hasNames = say.pool == Pool::Rules && HasReferences(tree.Text(say.pool, id));
                analysis.Warning(hasNames ? kUnusedRuleWithNames : say.unused, {}, text, position);
            } else {
                analysis.Warning(say.wrongCount, {}, stored, found, text);
            }
        }
    }
}

}  // namespace

void RepairTree(Analysis& analysis) {
    Tree& tree = analysis.tree;
    // Has to come before the first step and live until the last: it notes the counts as they were,
    // and keeps texts from going while references to them are cleared.
    const TextUses uses(tree);
    const size_t types = tree.types.Size();
    uint32_t task = kFirstTask;
    analysis.BeginTask(task++, types);
    RepairTables(analysis);
    analysis.BeginTask(task++, types);
    // Throws when a link between types leads elsewhere, and then none of the steps below run.
    RepairTypeLinks(analysis);
    analysis.BeginTask(task++, types);
    RepairUnusedTypes(analysis);
    analysis.BeginTask(task++, types);
    ReferenceRepair references(analysis);
    // The root is run by itself ahead of the walk, as RepairComponents does too. Unreachable types
    // are freed by now, so references to them are found lost here.
    references.Run(0);
    analysis.ForEachType([&](uint16_t type) { references.Run(type); });
    analysis.BeginTask(task++, tree.Texts(Pool::TypeNames).Size());
    RepairNames(analysis, uses);
    analysis.BeginTask(task++, types);
    RepairComponents(analysis);
    // The size is taken only now, since RepairComponents may have added records.
    analysis.BeginTask(task++, tree.components.Size());
    RepairUnusedComponents(analysis);
    analysis.BeginTask(task++, std::size(kPoolMessages));
    ReportTexts(analysis, uses);
}

}  // namespace weft::treestore
