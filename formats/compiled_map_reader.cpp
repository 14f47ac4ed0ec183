/*
 * Turns the bytes of a compiled map into records, number tables and views, and answers questions
 * about them. The header is tested first, then MapLayout derives from it where each part lies, and
 * only when the file is long enough are the parts read. CompiledMapCheck runs at the end of the
 * constructor, and a fault it finds becomes a MapLoadError. The lookups further down follow ids,
 * counts and links without testing them, so they depend on that check.
 */
#include "formats/compiled_map_reader.h"

#include <algorithm>
#include <array>

#include "formats/compiled_map_check.h"
#include "host/texts.h"

namespace weft {
namespace {

[[noreturn]] void Damaged(const std::string& what) {
    throw MapLoadError(kMapReadMapFailed, "The compiled map is damaged: " + what + ".");
}

[[noreturn]] void ForAnotherMachine() {
    throw MapLoadError(kMapWrongCompiler, "The map was compiled for another machine.");
}

/// Whether the file is a whole one whose numbers begin with their highest byte.
bool IsBigEndian(ByteView file) {
    // Reading the header in the usual order and writing it in the other turns the bytes of its
    // numbers around: 00 02 is read as 512, written as 02 00 and then read as 2. If the sizes now
    // add up to exactly the length of the file, the turned numbers were the right ones.
    std::array<uint8_t, CompiledMapHeader::kSize> turned;
    WriteRecord(ReadRecord<CompiledMapHeader>(file.data()), turned.data(), ByteOrder::Big);
    return MapLayout(ReadRecord<CompiledMapHeader>(turned.data())).end == file.size();
}

// Exponents are used as shift widths. With 15 as the largest, even restriction 65535 gives a start
// of 65534 * 32768, which still fits into 32 bits.
constexpr uint8_t kExponentLimit = 16;

// Needs only the first kMapHeadSize bytes, so it serves both FileSize and the constructor. The
// length is tested before the magic is cut out, and the magic before the numbers are believed.
CompiledMapHeader ReadHeader(ByteView head) {
    if (head.size() < kMapHeadSize) Damaged("it is shorter than its header");
    const std::string_view magic = AsText(head.first(kMapMagic.size()));
    if (magic == kMapMagicEbcdic) ForAnotherMachine();
    if (magic != kMapMagic) throw MapLoadError(kMapReadMapFailed, "The file is no compiled map.");
    const auto header = ReadRecord<CompiledMapHeader>(head.data());
    if (header.format != kMapFormat) Damaged("its format is " + std::to_string(header.format));
    if (header.version != kMapVersion) {
        throw MapLoadError(kMapWrongCompiler, "The compiled map has version " + std::to_string(header.version) +
                                                  ", only version " + std::to_string(kMapVersion) + " can run.");
    }
    for (const auto& pool : header.pools) {
        if (pool.exponent >= kExponentLimit) Damaged("a pool has records of impossible size");
    }
    if (header.restrictionListExponent >= kExponentLimit) Damaged("restriction lists have units of impossible size");
    return header;
}

// Steps by the size of a record in the file, not in memory. The caller must have made sure that
// count records lie behind from.
template <class Record>
std::vector<Record> ReadRecords(const uint8_t* from, size_t count) {
    std::vector<Record> records;
    records.reserve(count);
    for (size_t i = 0; i < count; ++i) records.push_back(ReadRecord<Record>(from + i * Record::kSize));
    return records;
}

template <std::unsigned_integral Number>
std::vector<Number> ReadNumbers(const uint8_t* from, size_t count) {
    std::vector<Number> numbers(count);
    for (size_t i = 0; i < count; ++i) numbers[i] = LoadLe<Number>(from + i * sizeof(Number));
    return numbers;
}

}  // namespace

uint64_t CompiledMap::FileSize(ByteView head) {
    return MapLayout(ReadHeader(head)).end;
}

// file_ must be declared before header_ in the class, because members are initialised in that
// order and the header is read from the moved bytes.
CompiledMap::CompiledMap(std::vector<uint8_t> file) : file_(std::move(file)), header_(ReadHeader(file_)) {
    const MapLayout layout(header_);
    // Numbers in the wrong byte order can also make a file look too short, so that cause is tried
    // before the file is called damaged. Bytes behind the end of the layout are accepted.
    if (layout.end > file_.size() && IsBigEndian(file_)) ForAnotherMachine();
    if (layout.end > file_.size()) Damaged("it is shorter than its header says");
    const ByteView all(file_);
    const uint8_t* base = file_.data();

    settings_ = ReadRecord<MapSettings>(base + CompiledMapHeader::kSize);
    types_ = ReadRecords<TypeRecord>(base + layout.types, header_.typeCount);
    cards_ = ReadRecords<CardRecord>(base + layout.cards, header_.cardCount);
    maps_ = ReadRecords<MapRecord>(base + layout.maps, header_.mapCount);
    components_ = ReadRecords<ComponentRecord>(base + layout.components, header_.componentCount);
    audits_ = ReadRecords<AuditRecord>(base + layout.audits, header_.auditCount);
    typePrograms_ = ReadNumbers<uint32_t>(base + layout.typePrograms, header_.typeCount);
    restrictionLists_ = ReadNumbers<uint16_t>(base + layout.restrictionLists, header_.restrictionListBytes / 2);

    ByteView classes = all.subspan(layout.characterClasses, header_.characterClassBytes);
    for (size_t i = 0; i < header_.characterClassCount; ++i) {
        const auto characters = TakeCharacterClass(classes);
        // Counted from 1 in the message, like the class numbers in the types.
        if (!characters) Damaged("character class " + std::to_string(i + 1) + " is cut off");
        characterClasses_.push_back(*characters);
    }

    // Pools and item programs are views into file_, not copies, so its bytes must stay where they
    // are as long as the views are used.
    for (size_t i = 0; i < kPools.size(); ++i) {
        const auto& size = header_.pools[i];
        pools_[i] = {all.subspan(layout.pools[i], size.bytes), size.exponent, kPools[i].lengthAt};
    }
    itemPrograms_ = all.subspan(layout.itemPrograms, header_.itemProgramBytes);

    // Must come after all tables and views are set, since the check reads them, and before the
    // texts below are looked up by their ids.
    if (const std::string fault = CompiledMapCheck(*this).Run(); !fault.empty()) Damaged(fault);

    CopyText(settings_.options.szAuditDir, EXEOPTS_TEXT_SIZE, Text(Pool::Texts, settings_.auditPath));
    CopyText(settings_.options.szTraceDir, EXEOPTS_TEXT_SIZE, Text(Pool::Texts, settings_.tracePath));
    CopyText(settings_.options.szWorkDir, EXEOPTS_TEXT_SIZE, Text(Pool::Texts, settings_.workFolder));
}

std::span<const uint16_t> CompiledMap::RestrictionsOf(const TypeRecord& type) const {
    const ItemFields& item = type.item;
    if (item.restriction == 0 || item.restrictionFlags.Has(RestrictionFlag::Characters)) return {};
    // The span points into the type record itself, so it is valid only as long as that record.
    if (!type.state.Has(TypeState::RestrictionList)) return {&item.restriction, 1};
    // A list begins with its count. With exponent 2 and restriction 3, start is 8; if 5 stands
    // there, the ids are at 9 to 13.
    const size_t start = (size_t{item.restriction} - 1) << header_.restrictionListExponent;
    return std::span(restrictionLists_).subspan(start + 1, restrictionLists_[start]);
}

const CharacterClass* CompiledMap::CharacterClassOf(const TypeRecord& type) const {
    const ItemFields& item = type.item;
    if (item.restriction == 0 || !item.restrictionFlags.Has(RestrictionFlag::Characters)) return nullptr;
    // Classes are numbered from 1 because 0 means no restriction; CheckRestrictions has tested the
    // upper end.
    return &characterClasses_[item.restriction - 1u];
}

std::string CompiledMap::TypePath(TypeId type, std::string_view behindPartition) const {
    std::string path(TypeName(type));
    // Goes from the type outwards, which ends because CheckFamily refuses circles of parents. The
    // separator depends on the type around: for C in a partitioned B in a plain A, with ":" given,
    // the path is "C:B A".
    for (TypeId around = types_[type].parent; around != kNoType; around = types_[around].parent) {
        path += types_[around].classes.Has(TypeClass::Partitioned) ? behindPartition : " ";
        path += TypeName(around);
    }
    return path;
}

AuditPath CompiledMap::PathOf(const AuditRecord& audit) const {
    // audit.path counts from 0 but entry ids from 1. The entry holds a count of words, the words
    // and then the name: in 10 bytes with a count of 3, the steps take 6 and the name 2.
    // CheckAudits calls this on entries not yet checked, so damage must give an empty path.
    ByteReader entry(Entry(Pool::AuditPaths, audit.path + 1u));
    const size_t words = entry.Le16();
    const auto steps = ReadObjectSteps(entry.Take(words * 2));
    const ByteView name = entry.Take(entry.Remaining());
    if (!entry.Ok() || !steps) return {};
    return {*steps, AsText(name)};
}

}  // namespace weft
