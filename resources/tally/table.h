// The shared table's memory: records that are taken and given back, names, and a way back when a change stays half
// done.
//
//     Table table(memory, size, &journal);
//     int32_t entry = table.TakeEntry();
//     table.Set(table.At(entry).instance, 7);            // each field is changed through Set, which notes what it held
//     journal.Keep();                                    // all is whole: there is no way back any more
//
// Whoever gets the lock of a process that died calls journal.Undo(table.Data()) first.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "resources/tally/layout.h"

namespace weft::tally {

/// What the words that were changed since the last Keep held before. Lies in shared memory and holds no pointers.
class Journal {
  public:
    void Note(const void* table, const void* field) {
        const auto offset =
            static_cast<uint32_t>(static_cast<const char*>(field) - static_cast<const char*>(table)) / kWord * kWord;
        if (count_ == kRoom) return;  // no step changes that much
        Change& change = changes_[count_];
        change.offset = offset;
        std::memcpy(&change.held, static_cast<const char*>(table) + offset, kWord);
        // A killed process has done all that came before; only the compiler must not change the order.
        std::atomic_signal_fence(std::memory_order_seq_cst);
        ++count_;
        std::atomic_signal_fence(std::memory_order_seq_cst);
    }
    void Keep() {
        std::atomic_signal_fence(std::memory_order_seq_cst);
        count_ = 0;
        std::atomic_signal_fence(std::memory_order_seq_cst);
    }
    void Undo(void* table) {
        while (count_) {
            const Change& change = changes_[count_ - 1];
            std::memcpy(static_cast<char*>(table) + change.offset, &change.held, kWord);
            std::atomic_signal_fence(std::memory_order_seq_cst);
            --count_;
        }
    }

  private:
    static constexpr uint32_t kWord = 4;
    static constexpr uint32_t kRoom = 200'000;
    struct Change {
        uint32_t offset, held;
    };
    uint32_t count_ = 0;
    std::array<Change, kRoom> changes_;
};

class Table {
  public:
    Table() = default;
    /// A table that stands. Without a journal there is no way back.
    Table(void* memory, Journal* journal)
        : data_(static_cast<char*>(memory)), journal_(journal), places_(Head().size) {}

    /// Makes an empty table of zeros.
    static void Format(void* memory, uint32_t size, uint32_t now);
    /// Makes a larger copy in other memory of zeros.
    void CopyTo(void* memory, uint32_t size, uint32_t now) const;

    void* Data() const { return data_; }
    Header& Head() const { return *reinterpret_cast<Header*>(data_); }
    Entry& At(int32_t entry) const { return Record<Entry>(places_.entries, entry); }
    Resource& ResourceAt(int32_t resource) const { return Record<Resource>(places_.resources, resource); }
    WaitingThread& WaitingAt(int32_t waiting) const { return Record<WaitingThread>(places_.waiting, waiting); }
    std::string_view NameOf(const Resource& resource) const { return TextOf(resource.name); }
    const Places& Layout() const { return places_; }

    template <class Field, class Value>
    void Set(Field& field, Value value) {
        if (journal_) journal_->Note(data_, &field);
        field = static_cast<Field>(value);
    }

    template <class Record>
    void SetWhole(Record& record, const Record& value) {
        for (size_t at = 0; journal_ && at < sizeof record; at += sizeof(uint32_t))
            journal_->Note(data_, reinterpret_cast<const char*>(&record) + at);
        record = value;
    }

    // Each gives kNone when the table is full. New records hold what old ones left; links are set.
    int32_t TakeEntry();
    int32_t TakeWaiting();
    /// With its name in place, without entries.
    int32_t TakeResource(std::string_view name);
    void FreeEntry(int32_t entry);
    void FreeWaiting(int32_t waiting);
    void FreeResource(int32_t resource);

    /// Files are told apart by case, other resources are not.
    int32_t FindResource(std::string_view name, bool isFile) const;

  private:
    template <class T>
    T& Record(uint32_t array, int32_t index) const {
        return reinterpret_cast<T*>(data_ + array)[index];
    }
    NameBlock& Block(int32_t offset) const { return *reinterpret_cast<NameBlock*>(data_ + places_.names + offset); }
    std::string_view TextOf(int32_t block) const {
        return reinterpret_cast<const char*>(&Block(block)) + sizeof(NameBlock);
    }

    template <class T>
    int32_t Take(uint32_t array, Chain& chain, uint32_t& used, uint32_t& most);
    template <class T>
    void Free(uint32_t array, int32_t index, Chain& chain, uint32_t& used);
    template <class IsBeforeIt>
    int32_t FirstNameNot(IsBeforeIt isBefore) const;
    int32_t TakeName(std::string_view name);
    void FreeName(int32_t block);
    void Link(int32_t block, int32_t NameBlock::*link, int32_t to) { Set(Block(block).*link, to); }

    char* data_ = nullptr;
    Journal* journal_ = nullptr;
    Places places_{0};
};

}  // namespace weft::tally
