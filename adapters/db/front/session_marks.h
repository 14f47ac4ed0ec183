// What statements leave behind in their session: whether another one could go on with the run's work, and with the next
// run's.

#pragma once

#include <cstdint>
#include <string_view>

namespace weft::db {

enum class SessionMarks : uint8_t {
    None,
    Work,      ///< changes or locks, until the transaction ends
    Unknown,   ///< the same; perhaps also something for as long as the session lasts, which the run can do without
    Settings,  ///< also variables and temporary tables, for as long as the session lasts
};

/// The more where nobody can tell from the text: a function that is not known may change and keep anything, a procedure
/// may set anything.
SessionMarks MarksOf(std::string_view sql);

}  // namespace weft::db
