/*
 * Checks values against schema patterns with a net of steps that is followed on all its ways at
 * once. The constructor has the library parse the pattern and builds the net from its tokens, from
 * the end to the beginning, so that a step knows its successor when it is added. Fits then carries
 * the set of reachable steps from one character to the next, with Reach resolving the forks.
 * BrokenPattern applies this to a type, its bases and the parts of lists and unions. TakeOver has
 * to come first, because a type that was not taken over counts as having no broken pattern.
 */
#include "xml/parse/value_pattern.h"

#include <unicode/utf16.h>

#include <algorithm>
#include <utility>
#include <xercesc/util/regx/ParserForXMLSchema.hpp>
#include <xercesc/validators/datatype/ListDatatypeValidator.hpp>
#include <xercesc/validators/datatype/UnionDatatypeValidator.hpp>

#include "xml/parse/reports.h"

namespace weft::xml {
namespace {

using xercesc::DatatypeValidator;
using xercesc::Token;

/// What only the types' own family may do.
struct Own : DatatypeValidator {
    // The getter is protected and cannot be called on another type's object from here. Its address
    // may be taken through Own, though, and is still a pointer to a member of DatatypeValidator,
    // which works on any type. No Own is ever made.
    static const XMLCh* Pattern(const DatatypeValidator& type) {
        const XMLCh* (DatatypeValidator::*const get)() const = &Own::getPattern;
        return (type.*get)();
    }
    static xercesc::RegularExpression* Expression(const DatatypeValidator& type) {
        xercesc::RegularExpression* (DatatypeValidator::*const get)() const = &Own::getRegex;
        return (type.*get)();
    }
    static void SetExpression(DatatypeValidator& type, xercesc::RegularExpression* expression) {
        void (DatatypeValidator::*const set)(xercesc::RegularExpression*) = &Own::setRegex;
        // The type frees just the expression it holds in the end, so the one being replaced has to
        // go here.
        delete Expression(type);
        (type.*set)(expression);
    }
};

}  // namespace

// ------------------------------------------------------------------------------------------------------------ patterns

void ValuePattern::TakeOver(DatatypeValidator& type) {
    if (!Own::Pattern(type) || Of(type)) return;
    try {
        // The new pattern is built before anything is replaced: when the parser throws, the type
        // keeps the library's expression.
        Own::SetExpression(type, new ValuePattern(Own::Pattern(type)));
    } catch (const xercesc::XMLException&) {
        // It is no pattern: the library tells so with the first value.
    }
}

ValuePattern* ValuePattern::Of(const DatatypeValidator& type) {
    return dynamic_cast<ValuePattern*>(Own::Expression(type));
}

/// For the library it is one that every value fits at once.
ValuePattern::ValuePattern(const XMLCh* pattern) : RegularExpression(u"") {
    xercesc::ParserForXMLSchema parser;
    // The sets that the parser makes belong to this factory. It is a member because sets_ goes on
    // pointing to them.
    parser.setTokenFactory(&tokens_);
    const Token* const whole = parser.parse(pattern, static_cast<int>(XMLSCHEMA_MODE));
    // The end is added first. For "ab" the steps are 0: end, 1: b leading to 0, 2: a leading to 1,
    // and begin_ is 2.
    begin_ = Add(*whole, Add({.kind = Step::Kind::End}));
    rounds_.resize(steps_.size());
}

uint32_t ValuePattern::Add(const Step& step) {
    // Repetitions are written out, so a short pattern can make a large net: a{1000} within {1000}
    // is already a million steps.
    constexpr size_t kMostSteps = 5'000'000;
    if (steps_.size() == kMostSteps) throw ParseFailure{kInvalid, "A pattern of the schema is too large."};
    steps_.push_back(step);
    return static_cast<uint32_t>(steps_.size() - 1);
}

/// Answers where the token begins; `next` comes behind it.
uint32_t ValuePattern::Add(const Token& token, uint32_t next) {
    switch (token.getTokenType()) {
        case Token::T_CHAR:
            return Add({Step::Kind::Character, static_cast<uint32_t>(token.getChar()), next});
        case Token::T_STRING: {
            const std::u16string_view text(token.getString());
            // Backwards, as each step needs the number of the one behind it. A surrogate pair
            // becomes one step, just as Fits reads it as one character.
            for (size_t end = text.size(); end != 0;) {
                char32_t character = 0;
                U16_PREV(text.data(), 0, end, character);
                next = Add({Step::Kind::Character, character, next});
            }
            return next;
        }
        case Token::T_DOT:
            return Add({.kind = Step::Kind::NoLineEnd, .next = next});
        case Token::T_RANGE:
        case Token::T_NRANGE:
            return Add({Step::Kind::Set, NumberOf(token), next});
        case Token::T_PAREN:
            return Add(*token.getChild(0), next);
        case Token::T_CONCAT:
            for (XMLSize_t i = token.size(); i-- > 0;) next = Add(*token.getChild(i), next);
            return next;
        case Token::T_UNION: {
            // All alternatives lead to the same next step; each one after the first adds a fork in
            // front of those before it.
            uint32_t begin = Add(*token.getChild(0), next);
            for (XMLSize_t i = 1; i < token.size(); ++i)
                begin = Add({.kind = Step::Kind::Fork, .next = begin, .other = Add(*token.getChild(i), next)});
            return begin;
        }
        case Token::T_CLOSURE:
        case Token::T_NONGREEDYCLOSURE:
            return AddRepeated(token, next);
        default:  // schemas have neither anchors nor references
            return next;
    }
}

// Writes the repetition out as copies, from the back. For a{2,4} two forks come first, each
// offering one more "a" or the way straight to next, then two copies of "a" that cannot be left
// out. A negative maximum means no limit: one fork and one copy form a loop behind the required
// copies.
uint32_t ValuePattern::AddRepeated(const Token& token, uint32_t next) {
    const Token& repeated = *token.getChild(0);
    const int least = std::max(token.getMin(), 0), most = token.getMax();
    uint32_t begin = next;
    if (most < 0) {
        begin = Add({.kind = Step::Kind::Fork, .other = next});
        // The fork has to exist before its body, which leads back to it, so its next is filled in
        // afterwards. It is reached by number, since adding steps may move the vector.
        const uint32_t inner = Add(repeated, begin);
        steps_[begin].next = inner;
    }
    for (int i = least; i < most; ++i)
        begin = Add({.kind = Step::Kind::Fork, .next = Add(repeated, begin), .other = next});
    for (int i = 0; i < least; ++i) begin = Add(repeated, begin);
    return begin;
}

uint32_t ValuePattern::NumberOf(const Token& set) {
    // The copies of a repetition share their token, so [0-9]{1000} makes a thousand steps but one
    // set.
    const auto [place, isNew] = setNumbers_.try_emplace(&set, static_cast<uint32_t>(sets_.size()));
    if (!isNew) return place->second;
    Set added{const_cast<xercesc::RangeToken*>(static_cast<const xercesc::RangeToken*>(&set)), {}};
    for (size_t i = 0; i < added.ascii.size(); ++i) added.ascii[i] = added.range->match(static_cast<XMLInt32>(i));
    sets_.push_back(added);
    return place->second;
}

bool ValuePattern::Takes(const Step& step, uint32_t character) const {
    switch (step.kind) {
        case Step::Kind::Character:
            return step.what == character;
        case Step::Kind::Set: {
            const Set& set = sets_[step.what];
            return character < set.ascii.size() ? set.ascii[character]
                                                : set.range->match(static_cast<XMLInt32>(character));
        }
        case Step::Kind::NoLineEnd:
            return character != U'\n' && character != U'\r';
        default:
            return false;
    }
}

/// Takes note of what the step leads to without a character.
void ValuePattern::Reach(uint32_t step) {
    for (;;) {
        // A step counts once in a round. This also ends the loops without a character that a
        // pattern such as (a*)* makes. Forks wait in forks_ instead of in nested calls, so long
        // chains of them do not use up the stack, and forks_ is empty again on return.
        const bool isNew = std::exchange(rounds_[step], round_) != round_;
        if (isNew && steps_[step].kind == Step::Kind::Fork) {
            forks_.push_back(steps_[step].other);
            step = steps_[step].next;
            continue;
        }
        if (isNew) reached_.push_back(step);
        if (forks_.empty()) return;
        step = forks_.back();
        forks_.pop_back();
    }
}

bool ValuePattern::Fits(std::u16string_view value, const StopIfAsked& stop) {
    constexpr size_t kAskAfter = 1 << 20;
    const auto beginRound = [&] {
        reached_.clear();
        // A new round number makes all marks old without touching them. Only when it wraps to 0
        // are they cleared, or marks from long ago would look new.
        if (++round_ != 0) return;
        std::ranges::fill(rounds_, 0);
        round_ = 1;
    };
    beginRound();
    Reach(begin_);
    size_t effort = 0;
    for (size_t at = 0; at < value.size() && !reached_.empty();) {
        char32_t character = 0;
        U16_NEXT(value.data(), at, value.size(), character);
        now_.swap(reached_);
        beginRound();
        for (const uint32_t step : now_)
            if (Takes(steps_[step], character)) Reach(steps_[step].next);
        // Counts steps and not characters, as a large net makes each character dear. With 2000
        // steps at a time, stop is called after 525 characters. It must not be an empty function;
        // if it throws, the next call starts afresh anyway.
        effort += now_.size();
        if (effort < kAskAfter) continue;
        effort = 0;
        stop();
    }
    // The end has to be among the steps reached after the last character: a* takes "aa" and the
    // empty value, but "ab" leaves no step at all.
    return std::ranges::any_of(reached_, [&](uint32_t step) { return steps_[step].kind == Step::Kind::End; });
}

// --------------------------------------------------------------------------------------------------------------- types

namespace {

bool Accepts(DatatypeValidator& type, std::u16string_view value) {
    try {
        type.validate(std::u16string(value).c_str());
        return true;
    } catch (const xercesc::XMLException&) {
        return false;
    }
}

const XMLCh* BrokenByPart(DatatypeValidator& item, std::u16string_view list, const StopIfAsked& stop) {
    constexpr std::u16string_view kBlanks = u" \t\r\n";
    for (size_t begin = 0; (begin = list.find_first_not_of(kBlanks, begin)) != list.npos;) {
        // The last part has no blank behind it; npos then becomes the length of the list.
        const size_t end = std::min(list.find_first_of(kBlanks, begin), list.size());
        if (const XMLCh* broken = BrokenPattern(item, list.substr(begin, end - begin), stop)) return broken;
        begin = end;
    }
    return nullptr;
}

/// One of the types that the union is made of has to take the value.
const XMLCh* BrokenByAll(const xercesc::UnionDatatypeValidator& type, std::u16string_view value,
                         const StopIfAsked& stop) {
    const XMLCh* first = nullptr;
    std::vector<DatatypeValidator*> others;
    for (XMLSize_t i = 0; i < type.getMemberTypeValidators()->size(); ++i) {
        DatatypeValidator* const member = type.getMemberTypeValidators()->elementAt(i);
        const XMLCh* const broken = BrokenPattern(*member, value, stop);
        if (!broken) others.push_back(member);
        if (!first) first = broken;
    }
    // The library no longer sees patterns, so its yes counts only for members whose pattern holds.
    // Take a union of a number with pattern [0-9]{3} and a date: "12" breaks the first, the date
    // has no pattern but refuses the value, and so the number's pattern is the answer. If no
    // member's pattern is broken, there is nothing to ask.
    const bool isTaken = !first || std::ranges::any_of(others, [&](auto* member) { return Accepts(*member, value); });
    return isTaken ? nullptr : first;
}

}  // namespace

const XMLCh* BrokenPattern(DatatypeValidator& type, std::u16string_view value, const StopIfAsked& stop) {
    const DatatypeValidator::ValidatorType kind = type.getType();
    // A value has to fit the pattern of each type in the chain. The walk ends where the kind
    // changes, because the base of a list can be the type of its items, whose pattern is meant for
    // one part and not for the whole list.
    for (DatatypeValidator* each = &type; each && each->getType() == kind; each = each->getBaseValidator()) {
        ValuePattern* const pattern = ValuePattern::Of(*each);
        if (pattern && !pattern->Fits(value, stop)) return Own::Pattern(*each);
    }
    if (kind == DatatypeValidator::List)
        return BrokenByPart(*static_cast<xercesc::ListDatatypeValidator&>(type).getItemTypeDTV(), value, stop);
    if (kind == DatatypeValidator::Union)
        return BrokenByAll(static_cast<xercesc::UnionDatatypeValidator&>(type), value, stop);
    return nullptr;
}

}  // namespace weft::xml
