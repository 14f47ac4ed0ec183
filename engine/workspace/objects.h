// The objects of one card, in the order in which they were recognised or built: the parts of an object come before it.
//
//     ObjectRef order = objects.Add({.type = orderType, .level = 2, .start = 0, .length = 80});
//     for (ObjectRef line = objects.FirstInside(order, lineType); line; line = objects.NextInside(order, line)) ...
//
// Objects live in pages of a fixed size. As many pages as the work space has stay in memory, the others go to the
// card's work file and come back when they are asked for. A page is written only when it has to leave, so small cards
// never touch the disk. A reference stays valid for the whole run; objects are handed out by value, so nothing is
// pinned.

#pragma once

#include <compare>
#include <cstdint>

#include "formats/flags.h"

namespace weft::engine {

enum class ObjectFlag : uint8_t {
    Warning = 0x10,  ///< valid, but something about it was let pass
    Invalid = 0x20,
    OwnValue = 0x40,  ///< start and length name bytes in the card's value store, not in its data
};

struct Object {
    uint16_t type = 0;  ///< number of the type record
    uint8_t level = 0;  ///< the card's own object is on level 1
    Flags<ObjectFlag> flags;
    uint32_t start = 0;
    uint32_t length = 0;

    bool IsInvalid() const { return flags.Has(ObjectFlag::Invalid); }
};

/// Page number and index in the page, so later objects have greater references. 0 is none.
struct ObjectRef {
    uint32_t value = 0;

    explicit operator bool() const { return value != 0; }
    auto operator<=>(const ObjectRef&) const = default;
};

class Run;

class CardObjects {
  public:
    // Recording.
    ObjectRef Add(const Object& object);
    /// For a flag or an extent that changes later; the type stays.
    void Change(ObjectRef ref, const Object& object);
    /// Forgets everything that was recorded after `last`, as if it had never been there.
    void DropAfter(ObjectRef last);

    Object Get(ObjectRef ref);

    // In order of recording, whatever the type.
    ObjectRef Latest() const;
    ObjectRef Before(ObjectRef ref);

    // All objects of one type, invalid ones included.
    ObjectRef First(uint16_t type) const;
    ObjectRef Last(uint16_t type) const;
    ObjectRef Next(ObjectRef ref);
    ObjectRef Previous(ObjectRef ref);

    // The objects of a type that lie inside another one, at any depth.
    ObjectRef FirstInside(ObjectRef whole, uint16_t type);
    ObjectRef LastInside(ObjectRef whole, uint16_t type);
    ObjectRef NextInside(ObjectRef whole, ObjectRef part);
};

}  // namespace weft::engine
