// What an adapter has done for a card or a rule and left open until it is known what becomes of a run.

#pragma once

#include <cstdint>
#include <string>

namespace weft::maprun {

class OpenWork {
  public:
    OpenWork(uint16_t adapter, bool isSource, uint16_t scope) : adapter_(adapter), isSource_(isSource), scope_(scope) {}
    OpenWork(const OpenWork&) = delete;
    virtual ~OpenWork() = default;

    /// Commits, or rolls back when `code` is not 0 and the card wants that. Below 0 when the adapter could not.
    virtual int32_t Finish(uint16_t code) = 0;

    uint16_t Adapter() const { return adapter_; }
    bool IsSource() const { return isSource_; }
    uint16_t Scope() const { return scope_; }
    /// Of the last call that did not give 0.
    const std::string& Message() const { return message_; }
    /// The last call did its work, but the adapter says that something is amiss.
    bool HasWarned() const { return hasWarned_; }

  protected:
    bool hasWarned_ = false;
    std::string message_;

  private:
    const uint16_t adapter_;
    const bool isSource_;
    const uint16_t scope_;
};

}  // namespace weft::maprun
