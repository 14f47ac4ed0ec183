// Statements that define types or name one to go on with.

#include "design/ruleparse/ruleparse.h"
#include "design/treesmith/maker/maker.h"

namespace weft::treesmith {

namespace {

constexpr uint16_t kPathSize = Fields::kLongNameSize;

/// "Item Group Root" as "Root:Group:Item".
std::string DownwardPath(std::string_view path) {
    std::string result;
    // Names are taken from the end. "Item  Root" with two blanks gives "Root", then an empty name
    // that is skipped, then "Item", so the result is "Root:Item" without a doubled colon.
    while (!path.empty()) {
        const size_t blank = path.rfind(' ');
        const std::string_view name = path.substr(blank == path.npos ? 0 : blank + 1);
        path = path.substr(0, blank == path.npos ? 0 : blank);
        if (name.empty()) continue;
        if (!result.empty()) result += ':';
        result += name;
    }
    return result;
}

std::string DownwardPathOf(TypeTreeHandle tree, uint16_t type) {
    // One byte more than the size given to the store. It stays zero, so the search for the end
    // finds one even when a path fills all of kPathSize; without a zero, resize would be given
    // npos and throw.
    std::string path(kPathSize + size_t{1}, '\0');
    if (!GetPathName(tree, type, path.data(), kPathSize)) return {};
    path.resize(path.find('\0'));
    return path;
}

}  // namespace

/// Reports a path that leads nowhere; then 0.
uint16_t Maker::ReadTypePath(Fields& in) {
    const std::string path = DownwardPath(in.Name(Fields::kLongNameSize));
    const uint16_t type = path.empty() ? uint16_t{0} : GetTypeHandle(tree_, path.c_str());
    if (type == 0) log_.Report(kNoSuchType);
    return type;
}

void Maker::WriteInfo() {
    // The flag is cleared before the outcome is known, so a failed write is reported once and not
    // tried again by Complete.
    if (std::exchange(current_.hasNewInfo, false) && !SetTypeInfo(tree_, current_.type, &current_.info)) {
        log_.Report(kTypeInfo);
    }
}

void Maker::Complete() {
    // This runs on behalf of a later statement, so messages are put under the last line that
    // belonged to the finished type, and the line is restored at the end.
    const uint32_t line = std::exchange(log_.line, current_.line);
    // Comes before the reset of current_, as the pending text is added to the current type.
    AddFirstCharacter();
    if (current_.type != 0) {
        WriteInfo();
        if (current_.hasNewItem) {
            // Indexed by the item kind, so the messages must stand in the order of the ItemKind
            // values, and the kind must be below 4.
            constexpr Message kFailures[] = {kNumberFormat, kItemFormat, kDateFormat, kSyntaxFormat};
            const ItemKind kind{current_.info.byItemType};
            if (!current_.item.Write(tree_, current_.type, kind)) log_.Report(kFailures[kind]);
        }
        if (current_.hasNewGroup) WriteGroup();
    }
    current_ = {};
    log_.line = line;
}

uint16_t Maker::FindOrAdd(uint16_t parent, const std::string& name, TypeClass typeClass) {
    const auto refuse = [&](Message message) {
        log_.Report(message, name);
        return uint16_t{0};
    };
    const std::string parentPath = DownwardPathOf(tree_, parent);
    if (parentPath.empty()) return refuse(kPathTooLong);

    const uint16_t existing = GetTypeHandle(tree_, (parentPath + ":" + name).c_str());
    // A type counts as existing only if it lies directly below the given parent. When the lookup
    // lands anywhere else, the name is checked and a new type is added.
    if (GetParentType(tree_, existing) != parent) {
        if (!IsTypeNameEx(name.c_str()) || IsReservedWordEx(name.c_str())) return refuse(kTypeName);
        const uint16_t added = AddType(tree_, parent, name.c_str(), typeClass);
        return added != 0 ? added : refuse(kTypeNotAdded);
    }
    StructTypeInfo above{};
    if (!replaces_) return refuse(kTypeExists);
    // Loads the old info straight into current_.info. BeginType then resets only some of its
    // fields, so a replaced type keeps the others.
    if (!GetTypeInfo(tree_, parent, &above) || !GetTypeInfo(tree_, existing, &current_.info)) {
        return refuse(kExistingInfo);
    }
    // An existing item under a group, or an existing group under an item, is refused. Under a
    // category both pass.
    const bool isMisplaced = (typeClass == kClassItem && above.byClass == kClassGroup) ||
                             (typeClass == kClassGroup && above.byClass == kClassItem);
    if (isMisplaced) return refuse(kWrongParent);
    // Reported, yet the handle is still returned and the definition goes on.
    if (typeClass == kClassItem) log_.Report(kRedefined, name);
    return existing;
}

/// A type as it is before its statements say more.
void Maker::BeginType(uint16_t type, TypeClass typeClass) {
    // Analyze looks the line up by type, to say where a finding comes from.
    lines_[type] = log_.line;
    current_.type = type;
    current_.isDefinedHere = true;
    current_.info.bOpen = 1;
    current_.info.bReadOnly = 0;
    current_.info.byClass = typeClass;
    current_.info.wGroupFormat = kFormatImplicit;
    current_.info.wItemFormat = 0;
    // The tests ask what the class is not, so a category passes both: it gets the defaults of an
    // item and of a group, and both are marked for Complete. An item gets only the first set, a
    // group only the second.
    if (typeClass != kClassGroup) {
        current_.info.byItemType = kItemText;
        current_.info.bRuleExclude = 0;
    }
    if (typeClass != kClassItem) current_.info.bPartitioned = 0;
    current_.hasNewInfo = true;
    current_.hasNewItem = typeClass != kClassGroup;
    current_.hasNewGroup = typeClass != kClassItem;
}

void Maker::ReadOrder(Fields& in) {
    current_.info.byTypeOrder = in.Choose({{Word::Ascending, kOrderAscending},
                                           {Word::Descending, kOrderDescending},
                                           {Word::AddFirst, kOrderAddFirst},
                                           {Word::AddLast, kOrderAddLast}},
                                          kOrderAscending);
}

// The location goes to the tree at once, while the document type and metadata only change
// current_.info. Callers therefore set the current type before this and call WriteInfo after it.
void Maker::ReadDocumentType(Fields& in) {
    in.Group(Word::DocumentTypeGroup, [&] {
        if (in.NextWord() == Word::Xml) {
            current_.info.wDocumentType = 1;
        } else {
            log_.Report(kMisplaced);
        }
        in.Group(Word::MetadataGroup, [&] {
            current_.info.wMetadata = in.Choose<uint16_t>({{Word::Schema, 1}, {Word::Dtd, 2}}, current_.info.wMetadata);
        });
        in.Group(Word::LocationGroup, [&] {
            constexpr size_t kLocationSize = 1024;
            const std::string location = in.Text(kLocationSize);
            if (!location.empty() && !SetTypeString(tree_, current_.type, kStringLocation, location.c_str())) {
                log_.Report(kLocation);
            }
        });
    });
}

/// What the values of the type mean that it keeps.
void Maker::TakeRestrictionKind() {
    StructTypeInfo kept{};
    if (!GetTypeInfo(tree_, current_.type, &kept)) return;
    current_.info.byRestrictionType = kept.byRestrictionType;
    current_.info.bIgnoreCase = kept.bIgnoreCase;
    current_.info.bRuleExclude = kept.bRuleExclude;
}

/// A new type has what its parent hands down, an existing one what it was given before.
void Maker::ClearContents(TypeClass typeClass) {
    const uint16_t type = current_.type;
    if (typeClass == kClassItem) {
        // Deletion is asked for only when there is something to delete, so an empty list cannot
        // lead to a failure message.
        if (GetMemberCount(tree_, type) != 0 && !DeleteMemberList(tree_, type)) log_.Report(kRestrictionsStay);
    } else if (GetComponentCount(tree_, type) != 0 && !DeleteComponentList(tree_, type)) {
        log_.Report(kComponentsStay);
    }
}

void Maker::DefineType(Fields& in, TypeClass typeClass) {
    Complete();
    // Assumed failed until the type is known. Each early return below leaves the flag set, and the
    // statements that follow for this type are then skipped.
    hasFailed_ = true;
    const uint16_t parent = ReadTypePath(in);
    if (parent == 0) return;
    const std::string name = in.Name();
    in.NextWord();  // whether it inherits other settings, which nothing depends on
    const bool inheritsContents = in.NextWord() == Word::Inherit;
    const std::string description = in.Text(Fields::kDescriptionSize);
    const uint16_t type = FindOrAdd(parent, name, typeClass);
    if (type == 0) return;
    hasFailed_ = false;

    BeginType(type, typeClass);
    // Must stand between BeginType, which resets bRuleExclude for items and categories, and
    // WriteInfo, which would store that reset over the kept value.
    if (inheritsContents) TakeRestrictionKind();
    // A type that is replaced may still have these from before, and ReadTypeSyntax sets only those
    // it finds in the statement.
    for (const ControlKind kind : {kControlInitiator, kControlTerminator, kControlRelease, kControlEmpty}) {
        ClearSyntax(tree_, type, kind);
    }
    ReadTypeSyntax(in);
    if (typeClass == kClassItem) current_.info.bPartitioned = in.IsYes();
    ReadOrder(in);
    ReadDocumentType(in);
    WriteInfo();
    if (!inheritsContents) ClearContents(typeClass);
    if (!SetTypeString(tree_, type, kStringDescription, description.c_str())) log_.Report(kDescription);
    // Only held here; Complete writes it with the rest of the item, as BeginType has set
    // hasNewItem.
    if (typeClass == kClassItem) current_.item.defaultValue = in.Text();
}

bool Maker::ReadCurrent(Fields& in) {
    Complete();
    const uint16_t type = ReadTypePath(in);
    if (type == 0) return false;
    if (!GetTypeInfo(tree_, type, &current_.info)) {
        log_.Report(kTypeInfo);
        return false;
    }
    // Set last, so that a path or info that could not be read leaves no current type, and
    // statements that need one are skipped. Nothing is marked as new, so naming a type does not
    // change it.
    current_.type = type;
    return true;
}

void Maker::Continue(Fields& in) {
    // After a failed definition no other type is taken up, until a definition succeeds or a tree
    // statement clears the flag.
    if (!hasFailed_) ReadCurrent(in);
}

}  // namespace weft::treesmith
