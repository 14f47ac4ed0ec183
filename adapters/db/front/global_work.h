// Work of a map in several databases that is done as a whole or not at all: its cards and rules with -GTX.

#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "platform/objects.h"

namespace weft::db {

class GlobalWork {
  public:
    /// That of the map; begins with its first card. Null when it cannot begin.
    static std::shared_ptr<GlobalWork> Of(QPIOBJ* map);
    GlobalWork(const GlobalWork&) = delete;
    /// Rolls back what nobody ended, as its card got no session.
    ~GlobalWork() { End(true); }

    bool IsOpen();
    /// The first card that ends it ends it for all. 0 or a DatabaseResult.
    int End(bool rollBack);
    /// Why it did not end as was asked for.
    const std::string& Reason() const { return reason_; }

  private:
    explicit GlobalWork(QPIOBJ* map) : map_(map) {}
    bool Begin();

    QPIOBJ* const map_;
    std::mutex lock_;
    bool isOpen_ = false, isRolledBack_ = false;
    int result_ = 0;
    std::string reason_;
};

}  // namespace weft::db
