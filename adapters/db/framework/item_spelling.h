// Numbers and dates as the items of a card spell them, where databases have one way for all: "1.234,50", "03/02/24".

#pragma once

#include <memory>
#include <string>

#include "engine/values/date_text.h"
#include "platform/objects.h"

namespace weft::db {

class ItemSpelling {
  public:
    virtual ~ItemSpelling() = default;
    /// A value of the card becomes what databases take; empty when it stands for none. False: the item has no such
    /// value.
    virtual bool FromCard(std::string& value) const = 0;
    /// What the item cannot spell stays as it was, and whoever reads the card sees that it is no value of the item.
    virtual void ToCard(std::string& value) const = 0;
    /// Whether times have their zone behind them.
    virtual bool HasZone() const { return false; }
};

/// Null for a text that is no pattern of that kind.
std::shared_ptr<const ItemSpelling> SpellingOfNumbers(const std::string& pattern);
std::shared_ptr<const ItemSpelling> SpellingOfDates(const std::string& pattern, const DateRules& rules);

/// How the adapter's map understands years of two digits.
DateRules DateRulesOf(QPIOBJ* adapter);

}  // namespace weft::db
