// How the data of a row are cut into its fields: see engine/output/row_plan.h.

#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

#include "engine/types/input_plan.h"
#include "engine/values/byte_edges.h"

namespace weft::engine {

/// The size of a text in quotes, with them: `text` begins with one, two stand for one. 0 when it does not end there.
inline size_t EndOfQuoted(const char* text, size_t size, char quote) {
    for (size_t at = 1; at < size; at += 2) {
        const void* const found = std::memchr(text + at, quote, size - at);
        if (!found) return 0;
        at = static_cast<size_t>(static_cast<const char*>(found) - text);
        if (at + 1 == size || text[at + 1] != quote) return at + 1;
    }
    return 0;
}

class RowForm {
  public:
    RowForm() = default;
    explicit RowForm(const InputGroup& group);

    /// Whether the type's objects can be rows at all.
    static bool Has(const InputType& type);
    /// Whether they are rows whose texts may stand in quotes (InputGroup::quotedCount).
    static bool HasQuoted(const InputType& type) { return type.group && type.group->quotedCount != 0; }

    bool IsQuoted() const { return quote_ != 0; }
    char Quote() const { return quote_; }
    size_t FieldCount() const { return quote_ != 0 ? group_->quotedCount : group_->components.size(); }
    /// The first `count` ones, a component each; empty where it has no data. Those in quotes come with them. 64 bytes
    /// behind the data may be read.
    void Cut(std::string_view data, std::string_view* fields, size_t count) const {
        if (!isDelimited_) return CutByWidth(data, fields, count);
        if (quote_ != 0) return CutQuoted(data, fields, count);
        std::string_view* const end = fields + count;
        size_t start = isPrefix_;
        for (size_t block = 0; fields != end; block += kBlockSize) {
            const size_t left = data.size() - block;
            uint64_t edges = EdgesOf(data.data() + block, left);
            if (block == 0 && isPrefix_) edges &= edges - 1;
            for (; edges != 0 && fields != end; edges &= edges - 1) {
                const size_t edge = block + static_cast<size_t>(std::countr_zero(edges));
                *fields++ = {data.data() + start, edge - start};
                start = edge + 1;
            }
            if (left < kBlockSize) break;
        }
        while (fields != end) *fields++ = {};
    }

    /// The same without quotes around them.
    void CutValues(std::string_view data, std::string_view* fields, size_t count) const {
        Cut(data, fields, count);
        for (size_t i = 0; quote_ != 0 && i < count; ++i) fields[i] = ValueIn(fields[i], i);
    }
    /// One of them; null where it would be no object.
    std::optional<std::string_view> Find(std::string_view data, size_t field) const;
    /// Whether one that was cut stands in quotes.
    bool HasQuotes(std::string_view cut, size_t field) const {
        return quote_ != 0 && !cut.empty() && cut[0] == quote_ &&
               group_->components[field].quoted != InputComponent::Quoted::Never;
    }
    /// One that was cut, without quotes around it. Where it had some, two of them in there stand for one.
    std::string_view ValueIn(std::string_view cut, size_t field) const {
        return HasQuotes(cut, field) ? cut.substr(1, cut.size() - 2) : cut;
    }

  private:
    static constexpr size_t kBlockSize = 64;

    /// A bit for each delimiter of a block, and for the end of the data, `left` bytes from here.
    uint64_t EdgesOf(const char* block, size_t left) const {
        const uint64_t edges = PlacesOf(block, delimiter_);
        return left < kBlockSize ? (edges & ((uint64_t{1} << left) - 1)) | uint64_t{1} << left : edges;
    }
    std::optional<std::string_view> FindBetween(std::string_view data, size_t field) const;
    std::string_view FindByWidth(std::string_view data, size_t field) const;
    void CutByWidth(std::string_view data, std::string_view* fields, size_t count) const;
    template <class Take>
    void ForEachQuoted(std::string_view data, const Take& take) const;
    void CutQuoted(std::string_view data, std::string_view* fields, size_t count) const;
    std::optional<std::string_view> FindQuoted(std::string_view data, size_t field) const;

    const InputGroup* group_ = nullptr;
    bool isDelimited_ = false;
    bool isPrefix_ = false;  ///< a delimiter stands before the first field
    char delimiter_ = 0;
    char quote_ = 0;  ///< of HasQuoted
};

/// The text of what stood in quotes: two of them stand for one.
inline void AppendReleased(std::string_view text, char quote, std::string& to) {
    for (size_t at = 0; at < text.size(); at += text[at] == quote ? 2 : 1) to += text[at];
}

/// What names a field of a row.
struct RowField {
    TypeId row{};  ///< the type of its rows; none when it is in no row
    uint16_t number = 0;
    /// Of a row with quotes: a text may have a group of its own, which has the same number.
    enum class Part : uint8_t { Field, GroupOfText, TextInGroup };
    Part part = Part::Field;
    RowForm form;

    bool IsAround() const { return part == Part::GroupOfText; }
    bool IsInside() const { return part == Part::TextInGroup; }

    /// What a row of the type has of the other one.
    static RowField Find(const InputType& row, TypeId type);
    /// The text of this field, which is around one.
    RowField Inside(const InputType& row, TypeId type) const;

    /// Where its value lies in what was cut for it: see RowForm. A group is all of that.
    std::string_view ValueIn(std::string_view cut) const { return IsAround() ? cut : form.ValueIn(cut, number); }
};

}  // namespace weft::engine
