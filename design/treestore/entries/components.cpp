// The exported entries for components of groups.

#include "design/treestore/tree/components.h"

#include <algorithm>

#include "design/treestore/schemas/kept_trees.h"
#include "design/treestore/tree/caller_texts.h"
#include "design/treestore/tree/component_paths.h"
#include "design/treestore/tree/component_rules.h"
#include "design/treestore/tree/properties.h"

using namespace weft;
using namespace weft::treestore;

namespace {

/// Buffers for names in the narrow form, where a caller leaves their size at 0.
constexpr int32_t kUntoldNameSize = 2048;

/// `size` gives the buffer in bytes; of a text that is cut it becomes the bytes needed, negated.
template <class Char>
void GiveComponentText(Char*& buffer, int32_t& size, std::string_view text) {
    // A null buffer asks for one to be provided. The size the caller wrote is then replaced by
    // that of the new block, so the steps below treat both kinds of buffer alike.
    if (!buffer) {
        ProvideBuffer(buffer, text);
        if (buffer) size = static_cast<int32_t>(BlockSize(buffer));
    }
    // With a size of 0 or less nothing is written and the size stays as it was.
    if (!buffer || size <= 0) return;
    const std::basic_string<Char> own = ToCaller<Char>(text);
    // Sizes in the records are bytes, while CopyText counts characters: 20 bytes hold 10
    // characters of the wide form.
    const size_t capacity = static_cast<size_t>(size) / sizeof(Char);
    CopyText(buffer, capacity, own);
    // A text as long as the capacity counts as cut, since its closing zero needs a place too. Ten
    // wide characters in 20 bytes set the size to -22; a text that fits leaves it alone.
    if (own.size() >= capacity) size = -static_cast<int32_t>((own.size() + 1) * sizeof(Char));
}

/// The settings, but for what a new component is.
template <class Char>
ComponentSettings SettingsOf(const Tree& tree, const Component<Char>& record) {
    ComponentSettings settings;
    settings.minimum = record.lMin;
    settings.maximum = record.lMax;
    // Handles are indexes plus one, so 0 means no type and 1 is the root at index 0. Both leave
    // the type unset, as does a handle the tree does not know; Set then keeps the type the
    // component had.
    if (record.hType > 1 && tree.Type(record.hType - 1u)) settings.type = record.hType - 1;  // the root is in no group
    settings.name = FromCaller(TextView(record.lpszComponent));
    settings.pathName = FromCaller(TextView(record.lpszPathName));
    settings.rule = FromCaller(TextView(record.lpszRule));
    settings.isIdentifier = record.bIDFlag;
    settings.recovers = record.bRecover;
    settings.isSized = record.bSized;
    settings.includesSelf = record.bIncludeSelf;
    return settings;
}

/// Runs `work` on a component that is there.
template <class Work>
int WithComponent(TypeTreeHandle handle, Access access, uint16_t group, uint16_t position, Work&& work) {
    // The position counts from 0 within the group, while the number handed to `work` is the
    // component's index in the components of the whole tree. A position past the end gives 0 and
    // `work` does not run.
    return WithType(handle, access, group, [&](Tree& tree, uint16_t index) {
        const std::vector<uint16_t> components = tree.ComponentsOf(index);
        return position < components.size() ? work(tree, index, components[position]) : 0;
    });
}

/// A group may stand inside itself only when its end can be seen in the data.
bool MayHoldItself(const Tree& tree, uint16_t group) {
    const SyntaxRecord* syntax = tree.SyntaxOf(group);
    return syntax && syntax->terminator.value != 0 && syntax->release.value != 0;
}

/// `common` is what the group and the candidate share.
bool IsLegal(const Tree& tree, uint16_t group, uint16_t candidate, uint16_t common, const NameIds& names) {
    // The search starts at the parent of the group. A candidate is legal at once if it shares that
    // parent with the group, or if something below the parent stands for it.
    const uint16_t parent = tree.ParentOf(group);
    if (common == parent || FindStandingFor(tree, parent, candidate, names) != 0) return true;
    // A parent with components of its own ends the search here, because the lookup in it has just
    // failed.
    if (tree.types[parent].HasComponents()) return false;
    // Going outwards, whichever comes first decides: the common ancestor makes the candidate
    // legal, while a type with components before it makes the answer depend on whether something
    // in that type stands for the candidate.
    for (uint16_t around : tree.ChainOf(parent)) {
        if (around == common) return true;
        if (tree.types[around].HasComponents()) return FindStandingFor(tree, around, candidate, names) != 0;
    }
    // If the walk met neither, a common ancestor is accepted only when it is the root, index 0.
    return common == 0;
}

// This has to run before the sizes are read, because GiveComponentText leaves a buffer of size 0
// untouched. Null buffers are passed over, since their size is set when a buffer is provided.
void GiveUntoldSizes(StructComponent& record) {
    if (record.lpszComponent && record.nMaxComponent == 0) record.nMaxComponent = kUntoldNameSize;
    if (record.lpszPathName && record.nMaxPathName == 0) record.nMaxPathName = kUntoldNameSize;
}

template <class Char>
int Get(TypeTreeHandle handle, uint16_t group, uint16_t position, Component<Char>* record) {
    if (!record) return 0;
    return WithComponent(handle, Access::Read, group, position, [&](Tree& tree, uint16_t index, uint16_t number) {
        const ComponentRecord& component = tree.components[number];
        const std::string name = ComponentName(tree, index, component);
        GiveComponentText(record->lpszComponent, record->nMaxComponent, name);
        // A caller's buffer counts as a wish for the path if it has a size. Without a buffer, the
        // narrow form still gets the path and the wide form does not.
        const bool wantsPath = record->lpszPathName ? record->nMaxPathName > 0 : !kIsWide<Char>;
        const bool isAmbiguous =
            wantsPath && !component.IsText() && ClassifyPath(tree, index, name).fit == PathFit::Several;
        // The path is given only where the component's name alone fits several types. In the other
        // cases the text is empty, so an empty path tells the caller that the name is enough.
        GiveComponentText(record->lpszPathName, record->nMaxPathName,
                          isAmbiguous ? ReversePathName(tree, component.type) : std::string());
        GiveComponentText(record->lpszRule, record->nMaxRule, RuleText(tree, component.rule));
        record->lMin = component.minimum;
        record->lMax = component.maximum;
        // This is the reverse of what SettingsOf reads: the type at index 4 is given as handle 5,
        // and a component that is mere text has no type and gives 0.
        record->hType = component.IsText() ? 0 : component.type + 1;
        record->bIDFlag = component.flags.Has(ComponentFlag::Identifier);
        record->bRecover = component.flags.Has(ComponentFlag::Recover);
        record->bSized = component.flags.Has(ComponentFlag::Sized);
        record->bIncludeSelf = component.flags.Has(ComponentFlag::IncludeSelf);
        record->bInitDistinguish = component.distinguished.Has(Distinguished::ByInitiator);
        record->bContDistinguish = component.distinguished.Has(Distinguished::ByContent);
        return 1;
    });
}

// Changes a component in place, from a record laid out like the one Get fills. Limits, flags and
// rule are all replaced, so a caller who wants to change one of them should read the record first
// and hand back the rest.
template <class Char>
int Set(TypeTreeHandle handle, uint16_t group, uint16_t position, const Component<Char>* record) {
    if (!record) return 0;
    return WithComponent(handle, Access::Write, group, position, [&](Tree& tree, uint16_t index, uint16_t number) {
        const ComponentSettings settings = SettingsOf(tree, *record);
        ComponentRecord& component = tree.components[number];
        // A group cannot be made its own component this way. The test comes before the first
        // change, so a refused call leaves the component as it was. An unset type passes, as it
        // equals no index.
        if (settings.type == index) return 0;
        if (settings.type) SetComponentType(tree, index, component, *settings.type);
        component.minimum = settings.minimum;
        component.maximum = settings.maximum;
        // What was found about telling this component apart belonged to its former type and
        // limits, so it is cleared and Get reports both marks as false until they are set again.
        component.distinguished = {};
        SetComponentFlags(tree, index, component, settings);
        // The rule is set by the position in the group, unlike the steps above, which work on the
        // record itself.
        SetComponentRule(tree, index, position, settings.rule);
        tree.MarkEdited();
        return 1;
    });
}

template <class Char>
int Add(TypeTreeHandle handle, uint16_t group, const Component<Char>* record, int resolve) {
    if (!record) return 0;
    return WithType(handle, Access::Write, group, [&](Tree& tree, uint16_t index) -> int {
        // The arguments select the AddComponent that works on a tree, not the exported one of the
        // same name, which takes a handle and leads back here.
        return AddComponent(tree, index, SettingsOf(tree, *record), resolve != 0);
    });
}

template <class Char>
int Insert(TypeTreeHandle handle, uint16_t group, uint16_t position, const Component<Char>* record) {
    if (!record) return 0;
    return WithType(handle, Access::Write, group, [&](Tree& tree, uint16_t index) {
        // The count is taken before the new component joins the list, so a position equal to it
        // means the end: in a group of three, 3 is accepted and 4 is refused before anything is
        // added.
        const size_t count = tree.ComponentsOf(index).size();
        if (position > count) return 0;
        if (!AddComponent(tree, index, SettingsOf(tree, *record), true)) return 0;
        std::vector<uint16_t>& components = tree.GroupOf(index)->components;
        if (position < count) std::swap(components[position], components.back());
        return 1;
    });
}

}  // namespace

extern "C" {

uint16_t GetComponentCount(TypeTreeHandle handle, uint16_t group) {
    if (IsXmlTypeTree(handle)) return __GetComponentCount(handle, group);
    return WithType(handle, Access::Read, group,
                    [](Tree& tree, uint16_t index) { return static_cast<uint16_t>(tree.ComponentsOf(index).size()); });
}

int GetComponentEx(TypeTreeHandle handle, uint16_t group, uint16_t position, StructComponentEx* record) {
    if (IsXmlTypeTree(handle)) return __GetComponentEx(handle, group, position, record);
    return Get(handle, group, position, record);
}
int GetComponent(TypeTreeHandle handle, uint16_t group, uint16_t position, StructComponent* record) {
    // The sizes are filled in ahead of the branch, so trees of either kind see the same record.
    if (record) GiveUntoldSizes(*record);
    if (IsXmlTypeTree(handle)) return GetKept(handle, group, record, position);
    return Get(handle, group, position, record);
}
int SetComponentEx(TypeTreeHandle handle, uint16_t group, uint16_t position, const StructComponentEx* record) {
    return Set(handle, group, position, record);
}
int SetComponent(TypeTreeHandle handle, uint16_t group, uint16_t position, const StructComponent* record) {
    return Set(handle, group, position, record);
}
int AddComponentEx(TypeTreeHandle handle, uint16_t group, const StructComponentEx* record, int resolve) {
    return Add(handle, group, record, resolve);
}
int AddComponent(TypeTreeHandle handle, uint16_t group, const StructComponent* record, int resolve) {
    return Add(handle, group, record, resolve);
}
int InsertComponentEx(TypeTreeHandle handle, uint16_t group, uint16_t position, const StructComponentEx* record) {
    return Insert(handle, group, position, record);
}
int InsertComponent(TypeTreeHandle handle, uint16_t group, uint16_t position, const StructComponent* record) {
    return Insert(handle, group, position, record);
}

int DeleteComponent(TypeTreeHandle handle, uint16_t group, uint16_t position) {
    return WithComponent(handle, Access::Write, group, position, [&](Tree& tree, uint16_t index, uint16_t number) {
        // The component is dropped by its number in the tree, which WithComponent found from the
        // position. Later components of the group may then answer to other positions, so a caller
        // deleting several should go from the last to the first.
        DropComponent(tree, index, number);
        tree.MarkEdited();
        return 1;
    });
}

int DeleteComponentList(TypeTreeHandle handle, uint16_t group) {
    return WithType(handle, Access::Write, group, [](Tree& tree, uint16_t index) {
        // A type that is not a group gives 0 and the tree is not marked as edited. A group whose
        // list is already empty still gives 1.
        if (!tree.GroupOf(index)) return 0;
        ClearComponents(tree, index);
        tree.MarkEdited();
        return 1;
    });
}

int IsComponentLegal(TypeTreeHandle handle, uint16_t group, uint16_t candidate) {
    return WithType(handle, Access::Write, group, [&](Tree& tree, uint16_t index) -> int {
        if (candidate == 0 || !tree.Type(candidate - 1u)) return 0;
        // The group itself needs a rule of its own, as the search below passes over any match that
        // is the group.
        if (candidate == group) return MayHoldItself(tree, index);
        // The candidate is judged by the name it would have in the group, not by its handle. That
        // name may fit several types, and one legal match among them is enough.
        const std::optional<NameIds> names = ParseName(tree, RelativeName(tree, index, candidate - 1));
        if (!names) return 0;
        for (const NameMatch& match : FindMatches(tree, *names)) {
            const uint16_t common = CommonAncestor(tree, index, match.type);
            // The name has to start directly below the ancestor that the group and the match
            // share; otherwise it would not lead from the group to this match. The root itself is
            // no match.
            const bool isRelative = match.type != 0 && common == tree.ParentOf(match.outermost);
            if (isRelative && match.type != index && IsLegal(tree, index, match.type, common, *names)) return 1;
        }
        return 0;
    });
}

int32_t GetComponentNameEx(TypeTreeHandle handle, uint16_t group, uint16_t type, char16_t* buffer, uint16_t capacity) {
    return WithType(handle, Access::Read, group, [&](Tree& tree, uint16_t index) -> int32_t {
        if (!buffer || type == 0 || !tree.Type(type - 1u)) return 0;
        const std::u16string name = ToUtf16(RelativeName(tree, index, type - 1));
        // The size is in bytes of the wide form and includes the closing zero, so "Item" gives 10.
        const int32_t size = static_cast<int32_t>((name.size() + 1) * sizeof(char16_t));
        CopyText(buffer, capacity + size_t{1}, name);
        return size > capacity ? -size : size;
    });
}

int32_t GetComponentName(TypeTreeHandle handle, uint16_t group, uint16_t type, char* buffer, uint16_t capacity) {
    if (!buffer) return 0;
    // The scratch text has one character more than the capacity, which is the most that
    // GetComponentNameEx copies for the same capacity.
    std::u16string name(capacity + size_t{1}, u'\0');
    const int32_t result = GetComponentNameEx(handle, group, type, name.data(), capacity);
    // On 0 the caller's buffer is left as it was.
    if (result != 0) CopyText(buffer, capacity + size_t{1}, ToUtf8(TextView(name.c_str())));
    return result;
}

uint16_t GetTypeHandleFromComponent(TypeTreeHandle handle, uint16_t group, const char* name, int check) {
    if (IsXmlTypeTree(handle))
        return __GetTypeHandleFromComponentEx(handle, group, ToUtf16(TextView(name)).c_str(), check);
    return WithType(handle, Access::Read, group, [&](Tree& tree, uint16_t index) -> uint16_t {
        const ComponentPath path = ClassifyPath(tree, index, TextView(name));
        // The name must lead to exactly one type. Several fits, no fit, or a path that contains an
        // "any" part all give 0, since no single handle would answer them.
        if (path.fit != PathFit::One || path.hasAny) return 0;
        const std::vector<uint16_t> components = tree.ComponentsOf(index);
        const bool isComponent = std::any_of(components.begin(), components.end(), [&](uint16_t number) {
            const ComponentRecord& component = tree.components[number];
            return !component.IsText() && component.type == path.type;
        });
        // With `check` set, the type must also be a component of the group now; without it, a name
        // that could be resolved from the group is enough.
        return check && !isComponent ? 0 : path.type + 1;
    });
}

uint16_t GetTypeHandleFromComponentEx(TypeTreeHandle handle, uint16_t group, const char16_t* name, int check) {
    return GetTypeHandleFromComponent(handle, group, ToUtf8(TextView(name)).c_str(), check);
}

uint16_t GetTypeHandleFromString(TypeTreeHandle handle, const char* fullName, uint16_t* types, uint16_t capacity) {
    return WithTree(handle, Access::Read, [&](Tree& tree) {
        const std::vector<uint16_t> found = FindByFullName(tree, TextView(fullName));
        // Null `types` just counts, and the result is the full number found even when fewer were
        // written: with five matches and a capacity of 3, three handles are stored and 5 comes
        // back.
        for (size_t i = 0; types && i < found.size() && i < capacity; ++i) types[i] = found[i] + 1;
        return static_cast<uint16_t>(found.size());
    });
}

uint16_t GetTypeHandleFromStringEx(TypeTreeHandle handle, const char16_t* fullName, uint16_t* types,
                                   uint16_t capacity) {
    return GetTypeHandleFromString(handle, ToUtf8(TextView(fullName)).c_str(), types, capacity);
}

int GetRelativeTypeNameEx(TypeTreeHandle handle, uint16_t reference, uint16_t type, char16_t* buffer,
                          uint16_t* length) {
    return WithType(handle, Access::Read, reference, [&](Tree& tree, uint16_t index) {
        // No capacity is passed in, so the caller's buffer must have room for this many wide
        // characters. The optional length receives the number copied.
        constexpr size_t kBufferSize = 8192;
        if (!buffer || type == 0 || !tree.Type(type - 1u)) return 0;
        const size_t copied = CopyText(buffer, kBufferSize, ToUtf16(RelativeName(tree, index, type - 1)));
        if (length) *length = static_cast<uint16_t>(copied);
        return 1;
    });
}

int GetRelativeTypeName(TypeTreeHandle handle, uint16_t reference, uint16_t type, char* buffer, uint16_t* length) {
    return WithType(handle, Access::Read, reference, [&](Tree& tree, uint16_t index) {
        // The narrow form has a smaller limit of its own and does not go through the wide one.
        constexpr size_t kBufferSize = 2050;
        if (!buffer || type == 0 || !tree.Type(type - 1u)) return 0;
        const size_t copied = CopyText(buffer, kBufferSize, RelativeName(tree, index, type - 1));
        if (length) *length = static_cast<uint16_t>(copied);
        return 1;
    });
}

}  // extern "C"
