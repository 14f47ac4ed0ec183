// For IntegerMapper and TextMapper: properties that tell a value of a record in words of their own.
//
//   constexpr MappedNumber<CARDINFO> kNumbers[] = {
//       Switch<&CARDINFO::bBackupAlways, 10, 11>(QPI_CARD_BACKUP_WHEN),
//       {QPI_CARD_..., [](CARDINFO& card) { ... }, [](CARDINFO& card, int value) { ... }},
//   };
//   if (const auto* number = Find(kNumbers, id)) return number->Exchange(record, write, value, refusal, function);
#pragma once

#include <algorithm>
#include <iterator>
#include <optional>
#include <span>
#include <string_view>

#include "platform/base/entry.h"

namespace weft::platform {

template <class Record>
struct MappedNumber {
    int id;
    /// Null for a field that holds what it should not.
    std::optional<int> (*read)(Record& record);
    /// False for a value that cannot be set.
    bool (*write)(Record& record, int value);

    int Exchange(Record& record, int isWrite, int value, int refusal, const char* function) const {
        const std::optional<int> result =
            isWrite ? write(record, value) ? std::optional(0) : std::nullopt : read(record);
        if (!result) Fail(refusal, function);
        return *result;
    }
};

template <class Record, size_t kRows>
const MappedNumber<Record>* Find(const MappedNumber<Record> (&table)[kRows], int id) {
    const auto* row = std::find_if(std::begin(table), std::end(table), [&](const auto& r) { return r.id == id; });
    return row == std::end(table) ? nullptr : row;
}

template <class Record, class Field>
Record RecordOf(Field Record::*);

/// A field that is 0 or not, told as one of two numbers.
template <auto kField, int kOn, int kOff>
constexpr auto Switch(int id) {
    using Record = decltype(RecordOf(kField));
    return MappedNumber<Record>{id, [](Record& record) { return std::optional(record.*kField ? kOn : kOff); },
                                [](Record& record, int value) {
                                    if (value != kOn && value != kOff) return false;
                                    record.*kField = value == kOn;
                                    return true;
                                }};
}

/// A bit of a field, told as one of two numbers.
template <auto kField, unsigned kBit, int kOn, int kOff = 0>
constexpr auto Bit(int id) {
    using Record = decltype(RecordOf(kField));
    return MappedNumber<Record>{id, [](Record& record) { return std::optional(record.*kField & kBit ? kOn : kOff); },
                                [](Record& record, int value) {
                                    if (value != kOn && value != kOff) return false;
                                    auto& field = record.*kField;
                                    field = std::decay_t<decltype(field)>(value == kOn ? field | kBit : field & ~kBit);
                                    return true;
                                }};
}

// A path in a record, whose folder and file are properties of their own.

enum class PathPart { Folder, File };
std::string_view GetPathPart(std::span<const char> path, PathPart part);
/// Throws QPI_NOT_RESIZABLE, with nothing changed, when the path gets too long for the record.
void SetPathPart(std::span<char> path, PathPart part, std::string_view value, const char* function);

/// The separator that the path uses, else "\".
char SeparatorOf(std::string_view path);

}  // namespace weft::platform
