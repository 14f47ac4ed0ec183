// Running a map under a debugger: what the run library reports becomes calls of the client's procedure.

#include <algorithm>
#include <utility>

#include "formats/breakable.h"
#include "host/texts.h"
#include "platform/base/entry.h"
#include "platform/maps.h"
#include "platform/maps/outer_libraries.h"

using namespace weft;
using namespace weft::platform;

// --------------------------------------------------------------------------------------------------------- The session

DebugSession& CQpiMap::Session() {
    if (!session_) session_ = std::make_unique<DebugSession>();
    return *session_;
}

void CQpiMap::Debug() {
    struct Callbacks {
        explicit Callbacks(CQpiMap& m) : map(m) { map.InitDebugCallBacks(); }
        ~Callbacks() { map.DeleteDebugCallBacks(); }
        CQpiMap& map;
    } callbacks(*this);
    Perform(session_.get());
}

void CQpiMap::InitDebugCallBacks() {
    static constexpr auto of = [](void* user) -> CQpiMap& { return *static_cast<CQpiMap*>(user); };
    DebugSession& session = Session();
    session.onValue = [](void* user, int16_t event, uint16_t value, InstanceContext* instance) {
        return of(user).TellValue(QPI_DEBUG_VALUE, event, value, instance);
    };
    session.onRule = [](void* user, int16_t event, InstanceContext* instance, int32_t rule) {
        return of(user).TellRule(event, rule, instance);
    };
    session.onResult = [](void* user, int16_t event, uint16_t value, InstanceContext* instance) {
        return of(user).TellValue(QPI_DEBUG_RESULT, event, value, instance);
    };
    session.onCall = [](void* user, int16_t event, InstanceContext* instance) {
        return of(user).TellCall(event, instance);
    };
    session.nMode = DEBUG_MODE_STARTED;
    session.user = this;
}

void CQpiMap::DeleteDebugCallBacks() {
    if (session_) *session_ = {};
}

void CQpiMap::setDebugMode(int mode) {
    Session().nMode = mode;
    if (mode == DEBUG_MODE_ABORT) Abort();
}

void CQpiMap::AddBreakPoint(const char* map, int, int outputCard, int item, int reserved, int rule, int countHits,
                            int hitCount, int hits) {
    DebugSession& session = Session();
    if (session.nBreakpoints >= MAX_BREAKPOINTS) return;
    BreakpointRecord& breakpoint = session.breakpoints[session.nBreakpoints++];
    breakpoint = {};
    CopyText(breakpoint.szMapName, sizeof breakpoint.szMapName, TextView(map));
    breakpoint.nOutputCard = outputCard;
    breakpoint.nItemNumber = item;
    breakpoint.byReserved = static_cast<uint8_t>(reserved);
    breakpoint.nRule = rule;
    breakpoint.wCountHits = static_cast<uint16_t>(countHits);
    breakpoint.wHitCount = static_cast<uint16_t>(hitCount);
    breakpoint.wHits = static_cast<uint16_t>(hits);
}

void CQpiMap::RemoveAllBreakPoints() {
    Session().nBreakpoints = 0;
}

// -------------------------------------------------------------------------------------------------------------- Events

namespace {

/// What a debugger gets to see of a value, or of the rule that gave none.
struct Shown {
    std::string text = "=NONE";
    int length = -1;  ///< of all that follows the offset
};

Shown Ask(InstanceContext* instance, uint16_t value, int offset, uint32_t longest) {
    ObjectData request{.value = value, .offset = static_cast<uint32_t>(offset), .length = longest + 1};
    if (!TheEngine().GetData(instance, &request)) return {};
    std::string text(CutText({static_cast<const char*>(request.data), request.length}, longest));
    std::replace(text.begin(), text.end(), '\0', ' ');
    return {text, static_cast<int>(request.size - request.offset)};
}

Shown Show(InstanceContext* instance, uint16_t value, int ruleOffset) {
    constexpr uint16_t kRuleText = 0;
    constexpr uint32_t kLongestValue = 1024, kLongestRule = 2048;
    const Shown shown = value == kRuleText ? Shown() : Ask(instance, value, 0, kLongestValue);
    return shown.length < 0 ? Ask(instance, kRuleText, ruleOffset, kLongestRule) : shown;
}

}  // namespace

/// Calls `tell` with the place where the run is, unless nobody wants to hear of it.
template <class Tell>
int CQpiMap::TellDebugger(InstanceContext* instance, Tell tell) {
    if (session_->nMode == DEBUG_MODE_ABORT) return 0;
    try {
        DebugPosition position{};
        TheEngine().GetDebugPosition(instance, &position);
        if (debugger_) tell(position, reinterpret_cast<const char*>(position.lpCode));
    } catch (const std::exception&) {
        // The run goes on without the debugger.
    }
    return 1;
}

int CQpiMap::TellValue(int kind, int item, uint16_t value, InstanceContext* instance) {
    return TellDebugger(instance, [&](const DebugPosition& position, const char*) {
        const Shown shown = Show(instance, value, debugOffset_);
        const int level = kind == QPI_DEBUG_VALUE ? position.nOutputCard : 0;
        debugger_(this, kind, item, level, 0, debugOffset_, shown.length, 0, position.szMapName, shown.text.c_str());
    });
}

int CQpiMap::TellRule(int item, int rule, InstanceContext* instance) {
    return TellDebugger(instance, [&](const DebugPosition& position, const char* code) {
        if (!std::exchange(isStackInitialized_, 1)) debugger_(this, QPI_DEBUG_BEGINS, 0, 0, 0, 0, 0, 0, nullptr, code);
        debugger_(this, QPI_DEBUG_RULE, item, position.nOutputCard, rule, 0, 0, position.nRule, position.szMapName,
                  code);
    });
}

int CQpiMap::TellCall(int item, InstanceContext* instance) {
    return TellDebugger(instance, [&](const DebugPosition& position, const char* code) {
        debugger_(this, QPI_DEBUG_CALL, item, 0, 0, 0, 0, 0, position.szMapName, code);
    });
}

// ------------------------------------------------------------------------------------------------ Entries of rule code

namespace {

constexpr int kEntryHeader = 4;  // opcode and length, two bytes each

int WordAt(const unsigned char* bytes) {
    return bytes[0] | bytes[1] << 8;
}

}  // namespace

int CQpiMap::ObjectIsBreakable(const unsigned char* entry) {
    const int opcode = WordAt(entry);
    return IsBreakable(static_cast<uint16_t>(opcode)) ? opcode : -1;
}

int CQpiMap::GetStackPos(const unsigned char* end, const unsigned char* start) {
    int place = 1;
    for (const unsigned char* entry = start; end - entry >= kEntryHeader; entry += kEntryHeader + WordAt(entry + 2)) {
        if (ObjectIsBreakable(entry) != -1) ++place;
    }
    return place;
}
