#include "platform/maps/pause.h"

#include <utility>

namespace weft::platform {
namespace {

thread_local std::shared_ptr<Event> eventOfThread;

}  // namespace

std::atomic<int>& ClientCount() {
    static constinit std::atomic<int> count = 0;
    return count;
}

std::shared_ptr<Event> EventForNewMap() {
    if (ClientCount() == 0) return nullptr;
    return eventOfThread ? eventOfThread : std::make_shared<Event>(true);
}

RunsWith::RunsWith(std::shared_ptr<Event> event) : outer_(std::exchange(eventOfThread, std::move(event))) {}

RunsWith::~RunsWith() {
    eventOfThread = std::move(outer_);
}

}  // namespace weft::platform
