// Some records of a document are a document of their own, once the start tags in front of its first record stand before
// them and the end tags of these behind. So documents are cut in slices, too; what reads them sees in each whether it
// was cut at the right places.

#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace weft::engine {

struct DocumentFrame {
    std::string before, behind;
    std::string record;  ///< how each one begins: "<order", with its prefix

    /// Where the last record begins that does not begin with the data; 0 when there is none.
    size_t LastStart(std::string_view data) const;
};

/// `way`: the names of the elements from the document's own to a record; others may hold records too. Null when none
/// begins in the data, with which the document does, and when what stands before the first one counts for more than the
/// text around it.
std::optional<DocumentFrame> FindFrame(std::string_view data, std::span<const std::string> way);

}  // namespace weft::engine
