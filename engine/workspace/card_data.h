// The bytes of one card. Input is read in large blocks as it is asked for, output is written in large blocks as it
// grows; what was passed long ago is read back when a rule wants it. Cards may be larger than memory, up to 4 GiB.
//
// A card that is read or written in bursts begins anew with each: offsets count from where the burst before ended, in
// the card's file too (see MapEnvironment::cardDone).

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/arena.h"
#include "engine/base/environment.h"

namespace weft::engine {

class CardData {
  public:
    static constexpr size_t kBehind = 64;
    /// Blocks that are read back at the same time.
    static constexpr size_t kDefaultBlocks = 8;

    CardData() = default;
    /// `start`: place of the data in the file.
    explicit CardData(EnvironmentFile file, size_t blocks = kDefaultBlocks, uint64_t start = 0)
        : file_(file), start_(start), blockLimit_(blocks) {}

    /// All data of an input card are these, with kBehind bytes behind them that may be read. They stay the caller's.
    void Lend(char* bytes, uint32_t size);

    /// Reads all data of an input card into memory, for those who look here and there, also on several threads. What
    /// was read back before is gone. False when they are more than `most`, or not to be had at once.
    bool LoadWhole(uint32_t most);

    /// Where all of them lie since then; null when they are not all in memory.
    const char* Whole() const { return whole_ ? window_ : nullptr; }

    EnvironmentFile& File() { return file_; }

    /// Characters are made of so many bytes, which lie in the file the other way round. For whoever has looked at its
    /// beginning and no further.
    void TurnUnits(uint32_t unit);

    // Reading ahead, for the validator. The view begins at `offset` and has at least `wanted` bytes unless the data end
    // before; it often has more. It stays valid until the next call for this card. kBehind more bytes may be read,
    // whatever they are.
    std::string_view Ahead(uint32_t offset, size_t wanted) {
        if (offset >= windowStart_ && uint64_t{offset} + wanted <= windowEnd_)
            return {window_ + (offset - windowStart_), static_cast<size_t>(windowEnd_ - offset)};
        return MoveWindow(offset, wanted);
    }
    /// Many bytes for somebody who leaves to others what is not whole there. Fewer where the data end.
    std::string_view AtMost(uint32_t offset, size_t most) {
        const bool wasEndMet = isEndMet_;
        const std::string_view data = Ahead(offset, most).substr(0, most);
        isEndMet_ = wasEndMet;
        return data;
    }
    /// Whether anybody wanted to know what comes behind data that were lent.
    bool WasEndMet() const { return isEndMet_; }
    void ForgetEnd() { isEndMet_ = false; }
    /// Whether no data follow `offset`.
    bool EndsAt(uint32_t offset) { return Ahead(offset, 1).empty(); }
    /// The whole size; looks for the end when it is not known yet. Of data that are read in bursts, as far as positions
    /// can count.
    uint32_t Size();

    /// Somebody goes through the data burst by burst: they may be larger than one.
    void ReadInBursts() { inBursts_ = true; }

    /// Somebody adds to the data while they are read: their end is looked for again each time.
    void LetGrow(bool grows) {
        grows_ = grows;
        endKnown_ = whole_ = false;
        blocks_.clear();
    }

    // Reading back, for rules: what lies in memory for good as it is, other bytes as a copy.
    std::string_view Get(uint32_t offset, uint32_t length, Arena& arena) {
        if (whole_ && uint64_t{offset} + length <= windowEnd_) return {window_ + offset, length};
        return ReadBack(offset, length, arena.Take(length));
    }
    /// The same with a place for the copy that keeps its memory.
    std::string_view Get(uint32_t offset, uint32_t length, std::string& copy) {
        if (whole_ && uint64_t{offset} + length <= windowEnd_) return {window_ + offset, length};
        copy.resize(length);
        return ReadBack(offset, length, copy.data());
    }

    /// The same, but only until the next call, and with kBehind more bytes that may be read.
    std::string_view Look(uint32_t offset, uint32_t length, std::string& copy) {
        return LookFrom(offset, length, copy).substr(0, length);
    }
    /// Brings data nearer to the processor, as somebody will look at them soon.
    void Prefetch(uint32_t offset) const {
        if (whole_) __builtin_prefetch(window_ + offset);
    }
    /// The same with all that follows in memory.
    std::string_view LookFrom(uint32_t offset, uint32_t length, std::string& copy) {
        const uint64_t end = uint64_t{offset} + length;
        if (offset >= windowStart_ && end <= windowEnd_)
            return {window_ + (offset - windowStart_), windowEnd_ - offset};
        if (lastBlock_ < blocks_.size()) {
            const Block& block = blocks_[lastBlock_];
            const uint64_t start = block.number * kBlockSize, blockEnd = start + block.size;
            if (offset >= start && end <= blockEnd) return {block.bytes.get() + (offset - start), blockEnd - offset};
        }
        copy.resize(length + kBehind);
        return ReadBack(offset, length, copy.data());
    }

    // Writing, for output cards. Without a file everything stays in memory.
    uint32_t Written() const { return static_cast<uint32_t>(flushed_ + used_); }
    void Append(std::string_view bytes) { bytes.copy(Reserve(bytes.size()), bytes.size()); }
    /// Room for `size` bytes at the end, which the caller fills at once.
    char* Reserve(size_t size) {
        if (size > capacity_ - used_) MakeRoom(size);
        char* place = out_.get() + used_;
        used_ += size;
        return place;
    }
    /// At least so much room at the end; Use tells how much of it was filled.
    char* Room(size_t size) {
        if (size > capacity_ - used_) MakeRoom(size);
        return out_.get() + used_;
    }
    void Use(size_t size) { used_ += size; }
    void Flush();
    /// Of a card without a file: what was written so far.
    std::string_view Gathered() const { return {out_.get(), used_}; }
    /// Forgets all that was written, which must be so little that it was not flushed.
    void TakeBack() { used_ = 0; }
    /// All will be written again. The file keeps what it has, which is the same: a pipe cannot give it back.
    void WillBeRepeated() { there_ = flushed_; }
    /// What was written in this burst, to be read like input. Nothing more may be written while somebody reads it.
    CardData WrittenData();

    // Changing bytes in place, which GETANDSET does to input.
    void Overwrite(uint32_t offset, std::string_view bytes);

    /// The next burst: what an input card consumed is gone, what was written for an output card too. Bytes that were
    /// not flushed belong to a burst that failed.
    void BeginBurst(uint32_t consumed);

    /// At most `length` bytes from `offset` on, for people to look at; fewer where the data end.
    std::string_view Peek(uint32_t offset, uint32_t length, Arena& arena);

  private:
    static constexpr size_t kBlockSize = 256 * 1024;
    static constexpr size_t kSmallCard = 8 * 1024;

    struct Block {
        std::unique_ptr<char[]> bytes;
        uint64_t number = 0;
        uint32_t size = 0;
        uint64_t used = 0;
    };

    void Turn(char* bytes, uint64_t size) const;
    int64_t ReadFile(uint64_t offset, char* to, uint32_t size);
    std::string_view MoveWindow(uint32_t offset, size_t wanted);
    std::string_view ReadBack(uint32_t offset, uint32_t length, char* copy);
    const Block& BlockOf(uint64_t number);
    bool IsPassing(uint64_t number);
    void MakeRoom(size_t size);
    void FlushPages();
    void WriteOut(std::string_view bytes);

    EnvironmentFile file_;
    uint64_t start_ = 0;
    uint32_t unit_ = 1;  // of characters that are turned
    bool inBursts_ = false;

    char* window_ = nullptr;
    std::unique_ptr<char[]> ownWindow_;  // unless it was lent
    size_t windowCapacity_ = 0;
    uint64_t windowStart_ = 0;
    uint64_t windowEnd_ = 0;
    bool grows_ = false;
    bool endKnown_ = false;  // windowEnd_ or size_ is the end of the data
    uint64_t size_ = 0;
    bool whole_ = false;  // the window holds all data and will not move
    bool isEndMet_ = false;

    size_t blockLimit_ = kDefaultBlocks;
    std::vector<Block> blocks_;
    size_t lastBlock_ = 0;
    uint64_t useCount_ = 0;
    std::array<uint64_t, 16> passed_{};  // blocks of which a few bytes were read, the last ones
    size_t passes_ = 0;

    std::unique_ptr<char[]> out_;
    size_t capacity_ = 0;
    size_t used_ = 0;
    uint64_t flushed_ = 0;
    uint64_t there_ = 0;  // bytes that the file has from before
};

}  // namespace weft::engine
