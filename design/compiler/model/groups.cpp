// Groups: their delimiter or white space, their components, and the syntax around every type.

#include <algorithm>

#include "design/compiler/model/target_texts.h"
#include "design/compiler/model/types.h"

namespace weft::compiler {
namespace {

// Starts from the bits of the character set, which the caller picks in the normal or the short
// form, and adds the rest. LastFound is set for a variable object only.
Flags<SyntaxFlag> SyntaxFlags(const SyntaxObject& object, uint8_t charsetBits) {
    Flags<SyntaxFlag> flags{charsetBits};
    flags.Set(SyntaxFlag::Variable, object.isVariable);
    flags.Set(SyntaxFlag::LastFound, object.isVariable && object.takesLast);
    return flags;
}

/// Where a type keeps one of its syntax objects.
struct SyntaxPlace {
    ControlKind kind;
    // Id of the literal, or the type that gives the value when the object is variable.
    uint16_t TypeRecord::*value;
    // Literal of a variable object; it is left alone for others.
    uint16_t TypeRecord::*standIn;
    Flags<SyntaxFlag> TypeRecord::*flags;
};
// CompileSyntaxObjects picks these by index, so their order must stay.
constexpr SyntaxPlace kSyntaxPlaces[] = {
    {kControlInitiator, &TypeRecord::initiator, &TypeRecord::defaultInitiator, &TypeRecord::initiatorFlags},
    {kControlTerminator, &TypeRecord::terminator, &TypeRecord::defaultTerminator, &TypeRecord::terminatorFlags},
    {kControlRelease, &TypeRecord::release, &TypeRecord::defaultRelease, &TypeRecord::releaseFlags},
};

// Compiles one syntax object into the type's record and also returns it. When the tree has none,
// or it is empty, the result is an empty Syntax and the fields of this place are not touched.
Syntax CompileSyntaxObject(Compilation& c, CompiledType& type, const SyntaxPlace& place) {
    std::optional<SyntaxObject> object = type.tree->Control(type.source, place.kind);
    if (!object) return {};
    Syntax syntax = CompileSyntax(c, *type.tree, *object);
    if (!syntax.Present()) return {};
    TypeRecord& record = type.record;
    const bool isRelease = place.kind == kControlRelease;
    Flags<SyntaxFlag>& flags = record.*place.flags;
    // The flags must be taken after CompileSyntax, which may have put another character set and
    // language into the object.
    flags =
        SyntaxFlags(*object, isRelease ? ShortSyntaxCharsetBits(object->charset) : SyntaxCharsetBits(object->charset));
    flags.Set(SyntaxFlag::IgnoreCase, object->ignoresCase && !isRelease);
    flags.Set(SyntaxFlag::OtherLanguage, object->language != 0 && !object->isVariable);
    // A group has one such field for all its syntax objects, and each one present writes over it.
    // With an initiator and a release character, that of the release character stays.
    if (record.IsGroup()) record.group.syntaxCharset = object->charset;

    const uint16_t literal = c.Intern(Pool::Literals, ByteView(syntax.literal));
    record.*place.value = syntax.isVariable ? static_cast<uint16_t>(syntax.item) : literal;
    if (syntax.isVariable) record.*place.standIn = literal;
    return syntax;
}

void CompileEmptyValue(Compilation& c, CompiledType& type) {
    std::optional<SyntaxObject> object = type.tree->Control(type.source, kControlEmpty);
    // An empty value has to be a literal; a variable one is passed over.
    if (!object || object->isVariable) return;
    TypeRecord& record = type.record;
    record.emptyValue = c.Intern(Pool::Literals, ByteView(CompileSyntax(c, *type.tree, *object).literal));
    // The literal is empty, so the flags stay unset.
    if (record.emptyValue == 0) return;

    // On input, on output, always.
    constexpr uint8_t kEmptyBits[] = {0, 2, 1, 3};
    Flags<EmptyFlag>& flags = record.emptyFlags;
    // This replaces all the bits, so it must come before the flags that are added below.
    flags.bits = SyntaxCharsetBits(object->charset);
    // Code 1 adds bit value 2, code 2 adds 1, and code 3 adds both. A code above 3 adds nothing.
    if (object->emptyFlags < std::size(kEmptyBits)) {
        flags.bits = static_cast<uint8_t>(flags.bits | kEmptyBits[object->emptyFlags]);
    }
    flags.Set(EmptyFlag::IgnoreCase, object->ignoresCase);
    flags.Set(EmptyFlag::OtherLanguage, object->language != 0);
    if (record.IsGroup()) record.group.syntaxCharset = object->charset;
}

// A delimited group cannot do without its delimiter, so an absent or empty one fails the type,
// where an initiator or terminator would just be left out.
void CompileDelimiter(Compilation& c, CompiledType& type) {
    SourceTree& tree = *type.tree;
    std::optional<Delimiter> delimiter = tree.DelimiterOf(type.source);
    if (!delimiter) FailType(tree, type.source);
    SyntaxObject& object = delimiter->syntax;
    type.delimiter = CompileSyntax(c, tree, object);
    if (!type.delimiter.Present()) FailType(tree, type.source);

    constexpr DelimiterPlace kPlaces[] = {DelimiterPlace::Prefix, DelimiterPlace::Infix, DelimiterPlace::Postfix};
    GroupFields& group = type.record.group;
    group.delimiterFlags = SyntaxFlags(object, ShortSyntaxCharsetBits(object.charset));
    // Place 0 is a prefix, 1 an infix, and 2 or more a postfix.
    group.place.Set(kPlaces[std::min<size_t>(delimiter->place, std::size(kPlaces) - 1)]);
    group.place.Set(DelimiterPlace::Explicit, delimiter->isExplicit);
    group.syntaxCharset = object.charset;
    const uint16_t literal = c.Intern(Pool::Literals, ByteView(type.delimiter.literal));
    // As with the other syntax objects, the field holds a type number or a literal's id, and
    // delimiterFlags tells which. A variable delimiter keeps its literal as the default.
    group.delimiter = object.isVariable ? static_cast<uint16_t>(type.delimiter.item) : literal;
    if (object.isVariable) group.defaultDelimiter = literal;
    if (delimiter->commentType != 0) group.commentType = CompileType(c, tree, delimiter->commentType);
}

void CompileWhiteSpace(Compilation& c, CompiledType& type) {
    SourceTree& tree = *type.tree;
    TextBuffers buffers;
    StructImpliedAttributesEx implied{};
    // The call below writes both texts into these buffers and learns their room from the lengths.
    // The buffers must live until the white space is interned.
    implied.lpszComment = buffers.Next();
    implied.lpszWhiteSpace = buffers.Next();
    implied.nCommentLen = implied.nWhiteSpaceLen = TextBuffers::kBytes;
    if (!GetImpliedAttributesEx(tree.handle, type.source, &implied)) FailType(tree, type.source);
    GroupFields& group = type.record.group;
    if (implied.hCommentType != 0) group.commentType = CompileType(c, tree, implied.hCommentType);
    // The comment type counts without white space too, so it is read before this return.
    if (!implied.bWhiteSpace) return;
    group.flags.Set(GroupFlag::WhiteSpace);
    // A native character set becomes the one that the platform has for the tree's language.
    const TextTarget target = c.Target(c.Resolve(implied.byWSCharSet, tree.language.byLanguage));
    group.whiteSpace = c.Intern(Pool::Literals, ByteView(FlatText(target, TextView(implied.lpszWhiteSpace))));
}

// Gives the group one unbroken run of records in the component table, in the order of the tree,
// and compiles the type and rule of each.
void CompileComponents(Compilation& c, CompiledType& type) {
    SourceTree& tree = *type.tree;
    const std::vector<Component> components = tree.Components(type.source);
    if (components.empty()) return;
    // The first index and the count have 16 bits each. With 65530 records in the table, a group of
    // 6 fails.
    if (c.components.size() + components.size() > kMaxRecords) FailType(tree, type.source);
    type.record.state.Set(TypeState::HasComponents);
    GroupFields& group = type.record.group;
    group.firstComponent = static_cast<uint16_t>(c.components.size());
    group.componentCount = static_cast<uint16_t>(components.size());
    // The whole run is taken before the first type is compiled. Should that add components of
    // other groups, they land behind this run and not within it.
    c.components.resize(c.components.size() + components.size());

    for (size_t i = 0; i < components.size(); ++i) {
        const Component& component = components[i];
        ComponentRecord record;
        if (component.type == 0) FailType(tree, type.source);  // it was deleted from the tree
        record.type = CompileType(c, tree, component.type);
        record.flags.Set(ComponentFlag::Restart, component.recovers);
        record.flags.Set(ComponentFlag::Identifier, component.isIdentifier);
        record.flags.Set(ComponentFlag::Sized, component.isSized);
        record.flags.Set(ComponentFlag::IncludesSelf, component.includesSelf);
        record.flags.Set(ComponentFlag::ByInitiator, component.byInitiator);
        record.flags.Set(ComponentFlag::ByContent, component.byContent);
        // Counts the blanks in the component's name, up to 255: "Order Line Item" has 2.
        record.nameBlanks =
            static_cast<uint8_t>(std::min<ptrdiff_t>(std::ranges::count(component.name, u' '), UINT8_MAX));
        // Negative limits become 0.
        record.minimum = std::max(component.minimum, 0);
        record.maximum = std::max(component.maximum, 0);
        if (component.isIdentifier) type.record.state.Set(TypeState::HasIdentifier);
        record.rule = CompileComponentRule(c, type, i, component);
        // The record is built apart and stored by index, because the table may move in memory when
        // it grows during the calls above.
        c.components[group.firstComponent + i] = record;
    }
}

}  // namespace

// Codes the text of a syntax object for the target. The object is changed on the way: callers take
// their character set flags from it afterwards, so they must call this first.
Syntax CompileSyntax(Compilation& c, SourceTree& tree, SyntaxObject& object) {
    Syntax syntax;
    syntax.isVariable = object.isVariable;
    syntax.takesLast = object.takesLast;
    if (object.isVariable && object.item != 0) {
        // This may add types. Callers can still hold a reference to their own, as the table is a
        // deque.
        syntax.item = CompileType(c, tree, object.item);
        StructSyntaxAttributesEx item{};
        // The item's own character set and language go before those of the object. If the item
        // cannot be read, the object's stay.
        if (GetSyntaxAttributesEx(tree.handle, object.item, &item)) {
            object.language = item.byLanguage;
            object.charset = item.byCharSet;
        }
    }
    syntax.charset = c.Resolve(object.charset, object.language);
    // Readers know one native set only, that of western texts or of Shift-JIS.
    if (object.language != 0) object.charset = syntax.charset;
    try {
        syntax.literal = CodeLiteral(c.Target(syntax.charset), object.text);
    } catch (const UnknownCharset&) {
        throw CompileError{kCompileBadTree, ToUtf16(tree.file)};
    }
    return syntax;
}

// Only a delimited group needs a delimiter, and only an implicit one is asked for white space. In
// any other format the components alone are compiled.
void CompileGroup(Compilation& c, CompiledType& type, const StructTypeInfo& info) {
    GroupFields& group = type.record.group;
    group.flags.Set(GroupFlag::Choice, info.byGroupSubClass == kChoice);
    group.flags.Set(GroupFlag::Unordered, info.byGroupSubClass == kUnordered);
    group.flags.Set(GroupFlag::Track, info.bAddTrack != 0);
    if (info.wGroupFormat == kFormatDelimited) CompileDelimiter(c, type);
    if (info.wGroupFormat == kFormatImplicit) CompileWhiteSpace(c, type);
    CompileComponents(c, type);
}

// The initiator and terminator are also kept in the type itself, for item programs. The release
// character goes into the record only, so its result is dropped.
void CompileSyntaxObjects(Compilation& c, CompiledType& type) {
    type.initiator = CompileSyntaxObject(c, type, kSyntaxPlaces[0]);
    type.terminator = CompileSyntaxObject(c, type, kSyntaxPlaces[1]);
    CompileSyntaxObject(c, type, kSyntaxPlaces[2]);
    CompileEmptyValue(c, type);
}

}  // namespace weft::compiler
