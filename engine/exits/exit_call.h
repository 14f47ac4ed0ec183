// One call to an exit: whoever serves external functions, XML cards and adapters for this map. All calls that leave a
// run go this way.
//
//     ExitCall call(run, EXIT_CALL_XML);
//     if (!call.IsPossible()) return {};
//     ServiceTable& table = call.About(card, XML_EXIT_SYNTAX);
//     table.xml.wType = type;
//     call.Send();

#pragma once

#include <string>
#include <string_view>

#include "engine/exits/services.h"
#include "engine/run/run.h"
#include "formats/calls/exit_param.h"
#include "host/blocks.h"

namespace weft::engine {

class ExitCall {
  public:
    /// `type`: EXIT_CALL_...
    ExitCall(Run& run, uint16_t type);
    ExitCall(const ExitCall&) = delete;
    ExitCall& operator=(const ExitCall&) = delete;

    /// Without a hook nothing can be called; that is told to whoever watches the run.
    bool IsPossible() const;

    /// Data for the callee, which finds some room behind them.
    void SetData(std::string data);
    /// For an exit of XML cards, by its number XML_EXIT_...: it may ask for the card's types and data meanwhile, and
    /// hand over its objects. The answer's table has room for what else the exit wants.
    ServiceTable& About(Card& card, uint16_t entry, ObjectReceiver* objects = nullptr);
    EXITPARAM& Parameters() { return parameters_; }

    /// False when the exit says that it failed. Raises what ended the run meanwhile.
    bool Send(const char* command = nullptr, const char* dataName = nullptr);
    /// Data that came back.
    std::string_view Answer() const;

  private:
    Run& run_;
    const uint16_t type_;
    EXITPARAM parameters_{};
    std::string data_;
    Card* card_ = nullptr;
    ObjectReceiver* objects_ = nullptr;
    Block answer_;
};

/// Tells an exit of XML cards that a run's instance or a map goes, when there is no run any more.
void NotifyXmlExit(ExitHook hook, void* user, uint16_t entry, ServiceTable* services, uintptr_t map = 0);

}  // namespace weft::engine
