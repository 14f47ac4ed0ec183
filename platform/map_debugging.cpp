// Running a map under a debugger: what the run library reports becomes calls of the client's procedure.

#include <algorithm>

#include "host/texts.h"
#include "platform/entry.h"
#include "platform/maps.h"
#include "platform/outer_libraries.h"

using namespace weft;
using namespace weft::platform;

// --- The session ----------------------------------------------------------------------------------------------------

DebugSession& CQpiMap::Session() {
    // Made on first use, so breakpoints can be added before a run has set up its callbacks.
    if (!session_) session_ = std::make_unique<DebugSession>();
    return *session_;
}

// The local guard installs the callbacks before Perform and removes them on the way out, even when
// Perform throws. Its constructor also makes sure that session_ exists, so the pointer handed on
// is not null.
void CQpiMap::Debug() {
    struct Callbacks {
        explicit Callbacks(CQpiMap& m) : map(m) { map.InitDebugCallBacks(); }
        ~Callbacks() { map.DeleteDebugCallBacks(); }
        CQpiMap& map;
    } callbacks(*this);
    Perform(session_.get());
}

// The lambdas capture nothing; each finds its map through `user`. Breakpoints already in the
// session stay, but a mode set earlier is overwritten with DEBUG_MODE_STARTED.
void CQpiMap::InitDebugCallBacks() {
    static constexpr auto Of = [](void* user) -> CQpiMap& { return *static_cast<CQpiMap*>(user); };
    DebugSession& session = Session();
    session.onValue = [](void* user, int16_t event, uint16_t value, InstanceContext* instance) {
        return Of(user).TellValue(1, event, value, instance);
    };
    session.onRule = [](void* user, int16_t event, InstanceContext*, int32_t value) {
        return Of(user).TellRule(event, value);
    };
    session.onResult = [](void* user, int16_t event, uint16_t value, InstanceContext* instance) {
        return Of(user).TellValue(3, event, value, instance);
    };
    session.onCall = [](void* user, int16_t event, InstanceContext*) { return Of(user).TellCall(event); };
    session.nMode = DEBUG_MODE_STARTED;
    session.user = this;
}

// Clears the whole record, breakpoints included, but keeps the object, so references from
// Session() stay valid.
void CQpiMap::DeleteDebugCallBacks() {
    if (session_) *session_ = {};
}

// The mode alone makes the Tell functions answer 0 from the next event on; Abort also reaches the
// run itself.
void CQpiMap::setDebugMode(int mode) {
    Session().nMode = mode;
    if (mode == DEBUG_MODE_ABORT) Abort();
}

void CQpiMap::AddBreakPoint(const char* map, int, int outputCard, int item, int reserved, int rule, int countHits,
                            int hitCount, int hits) {
    DebugSession& session = Session();
    if (session.nBreakpoints >= MAX_BREAKPOINTS) return;
    BreakpointRecord& breakpoint = session.breakpoints[session.nBreakpoints++];
    // The slot may still hold a record from before RemoveAllBreakPoints, which only resets the
    // count.
    breakpoint = {};
    CopyText(breakpoint.szMapName, sizeof breakpoint.szMapName, TextView(map));
    breakpoint.nOutputCard = outputCard;
    breakpoint.nItemNumber = item;
    breakpoint.byReserved = uint8_t(reserved);
    breakpoint.nRule = rule;
    breakpoint.wCountHits = uint16_t(countHits);
    breakpoint.wHitCount = uint16_t(hitCount);
    breakpoint.wHits = uint16_t(hits);
}

void CQpiMap::RemoveAllBreakPoints() {
    Session().nBreakpoints = 0;
}

// --- Events ---------------------------------------------------------------------------------------------------------

struct CQpiMap::Shown {
    // What is shown when neither a value nor a rule text is found; -1 sets that apart from an
    // empty value, whose length is 0.
    std::string text = "=NONE";
    int length = -1;  ///< of the whole value
};

// Asks for the value first and falls back to the rule's text from debugOffset_ on. A value of 0
// already means the rule's text, so the first request is skipped. The text may be cut while the
// length stays whole: a value of 3000 bytes is cut to the limit of 1024 but reports 3000.
CQpiMap::Shown CQpiMap::Show(uint16_t value, InstanceContext* instance) const {
    constexpr uint16_t kRuleText = 0;
    constexpr size_t kLongestValue = 1024, kLongestRule = 2048;
    const auto Ask = [&](ObjectData request) {
        if (!TheEngine().GetData(instance, &request) || !request.data) return Shown();
        const std::string_view all(static_cast<const char*>(request.data), request.length);
        std::string text(CutText(all, request.value == kRuleText ? kLongestRule : kLongestValue));
        // The text is handed on as a C string, which would end at the first zero byte.
        std::replace(text.begin(), text.end(), '\0', ' ');
        return Shown{text, int(all.size())};
    };
    Shown shown = value == kRuleText ? Shown() : Ask({value, 0, UINT32_MAX, nullptr});
    return shown.length < 0 ? Ask({kRuleText, uint32_t(debugOffset_), UINT32_MAX, nullptr}) : shown;
}

// The engine does not tell which object it is at, so names are empty, and levels, numbers of rules and the stack 0.

int CQpiMap::TellValue(int kind, int item, uint16_t value, InstanceContext* instance) {
    // Tested before anything is fetched, so the client hears no more events once the mode is
    // abort.
    if (session_->nMode == DEBUG_MODE_ABORT) return 0;
    Shown shown;
    try {
        shown = Show(value, instance);
    } catch (const std::exception&) {
        // There is nothing to show, which the text says already.
    }
    // The text lives only until this call returns, so a client that wants to keep it must copy it.
    if (debugger_) debugger_(this, kind, item, 0, 0, debugOffset_, shown.length, 0, "", shown.text.c_str());
    return 1;
}

int CQpiMap::TellRule(int item, int value) {
    if (session_->nMode == DEBUG_MODE_ABORT) return 0;
    if (!debugger_) return 1;
    // The flag belongs to the map, not to the session, so clearing the callbacks does not reset
    // it; SetInitializeStack(0) makes the opening event come again. Without a debugger it is left
    // untouched.
    if (!isStackInitialized_) {
        isStackInitialized_ = 1;
        debugger_(this, 5, 0, 0, 0, 0, 0, 0, nullptr, nullptr);
    }
    debugger_(this, 2, item, 0, value, 0, 0, 0, "", nullptr);
    return 1;
}

int CQpiMap::TellCall(int item) {
    if (session_->nMode == DEBUG_MODE_ABORT) return 0;
    if (debugger_) debugger_(this, 4, item, 0, 0, 0, 0, 0, "", nullptr);
    return 1;
}

// --- Entries of rule code -------------------------------------------------------------------------------------------

namespace {

constexpr int kEntryHeader = 4;  // opcode and length, two bytes each

// Low byte first: the bytes 4 and 1 give 4 + 256 = 260.
int WordAt(const unsigned char* bytes) {
    return bytes[0] | bytes[1] << 8;
}

struct Opcodes {
    int first, last;
};
// Both ends of a range are included, so {264, 264} is a single opcode.
constexpr Opcodes kBreakable[] = {{260, 261}, {264, 264}, {288, 288}, {294, 296}, {298, 301}, {303, 307},
                                  {309, 309}, {311, 317}, {319, 325}, {327, 327}, {334, 334}, {337, 345},
                                  {348, 349}, {352, 384}, {386, 432}, {436, 453}};

}  // namespace

int CQpiMap::ObjectIsBreakable(const unsigned char* entry) {
    const int opcode = WordAt(entry);
    const bool isBreakable = std::ranges::any_of(
        kBreakable, [&](const Opcodes& range) { return opcode >= range.first && opcode <= range.last; });
    return isBreakable ? opcode : -1;
}

// Counts the breakable entries between `start` and `end`, plus one. The stored length leaves out
// the header, so each step is at least four bytes and the walk ends. With opcode 260 of length 6,
// then 262 of length 0, and `end` 14 bytes on, only the first counts and the place is 2.
int CQpiMap::GetStackPos(const unsigned char* end, const unsigned char* start) {
    int place = 1;
    for (const unsigned char* entry = start; end - entry >= kEntryHeader; entry += kEntryHeader + WordAt(entry + 2)) {
        if (ObjectIsBreakable(entry) != -1) ++place;
    }
    return place;
}
