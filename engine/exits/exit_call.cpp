/*
 * Prepares one call to an exit, makes it and takes back what the exit left. SetData and About fill
 * the parameter block as the call needs; Send hands it to the hook, with a services session open
 * if About named a card, and Answer reads the block that came back. NotifyXmlExit calls a hook
 * directly, without a session.
 */
#include "engine/exits/exit_call.h"

#include <algorithm>
#include <optional>

namespace weft::engine {

/// Behind the data, for the callee; EXITPARAM::dwToLen counts it.
constexpr size_t kSpareRoom = 256;

ExitCall::ExitCall(Run& run, uint16_t type) : run_(run), type_(type) {
    parameters_.dwSize = EXITPARAM_SIZE;
}

bool ExitCall::IsPossible() const {
    if (run_.map.hook) return true;
    run_.CallStatus("Exit not implemented");
    return false;
}

void ExitCall::SetData(std::string data) {
    data_ = std::move(data);
    // Ten bytes of data give a dwToLen of 266 and a buffer of 267, whose last zero byte is not
    // counted.
    parameters_.dwToLen = static_cast<uint32_t>(data_.size() + kSpareRoom);
    data_.resize(data_.size() + kSpareRoom + 1);
    parameters_.lpDataToApp = data_.data();
}

ServiceTable& ExitCall::About(Card& card, uint16_t entry, ObjectReceiver* objects) {
    card_ = &card;
    objects_ = objects;
    Services& services = ServicesOf(run_);
    // Whoever only looks at data or gives texts of errors has nothing to free later.
    constexpr uint16_t kNothingKept[] = {XML_EXIT_VALIDATE_OUTSIDE, XML_EXIT_ERROR_TEXT, XML_EXIT_SCHEMA_ERROR_TEXT};
    if (std::ranges::find(kNothingKept, entry) == std::end(kNothingKept))
        services.NoteXmlExit(entry >= XML_EXIT_VALIDATE_SCHEMA);
    ServiceTable& table = *services.Table();
    table.wExitEntry = entry;
    // The table is shared by the calls of a run, so what an earlier exit left here has to go.
    table.xml = {};
    parameters_.lpv = &table.wExitEntry;
    parameters_.lpInternal = &table;
    parameters_.wCardNum = card.number;
    return table;
}

bool ExitCall::Send(const char* command, const char* dataName) {
    bool worked = false;
    {
        std::optional<Services::Session> session;
        if (card_) session.emplace(run_, *card_, objects_);
        const MapEnvironment& slots = run_.environment.Slots();
        const bool isAside = run_.settings.isPart;
        const auto hook = isAside ? slots.documentHook : run_.map.hook;
        worked = hook(isAside ? nullptr : slots.user, type_, command, dataName, &parameters_) != 0;
    }
    // Taken over before Rethrow, which may throw: the block then has its owner already.
    answer_ = Block::Adopt(parameters_.lpDataFromApp);
    run_.Rethrow();
    return worked;
}

std::string_view ExitCall::Answer() const {
    if (!answer_) return {};
    // The exit's own length is cut to the size of the block.
    return {answer_.As<char>(), std::min<size_t>(parameters_.dwFromLen, answer_.Size())};
}

void NotifyXmlExit(ExitHook hook, void* user, uint16_t entry, ServiceTable* services, uintptr_t map) {
    EXITPARAM parameters{};
    parameters.dwSize = EXITPARAM_SIZE;
    parameters.lpv = &entry;
    if (services) {
        services->wExitEntry = entry;
        parameters.lpv = &services->wExitEntry;
        parameters.lpInternal = services;
    }
    parameters.dwMapInstance = map;
    hook(user, EXIT_CALL_XML, nullptr, nullptr, &parameters);
}

}  // namespace weft::engine
