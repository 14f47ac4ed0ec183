/*
 * Turns a finished compilation into the bytes of a compiled map, in the byte order of the target
 * platform. Restriction lists and pools are laid out first because the header holds their sizes;
 * then the header, settings, record tables, lists, pools and item programs are put one after
 * another into a single buffer. The compilation itself stays unchanged: whatever differs in the
 * file is altered in copies. Names are converted inside their pool entries, since records refer to
 * those by id.
 */
#include "design/compiler/map_file.h"

#include <algorithm>

#include "design/compiler/model/target_texts.h"
#include "formats/item_program.h"
#include "formats/rule_code.h"
#include "host/system_codepage.h"

namespace weft::compiler {
namespace {

// Good for one Write, which moves the buffer out. Keeps a reference, so the compilation has to
// outlive it.
class MapFileWriter {
  public:
    explicit MapFileWriter(const Compilation& c) : c_(c), order_(c.platform.order) {}

    std::vector<uint8_t> Write() {
        // Parts that tell the header their sizes come first.
        const ListImage lists = LayOutRestrictions();
        std::array<PoolImage, kPools.size()> pools;
        for (size_t i = 0; i < kPools.size(); ++i) pools[i] = PoolForFile(kPools[i]);

        file_.resize(kMapHeadSize);
        WriteHeader(MakeHeader(lists, pools), file_.data(), order_);
        WriteRecord(SettingsForFile(), file_.data() + CompiledMapHeader::kSize, order_);
        // Counts through `lists.ids`, which LayOutRestrictions fills from the same types under the
        // same test. Both loops have to keep that test and order, or types would get each other's
        // lists.
        size_t list = 0;
        for (const CompiledType& type : c_.types) {
            TypeRecord record = type.record;
            if (record.state.Has(TypeState::RestrictionList)) record.item.restriction = lists.ids[list++];
            Append(record);
        }
        for (const CompiledCard& card : c_.cards) {
            CardRecord record = card.record;
            record.typeName = c_.types[record.type].record.name;
            Append(record);
        }
        for (const CompiledMapEntry& map : c_.maps) {
            MapRecord record = map.record;
            record.compiled = c_.IsBigEndian() ? 0 : 1;
            Append(record);
        }
        for (const ComponentRecord& component : c_.components) Append(component);
        for (const AuditRecord& audit : c_.audits) Append(audit);
        Append(c_.characterClasses);
        for (const CompiledType& type : c_.types) AppendNumber(type.program);
        // The area holds little-endian 16-bit numbers, so each is loaded and written again in the
        // target's order. The pools below need no such step, as FinishEntry has already dealt with
        // their entries.
        for (size_t at = 0; at < lists.area.size(); at += 2) AppendNumber(LoadLe16(&lists.area[at]));
        for (const PoolImage& pool : pools) Append(pool.area);
        std::vector<uint8_t> programs = c_.itemPrograms;
        if (c_.IsBigEndian()) ReverseItemPrograms(programs);
        Append(programs);
        return std::move(file_);
    }

  private:
    /// A page of the work space has a place for each type. One that is too small for them would only end the run; with
    /// 0 the engine chooses the size.
    MapSettings SettingsForFile() const {
        constexpr size_t kPlace = 16, kInK = 1024;
        MapSettings settings = c_.settings;
        uint16_t& pageSize = settings.options.wPageSizeInK;
        // One place more than there are types is asked for. With 1 K, 63 types need 16 * 64 = 1024
        // bytes and the size stays; 64 types need 1040 and it becomes 0.
        if (pageSize * kInK < kPlace * (c_.types.size() + 1)) pageSize = 0;
        return settings;
    }

    template <class Record>
    void Append(const Record& record) {
        // Grows the file first and takes the address afterwards, as resizing may move the buffer.
        // Byte vectors go to the overload below, which copies them as they are.
        file_.resize(file_.size() + Record::kSize);
        WriteRecord(record, file_.data() + file_.size() - Record::kSize, order_);
    }
    void Append(const std::vector<uint8_t>& bytes) { file_.insert(file_.end(), bytes.begin(), bytes.end()); }
    template <std::unsigned_integral Number>
    void AppendNumber(Number number) {
        AppendOrdered(file_, number, order_);
    }

    /// The lists in the order of the types that have them.
    ListImage LayOutRestrictions() const {
        std::vector<std::vector<uint16_t>> lists;
        for (const CompiledType& type : c_.types) {
            if (!type.record.state.Has(TypeState::RestrictionList)) continue;
            // The compilation numbers its lists from 1; Write replaces this number by the id that
            // the list gets in the image.
            lists.push_back(c_.restrictionLists[type.record.item.restriction - 1u]);
        }
        if (lists.empty()) return {};
        std::optional<ListImage> image = LayOutLists(lists);
        if (!image) throw CompileError{kCompileBadType};
        return std::move(*image);
    }

    CompiledMapHeader MakeHeader(const ListImage& lists, const std::array<PoolImage, kPools.size()>& pools) const {
        CompiledMapHeader header;
        header.ebcdic = c_.platform.western == kCharsetEbcdic;
        header.flags = c_.flags;
        header.loopDepth = c_.loopDepth;
        header.mapCount = static_cast<uint16_t>(c_.maps.size());
        header.cardCount = static_cast<uint16_t>(c_.cards.size());
        header.typeCount = static_cast<uint16_t>(c_.types.size());
        header.componentCount = static_cast<uint16_t>(c_.components.size());
        header.ownCardCount = static_cast<uint16_t>(c_.maps[0].record.inputCount + c_.maps[0].record.outputCount);
        header.auditCount = static_cast<uint16_t>(c_.audits.size());
        header.characterClassCount = c_.characterClassCount;
        header.characterClassBytes = static_cast<uint32_t>(c_.characterClasses.size());
        header.restrictionListBytes = static_cast<uint32_t>(lists.area.size());
        header.restrictionListExponent = lists.recordShift;
        header.itemProgramBytes = static_cast<uint32_t>(c_.itemPrograms.size());
        for (const PoolLayout& layout : kPools) {
            // Looked up by the pool's value, while Write fills the array in the order of `kPools`;
            // the two have to agree.
            const PoolImage& pool = pools[static_cast<size_t>(layout.pool)];
            header[layout.pool] = {static_cast<uint16_t>(pool.index.size()), static_cast<uint32_t>(pool.area.size()),
                                   pool.recordShift};
        }
        return header;
    }

    // ---------------------------------------------------------------------------------------------------- pools

    /// What names and paths of the file are converted to; native where they stay UTF-8.
    CharsetCode NameCharset(Pool pool) const {
        // A western charset other than Latin-1 applies to texts and names alike. Otherwise texts
        // stay native, and names are converted only when the system's code page is Japanese.
        if (c_.platform.western != kCharsetLatin1) return c_.platform.western;
        const bool isName = pool != Pool::Texts;
        return isName && SystemCodePage() == kCodePageJapanese ? c_.platform.japanese : kCharsetNative;
    }

    PoolImage PoolForFile(const PoolLayout& layout) const {
        PoolImage image = c_.In(layout.pool).Image();
        for (const uint16_t record : image.index) {
            // The index holds record numbers, not bytes: with a shift of 4, record 3 starts at
            // byte 48.
            FinishEntry(layout, image.recordShift, &image.area[size_t{record} << image.recordShift]);
        }
        return image;
    }

    void FinishEntry(const PoolLayout& layout, uint8_t recordShift, uint8_t* entry) const {
        if (layout.pool != Pool::Database) StoreLe16(entry, kPoolEntryMark);
        uint8_t* const data = entry + layout.lengthAt + sizeof(uint16_t);
        const size_t length = LoadLe16(entry + layout.lengthAt);
        size_t words = 0;  // in front of a name
        if (layout.pool == Pool::CardNames) words = 1;
        // An audit path has a count and then that many words before the path. The count is read
        // here, while it is still little-endian; the swap at the end would spoil it.
        if (layout.pool == Pool::AuditPaths) words = 1 + size_t{LoadLe16(data)};
        size_t newLength = length;
        if (HoldsNames(layout.pool) && NameCharset(layout.pool) != kCharsetNative) {
            const size_t head = words * sizeof(uint16_t);
            const size_t record = size_t{1} << recordShift;
            // The first record boundary beyond the entry, so at least one byte always follows the
            // name. With `lengthAt` 2, a card name entry of length 9 and records of 16 bytes, 13
            // bytes are used and `end` is 16; `room` is 16 - 1 - 2 - 2 - 2 = 9, so the 7 bytes of
            // name may grow by 2.
            const size_t end = (layout.lengthAt + sizeof(uint16_t) + length + record) / record * record;
            const size_t room = end - 1 - layout.lengthAt - sizeof(uint16_t) - head;
            const size_t converted = head + ConvertName(layout.pool, {data + head, length - head}, room);
            // Only names of cards tell when they became shorter.
            newLength = layout.pool == Pool::CardNames ? converted : std::max(length, converted);
        }
        if (!c_.IsBigEndian()) return StoreLe16(entry + layout.lengthAt, static_cast<uint16_t>(newLength));
        StoreBe16(entry + layout.lengthAt, static_cast<uint16_t>(newLength));
        for (size_t i = 0; i < words; ++i) std::swap(data[2 * i], data[2 * i + 1]);
        if (layout.pool == Pool::Rules) ReverseRuleCode({data, length});
    }

    static bool HoldsNames(Pool pool) { return LayoutOf(pool).cutsBlanks || pool == Pool::AuditPaths; }

    /// In its place, as ids do not move: what does not fit the room is cut. Returns the new length.
    size_t ConvertName(Pool pool, std::span<uint8_t> name, size_t room) const {
        std::u16string_view wide;
        const std::u16string text = ToUtf16({reinterpret_cast<const char*>(name.data()), name.size()});
        std::string converted = NameToCharset(NameCharset(pool), wide = text);
        // Shortens the UTF-16 text and converts it afresh each time, rather than cutting converted
        // bytes, which could split a character. `wide` is a view into `text`, which therefore has
        // to stay alive.
        while (converted.size() > room) {
            wide = CutText(wide, wide.size() - 1);
            converted = NameToCharset(NameCharset(pool), wide);
        }
        // Clears the old name so that no rest of it follows a shorter one. The new name may be
        // longer than the span and run on into the entry's spare bytes, which is why `room` must
        // not exceed them.
        std::ranges::fill(name, uint8_t{0});
        std::ranges::copy(converted, name.data());
        return converted.size();
    }

    const Compilation& c_;
    const ByteOrder order_;
    std::vector<uint8_t> file_;
};

}  // namespace

std::vector<uint8_t> WriteCompiledMap(const Compilation& c) {
    return MapFileWriter(c).Write();
}

}  // namespace weft::compiler
