// Merging a type from another tree, with every type that it refers to. Types of the two trees belong together when
// their paths below the root are the same.

#include <algorithm>

#include "design/treestore/entries/copy_types.h"
#include "design/treestore/tree/references.h"

using namespace weft::treestore;

namespace {

// Works in two steps. Collect fills list_ with source types, each behind the ones it refers to as
// far as circles allow; Run then copies those that have no counterpart in the target. Record
// numbers of the two trees are unrelated, so types are matched by the names along their paths.
class Merger {
  public:
    Merger(Tree& target, const Tree& source)
        : target_(target), source_(source), isCollected_(source.types.Size()), isWhole_(source.types.Size()) {}

    // A type that the target has already is left as it is, and at most its children are merged
    // into it. The result is false only when a copy fails, not when CopyPath leaves a part out.
    bool Run(uint16_t type, bool withSubtypes) {
        const std::optional<uint16_t> present = FindCounterpart(type);
        if (!present) {
            CollectMissingAround(type);
            Collect(type, withSubtypes);
        } else if (withSubtypes) {
            for (uint16_t child : Children(type)) {
                // A category takes children of any class. Below an item or a group the class bits
                // must match, or the child is skipped with all that is below it.
                const bool fits =
                    target_.types[*present].IsCategory() || ClassBits(source_, child) == ClassBits(target_, *present);
                if (fits) Collect(child, true);
            }
        }
        // An index and a fresh size each time, because CopyPath can append to list_ and so
        // invalidate iterators.
        for (size_t i = 0; i < list_.size(); ++i) {  // grows on the way
            // Looked up again at this point: the path of an earlier entry may have brought the
            // type along.
            if (!FindCounterpart(list_[i]) && !CopyPath(list_[i])) return false;
        }
        return true;
    }

  private:
    struct Task {
        uint16_t type;
        bool withSubtypes;
        bool isListed;  ///< what the type refers to was collected: now the type itself
    };

    static uint8_t ClassBits(const Tree& tree, uint16_t type) { return tree.types[type].format.bits & kCategoryBits; }

    // The same name may occur under several parents, so the parent decides among all types of that
    // name. The root is skipped, as it is nobody's child even if its parent field reads 0.
    std::optional<uint16_t> FindChild(uint16_t parent, std::string_view name) const {
        for (uint16_t type : target_.TypesNamed(target_.Texts(Pool::TypeNames).Find(name))) {
            if (type != 0 && target_.types[type].parent == parent) return type;
        }
        return std::nullopt;
    }

    // ChainOf runs upwards, while the callers walk down from record 0, so the order is turned
    // round.
    std::vector<uint16_t> PathTo(uint16_t type) const {
        std::vector<uint16_t> path = source_.ChainOf(type);
        std::reverse(path.begin(), path.end());
        return path;
    }

    // For A/B/C it looks for A below the root, then B below that A, then C; the first one missing
    // ends the search with no result. An empty path gives record 0, so the roots belong together
    // whatever they are called.
    std::optional<uint16_t> FindCounterpart(uint16_t type) const {
        std::optional<uint16_t> found = uint16_t{0};
        for (uint16_t part : PathTo(type)) {
            found = FindChild(*found, source_.Name(part));
            if (!found) break;
        }
        return found;
    }

    /// In the order in which they give the same order again.
    std::vector<uint16_t> Children(uint16_t type) const {
        std::vector<uint16_t> children = source_.ChildrenOf(type);
        // Where each new child goes to the front, copying c, b, a gives a, b, c again.
        if (source_.types[type].order == kOrderAddFirst) std::reverse(children.begin(), children.end());
        return children;
    }

    // Collects the groups that the target lacks on the way to the type, ahead of the type itself
    // and without their other subtypes.
    void CollectMissingAround(uint16_t type) {
        for (uint16_t part : PathTo(type)) {
            if (part != type && source_.types[part].IsGroup() && !FindCounterpart(part)) Collect(part, false);
        }
    }

    // Goes depth first with a stack of its own. A new type is put back with isListed set, below
    // the types that it refers to, and enters list_ when those are done. isCollected_ is set on
    // the first visit, so types that refer to each other do not go round for ever.
    void Collect(uint16_t type, bool withSubtypes) {
        std::vector<Task> tasks = {{type, withSubtypes, false}};
        while (!tasks.empty()) {
            const Task task = tasks.back();
            tasks.pop_back();
            if (task.type == 0 || !source_.Type(task.type)) continue;
            std::vector<Task> next;
            if (task.isListed) list_.push_back(task.type);
            if (task.isListed || isCollected_[task.type]) {
                // Something else may have needed the type alone before.
                if (task.withSubtypes && !isWhole_[task.type]) {
                    // Each type has its children queued once. One that was first collected alone
                    // and is later wanted with its subtypes gets the children added here, without
                    // being listed again.
                    isWhole_[task.type] = true;
                    for (uint16_t child : Children(task.type)) next.push_back({child, true, false});
                }
            } else {
                isCollected_[task.type] = true;
                next = ReferredBy(task.type);
                next.push_back({task.type, task.withSubtypes, true});
            }
            // Pushed in reverse, so that the first is popped first: x, y and then the type itself
            // are handled in that order.
            tasks.insert(tasks.end(), next.rbegin(), next.rend());
        }
    }

    std::vector<Task> ReferredBy(uint16_t type) const {
        std::vector<Task> referred;
        // Referred types come with their subtypes unless the caller of this lambda says otherwise,
        // which only the components do.
        auto add = [&](uint16_t other, bool withSubtypes = true) { referred.push_back({other, withSubtypes, false}); };
        if (const SyntaxRecord* syntax = source_.SyntaxOf(type)) {
            for (const SyntaxObject* object : {&syntax->initiator, &syntax->terminator, &syntax->release}) {
                if (object->flags.IsType()) add(object->value);
            }
        }
        if (const GroupRecord* group = source_.GroupOf(type)) {
            if (group->delimiter.flags.IsType()) add(group->delimiter.value);
            if (source_.types[type].marks.Has(TypeMark::CommentIsType)) add(group->comment);
        }
        bool isBehindIdentifier = false;
        for (uint16_t number : source_.ComponentsOf(type)) {
            const ComponentRecord& component = source_.components[number];
            if (component.IsText() || !source_.Type(component.type)) continue;
            add(component.type, !StandsAlone(type, component.type, isBehindIdentifier));
            // Set after the component was added, so the one that carries the identifier still
            // counts as not behind it.
            isBehindIdentifier |= component.flags.Has(ComponentFlag::Identifier);
        }
        if (const NumberRecord* number = source_.NumberOf(type)) {
            for (const Separator* separator : {&number->thousands, &number->decimal}) {
                if (const uint16_t item = SeparatorType(source_, *separator)) add(item);
            }
        }
        return referred;
    }

    /// The component's type is merged without its subtypes.
    bool StandsAlone(uint16_t group, uint16_t component, bool isBehindIdentifier) const {
        // A category owner takes category components alone. An owner without partitions does so
        // only for partitioned categories. In a partitioned owner the identifier decides: up to
        // and including it, types without partitions stand alone, and behind it, categories do.
        const TypeRecord& owner = source_.types[group];
        const TypeRecord& type = source_.types[component];
        if (owner.IsCategory()) return type.IsCategory();
        if (!owner.IsPartitioned()) return type.IsCategory() && type.IsPartitioned();
        return isBehindIdentifier ? type.IsCategory() : !type.IsPartitioned();
    }

    /// Copies what is missing on the way to the type. A part that cannot stand below its parent there is left out.
    bool CopyPath(uint16_t type) {
        uint16_t current = 0;
        for (uint16_t part : PathTo(type)) {
            if (auto present = FindChild(current, source_.Name(part))) {
                current = *present;
                continue;
            }
            const TypeRecord& parent = target_.types[current];
            // Skipping a part leaves current where it was, so the next part is tried below the
            // same parent: if B does not fit in A/B/C, C may end up directly below A.
            if (!parent.IsCategory() && ClassBits(source_, part) != ClassBits(target_, current)) continue;
            const uint16_t copy = CopyOneType(target_, {current}, source_, part);
            if (copy == 0) return false;
            // The copy comes back as a handle, with 0 for failure: handle 8 is record 7.
            current = copy - 1;
            // A part copied on the way has references of its own. If it was not collected before,
            // they are appended to list_, which Run is still going through.
            Collect(part, false);
        }
        return true;
    }

    Tree& target_;
    const Tree& source_;
    // Indexed by record numbers of the source and sized once from it, so numbers of the target
    // must not be used here.
    std::vector<bool> isCollected_, isWhole_;
    std::vector<uint16_t> list_;
};

}  // namespace

extern "C" uint16_t MergeType(TypeTreeHandle handle, TypeTreeHandle sourceHandle, uint16_t source, uint8_t subtypes) {
    return WithTree(handle, Access::Write, [&](Tree& tree) -> uint16_t {
        const Tree* sourceTree = FindTypeDBState(sourceHandle, Access::Read);
        // Both numbers are handles here. The type is checked against the source tree before a
        // record number is made of it.
        if (!sourceTree || source == 0 || !sourceTree->Type(source - 1u)) return 0;
        try {
            return Merger(tree, *sourceTree).Run(source - 1, subtypes != 0);
        } catch (const std::bad_alloc&) {
            throw TreeFailure{Failure::MergeMemory};
        }
    });
}
