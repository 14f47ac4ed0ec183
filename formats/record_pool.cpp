#include "formats/record_pool.h"

#include <algorithm>
#include <numeric>

namespace weft {
namespace {

constexpr size_t kSegment = 0x10000;  // bytes; entries lie inside one, so that the area can be read in such pieces
constexpr size_t kMaxRecords = 0xFFFF;
constexpr size_t kRoomToGrow = 512;    // records
constexpr size_t kMaxPlaces = 0xFE00;  // records that an area has when it grows by 512

// Lays blocks one behind the other. Where the next one would cross the end of a segment, a gap fills it up. A gap
// begins with the number of the gap before it and its own length, both in records.
class RecordArea {
  public:
    RecordArea(unsigned shift, size_t maxRecords) : shift_(shift), maxRecords_(maxRecords) {}

    /// Zeros for a block; its place in bytes. Null when the area is full.
    std::optional<size_t> Add(size_t size) {
        const size_t mask = (size_t{1} << shift_) - 1;
        const size_t rounded = (size + mask) & ~mask;
        const size_t left = kSegment - bytes.size() % kSegment;
        if (rounded > left && left != kSegment) AddGap(left);
        const size_t at = bytes.size();
        if ((at + rounded) >> shift_ > maxRecords_) return std::nullopt;
        bytes.resize(at + rounded);
        return at;
    }

    std::vector<uint8_t> bytes;
    uint16_t gapHead = 0;

  private:
    void AddGap(size_t size) {
        const size_t at = bytes.size();
        bytes.resize(at + size);
        StoreLe16(&bytes[at], gapHead);
        StoreLe16(&bytes[at + 2], static_cast<uint16_t>(size >> shift_));
        gapHead = static_cast<uint16_t>((at >> shift_) + 1);
    }

    unsigned shift_;
    size_t maxRecords_;
};

constexpr unsigned kMinShift = 2;   // a gap has two words
constexpr unsigned kMaxShift = 16;  // a record is no larger than a segment

constexpr uint16_t kCountless = 0xFFFF;  // uses that no longer fit; such an entry stays for good

}  // namespace

bool PoolImage::Read(ByteReader& file, uint32_t areaSize, uint16_t entryCount) {
    const ByteView records = file.Take(areaSize);
    const ByteView numbers = areaSize == 0 ? ByteView{} : file.Take(size_t{entryCount} * 2);
    area.assign(records.begin(), records.end());
    index.clear();
    for (size_t at = 0; at < numbers.size(); at += 2) index.push_back(LoadLe16(&numbers[at]));
    return file.Ok();
}

void PoolImage::AppendTo(std::vector<uint8_t>& file) const {
    file.insert(file.end(), area.begin(), area.end());
    for (uint16_t record : index) AppendLe(file, record);
}

// -------------------------------------------------------------------------------------------------------------- texts

std::optional<RecordPool> RecordPool::Read(PoolTraits traits, PoolImage image) {
    const unsigned shift = image.recordShift;
    if (shift < kMinShift || shift > kMaxShift) return std::nullopt;
    const size_t records = image.area.size() >> shift;
    if (records > kMaxRecords || records << shift != image.area.size()) return std::nullopt;

    traits.recordShift = image.recordShift;
    RecordPool pool(traits);
    pool.entries_.resize(records + 1);
    for (uint16_t record : image.index) {
        ByteReader in(image.area);
        in.Seek(size_t{record} << shift);
        Entry entry;
        if (traits.chained) entry.chain = in.Le16();
        entry.uses = in.Le16();
        entry.text = AsText(in.Take(in.Le16()));
        if (!in.Ok() || record >= records) return std::nullopt;

        std::unique_ptr<Entry>& place = pool.entries_[record + size_t{1}];
        if (place) continue;
        place = std::make_unique<Entry>(std::move(entry));
        pool.hasDoubles_ |= !pool.order_.emplace(place->text, static_cast<uint16_t>(record + 1)).second;
    }
    // Numbers inside the area may still stand in damaged tables, so new entries take those behind it first.
    pool.nextId_ = records + 1;
    image.ids = PoolIds();
    pool.asRead_ = std::move(image);
    return pool;
}

std::string_view RecordPool::Trimmed(std::string_view text) const {
    return traits_.keepsBlanks ? text : text.substr(0, text.find_last_not_of(' ') + 1);
}

RecordPool::Entry* RecordPool::Get(uint16_t id) const {
    return id < entries_.size() ? entries_[id].get() : nullptr;
}

uint16_t RecordPool::Find(std::string_view text) const {
    const auto found = order_.find(Trimmed(text));
    return found == order_.end() ? 0 : found->second;
}

uint16_t RecordPool::Intern(std::string_view text) {
    const uint16_t id = Find(text);
    if (id == 0) return Add(Trimmed(text));
    AddUse(id);
    return id;
}

uint16_t RecordPool::InternNew(std::string_view text) {
    return Find(text) == 0 ? Add(Trimmed(text)) : 0;
}

uint16_t RecordPool::Add(std::string_view text) {
    if (text.empty() || EntrySize(text) > kSegment) return 0;
    const uint16_t id = order_.size() < traits_.maxEntries ? TakeId(EntrySize(text)) : 0;
    if (id == 0) {
        full_ = true;
        return 0;
    }
    if (entries_.size() <= id) entries_.resize(id + size_t{1});
    entries_[id] = std::make_unique<Entry>(Entry{std::string(text)});
    order_.emplace(entries_[id]->text, id);
    changed_ = true;
    return id;
}

uint16_t RecordPool::TakeId(size_t entrySize) {
    if (traits_.fixedPlaces) return TakePlace(entrySize);
    for (size_t tried = 0; tried < kMaxRecords; ++tried) {
        if (nextId_ > kMaxRecords) nextId_ = 1;
        const auto id = static_cast<uint16_t>(nextId_++);
        if (!Has(id)) return id;
    }
    return 0;
}

uint16_t RecordPool::TakePlace(size_t entrySize) {
    const size_t perSegment = kSegment >> traits_.recordShift;
    const size_t records = ((entrySize - 1) >> traits_.recordShift) + 1;
    size_t record = nextId_ - 1;
    if (record % perSegment + records > perSegment) record += perSegment - record % perSegment;
    if (record + records > kMaxPlaces) return 0;
    nextId_ = record + records + 1;
    return static_cast<uint16_t>(record + 1);
}

void RecordPool::AddUse(uint16_t id) {
    Entry* entry = Get(id);
    if (entry && entry->uses != kCountless) ++entry->uses;
}

void RecordPool::Release(uint16_t id) {
    Entry* entry = Get(id);
    if (!entry || entry->uses == kCountless) return;
    if (entry->uses > 1) {
        --entry->uses;
    } else {
        Remove(id);
    }
}

void RecordPool::Remove(uint16_t id) {
    const std::unique_ptr<Entry> removed = std::move(entries_[id]);
    changed_ = true;
    const auto found = order_.find(removed->text);
    if (found == order_.end() || found->second != id) return;
    order_.erase(found);
    for (size_t other = 1; hasDoubles_ && other < entries_.size(); ++other) {
        if (entries_[other]) order_.emplace(entries_[other]->text, static_cast<uint16_t>(other));
    }
}

std::string_view RecordPool::Text(uint16_t id) const {
    const Entry* entry = Get(id);
    return entry ? std::string_view(entry->text) : std::string_view();
}

uint16_t RecordPool::Uses(uint16_t id) const {
    const Entry* entry = Get(id);
    return entry ? entry->uses : 0;
}

void RecordPool::SetUses(uint16_t id, uint16_t uses) {
    Entry* entry = Get(id);
    if (!entry) return;
    entry->uses = uses;
    if (uses == 0) Remove(id);
}

uint16_t RecordPool::Chain(uint16_t id) const {
    const Entry* entry = Get(id);
    return entry ? entry->chain : 0;
}

void RecordPool::SetChain(uint16_t id, uint16_t value) {
    if (Entry* entry = Get(id)) entry->chain = value;
}

std::vector<uint16_t> RecordPool::Ids() const {
    std::vector<uint16_t> ids;
    ids.reserve(order_.size());
    for (const auto& [text, id] : order_) ids.push_back(id);
    return ids;
}

void RecordPool::Write(const Entry& entry, uint8_t* to) const {
    if (traits_.chained) {
        StoreLe16(to, entry.chain);
        to += 2;
    }
    StoreLe16(to, entry.uses);
    StoreLe16(to + 2, static_cast<uint16_t>(entry.text.size()));
    std::copy(entry.text.begin(), entry.text.end(), to + 4);
}

PoolImage RecordPool::Image() const {
    if (!traits_.fixedPlaces && (changed_ || !asRead_)) {
        for (uint8_t shift = traits_.recordShift;; ++shift) {
            if (std::optional<PoolImage> image = Compacted(shift)) return std::move(*image);
        }
    }
    PoolImage image;
    if (asRead_ && !changed_) {
        image = *asRead_;
    } else {
        image.recordShift = traits_.recordShift;
        image.area.resize((nextId_ - 1) << traits_.recordShift);
        for (const auto& [text, id] : order_) image.index.push_back(static_cast<uint16_t>(id - 1));
    }
    for (size_t id = 1; id < entries_.size(); ++id) {
        if (entries_[id]) Write(*entries_[id], &image.area[(id - 1) << traits_.recordShift]);
    }
    return image;
}

// Null when the area needs larger records.
std::optional<PoolImage> RecordPool::Compacted(uint8_t recordShift) const {
    RecordArea area(recordShift, traits_.leavesRoom ? kMaxRecords - kRoomToGrow : kMaxPlaces);
    PoolImage image;
    std::vector<uint16_t> newIds(entries_.size());
    for (const auto& [text, id] : order_) {
        const std::optional<size_t> at = area.Add(EntrySize(text));
        if (!at) return std::nullopt;
        Write(*entries_[id], &area.bytes[*at]);
        const auto record = static_cast<uint16_t>(*at >> recordShift);
        image.index.push_back(record);
        newIds[id] = static_cast<uint16_t>(record + 1);
    }
    // A damaged file may have had a text twice; both ids go to the entry that stays.
    for (size_t id = 1; id < entries_.size(); ++id) {
        if (entries_[id] && newIds[id] == 0) newIds[id] = newIds[order_.find(entries_[id]->text)->second];
    }
    image.recordShift = recordShift;
    image.gapHead = area.gapHead;
    image.area = std::move(area.bytes);
    image.ids = PoolIds(std::move(newIds));
    return image;
}

PoolIds RecordPool::Convert(const std::function<std::string(uint16_t id, std::string_view text)>& convert) {
    std::vector<uint16_t> newIds(kMaxRecords + 1);
    std::iota(newIds.begin(), newIds.end(), uint16_t{0});
    order_.clear();
    changed_ = true;
    hasDoubles_ = false;
    // By id and not in the pool's order, which lacks the doubles of a damaged file.
    for (size_t i = 1; i < entries_.size(); ++i) {
        if (!entries_[i]) continue;
        const auto id = static_cast<uint16_t>(i);
        Entry& entry = *entries_[id];
        std::string text(Trimmed(convert(id, entry.text)));
        if (!text.empty() && EntrySize(text) <= kSegment) entry.text = std::move(text);
        const auto [same, isNew] = order_.emplace(entry.text, id);
        if (isNew) continue;
        Entry& kept = *entries_[same->second];
        kept.uses = static_cast<uint16_t>(std::min<unsigned>(kCountless, kept.uses + unsigned{entry.uses}));
        newIds[id] = same->second;
        entries_[id].reset();
    }
    return PoolIds(std::move(newIds));
}

// -------------------------------------------------------------------------------------------------------------- lists

namespace {

std::optional<std::vector<uint16_t>> ReadWords(ByteReader& in, size_t count) {
    const ByteView bytes = in.Take(count * 2);
    if (!in.Ok()) return std::nullopt;
    std::vector<uint16_t> words(count);
    for (size_t i = 0; i < count; ++i) words[i] = LoadLe16(&bytes[2 * i]);
    return words;
}

std::optional<ListImage> LayOutAt(uint8_t shift, std::span<const std::vector<uint16_t>> lists,
                                  const ListTraits& traits) {
    RecordArea area(shift + 1u, traits.grows ? kMaxRecords - kRoomToGrow : kMaxPlaces);
    ListImage image;
    for (const std::vector<uint16_t>& list : lists) {
        if (list.empty() && !traits.counted) {
            image.ids.push_back(0);
            continue;
        }
        const std::optional<size_t> at = area.Add(2 * (list.size() + (traits.counted ? 1 : 0)));
        if (!at || list.size() > kMaxRecords) return std::nullopt;
        uint8_t* to = &area.bytes[*at];
        const auto put = [&to](uint16_t word) {
            StoreLe16(to, word);
            to += 2;
        };
        if (traits.counted) put(static_cast<uint16_t>(list.size()));
        std::for_each(list.begin(), list.end(), put);
        image.ids.push_back(static_cast<uint16_t>((*at >> (shift + 1)) + 1));
    }
    image.recordShift = shift;
    image.gapHead = area.gapHead;
    image.area = std::move(area.bytes);
    return image;
}

// In bytes; behind every area when there is no such place.
size_t ListPlace(uint8_t recordShift, uint16_t id) {
    return id == 0 || recordShift >= kMaxShift ? SIZE_MAX : (size_t{id} - 1) << (recordShift + 1);
}

}  // namespace

std::optional<ListImage> LayOutLists(std::span<const std::vector<uint16_t>> lists, const ListTraits& traits) {
    for (uint8_t shift = traits.recordShift; shift < kMaxShift; ++shift) {
        if (std::optional<ListImage> image = LayOutAt(shift, lists, traits)) return image;
        if (!traits.grows) break;
    }
    return std::nullopt;
}

std::optional<std::vector<uint16_t>> ReadCountedList(ByteView area, uint8_t recordShift, uint16_t id) {
    ByteReader in(area);
    in.Seek(ListPlace(recordShift, id));
    return ReadWords(in, in.Le16());
}

std::optional<std::vector<uint16_t>> ReadBareList(ByteView area, uint8_t recordShift, uint16_t id, size_t words) {
    ByteReader in(area);
    in.Seek(ListPlace(recordShift, id));
    return ReadWords(in, words);
}

}  // namespace weft
