// A type-tree file as earlier revisions would have written it.

#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "host/bytes.h"
#include "tests/support/hex.h"

namespace weft::test {

/// Takes a file of today to pieces, so that its records can be cut back.
class OldFile {
  public:
    // Walks once through the file with at_: past the header and the texts, whose sizes the header
    // tells, and then through the tables. The steps have to keep the order of the file, because
    // each starts where the one before has stopped.
    explicit OldFile(Bytes today) : bytes_(std::move(today)) {
        // Two sizes of 32 bits are put together from words, the low one first: 0x0010 at 80 and 1
        // at 82 give 0x10010.
        at_ = kHeader + Word(80) + Word(82) * 0x10000u + Word(84) + Word(86) * 0x10000u;
        // The sizes of these six pools are at 56, 60 to 76 and their entry counts at 26, 30 to 46.
        // Four more pools follow.
        for (size_t i = 0; i < 6; ++i) at_ += PoolSize(56 + 4 * i, 26 + 4 * i);
        for (size_t i = 0; i < 4; ++i) at_ += PoolSize(152 + 4 * i, 134 + 4 * i);
        texts_ = {bytes_.begin() + kHeader, bytes_.begin() + static_cast<long>(at_)};
        // Each pair is the place of a record count in the header and the size of one record. Their
        // order is that of the tables in the file and has to match the enum Table.
        for (const auto& [capacity, size] : {std::pair(16, 40), {98, 16}, {104, 32}, {110, 48}, {116, 38}, {22, 20}})
            tables_.push_back(Take(Word(static_cast<size_t>(capacity)), static_cast<size_t>(size)));
    }

    void Replace(const std::string& from, const std::string& to) {
        // Both texts need the same length, or the sizes in the header and the places of later
        // texts would no longer be right.
        ASSERT_EQ(from.size(), to.size());
        std::string text(texts_.begin(), texts_.end());
        size_t count = 0;
        for (size_t at = text.find(from); at != text.npos; at = text.find(from, at + 1), ++count)
            text.replace(at, from.size(), to);
        EXPECT_NE(count, 0u) << from;
        texts_.assign(text.begin(), text.end());
    }
    // Only bytes of the header have an effect, since At takes the rest from texts_ and tables_.
    void SetByte(size_t at, uint8_t value) { bytes_[at] = value; }

    Bytes At(uint8_t version, uint8_t revision) {
        Bytes file(bytes_.begin(), bytes_.begin() + (revision < 48 ? 128 : kHeader));
        file[12] = version;
        file[13] = revision;
        const auto append = [&](const Bytes& bytes) { file.insert(file.end(), bytes.begin(), bytes.end()); };
        append(texts_);
        for (size_t table = 0; table < tables_.size(); ++table) {
            for (const Bytes& record : tables_[table]) append(Cut(record, table, version, revision));
        }
        return file;
    }

  private:
    static constexpr long kHeader = 172;

    enum Table { kTypes, kGroups, kSyntaxes, kNumbers, kItems, kComponents };

    // The checks run from the oldest form on and the first match counts. Version 2 files also have
    // revisions below 37, so isFirst has to be asked before the revision. An item record of 38
    // bytes shrinks to 16 + 6 = 22 for version 2, and to 14 + 10 = 24 for version 3 before
    // revision 37.
    static Bytes Cut(const Bytes& record, size_t table, uint8_t version, uint8_t revision) {
        const auto pick = [&](std::initializer_list<std::pair<long, long>> ranges) {
            Bytes picked;
            for (const auto& [from, to] : ranges)
                picked.insert(picked.end(), record.begin() + from, record.begin() + to);
            return picked;
        };
        const bool isFirst = version < 3;
        if (table == kTypes && revision < 40) return pick({{0, 32}});
        if (table == kNumbers && isFirst) return pick({{0, 38}, {40, 42}});
        if (table == kNumbers && revision < 37) return pick({{0, 36}, {38, 42}});
        if (table == kItems && isFirst) return pick({{0, 16}, {20, 26}});
        if (table == kItems && revision < 37) return pick({{0, 14}, {16, 26}});
        if (table == kItems && revision < 50) return pick({{0, 32}});
        if (table == kComponents && isFirst) return pick({{0, 16}});
        return record;
    }

    uint16_t Word(size_t at) const { return LoadLe16(&bytes_[at]); }
    size_t PoolSize(size_t size, size_t entries) const {
        const size_t area = LoadLe32(&bytes_[size]);
        // An empty pool takes no room at all. Otherwise two bytes for each entry follow the area:
        // 100 bytes with 3 entries take 106.
        return area == 0 ? 0 : area + Word(entries) * size_t{2};
    }
    std::vector<Bytes> Take(size_t count, size_t size) {
        std::vector<Bytes> records;
        for (; count > 0; --count, at_ += size)
            records.emplace_back(bytes_.begin() + static_cast<long>(at_),
                                 bytes_.begin() + static_cast<long>(at_ + size));
        return records;
    }

    Bytes bytes_, texts_;
    size_t at_;
    std::vector<std::vector<Bytes>> tables_;
};

}  // namespace weft::test
