#include "design/mapcheck/rule_series.h"

#include <algorithm>
#include <functional>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "design/compiler/model/type_names.h"
#include "design/mapcheck/names_that_fit.h"
#include "design/mapcheck/several_values.h"

namespace weft::mapcheck {
namespace {

using compiler::PathPart;

bool IsComparison(const RuleRecord& record) {
    return record.code >= static_cast<uint16_t>(Opcode::EqOp) && record.code <= static_cast<uint16_t>(Opcode::GtOp);
}

bool IsOneOf(const RuleRecord& record, std::initializer_list<Opcode> codes) {
    return std::ranges::any_of(codes, [&record](Opcode code) { return record.Is(code); });
}

/// Functions that hand out one member after the other.
bool Leads(const RuleRecord& function) {
    return IsOneOf(function, {Opcode::Extract, Opcode::Unique, Opcode::SortUp, Opcode::SortDown, Opcode::RejectOp});
}

/// Text, number or whatever a function makes of its first operand; nothing of nothing.
bool IsOfFirst(const RuleRecord& function) {
    const OpcodeInfo* const info = FindOpcode(function.code);
    return info && (info->family == OpcodeFamily::Text || info->family == OpcodeFamily::Number ||
                    info->family == OpcodeFamily::Date || info->family == OpcodeFamily::Encoding);
}

/// What is left of an expression without some of the objects that it names.
class ValueWithout {
  public:
    /// `isMissing` is asked at each reference.
    ValueWithout(const std::function<bool(const RuleReader&)>& isMissing,
                 const decltype(CheckedRule::givesWithout)& givesWithout)
        : isMissing_(isMissing), givesWithout_(givesWithout) {}

    /// Whether the next operand still has a value; the reader goes behind it. Choices are taken to know what they do,
    /// unless they compare what is missing.
    bool Stays(RuleReader& in) const {
        const RuleReader start = in;
        const RuleRecord record = in.Next().value_or(RuleRecord());
        if (record.Is(Opcode::Type)) return !isMissing_(start);
        if (record.Is(Opcode::StringLiteral)) return true;
        if (record.Is(Opcode::MapName)) return MapStays(WideRuleText(record.data), in);
        if (record.Is(Opcode::If)) return BranchStays(in);
        bool stays = record.Is(Opcode::Count) || record.Is(Opcode::CountAbs) || record.Is(Opcode::Sum);
        for (unsigned i = 0; i < OperandCount(record.code); ++i) {
            if (record.Is(Opcode::AddOp) || (i == 0 && IsOfFirst(record))) {
                stays |= Stays(in);
            } else {
                in.SkipExpression();
            }
        }
        return stays;
    }

  private:
    /// IF(Qty:Item:Rec:In < 5, Sku:Item:Rec:In + ";"): what is missing comes before all that is there.
    bool BranchStays(RuleReader& in) const {
        RuleReader operands = in;
        const RuleRecord condition = operands.Next().value_or(RuleRecord());
        const bool asksMissing = IsComparison(condition) && IsMissing(operands);
        if (asksMissing) operands.SkipExpression();
        const OpcodeInfo* const other = asksMissing && operands.Peek() ? FindOpcode(operands.Peek()->code) : nullptr;
        const bool isLess = condition.Is(Opcode::LtOp) || condition.Is(Opcode::LeOp) || condition.Is(Opcode::NeOp);
        in.SkipExpression();
        if (!isLess) in.SkipExpression();
        const bool isAboutMissing = NamesMissing(in);
        const bool stays = Stays(in);
        if (isLess) in.SkipExpression();
        return other && other->family == OpcodeFamily::Literal && isAboutMissing && stays;
    }

    bool IsMissing(const RuleReader& operand) const {
        return operand.Peek() && operand.Peek()->Is(Opcode::Type) && isMissing_(operand);
    }

    bool NamesMissing(RuleReader in) const {
        RuleReader end = in;
        end.SkipExpression();
        for (; in.Position() < end.Position(); in.Next())
            if (IsMissing(in)) return true;
        return false;
    }

    /// A map is not called with a function that has nothing to hand out.
    bool MapStays(const std::u16string& map, RuleReader& arguments) const {
        bool isCalled = true;
        std::vector<size_t> missing;
        size_t count = 0;
        for (size_t pending = 1; pending > 0; --pending) {
            const RuleRecord record = arguments.Next().value_or(RuleRecord());
            if (record.Is(Opcode::MapParameterList)) {
                pending += 2;
            } else if (record.Is(Opcode::MapParameter)) {
                const RuleRecord argument = arguments.Peek().value_or(RuleRecord());
                if (!Stays(arguments)) {
                    missing.push_back(count);
                    isCalled &= !Leads(argument) && !argument.Is(Opcode::Clone);
                }
                ++count;
            }
        }
        return isCalled && missing.size() < count && givesWithout_ && (*givesWithout_)(map, missing);
    }

    const std::function<bool(const RuleReader&)>& isMissing_;
    const decltype(CheckedRule::givesWithout) givesWithout_;
};

class SeriesCheck {
  public:
    SeriesCheck(const CheckedRule& rule, const std::set<CardId>& singles)
        : rule_(rule), c_(rule.compilation), singles_(singles) {}

    void Run(bool fillsSeries, bool hasSeveralValues) {
        const RuleReader value(rule_.text.Value());
        RuleReader in = value;
        Walk(in, own_);
        CheckFound(own_);
        for (const Search& search : searches_) CheckSearch(search);
        CheckTotals();
        if (!fillsSeries) return;
        CheckOrdered();
        if (hasSeveralValues) {
            CheckKinds(value);
            CheckExtracted(value);
        } else {
            CheckSingle();
        }
    }

  private:
    /// A reference, and where it stands in the rule's code.
    struct Use {
        size_t position = 0;
        std::vector<PathPart> path;
        std::vector<ObjectStep> steps;

        bool BeginsWith(std::span<const ObjectStep> other) const {
            return steps.size() >= other.size() && std::equal(other.begin(), other.end(), steps.begin());
        }
    };
    /// A piece of the rule's code.
    struct CodeSpan {
        size_t begin = 0, end = 0;

        bool Has(const Use& use) const { return use.position >= begin && use.position < end; }
    };
    /// LOOKUP: `found` up to the last one that it goes through, and two of its fields that it wants to be equal.
    struct Search : CodeSpan {
        std::vector<ObjectStep> found;
        std::optional<Use> key, wanted;
        std::vector<Use> uses;    // what it goes through
        bool givesValue = false;  // to the rule itself, which does not only ask whether there is any
    };
    /// UNIQUE, SORTUP or SORTDOWN in a part that IF or EITHER may leave out.
    struct Ordered {
        std::u16string function;
        Use use;
        CodeSpan part;
    };
    /// A function that makes one value of all that it goes through.
    struct Total {
        std::u16string function;
        std::vector<Use> uses;
    };

    std::optional<Use> Read(const RuleReader& at) const {
        const std::optional<RuleRecord> record = at.Peek();
        if (!record || !record->Is(Opcode::Type)) return std::nullopt;
        Use use = {at.Position(), compiler::ReadPath(record->data), {}};
        try {
            use.steps = compiler::ResolveReference(c_, rule_.target, use.path);
        } catch (const compiler::CompileError&) {
            return std::nullopt;
        }
        return use;
    }

    TypeId TypeAt(const Use& use, size_t step) const {
        return step == 0 ? c_.cards[use.steps.front().Card()].record.type : use.steps[step].Type();
    }
    /// The steps up to the last one that goes from object to object; empty without one.
    std::vector<ObjectStep> Moving(const Use& use) const {
        for (size_t i = use.steps.size(); i-- > 1;) {
            if (use.steps[i].pick == Pick::Every && MostInside(c_, TypeAt(use, i - 1), use.steps[i].Type()) != 1)
                return {use.steps.begin(), use.steps.begin() + static_cast<ptrdiff_t>(i) + 1};
        }
        return {};
    }

    // -------------------------------------------------------------------------------------------------- the whole rule

    /// The next operand. `uses`: references that go through their objects together.
    void Walk(RuleReader& in, std::vector<Use>& uses) {
        if (std::optional<Use> use = Read(in)) {
            all_.push_back(*use);
            uses.push_back(std::move(*use));
        }
        const size_t begin = in.Position();
        const std::optional<RuleRecord> record = in.Next();
        if (!record || record->Is(Opcode::Type)) return;
        if (IsComparison(*record)) Compare(*record, in);
        const OpcodeInfo* const info = FindOpcode(record->code);
        const bool hasOwn = info && (info->family == OpcodeFamily::Series || info->reach == Reach::Series);
        const std::optional<size_t> outer = search_;
        const std::optional<Use> outerFound = found_;
        const bool isOwn = &uses == &own_, wasAsked = isAsked_;
        if (isOwn && Leads(*record)) {
            RuleReader first = in;
            bool mayFindNone = record->Is(Opcode::Extract), isDistinct = record->Is(Opcode::Unique);
            while (first.Peek() && !first.Peek()->Is(Opcode::Type) && OperandCount(first.Peek()->code) != 0) {
                mayFindNone |= first.Peek()->Is(Opcode::Extract);
                isDistinct |= first.Next()->Is(Opcode::Unique);
            }
            if (std::optional<Use> leading = Read(first)) {
                if (mayFindNone) extracted_.push_back(*leading);
                if (isDistinct) distinct_.push_back(*leading);
                if (part_.end != 0 && (isDistinct || IsOneOf(*record, {Opcode::SortUp, Opcode::SortDown})))
                    ordered_.push_back({isDistinct ? u"UNIQUE" : ToUtf16(info->Keyword()), *leading, part_});
                leading_.push_back(std::move(*leading));
            }
        }
        if (record->Is(Opcode::Lookup) || record->Is(Opcode::Extract)) found_ = Read(in);
        if (record->Is(Opcode::Lookup)) {
            search_ = searches_.size();
            searches_.push_back({{begin, 0}, found_ ? Moving(*found_) : std::vector<ObjectStep>(), {}, {}});
        }
        std::vector<Use> inside;
        const CodeSpan outerPart = part_;
        for (unsigned i = 0; i < OperandCount(record->code); ++i) {
            if (i != 0 && IsOneOf(*record, {Opcode::If, Opcode::Either})) {
                RuleReader end = in;
                end.SkipExpression();
                part_ = {in.Position(), end.Position()};
            }
            isAsked_ =
                wasAsked || (info && info->family == OpcodeFamily::Condition) || (record->Is(Opcode::If) && i == 0);
            Walk(in, hasOwn ? inside : uses);
        }
        isAsked_ = wasAsked;
        part_ = outerPart;
        if (hasOwn) CheckFound(inside);
        if (record->Is(Opcode::Lookup)) {
            Search& search = searches_[*search_];
            search.end = in.Position();
            search.givesValue = isOwn && !isAsked_;
            search.uses = std::move(inside);
        } else if (isOwn && IsOneOf(*record, {Opcode::Sum, Opcode::Count, Opcode::CountAbs, Opcode::MaxOp,
                                              Opcode::MinOp, Opcode::SeriesToText})) {
            totals_.push_back({ToUtf16(info->Keyword()), std::move(inside)});
        }
        search_ = outer;
        found_ = outerFound;
    }

    void Compare(const RuleRecord& comparison, RuleReader in) {
        const std::optional<Use> first = Read(in);
        in.SkipExpression();
        const std::optional<Use> second = Read(in);
        if (!first || !second) return;
        const size_t most = std::min(first->steps.size(), second->steps.size());
        size_t same = 0;
        while (same < most && first->steps[same] == second->steps[same]) ++same;
        if (same == 0 || same == most) return;
        const TypeId around = TypeAt(*first, same - 1);
        const TypeId one = first->steps[same].Type(), other = second->steps[same].Type();
        if (IsKind(around, one) && IsKind(around, other) && one != other) {
            const std::u16string text = ReferenceText(second->path);
            const bool findsSecond = found_ && found_->BeginsWith({second->steps.data(), same + 1});
            return Warn(Message::ComparedWithItself, *second, text,
                        FormatTemplate(Text("NeverBoth"), ReferenceText(first->path), text, c_.types[around].name,
                                       c_.types[one].name, c_.types[other].name,
                                       FoundText(findsSecond ? *second : *first, same),
                                       c_.types[findsSecond ? other : one].name));
        }
        if (!comparison.Is(Opcode::EqOp) || !search_ || searches_[*search_].found.empty()) return;
        Search& search = searches_[*search_];
        if (!first->BeginsWith(search.found) || !second->BeginsWith(search.found)) return;
        search.key = first;
        search.wanted = second;
    }

    /// Whether an object of `around` is either of that type or of another one.
    bool IsKind(TypeId around, TypeId type) const {
        if (around == kNoType || type == kNoType) return false;
        const compiler::CompiledType& whole = c_.types[around];
        if (whole.Is(TypeClass::Partitioned)) return c_.types[type].record.parent == around;
        return whole.record.IsGroup() && whole.record.group.flags.Has(GroupFlag::Choice) &&
               compiler::IsComponent(c_, around, type);
    }

    /// A search in the list on whose objects the rule stands.
    void CheckSearch(const Search& search) {
        const bool standsThere =
            std::ranges::any_of(all_, [&](const Use& use) { return !search.Has(use) && use.BeginsWith(search.found); });
        if (!search.key || !standsThere) return;
        const std::u16string text = ReferenceText(search.wanted->path);
        Warn(Message::ComparedWithItself, *search.wanted, text,
             FormatTemplate(Text("OfOneObject"), ReferenceText(search.key->path), text,
                            c_.types[search.found.back().Type()].name, search.wanted->path.front().name));
    }

    // ------------------------------------------------------------------------------------------------------------- IN

    /// Two that IN finds have nothing to do with each other, though both lie in the same records.
    void CheckFound(const std::vector<Use>& uses) {
        struct Found {
            std::u16string outer, name;
            const Use* use;
        };
        std::vector<Found> known;  // each name once
        for (const Use& use : uses) {
            const auto at = std::ranges::find(use.path, Opcode::InOp, &PathPart::relation);
            if (at == use.path.end()) continue;
            const Found found = {ReferenceText({use.path.begin(), at}), at->name, &use};
            const auto isIt = [&found](const Found& one) { return one.outer == found.outer && one.name == found.name; };
            if (std::ranges::any_of(known, isIt)) continue;
            for (const Found& other : known)
                if (other.outer == found.outer && WarnOfBoth(*other.use, use, {use.path.begin(), at})) return;
            known.push_back(found);
        }
    }

    bool WarnOfBoth(const Use& first, const Use& second, const std::vector<PathPart>& outer) {
        const std::string one = ToUtf8(first.path[outer.size()].name), other = ToUtf8(second.path[outer.size()].name);
        const TypeId whole = compiler::TypeReached(c_, compiler::ResolveReference(c_, rule_.target, outer));
        const TypeId record = RecordOf(whole, one, other);
        if (record == kNoType) return false;
        const std::u16string text = ReferenceText(second.path);
        const std::string in = c_.types[record].name + " IN " + ToUtf8(ReferenceText(outer));
        Warn(Message::EveryCombination, second, text,
             FormatTemplate(Text("EveryCombination"), ReferenceText(first.path), text, WayTo(c_, record, one) + in,
                            WayTo(c_, record, other) + in, c_.types[record].name));
        return true;
    }

    /// The innermost group that there may be several of inside the whole, and that holds both; none without one.
    TypeId RecordOf(TypeId whole, const std::string& one, const std::string& other) const {
        constexpr size_t kMostTypes = 500;
        struct Place {
            TypeId type;
            bool repeats;
        };
        std::vector<Place> places = {{whole, false}};
        TypeId found{};
        for (size_t i = 0; i < places.size() && i < kMostTypes; ++i) {
            const Place around = places[i];
            if (around.repeats && !WayTo(c_, around.type, one).empty() && !WayTo(c_, around.type, other).empty())
                found = around.type;
            const compiler::CompiledType& type = c_.types[around.type];
            if (!type.record.IsGroup()) continue;
            const GroupFields& group = type.record.group;
            for (uint16_t part = 0; part < group.componentCount; ++part) {
                const ComponentRecord& component = c_.components[size_t{group.firstComponent} + part];
                const bool isKnown = std::ranges::find(places, component.type, &Place::type) != places.end();
                if (component.type != kNoType && !isKnown)
                    places.push_back({component.type, around.repeats || component.maximum != 1});
            }
        }
        return found;
    }

    // -------------------------------------------------------------------------------------------- values of the rule

    /// A column of what searches find: they go through the objects of their conditions by themselves.
    void CheckSingle() {
        const auto isOfSearch = [this](const Use& use) {
            return std::ranges::any_of(searches_, [&](const Search& one) { return one.givesValue && one.Has(use); });
        };
        for (const Search& search : searches_) {
            if (!search.givesValue) continue;
            for (const Use& use : search.uses) {
                const std::vector<ObjectStep> moving = Moving(use);
                const bool isSingle = moving.size() == 2 && singles_.contains(moving.front().Card());
                const auto isNamedBeside = [&](const Use& other) {
                    return other.BeginsWith(moving) && !isOfSearch(other);
                };
                if (moving.empty() || isSingle || use.BeginsWith(search.found) ||
                    std::ranges::any_of(all_, isNamedBeside))
                    continue;
                const std::u16string text = ReferenceText(use.path);
                return Warn(Message::OneOfSearch, use, text, FormatTemplate(Text("OneOfSearch"), text));
            }
        }
    }

    /// Whether the object at the step before this one begins with what is named, as an order does with its number.
    bool IsFirstInside(const Use& use, size_t step) const {
        for (; step < use.steps.size(); ++step) {
            const TypeId whole = TypeAt(use, step - 1), part = use.steps[step].Type();
            if (!compiler::IsComponent(c_, whole, part)) return false;
            if (c_.components[c_.types[whole].record.group.firstComponent].type != part) return false;
        }
        return true;
    }

    /// UNIQUE(Client:Order:In) + SUM(Qty:Item:Order:In): the rule stands on the first order of each client. Who names
    /// something else of that order knows it, and so does who wants each number once of orders that come twice.
    void CheckTotals() {
        if (distinct_.size() != 1 || leading_.size() != 1) return;
        const Use& each = distinct_.front();
        for (const Total& total : totals_) {
            for (const Use& use : total.uses) {
                if (!ordered_.empty() && !ordered_.front().part.Has(use)) continue;  // it leads in its part only
                std::vector<ObjectStep> around = Moving(use);
                if (!around.empty()) around = Moving({0, {}, {around.begin(), around.end() - 1}});
                const auto isOther = [&](const Use& other) {
                    return other.BeginsWith(around) && other.steps != each.steps;
                };
                if (around.empty() || around.back().Type() == kNoType || !each.BeginsWith(around) ||
                    IsFirstInside(each, around.size()) || std::ranges::any_of(own_, isOther))
                    continue;
                return Warn(Message::FirstOfEach, use, ReferenceText(use.path),
                            FormatTemplate(Text("FirstOfEach"), total.function, c_.types[around.back().Type()].name,
                                           each.path.back().name, ReferenceText(each.path), each.path.front().name));
            }
        }
    }

    /// IF(State:Order:In = "open", SORTUP(Day:Order:In) + Id:Order:In): who names the orders outside of a part that may
    /// be left out, or goes through what is in them, has the rule stand on each.
    void CheckOrdered() {
        for (const Ordered& ordered : ordered_) {
            const std::vector<ObjectStep> object = Moving(ordered.use);
            if (object.empty() || object.back().Type() == kNoType) continue;
            const auto isBeside = [&](const Use& use) { return use.BeginsWith(object) && !ordered.part.Has(use); };
            const auto isNamed = [&](const Use& use) { return use.BeginsWith(object) && ordered.part.Has(use); };
            const auto isInside = [&](const Use& use) { return isBeside(use) && Moving(use) != object; };
            if (std::ranges::none_of(own_, isBeside) &&
                !(std::ranges::any_of(own_, isNamed) && std::ranges::any_of(all_, isInside)))
                continue;
            const std::u16string text = ReferenceText(ordered.use.path);
            return Warn(
                Message::FirstOfEach, ordered.use, text,
                FormatTemplate(Text("OneAtATime"), ordered.function, c_.types[object.back().Type()].name, text));
        }
    }

    /// A rule about one kind of records that has a value for the others, too.
    void CheckKinds(RuleReader value) {
        const Use* kind = nullptr;
        size_t at = 0;
        for (const Use& use : own_) {
            const std::vector<ObjectStep> moving = Moving(use);
            const size_t next = moving.size();
            if (next < 2 || next >= use.steps.size() || !IsKind(moving.back().Type(), use.steps[next].Type())) continue;
            if (kind && !use.BeginsWith({kind->steps.data(), at + 1})) return;  // it knows of several
            kind = &use;
            at = next;
        }
        if (!kind || kind->path.size() != kind->steps.size()) return;
        const std::span<const ObjectStep> object(kind->steps.data(), at + 1);
        if (std::ranges::any_of(leading_, [object](const Use& use) { return use.BeginsWith(object); })) return;
        const auto isMissing = [&](const RuleReader& reference) {
            const std::optional<Use> use = Read(reference);
            return !use || use->BeginsWith(object);
        };
        if (!ValueWithout(isMissing, rule_.givesWithout).Stays(value)) return;
        const std::u16string text =
            ReferenceText({kind->path.begin(), kind->path.begin() + static_cast<ptrdiff_t>(at) + 1});
        Warn(Message::ValueWithout, *kind, text,
             FormatTemplate(Text("ValueWithout"), text, c_.types[kind->steps[at - 1].Type()].name,
                            c_.types[kind->steps[at].Type()].name, FoundText(*kind, at)));
    }

    /// EXTRACT(Id:Row:In, ...) + " is open" is a line also where nothing is open.
    void CheckExtracted(const RuleReader& value) {
        if (extracted_.size() != 1) return;
        const Use& found = extracted_.front();
        const std::vector<ObjectStep> object = Moving(found);
        if (object.empty() || found.path.size() != found.steps.size()) return;
        const auto isMissing = [&](const RuleReader& reference) {
            const std::optional<Use> use = Read(reference);
            return !use || use->BeginsWith(object);
        };
        RuleReader in = value;
        if (!ValueWithout(isMissing, rule_.givesWithout).Stays(in)) return;
        const std::u16string text =
            ReferenceText({found.path.begin(), found.path.begin() + static_cast<ptrdiff_t>(object.size())});
        Warn(Message::ValueWithout, found, text, FormatTemplate(Text("ExtractsNone"), text));
    }

    // -------------------------------------------------------------------------------------------------------- findings

    /// The reference with IN in place of the step before this one: "Id:Item IN Src" for Id:Item:Rec:Src.
    static std::u16string FoundText(const Use& use, size_t step) {
        if (use.path.size() != use.steps.size() || step < 2) return ReferenceText(use.path);
        const auto at = use.path.begin() + static_cast<ptrdiff_t>(step);
        return ReferenceText({at, use.path.end()}) + u" IN " + ReferenceText({use.path.begin(), at - 1});
    }

    void Warn(Message message, const Use& about, const std::u16string& text, std::u16string reason) const {
        const auto plain = [&about](size_t i) { return about.path[i].name.substr(0, about.path[i].name.find(u'[')); };
        const size_t last = about.path.size() - 1;
        rule_.report({.message = message,
                      .text = FormatTemplate(Text(message), rule_.map, rule_.object, text),
                      .name = text,
                      .passage = rule_.text.Find(plain(last), last > 0 ? plain(last - 1) : u""),
                      .reason = std::move(reason)});
    }

    const CheckedRule& rule_;
    compiler::Compilation& c_;
    const std::set<CardId>& singles_;
    std::vector<Use> all_;
    std::vector<Use> own_;        // outside of functions that go through objects by themselves
    std::vector<Use> leading_;    // whose members are handed out there: the rule stands on them
    std::vector<Use> extracted_;  // ... or on nothing
    std::vector<Use> distinct_;   // ... or on the first of several
    std::vector<Ordered> ordered_;
    std::vector<Total> totals_;  // in the rule itself
    std::vector<Search> searches_;
    bool isAsked_ = false;          // the reader is in a condition
    CodeSpan part_;                 // the innermost one in which it is, of those that may be left out
    std::optional<size_t> search_;  // the LOOKUP in which the reader is
    std::optional<Use> found_;      // what that, or EXTRACT, looks for
};

}  // namespace

bool GivesWithout(const RuleText& rule, const std::vector<std::u16string>& missingCards) {
    const auto isMissing = [&](const RuleReader& reference) {
        const std::vector<PathPart> path = compiler::ReadPath(reference.Peek()->data);
        return path.empty() || std::ranges::find(missingCards, path.front().name) != missingCards.end();
    };
    RuleReader value(rule.Value());
    return rule.IsValid() && ValueWithout(isMissing, nullptr).Stays(value);
}

void CheckSeries(const CheckedRule& rule, const std::set<CardId>& singles, bool fillsSeries, bool hasSeveralValues) {
    SeriesCheck(rule, singles).Run(fillsSeries, hasSeveralValues);
}

}  // namespace weft::mapcheck
