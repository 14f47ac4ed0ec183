/*
 * Keeps a pause event for each thread, which RunsWith sets while a map runs and EventForNewMap
 * passes on to maps started there.
 */
#include "platform/maps/pause.h"

#include <utility>

#include "host/per_thread.h"

namespace weft::platform {
namespace {

std::shared_ptr<Event>& EventOfThread() {
    return PerThread<std::shared_ptr<Event>>::Get();
}

}  // namespace

std::atomic<int>& ClientCount() {
    static constinit std::atomic<int> count = 0;
    return count;
}

std::shared_ptr<Event> EventForNewMap() {
    if (ClientCount() == 0) return nullptr;
    const std::shared_ptr<Event>& event = EventOfThread();
    return event ? event : std::make_shared<Event>(true);
}

// The event replaced here is kept for the destructor, so nested objects must end in reverse order.
RunsWith::RunsWith(std::shared_ptr<Event> event) : outer_(std::exchange(EventOfThread(), std::move(event))) {}

RunsWith::~RunsWith() {
    EventOfThread() = std::move(outer_);
}

}  // namespace weft::platform
