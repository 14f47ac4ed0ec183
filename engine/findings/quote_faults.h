// Texts in quotes, or the like, whose quotes do not go together: they take in what follows, or end too early.

#pragma once

#include <optional>
#include <string>

#include "engine/findings/card_excerpts.h"

namespace weft::engine {

/// An invalid object of a card.
struct Invalid {
    ObjectRef ref;
    Object object;
    uint32_t record = 0;  ///< where the record around it begins
};

class QuoteFaults {
  public:
    QuoteFaults(Run& run, Card& card) : run_(run), card_(card), excerpts_(run, card) {}

    /// The item in quotes, or the like, with which a record ends that has no terminator there.
    std::optional<Invalid> FindLastQuoted(const Invalid& record) const;
    /// Whether such an item goes on over the ends of lines: to a quote that most likely opens another item, or to the
    /// end of the data.
    bool IsOpen(const Object& item) const;
    /// Whether its text goes on behind the quote: that one opens the next item, or belongs to the text.
    bool HasStrayQuote(const Object& item, const Object& record) const;
    /// How far what is left of a record goes: to the end of the line, or of that where a text ends that a stray quote
    /// opened.
    size_t LengthOfRest(const Invalid& record) const;
    /// The type of a text in quotes whose end stands just before. What ends a segment is no quote.
    const InputType* ClosedBefore(uint32_t at) const;
    /// Such a text when it began in an earlier line. Most likely the quote there is the stray one, and not that at its
    /// end.
    std::optional<Object> FindOpenedAbove(uint32_t at) const;

    /// "the " before 'Smith' is never closed".
    std::string OpenQuote(const Object& item) const;
    /// "a " is missing or one too many: ...".
    std::string StrayQuote(const Object& item, const Object& record) const;

  private:
    Run& run_;
    Card& card_;
    CardExcerpts excerpts_;
};

}  // namespace weft::engine
