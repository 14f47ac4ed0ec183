// The short way through the records that most cards are made of: plain items, one of each, between delimiters of one
// byte, of fixed width, or each between texts of its own. It takes a record only when everything in it is right, and
// finds what ReadGroup would find; "false" leaves the record to that, from its start. Private to this folder.

#pragma once

#include "engine/input/item_check.h"
#include "engine/types/stops.h"

namespace weft::engine {

class CardReader;
struct Context;
struct Found;

class FlatReader {
  public:
    FlatReader(CardReader& reader, ItemCheck& check) : r_(reader), check_(check) {}

    bool Read(const Context& context, Found& found);

  private:
    struct Fields;

    bool ReadDelimited(Found& found);
    bool ReadFixed(const Context& context, Found& found);
    bool ReadTagged(Found& found);
    bool Record(const Fields& fields, Found& found);
    const StopSet& StopsInside(const InputType& record, const SyntaxLiteral& delimiter);

    struct Stops {
        const StopSet* around = nullptr;
        const SyntaxLiteral *delimiter = nullptr, *release = nullptr;

        bool operator==(const Stops&) const = default;
    };

    CardReader& r_;
    ItemCheck& check_;
    Stops stops_;  // what stopsInside_ was made of
    const StopSet* stopsInside_ = nullptr;
};

}  // namespace weft::engine
