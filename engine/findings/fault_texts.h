// Why an object of a card is invalid, in plain words: "Day '2024-13-01' is no date CCYY-MM-DD".

#pragma once

#include <string>

#include "engine/findings/quote_faults.h"

namespace weft::engine {

class FaultTexts {
  public:
    FaultTexts(Run& run, Card& card) : run_(run), card_(card), excerpts_(run, card), quotes_(run, card) {}

    /// `reason`: what the writer of the form has to say; null without.
    std::string Describe(const Invalid& invalid, const char* reason) const;
    /// ", as Day '2024-13-01' is no date CCYY-MM-DD": why the data are no object; nothing when that is not known.
    std::string WhyNone(const Misfit& misfit, const Object& data) const;
    /// The names of the objects around it, from below the card on.
    std::string PathTo(const Invalid& part) const;

  private:
    /// The names of the outermost objects around one, from below the card to above the level: they stand at the end of
    /// all.
    std::string OuterPathTo(const Object& part, uint8_t level) const;
    /// "'id,nam' is not among the values that are allowed, such as 'id,name'". Long ones are shown from where they
    /// differ.
    std::string NotAllowed(const InputType& type, const Object& object) const;
    /// "is no date CCYY-MM-DD", "is no number like 1234.5"; nothing when that is not what is wrong.
    std::string NotOfItsForm(const Object& object) const;
    /// "has more than 8 digits", or nothing when that is not what is wrong with a number.
    std::string TooManyDigits(const Object& object) const;
    /// "Sat 07 Jan 89": its weekday is right in 1989 only. Nothing when that is not what is wrong with a date.
    std::string WrongCentury(const Object& object) const;
    /// "Date", or "a part" when it is not known.
    std::string LackingPart(const InputType& type, const Object& object) const;
    /// What stands where the terminator should.
    std::string InPlaceOfTerminator(const Object& object) const;
    std::string TooMuch(const Misfit& misfit) const;
    /// "Day '2024-13-01' is no date CCYY-MM-DD".
    std::string WrongPart(const Misfit& misfit) const;

    Run& run_;
    Card& card_;
    CardExcerpts excerpts_;
    QuoteFaults quotes_;
};

}  // namespace weft::engine
