/*
 * Translates the object tree of a card into an instruction program, and the types it uses into
 * programs of their own. ItemProgramCompiler walks the tree, works out for each component which
 * occurrences are required, optional or repeated, and has Program write the instructions. Types
 * met on the way are queued by Call and compiled after the card. Finished programs are appended to
 * Compilation::itemPrograms, while literals, the type marks and the deepest loop nesting are
 * shared through the same Compilation, so a type gets its program only once.
 */
#include "design/compiler/item_programs.h"

#include <algorithm>
#include <deque>
#include <utility>

#include "formats/item_program.h"

namespace weft::compiler {
namespace {

bool IsDelimited(const CompiledType& type) {
    return type.Is(TypeClass::DelimitedGroup);
}
bool IsExplicit(const CompiledType& type) {
    return IsDelimited(type) && type.record.group.place.Has(DelimiterPlace::Explicit);
}
bool Has(const CompiledType& type, DelimiterPlace place) {
    return IsDelimited(type) && type.record.group.place.Has(place);
}
bool IsFixed(const CompiledType& type) {
    return type.Is(TypeClass::FixedGroup);
}

/// Both have the same delimiter, and nothing else shows where the component begins or ends.
bool SharesDelimiter(const CompiledType& component, const CompiledType& group) {
    if (group.record.group.flags.Has(GroupFlag::Unordered) || !IsDelimited(component) || !IsDelimited(group))
        return false;
    return component.delimiter == group.delimiter && !(component.initiator.Present() && component.terminator.Present());
}

/// Its end can be seen without a delimiter of the group around it.
bool IsSelfBounded(const CompiledType& type, const CompiledType* around) {
    if (type.initiator.Present() && type.terminator.Present()) return true;
    // An explicit group shows its own end unless the group around it is explicit with the same
    // delimiter: inside a group with "," another with "," does not, but one with ";" does.
    return IsExplicit(type) && !(around && IsExplicit(*around) && around->delimiter == type.delimiter);
}

/// Marks the delimiters in front of the first component, which the engine leaves out when it writes the group.
std::optional<ItemCode> InfixStart(const CompiledType& group, int32_t maximum) {
    if (!Has(group, DelimiterPlace::Infix)) return std::nullopt;
    if (!IsExplicit(group)) return ItemCode::ImplicitInfix;
    // A first component that occurs once has nothing to mark. 0 means no limit and so gets the
    // mark, as 2 does.
    return maximum == 1 ? std::nullopt : std::optional(ItemCode::ExplicitInfix);
}

// Collects the bytes of one program before they are appended as a whole. The depth it starts with
// is the loop nesting at the place that calls it, so that nested programs count on from there.
class Program {
  public:
    Program(Compilation& c, unsigned depth) : c_(c), depth_(depth) {}

    void Add(ItemCode code, TypeId type, uint16_t second = 0) { Add(code, static_cast<uint32_t>(type), second); }
    void Add(ItemCode code, uint32_t first = 0, uint16_t second = 0) {
        AppendItemInstruction(bytes_, {code, first, second});
        last_ = code;
    }

    /// `code` is that of a literal.
    void AddSyntax(ItemCode code, const Syntax& syntax) {
        if (!syntax.Present()) return;
        const std::vector<uint8_t> written = WrittenForm(syntax.charset, syntax.literal);
        const uint16_t literal = c_.Intern(Pool::Literals, ByteView(written));
        // Literal number 0 stands for none. A fixed text becomes one instruction with its literal;
        // a variable one becomes an instruction with its item, preceded by SyntaxDefault where
        // there is a literal and takesLast is not set.
        if (!syntax.isVariable) {
            if (literal != 0) Add(code, literal);
            return;
        }
        if (literal != 0 && !syntax.takesLast) Add(ItemCode::SyntaxDefault, syntax.item, literal);
        Add(VariableSyntax(code), syntax.item);
    }

    void BeforeOccurrence(const CompiledType& group, bool isRequired) {
        // Four cases: explicit and required gives ExplicitDelimiter, implicit and optional gives
        // DelimiterOfOptional, and the two mixed ones give DelimiterBefore.
        const ItemCode code = IsExplicit(group) == isRequired
                                  ? (isRequired ? ItemCode::ExplicitDelimiter : ItemCode::DelimiterOfOptional)
                                  : ItemCode::DelimiterBefore;
        AddSyntax(code, group.delimiter);
    }
    void AfterOccurrence(const CompiledType& group) {
        if (!Has(group, DelimiterPlace::Postfix)) return;
        AddSyntax(IsExplicit(group) ? ItemCode::ExplicitDelimiter : ItemCode::Terminator, group.delimiter);
    }

    /// Delimiters that stand for the components of a missing group when those of the group around are the same.
    void AddNestedDelimiters(const CompiledType& type, const CompiledType* around) {
        const bool isSame = around && IsExplicit(type) && IsExplicit(*around) && type.delimiter == around->delimiter;
        if (!isSame || type.initiator.Present() || type.terminator.Present()) return;
        // Infix delimiters stand between components, so there is one fewer: maxima of 1, 1 and 3
        // make five places and four infix delimiters, but five prefix or postfix ones. A component
        // without limit has maximum 0 and adds none.
        int64_t count = Has(type, DelimiterPlace::Infix) ? -1 : 0;
        const GroupFields& group = type.record.group;
        for (size_t i = 0; i < group.componentCount; ++i) count += c_.components[group.firstComponent + i].maximum;
        if (count <= 0) return;
        // Cut to what the 16-bit operand holds; counts above 255 take the Many form of the
        // instruction.
        const auto times = static_cast<uint16_t>(std::min<int64_t>(count, UINT16_MAX));
        const bool isMany = times > UINT8_MAX;
        const uint16_t literal = c_.Intern(Pool::Literals, ByteView(type.delimiter.literal));
        if (!type.delimiter.isVariable) {
            return Add(isMany ? ItemCode::NestedDelimitersMany : ItemCode::NestedDelimiters, literal, times);
        }
        if (literal != 0 && !type.delimiter.takesLast) Add(ItemCode::SyntaxDefault, type.delimiter.item, literal);
        Add(isMany ? ItemCode::NestedVariableDelimitersMany : ItemCode::NestedVariableDelimiters, type.delimiter.item,
            times);
    }

    /// A counted repetition; the result goes to EndRepeat.
    size_t BeginRepeat(uint32_t count) {
        Add(ItemCode::RepeatStart, count);
        // loopDepth keeps the deepest nesting met so far and does not fall here; it stops at 255.
        // EndRepeat takes depth_ back, so the two calls have to come in pairs.
        c_.loopDepth = static_cast<uint8_t>(std::clamp<unsigned>(++depth_, c_.loopDepth, UINT8_MAX));
        return bytes_.size();
    }
    void EndRepeat(ItemCode code, size_t body) {
        AppendRepeat(bytes_, code, body);
        last_ = code;
        --depth_;
    }
    // Needs no RepeatStart and no count, so depth_ stays as it is.
    void RepeatWhilePresent(size_t body) {
        AppendRepeat(bytes_, ItemCode::RepeatWhilePresent, body);
        last_ = ItemCode::RepeatWhilePresent;
    }

    /// An instruction that goes on behind the choice; SetTarget tells where that is.
    size_t AddAlternativeEnd() {
        const size_t at = bytes_.size();
        Add(ItemCode::AlternativeEnd);
        return at;
    }
    void SetTarget(size_t alternativeEnd) {
        // The distance counts from the start of the instruction and is stored behind its code
        // byte: one at 40 with the end at 100 gets 60.
        StoreLe32(&bytes_[alternativeEnd + 1], static_cast<uint32_t>(bytes_.size() - alternativeEnd));
    }

    size_t Size() const { return bytes_.size(); }
    unsigned Depth() const { return depth_; }
    ItemCode Last() const { return last_; }
    const std::vector<uint8_t>& Bytes() const { return bytes_; }

  private:
    Compilation& c_;
    std::vector<uint8_t> bytes_;
    unsigned depth_;
    ItemCode last_ = ItemCode::End;
};

class ItemProgramCompiler {
  public:
    explicit ItemProgramCompiler(Compilation& c) : c_(c), program_(c, c.loopDepth) {}

    void Compile(CompiledCard& card) {
        AddObject(card.objects, true, false);
        program_.Add(ItemCode::End);
        card.record.program = Append(program_);
        // Compiling a type can queue further ones. A deque keeps the reference to its front valid
        // while others are pushed behind it, and the front goes only after its program is done.
        for (; !calls_.empty(); calls_.pop_front()) CompileTypeProgram(calls_.front());
    }

  private:
    uint32_t Append(const Program& program) {
        const size_t start = c_.itemPrograms.size();
        if (start + program.Size() > UINT32_MAX) throw CompileError{kCompileBadType};
        c_.itemPrograms.insert(c_.itemPrograms.end(), program.Bytes().begin(), program.Bytes().end());
        return static_cast<uint32_t>(start);
    }

    // --------------------------------------------------------------------------------------------------- the card

    /// Nothing fills the object or any part of it.
    bool IsNone(const ObjectNode& node) const {
        if (node.children.empty()) return node.rule == 0 || node.rule == c_.noneRule;
        // An object with components is never none here, even when all of them are; a partitioned
        // one is when no partition is filled.
        return !node.HasComponents() && Alternatives(node).empty();
    }
    bool HasRule(const ObjectNode& node) const {
        if (node.children.empty()) return !IsNone(node);
        return std::ranges::any_of(node.children, [this](const auto& child) { return HasRule(*child); });
    }

    /// The partitions that rules fill, also those of partitions.
    std::vector<const ObjectNode*> Alternatives(const ObjectNode& node) const {
        std::vector<const ObjectNode*> found;
        for (const auto& child : node.children) {
            // A partition that is itself partitioned is replaced by its own: with B split into C
            // and D, a node with B and E gives C, D and E if rules fill them.
            if (child->children.empty() || child->HasComponents()) {
                if (HasRule(*child)) found.push_back(child.get());
                continue;
            }
            const auto inner = Alternatives(*child);
            found.insert(found.end(), inner.begin(), inner.end());
        }
        return found;
    }

    /// False when the object is left out.
    bool AddObject(const ObjectNode& node, bool isRequired, bool sharesDelimiter) {
        const bool isPartitioned = !node.children.empty() && !node.HasComponents();
        if (!isPartitioned) return AddPlainObject(node, isRequired, sharesDelimiter);
        const std::vector<const ObjectNode*> alternatives = Alternatives(node);
        // A choice is written only for two or more filled partitions. A single one stands for the
        // whole object, and with none the object itself is handled as one that nothing fills.
        if (alternatives.empty()) return AddPlainObject(node, isRequired, sharesDelimiter);
        if (alternatives.size() == 1) return AddPlainObject(*alternatives.front(), isRequired, sharesDelimiter);

        program_.Add(ItemCode::ChoiceStart);
        std::vector<size_t> ends;
        for (const ObjectNode* alternative : alternatives) {
            // The last one must be there when the object must and no other was.
            AddPlainObject(*alternative, isRequired && alternative == alternatives.back(), sharesDelimiter);
            ends.push_back(program_.AddAlternativeEnd());
        }
        program_.Add(ItemCode::ChoiceEnd);
        // Targets can be set only now that ChoiceEnd is written, as an alternative that was built
        // goes on behind it.
        for (const size_t end : ends) program_.SetTarget(end);
        return true;
    }

    bool AddPlainObject(const ObjectNode& node, bool isRequired, bool sharesDelimiter) {
        const CompiledType& type = c_.types[node.type];
        const CompiledType* around = groups_.empty() ? nullptr : groups_.back();
        const bool isCard = node.parent == nullptr;
        const bool isNumbered = node.occurrence != 0;
        // An optional object that nothing fills can be left out only if its place does not count:
        // a numbered one or one that shares the group's delimiter has to be written, or the later
        // ones would move up.
        if (IsNone(node) && !isCard && !isRequired && !isNumbered && !(around && SharesDelimiter(type, *around))) {
            // Several left out in a row need only one Nothing.
            if (program_.Last() != ItemCode::Nothing) program_.Add(ItemCode::Nothing);
            return false;
        }
        if (!isCard || !node.HasComponents()) program_.Add(isRequired ? ItemCode::Required : ItemCode::Optional);

        if (!node.HasComponents()) {
            if (type.record.IsGroup()) program_.Add(ItemCode::Group);
            program_.Add(ItemCode::Rule, node.type, IsNone(node) ? c_.noneRule : node.rule);
            Call(node.type, around);
            if (!isRequired) program_.AddNestedDelimiters(type, around);
            return true;
        }

        const bool isFirm = isRequired && !isCard;
        program_.AddSyntax(isFirm ? ItemCode::RequiredInitiator : ItemCode::Initiator, type.initiator);
        program_.Add(ItemCode::ComponentsStart, node.type);
        // While the components are written, this group is what they see as the group around them;
        // the pop has to match it on the way out.
        groups_.push_back(&type);
        AddComponents(node);
        groups_.pop_back();
        if (IsSelfBounded(type, around)) program_.Add(ItemCode::SelfBounded);
        program_.Add(ItemCode::ComponentsEnd, node.type);
        if (!isRequired) program_.AddNestedDelimiters(type, around);
        program_.AddSyntax(isFirm || sharesDelimiter ? ItemCode::RequiredTerminator : ItemCode::Terminator,
                           type.terminator);
        return true;
    }

    void AddComponents(const ObjectNode& parent) {
        const CompiledType& group = c_.types[parent.type];
        bool hasStart = false;
        for (size_t i = 0; i < parent.children.size(); ++i) {
            const ObjectNode& node = *parent.children[i];
            const ComponentRecord& component = c_.components[group.record.group.firstComponent + node.component - 1u];
            const bool isFirst = i == 0;
            const bool isLast = i + 1 == parent.children.size();
            const bool isNumbered = node.occurrence != 0;
            const bool isBehindAll = node.occurrence == ObjectNode::kBehindAll;
            const auto isOfSame = [&](size_t child) { return parent.children[child]->component == node.component; };
            Occurrences place{group, component.minimum, component.maximum};
            // Occurrences of the same component that the node before has covered, which takes the
            // children to be in ascending order of occurrence: behind Item[2] a plain Item begins
            // with 2 written.
            int64_t written = !isFirst && isOfSame(i - 1) ? parent.children[i - 1]->occurrence : 0;
            // [LAST] has the last place where places count. Else it comes right behind the others, and is the one that
            // must be there when they are not.
            const bool hasPlace = (IsExplicit(group) || IsFixed(group)) && component.maximum != 0;
            if (isBehindAll) {
                const int64_t numbered = i > 1 && isOfSame(i - 2) ? parent.children[i - 2]->occurrence : 0;
                const bool isNeeded = IsNone(*parent.children[i - 1]) && numbered < component.minimum;
                // Where places count, a maximum of 5 puts [LAST] behind 4 written ones, at place
                // 5. Elsewhere, with a minimum of 1 and nothing else filled, 1 - 1 = 0 is below
                // the minimum, so AddOccurrences makes it required; otherwise it is optional.
                written = hasPlace ? component.maximum - 1 : component.minimum - isNeeded;
            } else if (!isLast && isOfSame(i + 1) && parent.children[i + 1]->occurrence == ObjectNode::kBehindAll) {
                // The node in front of [LAST] leaves one place to it: a range of 2 to 5 becomes 2
                // to 4 where places count and 1 to 4 elsewhere.
                if (place.maximum != 0) --place.maximum;
                place.minimum =
                    hasPlace ? std::min(place.minimum, place.maximum) : std::max<int64_t>(place.minimum - 1, 0);
            }
            if (isFirst && !isNumbered) {
                if (const auto start = InfixStart(group, component.maximum)) {
                    program_.Add(*start);
                    hasStart = true;
                }
            }
            place.hasDelimiterBefore =
                Has(group, DelimiterPlace::Prefix) || (Has(group, DelimiterPlace::Infix) && (!isFirst || hasStart));
            place.sharesDelimiter =
                SharesDelimiter(c_.types[node.type], group) || (IsExplicit(group) && !(isNumbered && isLast));
            // With Item[3] and nothing before it, an unfilled node numbered 2 goes through
            // AddOccurrences first; `written` is then 2, so the real node is the third.
            if (written + 1 < node.occurrence && !isBehindAll) {
                // Nothing fills those before it, but they have their places.
                ObjectNode missing;
                missing.type = node.type;
                missing.component = node.component;
                missing.occurrence = static_cast<uint16_t>(node.occurrence - 1);
                missing.parent = node.parent;
                AddOccurrences(missing, place, written);
                written = missing.occurrence;
                place.hasDelimiterBefore |= Has(group, DelimiterPlace::Infix);
            }
            AddOccurrences(node, place, written);
        }
    }

    struct Occurrences {
        const CompiledType& group;
        int64_t minimum, maximum;  ///< maximum 0: no limit
        bool hasDelimiterBefore = false;
        bool sharesDelimiter = false;
    };

    /// `written` occurrences were built by the nodes before this one. One with a number goes up to that, others take
    /// all that are left.
    void AddOccurrences(const ObjectNode& node, const Occurrences& place, int64_t written) {
        const bool isNumbered = node.occurrence != 0;
        const bool isNone = IsNone(node);
        const bool takesAll = IsFixed(place.group);  // every component has its place in the data
        // The last occurrence this node may fill, 0 for no end: Item[7] under a maximum of 5 stops
        // at 5, and [LAST] fills just the one behind those written.
        const int64_t last = !isNumbered                                 ? place.maximum
                             : node.occurrence == ObjectNode::kBehindAll ? written + 1
                             : place.maximum == 0                        ? node.occurrence
                                                  : std::min<int64_t>(node.occurrence, place.maximum);
        const auto add = [&](bool isRequired) {
            if (place.hasDelimiterBefore) program_.BeforeOccurrence(place.group, isRequired);
            const bool isPresent = AddObject(node, isRequired, place.sharesDelimiter);
            program_.AfterOccurrence(place.group);
            return isPresent;
        };

        bool hasRequired = false;
        // The required part. In a fixed group it reaches up to the maximum or the node's own
        // number, with at least one where there is no limit. For a filled component with a range
        // of 2 to 5 in another group, this writes a loop of 2 and the optional part below a loop
        // of 3.
        if (written < place.minimum || (takesAll && (last == 0 || written < last))) {
            const int64_t target = takesAll ? std::max(place.minimum, place.maximum) : place.minimum;
            const int64_t count = std::max<int64_t>((isNumbered ? std::min(target, last) : target) - written, 1);
            const size_t body = count > 1 ? program_.BeginRepeat(static_cast<uint32_t>(count)) : 0;
            add(true);
            if (count > 1) program_.EndRepeat(ItemCode::RepeatShared, body);
            written += count;
            hasRequired = true;
        }

        const bool isFull = last != 0 && last <= written;
        const bool isHidden = isNone && !isNumbered && IsDelimited(place.group) && !IsExplicit(place.group);
        if (takesAll || isFull || isHidden) return;
        if (hasRequired && !isNone) program_.Add(ItemCode::OptionalFollow);
        // An unfilled component is tried once, as repeating it would write nothing more, unless
        // each place shows as a delimiter.
        const bool repeats = !isNone || place.sharesDelimiter;
        const bool isCounted = repeats && last != 0 && written + 1 < last;
        const size_t body = isCounted ? program_.BeginRepeat(static_cast<uint32_t>(last - written)) : program_.Size();
        program_.Add(ItemCode::Optional);
        const bool isPresent = add(false);
        if (isCounted) {
            program_.EndRepeat(place.sharesDelimiter ? ItemCode::RepeatShared : ItemCode::Repeat, body);
        } else if (repeats && last == 0 && isPresent) {
            program_.RepeatWhilePresent(body);
        }
    }

    // --------------------------------------------------------------------------------------------- programs of types

    struct TypeCall {
        TypeId type;
        const CompiledType* around;  ///< of the first call
        // Loop nesting at that call, from which the type's own loops count on.
        unsigned depth;
    };

    void Call(TypeId number, const CompiledType* around) { Call(number, around, program_.Depth()); }

    /// Sees to it that the type has a program, or every partition of a partitioned type.
    void Call(TypeId number, const CompiledType* around, unsigned depth) {
        // Partitioned types get no program themselves, but their partitions do, however deep they
        // are; a list takes the place of recursion.
        std::vector<TypeId> left = {number};
        while (!left.empty()) {
            const TypeId next = left.back();
            left.pop_back();
            CompiledType& type = c_.types[next];
            // A type is marked before it is queued, so one that contains itself or is met again is
            // not queued a second time. The mark says trivial until CompileTypeProgram finds that
            // there is more.
            if (std::exchange(type.program, type.program == kNoTypeProgram ? kTrivialTypeProgram : type.program) !=
                kNoTypeProgram) {
                continue;
            }
            if (!type.Is(TypeClass::Partitioned)) {
                calls_.push_back({next, around, depth});
                continue;
            }
            for (TypeId part = type.record.lastSubtype; part != kNoType; part = c_.types[part].record.previousSibling) {
                left.push_back(part);
            }
        }
    }

    // Writes what a type needs apart from any card: its syntax around either its value or its
    // components. It has a Program of its own, because that of the card is already appended.
    void CompileTypeProgram(const TypeCall& call) {
        constexpr size_t kTrivialSize = 4;
        CompiledType& type = c_.types[call.type];
        const GroupFields& group = type.record.group;
        Program program(c_, call.depth);
        program.AddSyntax(ItemCode::Initiator, type.initiator);
        if (group.componentCount == 0) {
            program.Add(ItemCode::Value, call.type);
        } else {
            program.Add(ItemCode::ComponentsStart, call.type);
            for (size_t i = 0; i < group.componentCount; ++i) {
                AddComponentCalls(program, type, c_.components[group.firstComponent + i], i == 0);
            }
            if (IsSelfBounded(type, call.around)) program.Add(ItemCode::SelfBounded);
            program.Add(ItemCode::ComponentsEnd, call.type);
        }
        program.AddSyntax(group.componentCount == 0 ? ItemCode::Terminator : ItemCode::GroupTerminator,
                          type.terminator);
        // A program of up to four bytes is not stored; the type keeps the trivial mark that Call
        // gave it.
        if (program.Size() > kTrivialSize) {
            program.Add(ItemCode::End);
            type.program = Append(program);
        }
        if (type.record.IsGroup() && group.commentType != kNoType) Call(group.commentType, call.around, call.depth);
    }

    // Does for the components of a type what AddOccurrences does for objects, but without rules: a
    // range of 1 to 4 gives one required call, OptionalFollow and a counted loop of 3 optional
    // ones.
    void AddComponentCalls(Program& program, const CompiledType& group, const ComponentRecord& component,
                           bool isFirst) {
        if (component.type == kNoType) return;
        const CompiledType& type = c_.types[component.type];
        bool hasDelimiterBefore = Has(group, DelimiterPlace::Prefix) || (Has(group, DelimiterPlace::Infix) && !isFirst);
        if (isFirst) {
            if (const auto start = InfixStart(group, component.maximum)) {
                program.Add(*start);
                hasDelimiterBefore = true;
            }
        }
        const auto add = [&](bool isRequired) {
            program.Add(isRequired ? ItemCode::Required : ItemCode::Optional);
            if (hasDelimiterBefore) program.BeforeOccurrence(group, isRequired);
            program.Add(ItemCode::CallType, component.type);
            // Queues the component's type. The depth inside a loop goes along, so loops in that
            // type's program are counted as nested.
            Call(component.type, &group, program.Depth());
            if (!isRequired) program.AddNestedDelimiters(type, &group);
            program.AfterOccurrence(group);
        };

        const int32_t minimum = IsFixed(group) ? std::max(component.minimum, component.maximum) : component.minimum;
        if (minimum > 0) {
            const size_t body = minimum > 1 ? program.BeginRepeat(static_cast<uint32_t>(minimum)) : 0;
            add(true);
            if (minimum > 1) program.EndRepeat(ItemCode::RepeatShared, body);
        }
        if (component.maximum != 0 && component.maximum <= minimum) return;
        if (minimum > 0) program.Add(ItemCode::OptionalFollow);
        // A single optional occurrence needs no loop. The sum is made with 64 bits, as a minimum
        // at the limit of int32_t would overflow.
        const bool isCounted = component.maximum != 0 && int64_t{minimum} + 1 < component.maximum;
        const size_t body =
            isCounted ? program.BeginRepeat(static_cast<uint32_t>(component.maximum - minimum)) : program.Size();
        add(false);
        if (isCounted) {
            const bool isShared = IsExplicit(group) || SharesDelimiter(type, group);
            program.EndRepeat(isShared ? ItemCode::RepeatShared : ItemCode::Repeat, body);
        } else if (component.maximum == 0) {
            program.RepeatWhilePresent(body);
        }
    }

    Compilation& c_;
    Program program_;
    std::vector<const CompiledType*> groups_;  ///< whose components are being written, outermost first
    std::deque<TypeCall> calls_;
};

}  // namespace

void CompileItemProgram(Compilation& c, CardId card) {
    ItemProgramCompiler(c).Compile(c.cards[card]);
}

}  // namespace weft::compiler
