// Syntax objects, groups and components in type-tree scripts.

#include "design/treestore/script/script_parts.h"
#include "design/treestore/tree/component_paths.h"
#include "design/treestore/tree/component_rules.h"
#include "design/treestore/tree/components.h"
#include "design/treestore/tree/new_texts.h"
#include "design/treestore/tree/syntax_values.h"
#include "formats/charsets.h"

namespace weft::treestore {

namespace {

// Stands in where a text has a character set but no language of its own, and for language numbers
// that have no name here.
constexpr uint8_t kWestern = 0;

/// The value of an object that takes it from a type.
std::string VariablePart(const SyntaxValue& value, const SyntaxObject& object) {
    // The trailing YES is written when NotFind is absent; when the flag is set nothing is written,
    // not NO.
    ScriptLine part("[<Variable>");
    part.Field(Escape(value.text));
    part.Field(Escape(value.output));
    if (!object.flags.Has(ValueFlag::NotFind)) part.Field("YES");
    return part.Closed();
}

// Answers an empty string for an object without a value, which SyntaxPart takes as the sign to
// leave it out. The keyword brings an opening bracket of its own, so one more closes after the
// inner part.
std::string ObjectPart(const Tree& tree, uint16_t type, const SyntaxObject& object, std::string keyword) {
    const SyntaxValue value = ReadSyntaxObject(tree, type, object);
    if (!value.isSet) return {};
    if (value.isVariable) return keyword + VariablePart(value, object) + "]";
    ScriptLine part("[<Literal>");
    part.Field(CharsetPart(value.language, value.charSet));
    part.Field(Escape(value.text));
    part.Field(YesOrNo(object.flags.Has(ValueFlag::IgnoreCase)));
    return keyword + part.Closed() + "]";
}

std::string ReleasePart(const Tree& tree, uint16_t type, const SyntaxObject& object) {
    const SyntaxValue value = ReadSyntaxObject(tree, type, object);
    if (!value.isSet) return {};
    if (value.isVariable) return "[<RELEASE>" + VariablePart(value, object) + "]";
    ScriptLine part("[<OneByteLiteral>");
    part.Field(Escape(value.text));
    part.Field(CharsetPart(kWestern, value.charSet));
    return "[<RELEASE>" + part.Closed() + "]";
}

std::string EmptyPart(const Tree& tree, const SyntaxRecord& syntax) {
    if (syntax.empty == 0) return {};
    constexpr uint8_t kIgnoreCase = 0x08, kOnInput = 0x10, kOnOutput = 0x20, kAlways = 0x40;
    const uint8_t flags = syntax.emptyFlags;
    const LocalText value = LocalText::Read(tree.Text(Pool::Syntax, syntax.empty));
    ScriptLine part("[<EMPTY>");
    part.Field(CharsetPart(value.language, value.charSet));
    part.Field(Escape(value.text));
    part.Field(YesOrNo((flags & kIgnoreCase) != 0));
    // The first bit that is set decides: flags of 0x38 give YES for the case and OnInput, though
    // the bit for output is set too. None of the three gives Never.
    part.Field((flags & kOnInput) != 0    ? "OnInput"
               : (flags & kOnOutput) != 0 ? "OnOutput"
               : (flags & kAlways) != 0   ? "Always"
                                          : "Never");
    return part.Closed();
}

// ---- Groups

std::string DelimitedPart(const Tree& tree, uint16_t type, const GroupRecord& group) {
    const SyntaxValue value = ReadSyntaxObject(tree, type, group.delimiter);
    ScriptLine part("[<Delimited>");
    // No question about isSet here: the format says that the group is delimited, so the part is
    // written even for an empty literal.
    if (value.isVariable) {
        part.Field(VariablePart(value, group.delimiter));
    } else {
        ScriptLine literal("[<DelimiterLiteral>");
        literal.Field(CharsetPart(value.language, value.charSet));
        literal.Field(Escape(value.text));
        part.Field(literal.Closed());
    }
    // Prefix wins when both marks are set, and INFIX is what remains when neither is.
    part.Field(group.marks.Has(GroupMark::Prefix)    ? "PREFIX"
               : group.marks.Has(GroupMark::Postfix) ? "POSTFIX"
                                                     : "INFIX");
    return part.Closed();
}

std::string WhiteSpacePart(const Tree& tree, const GroupRecord& group) {
    // In a group with white space the delimiter's value is the number of a text whose first byte
    // is the character set and whose rest are the characters. The check for an empty text must
    // stay ahead of front and substr.
    const std::string_view set = tree.Text(Pool::Syntax, group.delimiter.value);
    if (!group.marks.Has(GroupMark::WhiteSpace) || set.empty()) return {};
    ScriptLine part("[<WhiteSpace>");
    part.Field(Escape(set.substr(1)));
    part.Field(CharsetPart(kWestern, static_cast<uint8_t>(set.front())));
    return part.Closed();
}

std::string CommentOf(const Tree& tree, uint16_t type, const GroupRecord& group) {
    // The same field holds a type or the number of a text; the mark on the type tells which, and
    // reading it the wrong way would write something unrelated.
    const bool isType = tree.types[type].marks.Has(TypeMark::CommentIsType);
    return Escape(isType ? RelativeName(tree, type, group.comment) : tree.Text(Pool::Texts, group.comment));
}

/// The format of a sequence.
std::string FormatPart(const Tree& tree, uint16_t type, const GroupRecord& group) {
    const Flags<Format> format = tree.types[type].format;
    const bool isDelimited = format.Has(Format::Delimited);
    // A delimited sequence that is not fixed needs PlaceHolder to be explicit; without it, its
    // delimiter goes into the implicit form. A type that is both fixed and delimited is written as
    // delimited.
    if (format.Has(Format::Fixed) || (isDelimited && group.marks.Has(GroupMark::PlaceHolder))) {
        ScriptLine part("[<Explicit>");
        part.Field(isDelimited ? DelimitedPart(tree, type, group) : "[<Fixed>]");
        if (group.marks.Has(GroupMark::TrackPlaces)) part.Field("Places");
        return part.Closed();
    }
    ScriptLine part("[<Implicit>");
    part.Optional(isDelimited ? DelimitedPart(tree, type, group) : WhiteSpacePart(tree, group));
    part.Optional(CommentOf(tree, type, group));
    return part.Closed();
}

std::string RangePart(const ComponentRecord& component) {
    // A maximum of 0 is written as S: a minimum of 1 with it gives "1,S", while 0 and 3 give
    // "0,3".
    const std::string maximum = component.maximum == 0 ? "S" : std::to_string(component.maximum);
    return "[<Range>" + std::to_string(component.minimum) + "," + maximum + "]";
}

/// With all names up to the root when the usual name also fits other types.
std::string NameForScript(const Tree& tree, uint16_t group, const ComponentRecord& component) {
    std::string name = ComponentName(tree, group, component);
    if (component.IsText() || ClassifyPath(tree, group, name).fit != PathFit::Several) return name;
    return ReversePathName(tree, component.type);
}

}  // namespace

std::string_view YesOrNo(bool yes) {
    return yes ? "YES" : "NO";
}

// Languages from 10 on get the Western locale name, while the character set keeps its own name.
std::string CharsetPart(uint8_t language, uint8_t charSet) {
    char name[80];
    constexpr uint8_t kNamedLanguages = 10;
    return std::string("[<") + GetStringLocale(language < kNamedLanguages ? language : kWestern, name) + ">" +
           Escape(CharsetName(charSet)) + "]";
}

std::string SyntaxPart(const Tree& tree, uint16_t type) {
    const SyntaxRecord* syntax = tree.SyntaxOf(type);
    if (!syntax) return {};
    ScriptLine part("[<TypeSyntax>");
    // Tracked apart from the line, so that a type whose four objects are all empty gives no part
    // at all, not a bare keyword.
    bool isEmpty = true;
    for (const std::string& object : {ObjectPart(tree, type, syntax->initiator, "[<INITIATOR>"),
                                      ObjectPart(tree, type, syntax->terminator, "[<TERMINATOR>"),
                                      ReleasePart(tree, type, syntax->release), EmptyPart(tree, *syntax)}) {
        if (object.empty()) continue;
        part.Field(object);
        isEmpty = false;
    }
    return isEmpty ? std::string() : part.Closed();
}

std::string GroupLine(const Tree& tree, uint16_t type) {
    const GroupRecord* found = tree.GroupOf(type);
    // The conditional makes a copy in both cases, and the constant reference keeps it alive to the
    // end of the function. A type without a group record is thus written from default values.
    const GroupRecord& group = found ? *found : GroupRecord();
    // Only sequences can say that they are partitioned. The lines of its components make it what it is then.
    const bool saysPartitioned = tree.types[type].IsPartitioned() && tree.types[type].HasComponents();
    const bool isChoice = group.marks.Has(GroupMark::Choice) && !saysPartitioned;
    const bool isUnordered = group.marks.Has(GroupMark::Unordered) && !saysPartitioned;
    ScriptLine line(isChoice ? "<Choice>" : isUnordered ? "<Unordered>" : "<Sequence>");
    if (isChoice || isUnordered) {
        // A choice never writes a delimiter, even if its format has the bit; it falls to the white
        // space.
        const bool isDelimited = isUnordered && tree.types[type].format.Has(Format::Delimited);
        line.Optional(isDelimited ? DelimitedPart(tree, type, group) : WhiteSpacePart(tree, group));
        line.Optional(CommentOf(tree, type, group));
    } else {
        line.Field(YesOrNo(tree.types[type].IsPartitioned()));
        line.Field(FormatPart(tree, type, group));
    }
    return line.Text() + std::string(kLineEnd);
}

std::string ComponentLines(const Tree& tree, uint16_t type) {
    const GroupRecord* group = tree.GroupOf(type);
    std::string lines;
    for (uint16_t number : tree.ComponentsOf(type)) {
        const ComponentRecord& component = tree.components[number];
        // The marks alone decide here, without the look at partitioning in GroupLine: a
        // partitioned choice has a Sequence line followed by ChoiceComponent lines. The record is
        // touched inside the loop, so a type with components must have one.
        const bool isChoice = group->marks.Has(GroupMark::Choice), isUnordered = group->marks.Has(GroupMark::Unordered);
        ScriptLine line(isChoice ? "<ChoiceComponent>" : isUnordered ? "<UnorderedComponent>" : "<SequenceComponent>");
        line.Field(Escape(NameForScript(tree, type, component)));
        if (!isChoice) line.Field(RangePart(component));
        if (!isChoice && !isUnordered) {
            // Both flags are written as the same word, so the order of these calls has to stay.
            // Choices and unordered groups write none of these three fields.
            line.Optional(component.flags.Has(ComponentFlag::Identifier) ? "ON" : "");
            line.Optional(component.flags.Has(ComponentFlag::Recover) ? "ON" : "");
            const bool includesSelf = component.flags.Has(ComponentFlag::IncludeSelf);
            line.Optional(!component.flags.Has(ComponentFlag::Sized) ? ""
                          : includesSelf                             ? "INCLUDESELF"
                                                                     : "EXCLUDESELF");
        }
        line.Optional(Escape(RuleText(tree, component.rule)));
        (lines += line.Text()) += kLineEnd;
    }
    return lines;
}

}  // namespace weft::treestore
