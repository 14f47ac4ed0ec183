// Many records one after the other, each of plain items that end at single bytes: the fastest way through most cards.
// They may stand in groups that have no syntax of their own, such as lines behind their head.
//
//     RecordScan scan('|', '\n', part);
//     scan.Read(data, most, result);      // what follows result.end is for ReadGroup
//
// It knows nothing of a run: whoever reads a card records what was found.

#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>
#include <vector>

#include "engine/types/input_plan.h"
#include "engine/workspace/objects.h"

namespace weft::engine {

class RecordScan {
  public:
    /// Bytes behind the data that are read, whatever they are.
    static constexpr size_t kBehind = 64;

    struct Field {
        /// False when only the slower ways can tell whether its data are right.
        bool Plan(const InputGroup& record, const InputComponent& component);
        /// `text` has a possible size.
        bool HasRightForm(const char* text, size_t size) const;

        enum class Kind : uint8_t { Text, Digits, Date, Number };
        Kind kind = Kind::Text;
        uint8_t fewest = 0, more = 0;  ///< of Digits: those before the point, at most eight
        uint8_t behind = 0;            ///< ... and the size of what follows, with the point; always the same
        bool isFree = false;           ///< any text of a right size will do, and nobody wants it as an object
        bool mayBeEmpty = false;
        bool mayEndBefore = false;       ///< the record may end without it
        TypeId recorded{};               ///< its type, if somebody wants it as an object
        uint32_t least = 0, spread = 0;  ///< of its sizes: how many more bytes than the least it may have
        const InputItem* item = nullptr;

      private:
        static constexpr int kWord = 8;  // digits that are looked at together
        /// At most eight bytes; reads eight.
        static bool AreDigits(const char* text, size_t size);
        bool FitsItem(std::string_view text) const;
    };

    /// A record, or a group of such parts.
    struct Part {
        Object like;                            ///< type, level and flags of its objects; type 0: they are not recorded
        uint32_t least = 1, most = UINT32_MAX;  ///< occurrences within its group

        // Of a record.
        std::string_view initiator;              ///< lives as long as the scan
        uint64_t beginning = 0, beginsWith = 0;  ///< a word of its data, and which bits of that count: see Begin
        std::vector<Field> fields;
        bool countsEmpty = false;
        bool hasUtf8 = false;  ///< some items have to be UTF-8

        // Of a group.
        std::vector<Part> parts;

        void Begin(std::string_view text);
        bool BeginsAt(const char* data) const;
    };

    struct Result {
        std::vector<Object> objects;  ///< in the order of recording; they start in the data that were read
        uint32_t count = 0;           ///< occurrences of the outermost part
        uint32_t found = 0;           ///< objects with all that is in them, recorded or not
        size_t end = 0;               ///< behind the last one's terminator
    };

    RecordScan() = default;
    RecordScan(char delimiter, char terminator, Part part)
        : delimiter_(delimiter), terminator_(terminator), part_(std::move(part)) {}

    /// Right occurrences of the part that follow each other; the first that may be none ends them. `isAll`: nothing
    /// comes behind these data.
    void Read(std::string_view data, bool isAll, uint32_t most, Result& result) const;
    /// Behind the last record that ends in the data; 0 without one, and where records may belong together.
    size_t LastEnd(std::string_view data) const { return part_.parts.empty() ? data.rfind(terminator_) + 1 : 0; }

  private:
    class Pass;

    char delimiter_ = 0, terminator_ = 0;
    Part part_;
};

inline bool RecordScan::Field::AreDigits(const char* text, size_t size) {
    uint64_t word;
    std::memcpy(&word, text, sizeof word);
    const int shift = static_cast<int>(64 - 8 * size);
    word = (word << shift) ^ (uint64_t{0x3030303030303030} << shift);
    return ((word | (word + 0x0606060606060606)) & 0xF0F0F0F0F0F0F0F0) == 0;
}

inline bool RecordScan::Field::HasRightForm(const char* text, size_t size) const {
    if (kind == Kind::Text) return true;
    const size_t whole = size - behind;
    const bool isCounted = kind == Kind::Digits && whole - fewest <= more && AreDigits(text, whole);
    if (isCounted && behind == 0) return true;
    if (isCounted && text[whole] == item->numberShape.Point() && AreDigits(text + whole + 1, behind - 1u)) return true;
    return FitsItem({text, size});
}

}  // namespace weft::engine
