// What functions over a series have made of it, for the next time that they are asked about the same members:
//
//     SUM(Pay:Row:Staff)                                          once for the whole card
//     MAX(EXTRACT(Pay:Row:Staff, Dept:Row:Staff = Dept:Row))      once for each department
//     CHOOSE(SORTUP(Pay:Row:Staff), INDEX(Row))                   sorted once
//
// The second kind is kept beside the values that the call names besides its series, here `Dept:Row`.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <vector>

#include "engine/rules/value.h"
#include "engine/workspace/objects.h"

namespace weft::engine {

class Call;

/// Where a member of a series lies in its card.
struct LastingMember {
    ObjectRef object;
    uint32_t start = 0, length = 0;  ///< of a field of a row, whose type is `field`
    TypeId field{};
    char quote = 0;  ///< see Place
};

struct LastingValue {
    KeptValue value;
    bool holds = false;  ///< of a condition
    // Of CHOOSE.
    std::vector<LastingMember> members;  ///< the first ones
    bool areAll = false;
};

/// Values as bytes, which are equal when the values are the same.
class NamedValues {
  public:
    /// False for those that cannot be told from others.
    bool Add(const Value& value);
    void Clear() { text_.clear(); }
    const std::string& Text() const { return text_; }

  private:
    template <class... Numbers>
    void Append(Numbers... numbers) {
        static_assert(((std::is_arithmetic_v<Numbers> || std::is_enum_v<Numbers>)&&...));
        (text_.append(reinterpret_cast<const char*>(&numbers), sizeof numbers), ...);
    }
    void AppendText(std::string_view text) {
        Append(text.size());
        text_ += text;
    }

    std::string text_;
};

/// Those of one call.
class LastingValues {
  public:
    /// The members lie in that object now. False the first time, as most are asked for once.
    bool Begin(const Card* ofCard, ObjectRef whole);

    /// Null when it is not known yet.
    const LastingValue* Find();
    /// What was made after Find had no answer. What has something to tell is made, and tells it, each time.
    void Keep(const Value& value, bool holds = false);
    /// The same for members, which lie in the card.
    void KeepMembers(std::vector<LastingMember> members, bool areAll);

    const Card* card = nullptr;
    NamedValues named;  ///< what the call names besides its series

  private:
    LastingValue* Make(size_t bytes);

    ObjectRef whole_;
    bool wasAsked_ = false;
    uint64_t told_ = 0;
    size_t size_ = 0;
    std::unordered_map<std::string, LastingValue> values_;  // by `named`
};

/// Who has made something without a change of this number had nothing to tell.
uint64_t LossesSoFar();

/// What `make` gives, made once for all that ask about the same members.
Value MakeOnce(Call& call, Value (*make)(Call&));

/// As a function of its own.
template <Value (*kMake)(Call&)>
Value Lasting(Call& call) {
    return MakeOnce(call, kMake);
}

}  // namespace weft::engine
