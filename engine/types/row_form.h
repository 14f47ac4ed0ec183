// How the data of a row are cut into its fields: of a record of plain items, one of each, that was read without looking
// for more (engine/output/row_plan.h tells which ones that are).

#pragma once

#include <algorithm>
#include <cstddef>
#include <optional>
#include <string_view>

#include "engine/types/input_plan.h"
#include "engine/values/byte_edges.h"

namespace weft::engine {

/// How the data of a row are cut into fields.
class RowForm {
  public:
    RowForm() = default;
    explicit RowForm(const InputGroup& group);

    /// Whether the type's objects can be rows at all.
    static bool Has(const InputType& type);

    size_t FieldCount() const { return group_->components.size(); }
    /// One for each component; empty where it has no data. CardData::kBehind bytes behind the data may be read.
    void Cut(std::string_view data, std::string_view* fields) const;
    /// One of them; null where it would be no object.
    std::optional<std::string_view> Find(std::string_view data, size_t field) const;

    /// Cuts many rows of one block of data, one behind the other.
    class Cutter {
      public:
        Cutter(const RowForm& form, std::string_view data)
            : form_(form),
              data_(data),
              count_(form.FieldCount()),
              edges_(data, form.delimiter_, form.delimiter_),
              edge_(form.delimiter_ != 0 ? edges_.Next() : 0),
              isPrefix_(form.group_->place == DelimiterPlace::Prefix) {}

        void Cut(size_t start, size_t length, std::string_view* fields) {
            if (form_.delimiter_ == 0) return form_.Cut(data_.substr(start, length), fields);
            const size_t end = start + length;
            ByteEdges edges = edges_;  // copies, which stay in registers while fields are written
            size_t edge = edge_;
            while (edge < start) edge = edges.Next();
            if (isPrefix_) {
                start = edge + 1;
                edge = edges.Next();
            }
            const char* const data = data_.data();
            for (std::string_view* const last = fields + count_; fields != last; ++fields) {
                const size_t next = std::min(edge, end);
                *fields = {data + start, next - start};
                start = next + (next != end);
                if (edge < end) edge = edges.Next();
            }
            edges_ = edges;
            edge_ = edge;
        }

      private:
        const RowForm& form_;
        const std::string_view data_;
        const size_t count_;
        ByteEdges edges_;
        size_t edge_;
        const bool isPrefix_;
    };

  private:
    const InputGroup* group_ = nullptr;
    char delimiter_ = 0;
};

}  // namespace weft::engine
