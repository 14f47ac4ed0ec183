/*
 * Tests whether the ids, indexes, offsets and links of a loaded map lead somewhere, and gives the
 * first fault as text. The checks share the map, which they only read, the label set by At, which
 * Fail puts in front of the message, and the list of rules already looked at. A failed Require
 * throws, so the code behind it can use the value it tested. Rules are reached through components
 * and through item programs, whose jumps and repetitions are checked last.
 */
#include "formats/compiled_map_check.h"

#include <algorithm>

#include "formats/presentations.h"

namespace weft {
namespace {

/// Whether every chain ends: next(i) is the record behind record i, or `count` at the end.
template <class Next>
bool ChainsEnd(size_t count, Next next) {
    // seenBy[i] is the start of the walk that first reached record i, or count while none has. A
    // walk that meets its own mark is in a circle; one that meets the mark of an earlier walk can
    // stop, because that walk came to an end. So no record is marked twice. With links 0 to 1 and
    // 1 to 0, the walk from 0 marks both, finds its own mark at 0 and the answer is false.
    std::vector<size_t> seenBy(count, count);
    for (size_t start = 0; start < count; ++start) {
        for (size_t at = start; at < count; at = next(at)) {
            if (seenBy[at] == start) return false;
            if (seenBy[at] != count) break;
            seenBy[at] = start;
        }
    }
    return true;
}

}  // namespace

std::string CompiledMapCheck::Run() {
    try {
        CheckSettings();
        CheckTypes();
        CheckFamily();
        CheckComponents();
        CheckCards();
        CheckMaps();
        CheckAudits();
        CheckItemPrograms();
    } catch (const Fault& fault) {
        return fault.what;
    }
    return {};
}

// The text completes a sentence that begins with the last label, so it must read well behind
// "has": At("type", 3) and "a wrong name" give "type 3 has a wrong name".
void CompiledMapCheck::Fail(const char* what) const {
    throw Fault{std::string(kind_) + ' ' + std::to_string(number_) + " has " + what};
}

void CompiledMapCheck::CheckSettings() {
    const MapSettings& settings = map_.settings_;
    // An id of 0 passes, as everywhere in RequireEntry. No label has been set yet, so a fault here
    // is reported for "map 0", the initial one.
    for (uint16_t path : {settings.auditPath, settings.tracePath, settings.workFolder}) {
        RequireEntry(Pool::Texts, path, "a setting without its text");
    }
}

// ---------------------------------------------------------------------------------------------------------- types

void CompiledMapCheck::RequireSyntax(Flags<SyntaxFlag> flags, uint16_t value, uint16_t standIn,
                                     const char* what) const {
    if (flags.Has(SyntaxFlag::Variable)) {
        RequireType(value, what);
    } else {
        RequireEntry(Pool::Literals, value, what);
    }
    RequireEntry(Pool::Literals, standIn, what);
}

void CompiledMapCheck::CheckTypes() {
    Require(!map_.types_.empty(), "no types");
    for (size_t i = 0; i < map_.types_.size(); ++i) {
        const TypeRecord& type = map_.types_[i];
        At("type", i);
        RequireEntry(Pool::TypeNames, type.name, "a wrong name");
        RequireSyntax(type.releaseFlags, type.release, type.defaultRelease, "a wrong release character");
        RequireSyntax(type.initiatorFlags, type.initiator, type.defaultInitiator, "a wrong initiator");
        RequireSyntax(type.terminatorFlags, type.terminator, type.defaultTerminator, "a wrong terminator");
        RequireEntry(Pool::Literals, type.emptyValue, "a wrong empty value");
        RequireEntry(Pool::Texts, type.typeString, "a wrong type string");
        RequireEntry(Pool::XmlNames, type.xmlNames, "wrong XML names");
        RequireEntry(Pool::XmlTexts, type.xmlText, "a wrong XML text");
        // IsGroup decides which set of fields is read, group or item; a check must not look at the
        // set of the other kind.
        if (type.IsGroup()) {
            CheckGroup(type);
        } else {
            CheckItem(type);
        }
    }
}

/// Parents, siblings and subtypes: all walks over them must end.
void CompiledMapCheck::CheckFamily() {
    const ById<TypeId, TypeRecord>& types = map_.types_;
    for (size_t i = 0; i < types.size(); ++i) {
        const TypeRecord& type = types[i];
        At("type", i);
        // These links must be known to be in range before the lines below use them as indexes into
        // types.
        for (const TypeId relative :
             {type.parent, type.previousSibling, type.nextSibling, type.firstSubtype, type.lastSubtype}) {
            RequireType(relative, "a relative that does not exist");
        }
        // This link counts from 1 and 0 ends the chain, so a value equal to the number of types is
        // still right: with 5 types, 5 leads to types[4].
        Require(type.nextOfName <= types.size(), "a wrong chain of names");
        Require(type.firstSubtype == kNoType || types[type.firstSubtype].parent == TypeId(i),
                "a subtype with another parent");
        // Comparing neighbours is enough: if each next sibling has the same parent as the one
        // before it, the whole chain behind a first subtype belongs to that one parent.
        Require(type.nextSibling == kNoType || types[type.nextSibling].parent == type.parent,
                "a sibling with another parent");
    }

    // A circle belongs to no single type, so the label goes back to the whole map.
    At("map", 0);
    const auto follow = [&types](TypeId TypeRecord::*link) {
        return ChainsEnd(types.size(), [&types, link](size_t i) {
            const TypeId next = types[i].*link;
            return next == kNoType ? types.size() : static_cast<size_t>(next);
        });
    };
    Require(follow(&TypeRecord::parent), "types that are their own ancestors");
    Require(follow(&TypeRecord::nextSibling) && follow(&TypeRecord::previousSibling), "siblings in a circle");
    Require(ChainsEnd(types.size(),
                      [&types](size_t i) {
                          const size_t next = types[i].nextOfName;
                          return next == 0 ? types.size() : next - 1;
                      }),
            "types of one name in a circle");
}

void CompiledMapCheck::CheckGroup(const TypeRecord& type) {
    const GroupFields& group = type.group;
    RequireSyntax(group.delimiterFlags, group.delimiter, group.defaultDelimiter, "a wrong delimiter");
    RequireType(group.commentType, "a wrong comment type");
    RequireEntry(Pool::Literals, group.whiteSpace, "wrong white space");
    // Widened before the addition, so the sum cannot wrap in the narrower type of the fields. An
    // empty range right at the end of the table passes.
    Require(size_t{group.firstComponent} + group.componentCount <= map_.components_.size(), "too many components");
}

void CompiledMapCheck::CheckItem(const TypeRecord& type) {
    const ItemFields& item = type.item;
    RequireEntry(Pool::Literals, item.pad, "a wrong pad");
    RequireEntry(Pool::Presentations, item.presentation, "a wrong presentation");
    RequireEntry(Pool::Restrictions, item.defaultValue, "a wrong default value");
    CheckPresentation(item);
    if (item.restriction != 0) CheckRestrictions(type);
}

void CompiledMapCheck::CheckRestrictions(const TypeRecord& type) {
    const ItemFields& item = type.item;
    if (item.restrictionFlags.Has(RestrictionFlag::Characters)) {
        // Class numbers count from 1, hence the <=; CharacterClassOf takes 1 off without testing
        // again. The caller has already excluded 0. Such a type has no restriction entries, so
        // nothing below applies.
        Require(item.restriction <= map_.characterClasses_.size(), "a wrong character class");
        return;
    }
    if (type.state.Has(TypeState::RestrictionList)) {
        const std::vector<uint16_t>& lists = map_.restrictionLists_;
        // RestrictionsOf computes the same start and trusts the count found there, so this must
        // come before the loop below. The count stands at start and its ids follow, which is why
        // it must be less than what is left. With 8 numbers, exponent 2 and restriction 2, start
        // is 4, 4 numbers are left and the count can be 3 at most.
        const size_t start = (size_t{item.restriction} - 1) << map_.header_.restrictionListExponent;
        Require(start < lists.size() && lists[start] < lists.size() - start, "a wrong restriction list");
    }
    for (uint16_t id : map_.RestrictionsOf(type)) {
        const ByteView entry = map_.Entry(Pool::Restrictions, id);
        // Unlike in RequireEntry, an id of 0 gets no exemption: whatever a restriction list names
        // must have an entry.
        Require(entry.data() != nullptr, "a wrong restriction");
        Require(!item.restrictionFlags.Has(RestrictionFlag::Ranges) || ReadRestrictionRange(entry), "a damaged range");
    }
}

void CompiledMapCheck::CheckPresentation(const ItemFields& item) {
    // The flags Number and DateTime choose how the entry is read; with neither, its content is not
    // looked at. Both readers are run to their end first, because Next also stops at damage and
    // only Ok tells the two apart.
    const ByteView entry = map_.Entry(Pool::Presentations, item.presentation);
    if (item.format.Has(ItemFormat::Number)) {
        NumberPresentationReader reader(entry);
        while (const auto element = reader.Next()) RequireType(element->type, "a wrong separator item");
        Require(reader.Ok(), "a damaged number presentation");
    } else if (item.format.Has(ItemFormat::DateTime)) {
        DatePresentationReader reader(entry);
        while (reader.Next()) continue;
        Require(reader.Ok(), "a damaged date presentation");
    }
}

// ------------------------------------------------------------------------------------- components, cards and maps

void CompiledMapCheck::CheckComponents() {
    for (size_t i = 0; i < map_.components_.size(); ++i) {
        const ComponentRecord& component = map_.components_[i];
        At("component", i);
        RequireType(component.type, "a wrong type");
        Require(component.minimum >= 0 && component.maximum >= 0, "a negative count");
        // Here 0 means that the component has no rule. CheckRule itself makes no such exception.
        if (component.rule != 0) CheckRule(component.rule);
    }
}

void CompiledMapCheck::CheckCards() {
    Require(map_.header_.ownCardCount <= map_.cards_.size(), "too few cards");
    for (size_t i = 0; i < map_.cards_.size(); ++i) {
        const CardRecord& card = map_.cards_[i];
        At("card", i);
        // Stricter than RequireEntry: the name must be there and have at least two bytes, and an
        // id of 0 is not let through unless its entry is that long.
        Require(map_.Entry(Pool::CardNames, card.name).size() >= sizeof(uint16_t), "no name");
        RequireEntry(Pool::TypeNames, card.typeName, "a wrong type name");
        RequireType(card.type, "a wrong type");
        for (uint16_t text : {card.resource, card.metadataLocation, card.backupFile}) {
            RequireEntry(Pool::Texts, text, "a wrong text");
        }
        RequireEntry(Pool::Database, card.databaseQuery, "a wrong database query");
        RequireEntry(Pool::Database, card.databaseCommand, "a wrong database command");
        RequireEntry(Pool::XmlTexts, card.xmlNamespaces, "wrong XML namespaces");
    }
}

void CompiledMapCheck::CheckMaps() {
    Require(!map_.maps_.empty(), "no map record");
    for (size_t i = 0; i < map_.maps_.size(); ++i) {
        const MapRecord& map = map_.maps_[i];
        At("map", i);
        RequireEntry(Pool::MapNames, map.name, "a wrong name");
        Require(map_.cards_.HasAll(map.Inputs()), "too many inputs");
        Require(map_.cards_.HasAll(map.Outputs()), "too many outputs");
    }

    // Only the first map record has its cards tested for direction and for being among the map's
    // own cards. For the others it is enough that their ranges fit into the card table.
    const MapRecord& own = map_.maps_[0];
    At("map", 0);
    for (const CardId card : own.Inputs())
        Require(map_.OwnCards().Has(card) && map_.cards_[card].IsInput(), "an input that is none");
    for (const CardId card : own.Outputs())
        Require(map_.OwnCards().Has(card) && !map_.cards_[card].IsInput(), "an output that is none");
}

void CompiledMapCheck::CheckAudits() {
    for (size_t i = 0; i < map_.audits_.size(); ++i) {
        At("audit", i);
        // PathOf gives an empty path for a damaged entry, so the next line catches damage as well
        // as a path without steps.
        const AuditPath path = map_.PathOf(map_.audits_[i]);
        Require(!path.steps.empty(), "no path");
        CheckSteps(path.steps, true);
    }
}

// ---------------------------------------------------------------------------------------------------------- rules

void CompiledMapCheck::CheckRule(uint32_t id) {
    // A rule can be used from many places but is checked once. That is enough because the outcome
    // depends on nothing but the rule; only the label in the message differs, and it names the
    // first user.
    if (checkedRules_.size() <= id) checkedRules_.resize(id + 1);
    if (checkedRules_[id]) return;
    checkedRules_[id] = true;

    const ByteView entry = map_.Entry(Pool::Rules, id);
    Require(!entry.empty(), "no rule");
    const std::optional<RuleBody> rule = OpenRule(entry);
    Require(rule.has_value(), "a damaged rule");
    // Two walks over the same code: the first makes sure that it divides into whole expressions up
    // to its end, the second looks into the single records. The second has no test for stopping
    // early and relies on the first. References in a rule that is not framed are taken to begin
    // with a card.
    RuleReader expressions(rule->code);
    while (!expressions.AtEnd()) Require(expressions.SkipExpression(), "a damaged rule");
    RuleReader records(rule->code);
    while (const auto record = records.Next()) CheckRuleRecord(*record, !rule->framed);
}

void CompiledMapCheck::CheckRuleRecord(const RuleRecord& record, bool ofMap) {
    // The operand in the first two bytes. If they are missing, 65535 takes their place, which the
    // bound checks below refuse in any table of up to 65535 records.
    const auto word = [&record] { return size_t{ReadLe16(record.data, 0).value_or(UINT16_MAX)}; };
    switch (static_cast<Opcode>(record.code)) {
        case Opcode::TypeName: {
            const auto steps = ReadObjectSteps(record.data);
            Require(steps.has_value(), "a damaged reference in its rule");
            return CheckSteps(*steps, ofMap);
        }
        case Opcode::Type:
        case Opcode::ComponentOp:
            return RequireType(word(), "a wrong type in its rule");
        case Opcode::MapName:
            return Require(word() < map_.maps_.size(), "a call of no map in its rule");
        case Opcode::StringLiteral:
            return Require(ReadStringLiteral(record.data).has_value(), "a damaged text in its rule");
        case Opcode::LiteralSeries:
            return Require(ReadLiteralSeries(record.data).has_value(), "a damaged series in its rule");
        case Opcode::DbQueryOp:
        case Opcode::DbLookupOp:
            // These two may come without an operand. If there is one, it must name an entry, and 0
            // is not exempt.
            if (!record.data.empty()) {
                Require(map_.Entry(Pool::Database, word()).data() != nullptr, "a wrong database entry in its rule");
            }
            return;
        default:
            return;
    }
}

void CompiledMapCheck::CheckSteps(const std::vector<ObjectStep>& steps, bool fromCard) {
    for (size_t i = 0; i < steps.size(); ++i) {
        // From a card, the first step is a card number and the later ones are type numbers. With 2
        // cards and 10 types, the steps 1, 9 pass, but 5, 9 fail at the first step; without a
        // card, both pass.
        const size_t count = fromCard && i == 0 ? map_.cards_.size() : map_.types_.size();
        Require(steps[i].number < count, "a reference to nothing");
    }
}

// -------------------------------------------------------------------------------------------------- item programs

void CompiledMapCheck::CheckOperand(ItemOperand operand, uint32_t value) {
    switch (operand) {
        case ItemOperand::Type:
            return RequireType(value, "an instruction with a wrong type");
        case ItemOperand::Literal:
            return RequireEntry(Pool::Literals, value, "an instruction with a wrong literal");
        case ItemOperand::Rule:
            return CheckRule(value);
        default:
            return;
    }
}

/// Every jump must stay in its program and in its repetition, so that whoever walks a program never runs out of it and
/// never closes a repetition that is not open.
void CompiledMapCheck::CheckItemPrograms() {
    const ByteView programs = map_.itemPrograms_;
    struct Jump {
        size_t from;
        size_t to;
    };
    // Jumps are collected and judged after the loop, because the target of a forward jump has no
    // scope yet when the jump is read.
    std::vector<Jump> jumps;
    // Each program and each repetition is a scope; 0 is where no instruction begins.
    std::vector<uint32_t> scopeAt(programs.size());
    std::vector<bool> beginsProgram(programs.size());
    std::vector<size_t> bodies;  // of the open repetitions
    std::vector<uint32_t> scopes = {1};
    uint32_t lastScope = 1;

    bool behindEnd = true;
    for (size_t at = 0; at < programs.size();) {
        At("item program byte", at);
        const auto item = ReadItemInstruction(programs, at);
        Require(item.has_value(), "no instruction");
        CheckOperand(item->Info().first, item->first);
        CheckOperand(item->Info().second, item->second);
        // Recorded before the switch changes the scopes, so a RepeatStart belongs to the part
        // around it, and the instruction that closes a repetition belongs to the body. An End
        // still counts to its own program.
        scopeAt[at] = scopes.back();
        beginsProgram[at] = behindEnd;
        behindEnd = item->code == ItemCode::End;
        const size_t next = at + item->Length();

        switch (item->code) {
            case ItemCode::End:
                Require(bodies.empty(), "an end inside a repetition");
                // Scope numbers are never used again, so two programs, or two repetitions side by
                // side, cannot be taken for one another. A program with two repetitions in a row
                // has the scopes 1, 2 and 3, and the next program gets 4.
                scopes.back() = ++lastScope;
                break;
            case ItemCode::RepeatStart:
                bodies.push_back(next);
                scopes.push_back(++lastScope);
                break;
            case ItemCode::Repeat:
            case ItemCode::RepeatShared:
            case ItemCode::RepeatFar:
            case ItemCode::RepeatSharedFar:
                // The operand is the distance back to the first instruction of the body and must
                // fit the innermost open repetition. With a body that begins at 11, a Repeat at 20
                // must carry 9.
                Require(!bodies.empty() && bodies.back() + item->first == at, "the end of another repetition");
                bodies.pop_back();
                scopes.pop_back();
                break;
            case ItemCode::RepeatWhilePresent:
            case ItemCode::RepeatWhilePresentFar:
                // A jump backwards. The distance may reach the very first byte but not go before
                // it, and 0 would make the instruction jump to itself.
                Require(item->first != 0 && item->first <= at, "a wrong distance");
                jumps.push_back({at, at - item->first});
                break;
            case ItemCode::AlternativeEnd:
                // A jump forwards, which must land inside the bytes: at 90 of 100, the largest
                // distance is 9.
                Require(item->first != 0 && item->first < programs.size() - at, "a wrong distance");
                jumps.push_back({at, at + item->first});
                break;
            default:
                break;
        }
        at = next;
        // The last instruction must be an End. As an End is refused inside a repetition, this also
        // means that none is left open.
        Require(at < programs.size() || behindEnd, "no end behind it");
    }

    for (const Jump& jump : jumps) {
        At("item program byte", jump.from);
        // A target in the middle of an instruction has scope 0, which no jump has because scopes
        // begin at 1, so it fails here too.
        Require(scopeAt[jump.to] == scopeAt[jump.from], "a jump into another part");
    }
    // A program begins at byte 0 or right behind an End; an offset to any other instruction is
    // refused, even if that instruction is whole.
    const auto isProgram = [&](size_t at) { return at < programs.size() && beginsProgram[at]; };
    for (size_t i = 0; i < map_.cards_.size(); ++i) {
        At("card", i);
        Require(map_.cards_[i].IsInput() || isProgram(map_.cards_[i].program), "a wrong item program");
    }
    for (size_t i = 0; i < map_.typePrograms_.size(); ++i) {
        At("type", i);
        // Values up to kTrivialTypeProgram are not taken as offsets. The table has one number for
        // each type, so i is also the number of the type.
        Require(map_.typePrograms_[i] <= kTrivialTypeProgram || isProgram(map_.typePrograms_[i]),
                "a wrong item program");
    }
}

}  // namespace weft
