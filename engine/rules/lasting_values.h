// What functions over a series have made of it, for the next time that they are asked about the same members:
//
//     SUM(Pay:Row:Staff)                                          once for the whole card
//     MAX(EXTRACT(Pay:Row:Staff, Dept:Row:Staff = Dept:Row))      once for each department
//
// The second kind is kept beside the values that the call names besides its series, here `Dept:Row`.

#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>

#include "engine/rules/value.h"
#include "engine/workspace/objects.h"

namespace weft::engine {

class Call;

struct LastingValue {
    KeptValue value;
    bool holds = false;  ///< of a condition
};

/// Those of one call.
class LastingValues {
  public:
    /// The members lie in that object now. False the first time, as most are asked for once.
    bool Begin(const Card* ofCard, ObjectRef whole);
    /// Another value that is named; false for those that only their own rule knows.
    bool Name(const Value& value);
    void Name(int64_t number) { Append(number); }

    /// Null when it is not known yet.
    const LastingValue* Find();
    /// What was made after Find had no answer. What has something to tell is made, and tells it, each time.
    void Keep(const Value& value, bool holds = false);

    const Card* card = nullptr;

  private:
    template <class Number>
    void Append(Number number) {
        names_.append(reinterpret_cast<const char*>(&number), sizeof number);
    }

    ObjectRef whole_;
    bool wasAsked_ = false;
    std::string names_;
    uint64_t told_ = 0;
    size_t size_ = 0;
    std::unordered_map<std::string, LastingValue> values_;  // by names_
};

/// What `make` gives, made once for all that ask about the same members.
Value MakeOnce(Call& call, Value (*make)(Call&));

/// As a function of its own.
template <Value (*kMake)(Call&)>
Value Lasting(Call& call) {
    return MakeOnce(call, kMake);
}

}  // namespace weft::engine
