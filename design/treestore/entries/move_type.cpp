// Moving a type with all that is below it. The names of components are relative to their groups, so those that cross
// the border of what moves get longer or shorter.

#include "design/treestore/tree/names.h"
#include "design/treestore/tree/stored_rule.h"
#include "design/treestore/tree/type_links.h"

using namespace weft::treestore;

namespace {

/// Remembers which components and rules name a type relative to their group, and gives them their new lengths.
class RelativeLengths {
  public:
    // Must be built before the move, since Crosses and LevelsOf go by the places that the types
    // have at that moment. Update must run after it, to measure the new ones.
    RelativeLengths(Tree& tree, uint16_t moved) : tree_(tree), moved_(moved) {
        for (size_t i = 0; i < tree.types.Size(); ++i) {
            const uint16_t group = static_cast<uint16_t>(i);
            if (!tree.Type(i)) continue;
            for (uint16_t number : tree.ComponentsOf(group)) Remember(group, number);
        }
    }

    void Update() {
        for (const Component& component : components_) {
            tree_.components[component.number].level = LevelsOf(component.group, component.type);
        }
        for (const RuleName& name : ruleNames_) {
            // A reference, because SetText may store another id in the component. The rule is also
            // read anew for each name, so that a second name in the same rule builds on the first
            // change.
            uint16_t& id = tree_.components[name.component].rule;
            StoredRule rule = StoredRule::Read(tree_.Text(Pool::Rules, id));
            // References have a fixed size, so replacing one does not shift the positions
            // remembered for others in the same rule.
            rule.text.replace(name.at, StoredRule::kReferenceSize,
                              StoredRule::Reference(name.type, LevelsOf(name.group, name.type)));
            tree_.SetText(Pool::Rules, id, rule.Pack());
        }
    }

  private:
    struct Component {
        uint16_t group, number, type;
    };
    struct RuleName {
        uint16_t group, component, type;
        size_t at;
    };

    uint8_t LevelsOf(uint16_t group, uint16_t type) const {
        // Levels are kept in one byte: a distance of 256 stays at 255 instead of wrapping to 0.
        return static_cast<uint8_t>(std::min<size_t>(RelativeLevels(tree_, group, type), UINT8_MAX));
    }
    bool Crosses(uint16_t group, uint16_t type) const {
        // True when exactly one of the two lies inside what moves. If both move or both stay,
        // their relative path keeps its length and nothing has to be remembered.
        return tree_.IsInside(group, moved_) != tree_.IsInside(type, moved_);
    }

    void Remember(uint16_t group, uint16_t number) {
        const ComponentRecord& component = tree_.components[number];
        if (!component.IsText() && Crosses(group, component.type)) {
            components_.push_back({group, number, component.type});
        }
        if (component.rule == 0) return;
        const StoredRule rule = StoredRule::Read(tree_.Text(Pool::Rules, component.rule));
        for (size_t at = 0; at < rule.text.size();) {
            // PieceAt moves the position on to the next piece, so the start is saved for Update.
            const size_t begin = at;
            const StoredRule::Piece piece = rule.PieceAt(at);
            // Only a name stored with exactly the length of its relative form counts. One with
            // another number of levels is not rewritten.
            const bool isRelative = piece.levels > 0 && piece.levels == LevelsOf(group, piece.type);
            if (isRelative && Crosses(group, piece.type)) ruleNames_.push_back({group, number, piece.type, begin});
        }
    }

    Tree& tree_;
    uint16_t moved_;
    std::vector<Component> components_;
    std::vector<RuleName> ruleNames_;
};

}  // namespace

extern "C" uint16_t MoveType(TypeTreeHandle handle, uint16_t destination, uint16_t moved, int into, int before) {
    return WithType(handle, Access::Write, moved, [&](Tree& tree, uint16_t index) -> uint16_t {
        // Set in advance, so that each early return reports it; it is cleared only when the type
        // has moved.
        tree.lastError = kTreeErrorArgument;
        if (destination == 0 || !tree.Type(destination - 1u)) return 0;
        const Destination place{static_cast<uint16_t>(destination - 1), into != 0, before != 0};
        RelativeLengths lengths(tree, index);
        // The full name picks the function that does the moving, not this entry of the same name.
        if (!weft::treestore::MoveType(tree, index, place)) return 0;
        lengths.Update();
        tree.lastError = kTreeErrorNone;
        tree.MarkEdited();
        return index;
    });
}
