// Fields are put at their offsets by hand here: a writer and a reader would share their mistakes.
#include "formats/system_file.h"

#include <gtest/gtest.h>

namespace weft {
namespace {

/// Sizes of the records of a version, and where what moved between versions lies.
struct Version {
    uint16_t number;
    size_t watch, input, output;
    size_t marks;  ///< 0: none
    size_t inputBackup, inputFetch, inputFlags, outputBackup, outputScope;
    size_t inputSchema = 0, outputSchema = 0;  ///< 0: none
};
constexpr Version kVersions[] = {
    {22, 1348, 564, 560, 0, 286, 548, 562, 282, 556},
    {23, 1356, 568, 564, 1348, 286, 548, 562, 282, 556},
    {24, 1624, 2356, 2352, 1616, 2074, 2336, 2350, 2070, 2344},
    {25, 1628, 2620, 2616, 1620, 2074, 2336, 2350, 2070, 2344, 2358, 2354},
};

class SystemBytes {
  public:
    /// One watch with an input and an output. Bytes behind texts are rubbish, as writers leave them.
    void AddSection(const Version& version) {
        const size_t head = Add(128, 0);
        Text(head, "QUILVARA___LFH__");
        StoreLe32(&bytes_[head + 16], 1);
        StoreLe16(&bytes_[head + 24], version.number);
        Text(head + 26, "Sales");
        Add(4, 0xEE);

        const size_t watch = Add(version.watch, 0);
        StoreLe32(&bytes_[watch + 40], 1500);
        StoreLe32(&bytes_[watch + 44], 0x1'0005);  // 5 minutes
        StoreLe16(&bytes_[watch + 52], 1);
        StoreLe16(&bytes_[watch + 54], 1);
        StoreLe16(&bytes_[watch + 56], 5);
        Text(watch + 64, "maps\\a.qmc");
        Text(watch + 326, "MakeA");
        StoreLe32(&bytes_[watch + 360], 0x00800001);
        StoreLe32(&bytes_[watch + 368], 1);
        StoreLe16(&bytes_[watch + 376], 10);
        StoreLe16(&bytes_[watch + 378], 4);
        StoreLe32(&bytes_[watch + 392], 0xFFFF0060);
        StoreLe32(&bytes_[watch + 396 + 16], 2);  // work in memory
        StoreLe16(&bytes_[watch + 396 + 156], 8);
        if (version.marks) StoreLe32(&bytes_[watch + version.marks], 50);
        if (version.marks) StoreLe32(&bytes_[watch + version.marks + 4], 20);

        const size_t input = Add(version.input, 0);
        StoreLe32(&bytes_[input + 8], 1);
        StoreLe32(&bytes_[input + 16], 0xFFFFFFFE);
        StoreLe16(&bytes_[input + 20], 1);
        Text(input + 24, "in/*.dat");
        Text(input + version.inputBackup, "old");
        StoreLe32(&bytes_[input + version.inputFetch], 7);
        StoreLe16(&bytes_[input + version.inputFlags], 0x4);
        if (version.inputSchema) Text(input + version.inputSchema, "in.xsd");

        const size_t output = Add(version.output, 0);
        StoreLe32(&bytes_[output + 8], 1);
        StoreLe32(&bytes_[output + 12], 1);
        Text(output + 20, "out/*.txt");
        Text(output + version.outputBackup, "oldout");
        StoreLe16(&bytes_[output + version.outputScope], 4);
        if (version.outputSchema) Text(output + version.outputSchema, "out.xsd");
        StoreLe32(&bytes_[head + 20], static_cast<uint32_t>(bytes_.size()));
    }
    std::vector<uint8_t>& Bytes() { return bytes_; }

  private:
    size_t Add(size_t size, uint8_t filler) {
        bytes_.resize(bytes_.size() + size, filler);
        return bytes_.size() - size;
    }
    void Text(size_t at, std::string_view text) {
        std::copy(text.begin(), text.end(), bytes_.begin() + static_cast<ptrdiff_t>(at));
    }
    std::vector<uint8_t> bytes_;
};

TEST(SystemFile, SectionsOfAllVersionsBecomeOneList) {
    SystemBytes file;
    for (const Version& version : kVersions) file.AddSection(version);
    std::vector<WatchedSystem> systems;
    ASSERT_EQ(ReadSystemFile(file.Bytes(), systems), SystemFileFault::None);
    ASSERT_EQ(systems.size(), std::size(kVersions));
    for (size_t i = 0; i < systems.size(); ++i) {
        SCOPED_TRACE(kVersions[i].number);
        EXPECT_EQ(systems[i].name, "Sales");
        ASSERT_EQ(systems[i].watches.size(), 1u);
        const WatchDefinition& watch = systems[i].watches[0];
        EXPECT_EQ(watch.map, "maps\\a.qmc");
        EXPECT_EQ(watch.component, "MakeA");
        EXPECT_EQ(watch.startDelay, 1500u);
        EXPECT_EQ(watch.ExpirySeconds(), 300u);
        EXPECT_EQ(watch.priority, 5);
        EXPECT_EQ(watch.schedule.skipHours, 0x00800001u);
        EXPECT_EQ(watch.schedule.skipDays, 0x60u);
        EXPECT_EQ(watch.schedule.interval, 10);
        EXPECT_EQ(watch.schedule.unit, WatchSchedule::Unit::Seconds);
        EXPECT_EQ(watch.options.nWorkFileType, WORK_IN_MEMORY);
        EXPECT_EQ(watch.options.wPageCount, 8);
        EXPECT_EQ(watch.pendingHigh, kVersions[i].marks ? 50u : 0u);
        EXPECT_EQ(watch.pendingLow, kVersions[i].marks ? 20u : 0u);

        ASSERT_EQ(watch.cards.size(), 2u);
        const WatchedCard &input = watch.cards[0], &output = watch.cards[1];
        EXPECT_TRUE(input.isInput && input.triggers && !input.rollback && !input.appends);
        EXPECT_EQ(input.afterSuccess, AfterSuccess::Delete);
        EXPECT_EQ(input.text, "in/*.dat");
        EXPECT_EQ(input.backup, "old");
        EXPECT_EQ(input.fetchUnit, 7u);
        EXPECT_EQ(input.backupFlags, kBackupOn);
        EXPECT_TRUE(!output.isInput && !output.triggers && output.rollback && output.appends);
        EXPECT_EQ(output.text, "out/*.txt");
        EXPECT_EQ(output.backup, "oldout");
        EXPECT_EQ(output.scope, 4);
        EXPECT_EQ(input.metaData + output.metaData, kVersions[i].inputSchema ? "in.xsdout.xsd" : "");
    }
    // What is written again is the newest version, and the same.
    const std::vector<uint8_t> written = WriteSystemFile(systems);
    SystemBytes newest;
    newest.AddSection(kVersions[3]);
    EXPECT_EQ(written.size(), systems.size() * newest.Bytes().size());
    std::vector<WatchedSystem> again;
    ASSERT_EQ(ReadSystemFile(written, again), SystemFileFault::None);
    EXPECT_EQ(WriteSystemFile(again), written);
}

TEST(SystemFile, FaultsAreTold) {
    SystemBytes good;
    good.AddSection(kVersions[3]);
    const auto read = [&](auto&& change) {
        std::vector<uint8_t> bytes = good.Bytes();
        change(bytes);
        std::vector<WatchedSystem> systems;
        const SystemFileFault fault = ReadSystemFile(bytes, systems);
        EXPECT_EQ(systems.empty(), fault != SystemFileFault::None);
        return fault;
    };
    using Bytes = std::vector<uint8_t>;
    EXPECT_EQ(read([](Bytes& b) { b[3] = 'x'; }), SystemFileFault::NotASystemFile);
    EXPECT_EQ(read([](Bytes& b) { b[24] = 21; }), SystemFileFault::WrongVersion);
    EXPECT_EQ(read([](Bytes& b) { b.pop_back(); }), SystemFileFault::Damaged);
    EXPECT_EQ(read([](Bytes& b) { b.clear(); }), SystemFileFault::Damaged);
    EXPECT_EQ(read([](Bytes& b) { StoreLe32(&b[16], 0xFFFFFFFF); }), SystemFileFault::Damaged);
    EXPECT_EQ(read([](Bytes& b) { StoreLe32(&b[20], 0); }), SystemFileFault::Damaged) << "a section before itself";
    EXPECT_EQ(read([](Bytes& b) {
                  b.resize(128);
                  StoreLe32(&b[16], 0);
                  StoreLe32(&b[20], 128);
              }),
              SystemFileFault::None)
        << "a system without watches";
    WatchedSystem system{"Sales", {WatchDefinition{}}};
    system.watches[0].cards = {{.afterSuccess = AfterSuccess(9)}};
    std::vector<WatchedSystem> systems;
    EXPECT_EQ(ReadSystemFile(WriteSystemFile({&system, 1}), systems), SystemFileFault::Damaged);
}

TEST(SystemFile, TextsThatDoNotFitAreNotCut) {
    WatchedSystem system{"Sales", {WatchDefinition{}}};
    system.watches[0].map = std::string(262, 'm');
    std::string tooLong;
    EXPECT_TRUE(WriteSystemFile({&system, 1}, &tooLong).empty());
    EXPECT_EQ(tooLong, system.watches[0].map + " (262 bytes; up to 261 fit)");
    system.watches[0].map.pop_back();
    EXPECT_FALSE(WriteSystemFile({&system, 1}, &tooLong).empty());
}

}  // namespace
}  // namespace weft
