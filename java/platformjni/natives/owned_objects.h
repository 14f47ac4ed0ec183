// Objects that Java code made itself: only these may it end, and not while somebody uses them.
#pragma once

#include <memory>

#include "platform/objects.h"

namespace weft::binding {

void OwnForJava(std::unique_ptr<CQpiBase> object);
/// The object ends with what this gives. Throws QPI_ILLEGAL_CALL for objects that belong to others or are in use.
std::unique_ptr<CQpiBase> EndForJava(CQpiBase& object);

/// Keeps an object from being ended meanwhile, whoever it belongs to.
class ObjectInUse {
  public:
    explicit ObjectInUse(CQpiBase& object);
    ~ObjectInUse();
    ObjectInUse(const ObjectInUse&) = delete;

  private:
    CQpiBase& object_;
};

}  // namespace weft::binding
