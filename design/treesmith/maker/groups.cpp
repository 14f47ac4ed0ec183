// Statements that say how a group's components lie in the data, and which components it has.

#include "design/ruleparse/ruleparse.h"
#include "design/treesmith/maker/maker.h"
#include "host/blocks.h"
#include "host/texts.h"

namespace weft::treesmith {

// Drops the syntax of an earlier statement and starts from the implicit format without tracking.
// The setters below call it first, because what they read afterwards overrides these defaults.
void Maker::BeginGroupFormat(GroupSubClass subClass) {
    current_.group = {};
    current_.info.byGroupSubClass = subClass;
    current_.info.wGroupFormat = kFormatImplicit;
    current_.info.bAddTrack = 0;
    current_.hasNewInfo = current_.hasNewGroup = true;
}

void Maker::ReadDelimited(Fields& in) {
    constexpr uint8_t kPrefix = 0, kInfix = 1, kPostfix = 2;
    current_.info.wGroupFormat = kFormatDelimited;
    current_.group.delimiter = ReadSyntaxText(in, log_, Word::DelimiterLiteralGroup);
    // An empty field or a word that does not fit leaves the delimiter between the components.
    current_.group.delimiterPlace =
        in.Choose({{Word::Infix, kInfix}, {Word::Prefix, kPrefix}, {Word::Postfix, kPostfix}}, kInfix);
}

void Maker::ReadWhiteSpace(Fields& in) {
    // Holds a value from here on, even if the text is empty. WriteGroup goes by that, not by the
    // length.
    current_.group.whiteSpace = in.Text();
    current_.group.whiteSpaceCharSet = ReadLocale(in, log_).charSet;
}

// Without a format group, or with an implicit one that names no delimiter, the sequence keeps the
// implicit format. The fields must be read in the order in which they stand, as Fields cannot go
// back to an earlier one.
void Maker::SetSequence(Fields& in) {
    BeginGroupFormat(kSequence);
    current_.info.bPartitioned = in.IsYes();
    in.Group({Word::ImplicitGroup, Word::ExplicitGroup}, [&](Word format) {
        if (format == Word::ImplicitGroup) {
            in.Group({Word::DelimitedGroup, Word::WhiteSpaceGroup},
                     [&](Word kind) { kind == Word::DelimitedGroup ? ReadDelimited(in) : ReadWhiteSpace(in); });
            current_.group.comment = in.Text();
            return;
        }
        // This is what tells an explicit delimited sequence from an implicit delimited one, whose
        // format value is the same. WriteGroup passes it on as bPlaceHolder.
        current_.group.holdsPlaces = true;
        const bool isKnown = in.Group({Word::DelimitedGroup, Word::FixedFormatGroup}, [&](Word kind) {
            if (kind == Word::DelimitedGroup) return ReadDelimited(in);
            current_.info.wGroupFormat = kFormatFixed;
            // Reads the field and drops it, or Leave would report it as misplaced.
            in.Text();
        });
        // An explicit format must say which one it is; the implicit one above may leave it out.
        if (!isKnown) log_.Report(kMisplaced);
        current_.info.bAddTrack = in.Choose<bool>({{Word::Places, true}, {Word::Content, false}}, false);
    });
    WriteInfo();
}

// A choice has no delimiter of its own, so its format stays implicit and only white space and a
// comment can be added.
void Maker::SetChoice(Fields& in) {
    BeginGroupFormat(kChoice);
    in.Group(Word::WhiteSpaceGroup, [&] { ReadWhiteSpace(in); });
    current_.group.comment = in.Text();
    WriteInfo();
}

void Maker::SetUnordered(Fields& in) {
    BeginGroupFormat(kUnordered);
    in.Group({Word::DelimitedGroup, Word::WhiteSpaceGroup},
             [&](Word kind) { kind == Word::DelimitedGroup ? ReadDelimited(in) : ReadWhiteSpace(in); });
    current_.group.comment = in.Text();
    WriteInfo();
}

// The format decides which record is written; a fixed one has none here. The flag is cleared
// first, so a record that is refused gets reported and is not tried again by way of the flag.
void Maker::WriteGroup() {
    current_.hasNewGroup = false;
    GroupSyntax& group = current_.group;
    if (current_.info.wGroupFormat == kFormatDelimited) {
        StructDelimitedAttributes record{};
        if (group.delimiter) record.ccDelimiter = group.delimiter->Record();
        record.byDelimiterLoc = group.delimiterPlace;
        record.bPlaceHolder = group.holdsPlaces;
        // The records only point into current_.group, which must stay as it is until the call is
        // done.
        record.lpszComment = group.comment.data();
        record.nCommentLen = static_cast<int32_t>(group.comment.size());
        if (!SetDelimitedAttributes(tree_, current_.type, &record)) log_.Report(kDelimiter);
    } else if (current_.info.wGroupFormat == kFormatImplicit) {
        StructImpliedAttributes record{};
        record.lpszComment = group.comment.data();
        record.nCommentLen = static_cast<int32_t>(group.comment.size());
        record.bWhiteSpace = group.whiteSpace.has_value();
        if (group.whiteSpace) {
            record.lpszWhiteSpace = group.whiteSpace->data();
            record.nWhiteSpaceLen = static_cast<int32_t>(group.whiteSpace->size());
            record.byWSCharSet = group.whiteSpaceCharSet;
        }
        if (!SetImpliedAttributes(tree_, current_.type, &record)) log_.Report(kImplied);
    }
}

// Reads one component and appends it to the current type. The kind of group decides which fields
// are expected: a choice has neither range nor flags, and only a sequence has the identifier,
// recovery and size fields.
void Maker::AddPart(Fields& in, GroupSubClass subClass) {
    constexpr size_t kRuleSize = 32768;
    std::string name = in.Name(Fields::kLongNameSize);
    if (name.empty()) return log_.Report(kMisplaced);

    StructComponent component{};
    component.lMin = component.lMax = 1;
    if (subClass != kChoice) {
        in.Group(Word::RangeGroup, [&] {
            current_.minimum = in.Digits<int32_t>();
            current_.maximum = in.Digits<int32_t>();
        });
        // The range is kept in current_, so a component without a range group takes over the last
        // one: after 0,8 the next one also runs from 0 to 8, unless current_ was set anew in
        // between.
        component.lMin = current_.minimum;
        component.lMax = current_.maximum;
    }
    if (subClass == kSequence) {
        component.bIDFlag = in.IsYes();
        component.bRecover = in.IsYes();
        // Word::Empty stands for a component that is not sized. The two other words both make it
        // sized and differ only in whether it counts itself.
        const Word size =
            in.Choose({{Word::IncludeSelf, Word::IncludeSelf}, {Word::ExcludeSelf, Word::ExcludeSelf}}, Word::Empty);
        component.bSized = size != Word::Empty;
        component.bIncludeSelf = size == Word::IncludeSelf;
    }
    std::string rule = in.Text(kRuleSize);
    in.EndText();
    if (!rule.empty()) {
        ParsedRule* code = nullptr;
        // Parsed only as a test; the tree receives the text, and the parsed form is freed below.
        // The rule of an identifier is parsed in a mode of its own, so bIDFlag must have been read
        // by now.
        if (ParseRuleA(rule.c_str(), &code, component.bIDFlag ? kRuleIdentifier : kRuleStructure) != kRuleValid) {
            char reason[200] = {};
            GetLastParseErrorEx(reason, sizeof reason);
            log_.Report(kRule, FormatTemplate("%s (%s)", rule, reason));
            // The component is still added, but without its rule. The report above needs the text,
            // so it comes first.
            rule.clear();
        }
        BlockFree(code);
    }
    // The statement for a component can change the kind of its group. That is written before the
    // component is added.
    if (current_.info.byGroupSubClass != subClass) {
        current_.info.byGroupSubClass = subClass;
        current_.hasNewInfo = true;
        WriteInfo();
    }
    // These point into the local strings, so name may be moved from only after AddComponent.
    component.lpszComponent = name.data();
    component.lpszRule = rule.data();
    // A type that is not there yet is found by the analysis.
    if (!AddComponent(tree_, current_.type, &component, true)) return log_.Report(kComponent, name);
    uint16_t type = 0;
    // The name leads nowhere from its own group, but the tree has a type that fits. Such a
    // component is noted with its position, the last one, because a nearer type may still be made.
    if (GetTypeHandleFromComponent(tree_, current_.type, name.c_str(), false) == 0 &&
        GetTypeHandleFromString(tree_, name.c_str(), &type, 1) == 1) {
        const auto position = static_cast<uint16_t>(GetComponentCount(tree_, current_.type) - 1);
        farParts_.push_back({current_.type, position, type, std::move(name)});
    }
}

// Looks again at the components that AddPart noted, once more types are there. If the name now
// leads to a type from within the group, the component is moved from the far type to that one. The
// list is emptied on the way, so a second call does not repeat the work.
void Maker::SettleFarParts() {
    for (const FarPart& part : std::exchange(farParts_, {})) {
        const uint16_t near = GetTypeHandleFromComponent(tree_, part.group, part.name.c_str(), false);
        StructComponent component{};
        if (near == 0 || !GetComponent(tree_, part.group, part.position, &component)) continue;
        // A component that no longer refers to the far type is left alone.
        if (component.hType == part.type) {
            component.hType = near;
            SetComponent(tree_, part.group, part.position, &component);
        }
        // The texts came from GetComponent and are freed whether or not the component changed, but
        // only after SetComponent has used them.
        for (char* text : {component.lpszComponent, component.lpszRule, component.lpszPathName}) BlockFree(text);
    }
}

}  // namespace weft::treesmith
