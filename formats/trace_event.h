// Trace lines by name. A module lists its events in a file trace_events.def, a row each:
//
//     TRACE_EVENT(BadTableSize, 3312, "(%d)")
//
// The number has a text in resources/texts/root.txt and tells level and component; the form is that of the values
// behind the text. Two events may share a number. Whoever includes the file says what a row becomes, as in:
//
//     Trace(TallyEvent::BadTableSize, wanted);
#pragma once

#include <cstdint>
#include <source_location>
#include <string_view>

namespace weft {

struct TraceForm {
    int32_t number;
    std::string_view values;
};

/// An event with the line of code that tells it; the event alone becomes one.
template <class Event>
struct ToldEvent {
    ToldEvent(Event told, std::source_location line = std::source_location::current()) : event(told), where(line) {}

    Event event;
    std::source_location where;
};

}  // namespace weft
