// Whether a value is as its type wants it. Private to this folder.

#pragma once

#include <cstddef>
#include <optional>
#include <string_view>

#include "engine/rules/value_forms.h"
#include "engine/run/run.h"
#include "engine/types/input_plan.h"
#include "engine/types/item_rules.h"
#include "engine/types/literals_in_force.h"
#include "engine/workspace/objects.h"
#include "host/texts.h"

namespace weft::engine {

class ItemCheck final : private SeparatorItems {
  public:
    ItemCheck(Run& run, LiteralsInForce& literals) : run_(run), literals_(literals), dateRules_(DateRulesOf(run)) {}

    Fault FaultOf(const InputType& type, std::string_view value) {
        const Fault fault = SizeFaultOf(type, value, value.size());
        return fault != Fault::None ? fault : ContentFault(type, false, value);
    }
    /// `length` is that of the value. The value itself is only looked at where characters count.
    Fault SizeFaultOf(const InputType& type, std::string_view value, size_t length);
    /// What is wrong with a value, whatever its size.
    Fault ContentFault(const InputType& type, bool padded, std::string_view value);
    /// The same as both, for the many values that need no look.
    bool IsRight(const InputType& type, bool padded, std::string_view value) {
        const InputItem& item = *type.item;
        if (!item.HasSafeSize(value.size()) && SizeFaultOf(type, value, value.size()) != Fault::None) return false;
        if (!item.needsLook) return !item.inUtf8 || IsAscii(value) || IsUtf8(value);
        return ContentFault(type, padded, value) == Fault::None;
    }

    std::optional<Number> NumberOf(const InputItem& item, std::string_view value);

  private:
    bool FitsPresentation(const InputItem& item, bool padded, std::string_view value);
    bool FitsRestriction(const InputItem& item, const Charset& set, bool padded, std::string_view value);
    bool IsInRange(const InputItem& item, const Charset& set, const InputRestriction::Range& range,
                   std::string_view value);

    // SeparatorItems
    std::string_view Value(TypeId type) override { return literals_.ValueOf(type); }
    size_t Accept(TypeId type, std::string_view text) override;

    Run& run_;
    LiteralsInForce& literals_;
    const DateRules& dateRules_;
};

}  // namespace weft::engine
