/*
 * Takes a type and its whole subtree out of the tree. RemoveTypes lists the doomed types, lets
 * ReferenceReplacer turn references to them into names, and only then removes them one by one,
 * children before parents. The order matters because names are built from the types' own names and
 * their place in the hierarchy, which removal destroys. RemoveType undoes the name chain and the
 * sibling links before it gives the record back.
 */
#include "design/treestore/tree/removal.h"

#include <algorithm>

#include "design/treestore/tree/properties.h"
#include "design/treestore/tree/references.h"
#include "design/treestore/tree/stored_rule.h"
#include "formats/rule_code.h"

namespace weft::treestore {

namespace {

/// Puts names in place of the references to types that are about to go, while they still have their names.
class ReferenceReplacer {
  public:
    ReferenceReplacer(Tree& tree, const std::vector<uint16_t>& doomed) : tree_(tree), isDoomed_(tree.types.Size()) {
        for (uint16_t type : doomed) isDoomed_[type] = true;
    }

    void Run() {
        for (ComponentRecord& component : tree_.components.records) {
            if (component.InUse()) Replace(component);
        }
        // Doomed types are left out, as their property records go with them.
        for (size_t i = 0; i < tree_.types.Size(); ++i) {
            if (tree_.Type(i) && !isDoomed_[i]) ReplaceProperties(static_cast<uint16_t>(i));
        }
    }

  private:
    bool IsDoomed(uint16_t type) const { return type < isDoomed_.size() && isDoomed_[type]; }

    void Replace(ComponentRecord& component) {
        if (!component.IsText() && IsDoomed(component.type)) {
            // A level of 0 still yields one name, the type's own.
            const std::string name = EnclosingNames(tree_, component.type, std::max<size_t>(component.level, 1));
            component.type = tree_.AddText(Pool::Texts, name);
            component.flags.Set(ComponentFlag::ByText);
        }
        if (component.rule == 0) return;
        StoredRule rule = StoredRule::Read(tree_.Text(Pool::Rules, component.rule));
        if (Replace(rule)) tree_.SetText(Pool::Rules, component.rule, rule.Pack());
    }

    /// Names come into the text. The code can no longer run; it keeps the types that are left, so that they are found
    /// when the rule is parsed again.
    bool Replace(StoredRule& rule) {
        bool replaced = false;
        std::string text;
        // PieceAt moves the position past the piece, so begin to at is the piece's source text,
        // copied as it is unless its type goes.
        for (size_t at = 0; at < rule.text.size();) {
            const size_t begin = at;
            const StoredRule::Piece piece = rule.PieceAt(at);
            const bool goes = piece.levels > 0 && IsDoomed(piece.type);
            text += goes ? EnclosingNames(tree_, piece.type, piece.levels) : rule.text.substr(begin, at - begin);
            replaced |= goes;
        }
        std::vector<ObjectStep> left;
        const std::optional<RuleBody> body = OpenRule(rule.code);
        RuleReader reader(body ? body->code : ByteView());
        while (auto record = reader.Next()) {
            if (!record->Is(Opcode::TypeName)) continue;
            for (const ObjectStep& step : ReadObjectSteps(record->data).value_or(std::vector<ObjectStep>())) {
                if (!IsDoomed(step.number)) left.push_back(step);
                // A doomed type found only in the code also counts, even if no piece of the text
                // changed.
                replaced |= IsDoomed(step.number);
            }
        }
        // A rule without doomed types keeps its code untouched and can still run.
        if (!replaced) return false;
        rule.text = std::move(text);
        RuleWriter code;
        if (!left.empty()) code.AddObject(left);
        rule.code = code.Take().value_or(std::vector<uint8_t>());
        return true;
    }

    void ReplaceProperties(uint16_t type) {
        if (SyntaxRecord* syntax = tree_.SyntaxOf(type)) {
            for (SyntaxObject* object : {&syntax->initiator, &syntax->terminator, &syntax->release}) {
                Replace(type, *object);
            }
        }
        if (GroupRecord* group = tree_.GroupOf(type)) {
            Replace(type, group->delimiter);
            Flags<TypeMark>& marks = tree_.types[type].marks;
            if (marks.Has(TypeMark::CommentIsType) && IsDoomed(group->comment)) {
                // The mark decides whether the comment is a type or a text id, so both change
                // together.
                group->comment = tree_.AddText(Pool::Texts, RelativeName(tree_, type, group->comment));
                marks.Clear(TypeMark::CommentIsType);
            }
        }
        if (ItemRecord* item = tree_.ItemOf(type)) {
            if (HasReleaseType(tree_.types[type], *item) && IsDoomed(item->release)) {
                // No name is kept here. SetRelease carries over what RequiresNone told: with
                // NoneRequired and NoneDiffers both set it was false, and both flags end up clear.
                item->SetRelease(0, false);
            }
        }
        if (NumberRecord* number = tree_.NumberOf(type)) {
            Replace(type, number->thousands);
            Replace(type, number->decimal);
        }
    }

    void Replace(uint16_t type, SyntaxObject& object) {
        if (!object.flags.IsType() || object.value == 0 || !IsDoomed(object.value)) return;
        object.value = tree_.AddText(Pool::Syntax, RelativeName(tree_, type, object.value));
        // NotFind and IgnoreCase survive: flags 0x09 become 0x39. From now on the value counts as
        // a text id.
        object.flags.SetName();
    }

    void Replace(uint16_t type, Separator& separator) {
        const uint16_t item = SeparatorType(tree_, separator);
        if (item == 0 || !IsDoomed(item)) return;
        const std::string_view rest = tree_.Text(Pool::Syntax, separator.value).substr(sizeof(uint16_t));
        // The two handle bytes give way to the name and a zero, with the rest behind.
        // SeparatorType gave a type, so the text has at least those two bytes.
        std::string named = RelativeName(tree_, type, item) + '\0';
        named += rest;
        tree_.SetText(Pool::Syntax, separator.value, named);
        // Item stays set; both flags together mean a name.
        separator.flags.Set(SeparatorFlag::Text);
    }

    Tree& tree_;
    std::vector<bool> isDoomed_;
};

/// The type and all below it, each before its parent.
std::vector<uint16_t> LeavesFirst(const Tree& tree, uint16_t topmost) {
    std::vector<uint16_t> types = {topmost};
    // The list grows while it is walked: if 3 has children 4 and 7, and 4 has child 9, it becomes
    // 3, 4, 7, 9 and is reversed to 9, 7, 4, 3. The size limit ends the walk if the links form a
    // circle.
    for (size_t i = 0; i < types.size() && types.size() < tree.types.Size(); ++i) {
        for (uint16_t child : tree.ChildrenOf(types[i])) types.push_back(child);
    }
    std::reverse(types.begin(), types.end());
    return types;
}

}  // namespace

void RemoveTypes(Tree& tree, uint16_t topmost) {
    const std::vector<uint16_t> types = LeavesFirst(tree, topmost);
    ReferenceReplacer(tree, types).Run();
    for (uint16_t type : types) {
        if (tree.Type(type)) RemoveType(tree, type);
    }
}

void RemoveName(Tree& tree, uint16_t type) {
    TypeRecord& record = tree.types[type];
    RecordPool& names = tree.Texts(Pool::TypeNames);
    const uint16_t handle = type + 1;
    // Types of one name form a chain of 1-based handles that starts at the name's text. With types
    // 2, 5 and 8 chained as 3, 6, 9, removing 5 makes type 2 lead to 9; removing 2 makes the text
    // lead to 6.
    if (names.Chain(record.name) == handle) {
        names.SetChain(record.name, record.nextSameName);
    } else {
        for (uint16_t other : tree.TypesNamed(record.name)) {
            if (tree.types[other].nextSameName == handle) tree.types[other].nextSameName = record.nextSameName;
        }
    }
    record.nextSameName = 0;
    // Comes last, since the chain is reached through the name's id.
    tree.ClearText(Pool::TypeNames, record.name);
}

void UnlinkFromSiblings(Tree& tree, uint16_t type) {
    TypeRecord& record = tree.types[type];
    TypeRecord& parent = tree.types[tree.ParentOf(type)];
    // Picks the link that leads to this type from the front: the previous sibling's, or the
    // parent's firstChild when there is none. For an only child both parent links end up 0.
    uint16_t& before =
        tree.Type(record.previous) && record.previous ? tree.types[record.previous].next : parent.firstChild;
    uint16_t& behind = tree.Type(record.next) && record.next ? tree.types[record.next].previous : parent.lastChild;
    before = record.next;
    behind = record.previous;
    record.previous = record.next = 0;
    // Keeps a count of 0 from wrapping round to 65535.
    if (parent.childCount > 0) --parent.childCount;
}

void RemoveType(Tree& tree, uint16_t type) {
    RemoveName(tree, type);
    UnlinkFromSiblings(tree, type);
    FreeItemRecord(tree, type);
    FreeGroupRecord(tree, type);
    FreeSyntaxRecord(tree, type);
    FreeXmlRecord(tree, type);
    tree.ClearText(Pool::Texts, tree.types[type].description);
    tree.ClearText(Pool::Texts, tree.types[type].location);
    // The steps above still read the record, so it goes back to the table after them.
    tree.types.PutBack(type);
    tree.MarkEdited();
}

}  // namespace weft::treestore
