#include "formats/system_file.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "formats/record_fields.h"
#include "host/system_codepage.h"
#include "host/texts.h"

namespace weft {
namespace {

constexpr std::string_view kMagic = "QUILVARA___LFH__";
constexpr size_t kHeaderSize = 128, kSystemName = 26, kLeadSize = 4;
constexpr size_t kMapSize = 262, kNameSize = 34, kBackupSize = 262, kMetaDataSize = 262, kShortText = 262,
                 kLongText = 2050;

/// Numbers as in record_fields.h, flags of four bytes, and texts that end at their NUL or with their field.
class SystemFieldReader : public FieldReader {
  public:
    using FieldReader::operator();
    explicit SystemFieldReader(ByteView record) : FieldReader(record.data()), record_(record) {}

    void operator()(size_t offset, bool& flag) const { flag = LoadLe32(record_.data() + offset) != 0; }
    void operator()(size_t offset, size_t size, std::string& text) const {
        const std::string_view field = AsText(record_.subspan(offset, size));
        text = ToUtf8(SystemTextToUtf16(field.substr(0, field.find('\0'))));
    }

  private:
    ByteView record_;
};

struct TextTooLong : std::length_error {
    using std::length_error::length_error;
};

class SystemFieldWriter : public FieldWriter {
  public:
    using FieldWriter::operator();
    explicit SystemFieldWriter(uint8_t* record) : FieldWriter(record, ByteOrder::Little), record_(record) {}

    void operator()(size_t offset, const bool& flag) const { StoreLe32(record_ + offset, flag ? 1 : 0); }
    void operator()(size_t offset, size_t size, const std::string& text) const {
        const std::string stored = Utf16ToSystemText(ToUtf16(text));
        if (stored.size() >= size)
            throw TextTooLong(FormatTemplate("%s (%d bytes; up to %d fit)", text, stored.size(), size - 1));
        std::memcpy(record_ + offset, stored.data(), stored.size());
    }

  private:
    uint8_t* record_;
};

struct SectionHeader {
    static constexpr size_t kSize = kHeaderSize;
    uint32_t watches = 0;
    uint32_t next = 0;  ///< offset of the next header; in the last section the file's size
    uint16_t version = kSystemFileVersion;

    template <class Self, class Io>
    static void Fields(Self& header, Io&& field) {
        field(16, header.watches);
        field(20, header.next);
        field(24, header.version);
    }
};

// -------------------------------------------------------------------------------------------------------------- cards

/// Where the fields of a card record lie. 0: the version has no such field.
struct CardLayout {
    uint16_t size;
    uint16_t reuses, appends, rollback, afterSuccess, adapter, text, textSize, backup;
    uint16_t fetchUnit, bursts, warnings, scope, backupFlags, verification, metaData = 0;
};

struct VersionLayout {
    uint16_t version;
    uint16_t watchSize, optionsSize, marks;  ///< marks: offset of the high one
    CardLayout input, output;
};

constexpr VersionLayout kLayouts[] = {
    {22,
     1348,
     952,
     0,
     {564, 12, 0, 16, 20, 22, 24, kShortText, 286, 548, 552, 556, 560, 562, 0},
     {560, 0, 8, 12, 16, 18, 20, kShortText, 282, 544, 548, 552, 556, 558, 0}},
    {23,
     1356,
     952,
     1348,
     {568, 12, 0, 16, 20, 22, 24, kShortText, 286, 548, 552, 556, 560, 562, 566},
     {564, 0, 8, 12, 16, 18, 20, kShortText, 282, 544, 548, 552, 556, 558, 562}},
    {24,
     1624,
     1220,
     1616,
     {2356, 12, 0, 16, 20, 22, 24, kLongText, 2074, 2336, 2340, 2344, 2348, 2350, 2354},
     {2352, 0, 8, 12, 16, 18, 20, kLongText, 2070, 2332, 2336, 2340, 2344, 2346, 2350}},
    {kSystemFileVersion,
     1628,
     1224,
     1620,
     {2620, 12, 0, 16, 20, 22, 24, kLongText, 2074, 2336, 2340, 2344, 2348, 2350, 2354, 2358},
     {2616, 0, 8, 12, 16, 18, 20, kLongText, 2070, 2332, 2336, 2340, 2344, 2346, 2350, 2354}},
};

template <class Self, class Io>
void CardFields(Self& card, const CardLayout& at, Io&& field) {
    constexpr size_t kTriggers = 8;
    field(0, card.retryCount);
    field(4, card.retryInterval);
    if (at.reuses) field(kTriggers, card.triggers);
    if (at.reuses) field(at.reuses, card.reusesWorkFile);
    if (at.appends) field(at.appends, card.appends);
    field(at.afterSuccess, card.afterSuccess);
    field(at.adapter, card.adapter);
    field(at.text, at.textSize, card.text);
    field(at.backup, kBackupSize, card.backup);
    field(at.fetchUnit, card.fetchUnit);
    field(at.bursts, card.inBursts);
    field(at.warnings, card.heedsWarnings);
    field(at.scope, card.scope);
    field(at.backupFlags, card.backupFlags);
    if (at.verification) field(at.verification, card.verification);
    if (at.metaData) field(at.metaData, kMetaDataSize, card.metaData);
}

WatchedCard ReadCard(ByteView record, const CardLayout& layout, bool isInput) {
    WatchedCard card;
    card.isInput = isInput;
    CardFields(card, layout, SystemFieldReader(record));
    // Of an input's word only the first bit is a setting.
    const uint32_t rollback = LoadLe32(record.data() + layout.rollback);
    card.rollback = isInput ? rollback & 1 : rollback != 0;
    return card;
}

void WriteCard(const WatchedCard& card, const CardLayout& layout, std::vector<uint8_t>& file) {
    const size_t at = file.size();
    file.resize(at + layout.size);
    const SystemFieldWriter field(file.data() + at);
    CardFields(card, layout, field);
    field(layout.rollback, card.rollback);
}

// ------------------------------------------------------------------------------------------------------------ watches

constexpr size_t kInputCount = 52, kOutputCount = 54, kOptions = 396;

template <class Self, class Io>
void WatchFields(Self& watch, Io&& field) {
    field(40, watch.startDelay);
    field(44, watch.expiry);
    field(46, watch.expiryUnit);
    field(56, watch.priority);
    field(60, watch.mostRuns);
    field(64, kMapSize, watch.map);
    field(326, kNameSize, watch.component);

    auto& schedule = watch.schedule;
    field(360, schedule.skipHours);
    field(364, schedule.skipsIfBusy);
    field(368, schedule.isOn);
    field(372, schedule.options);
    field(376, schedule.interval);
    field(378, schedule.unit);
    field(380, schedule.startHour);
    field(382, schedule.startMinute);
    field(384, schedule.startSecond);
    field(386, schedule.atHour);
    field(388, schedule.atMinute);
    field(390, schedule.atSecond);
    field(392, schedule.skipDays);
}

/// The record is stored as it stands in memory, by earlier versions without its end.
EXEOPTS ReadOptions(ByteView bytes) {
    EXEOPTS options{};
    std::memcpy(&options, bytes.data(), std::min(bytes.size(), sizeof options));
    for (char* text : {options.szAuditDir, options.szTraceDir, options.szWorkDir}) text[EXEOPTS_TEXT_SIZE - 1] = '\0';
    // What follows belongs to a running map, except the last setting of version 25.
    const uint8_t substitute = bytes.size() == sizeof options ? options.byCPSubstitute : uint8_t{0};
    std::memset(options.szAdptTraceFile, 0, sizeof options - offsetof(EXEOPTS, szAdptTraceFile));
    options.byCPSubstitute = substitute;
    return options;
}

WatchDefinition ReadWatch(ByteView record, const VersionLayout& layout) {
    WatchDefinition watch;
    WatchFields(watch, SystemFieldReader(record));
    watch.schedule.skipDays &= 0x7F;
    if (!watch.schedule.isOn) watch.schedule.interval = 0;
    if (!watch.schedule.isOn) watch.schedule.options = 0;
    watch.options = ReadOptions(record.subspan(kOptions, layout.optionsSize));
    if (layout.marks) {
        watch.pendingHigh = LoadLe32(record.data() + layout.marks);
        watch.pendingLow = LoadLe32(record.data() + layout.marks + sizeof(uint32_t));
    }
    return watch;
}

void WriteWatch(const WatchDefinition& watch, std::vector<uint8_t>& file) {
    const VersionLayout& layout = *std::ranges::find(kLayouts, kSystemFileVersion, &VersionLayout::version);
    const size_t at = file.size() + kLeadSize;
    file.resize(at + layout.watchSize);
    uint8_t* record = file.data() + at;
    WatchFields(watch, SystemFieldWriter(record));
    StoreLe16(record + kInputCount, watch.InputCount());
    StoreLe16(record + kOutputCount, static_cast<uint16_t>(watch.cards.size() - watch.InputCount()));
    std::memcpy(record + kOptions, &watch.options, sizeof watch.options);
    StoreLe32(record + layout.marks, watch.pendingHigh);
    StoreLe32(record + layout.marks + sizeof(uint32_t), watch.pendingLow);
    for (const WatchedCard& card : watch.cards) WriteCard(card, card.isInput ? layout.input : layout.output, file);
}

/// False when the file ends too early, or a card's source has an end that nobody knows.
bool ReadWatches(ByteReader& file, uint32_t count, const VersionLayout& layout, WatchedSystem& system) {
    for (uint32_t i = 0; i < count; ++i) {
        file.Skip(kLeadSize);
        const ByteView record = file.Take(layout.watchSize);
        if (!file.Ok()) return false;
        WatchDefinition watch = ReadWatch(record, layout);
        const uint16_t inputs = LoadLe16(record.data() + kInputCount);
        const size_t all = size_t{inputs} + LoadLe16(record.data() + kOutputCount);
        while (watch.cards.size() < all) {
            const bool isInput = watch.cards.size() < inputs;
            const CardLayout& card = isInput ? layout.input : layout.output;
            const ByteView bytes = file.Take(card.size);
            if (!file.Ok()) return false;
            watch.cards.push_back(ReadCard(bytes, card, isInput));
            if (watch.cards.back().afterSuccess > AfterSuccess::DeleteIfEmpty) return false;
        }
        system.watches.push_back(std::move(watch));
    }
    return true;
}

}  // namespace

uint16_t WatchDefinition::InputCount() const {
    return static_cast<uint16_t>(std::ranges::count(cards, true, &WatchedCard::isInput));
}

uint32_t WatchDefinition::ExpirySeconds() const {
    constexpr uint32_t kHour = 3600, kMinute = 60;
    return expiry * (expiryUnit == Expiry::Hours ? kHour : expiryUnit == Expiry::Minutes ? kMinute : 1);
}

SystemFileFault ReadSystemFile(ByteView bytes, std::vector<WatchedSystem>& systems) {
    std::vector<WatchedSystem> found;
    ByteReader file(bytes);
    while (file.Remaining() != 0 || found.empty()) {
        const ByteView head = file.Take(kHeaderSize);
        if (!file.Ok()) return SystemFileFault::Damaged;
        if (!AsText(head).starts_with(kMagic)) return SystemFileFault::NotASystemFile;
        const auto header = ReadRecord<SectionHeader>(head.data());
        const auto* layout = std::ranges::find(kLayouts, header.version, &VersionLayout::version);
        if (layout == std::end(kLayouts)) return SystemFileFault::WrongVersion;

        WatchedSystem& system = found.emplace_back();
        system.version = header.version;
        const SystemFieldReader field(head);
        field(kSystemName, kNameSize, system.name);
        if (!ReadWatches(file, header.watches, *layout, system)) return SystemFileFault::Damaged;
        // Sections lie one behind the other, or the walk would never end.
        if (header.next < file.Position() || !file.Seek(header.next)) return SystemFileFault::Damaged;
    }
    std::ranges::move(found, std::back_inserter(systems));
    return SystemFileFault::None;
}

std::vector<uint8_t> WriteSystemFile(std::span<const WatchedSystem> systems, std::string* tooLong) {
    std::vector<uint8_t> file;
    try {
        for (const WatchedSystem& system : systems) {
            const size_t start = file.size();
            file.resize(start + kHeaderSize);
            for (const WatchDefinition& watch : system.watches) WriteWatch(watch, file);
            uint8_t* head = file.data() + start;
            WriteRecord(SectionHeader{static_cast<uint32_t>(system.watches.size()), static_cast<uint32_t>(file.size())},
                        head);
            std::memcpy(head, kMagic.data(), kMagic.size());
            const SystemFieldWriter field(head);
            field(kSystemName, kNameSize, system.name);
        }
    } catch (const TextTooLong& text) {
        if (tooLong) *tooLong = text.what();
        return {};
    }
    return file;
}

}  // namespace weft
