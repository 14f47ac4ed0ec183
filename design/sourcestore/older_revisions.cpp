/*
 * Brings files of revisions 0 to 16 to the present form in stages. AdoptHeader rearranges the
 * header of revision 0, FormsOf names the record sizes and the functions that turn stored bytes
 * into present records, and Upgrade then alters the filled tables. The readers see one record at a
 * time, so work that needs the text pools or other tables waits for Upgrade; the flag Older and
 * the word spares[1] carry leftovers there inside the card. The upgrade steps run in ascending
 * order of revision, and some rely on what an earlier one left behind.
 */
#include "design/sourcestore/older_revisions.h"

#include <algorithm>
#include <set>
#include <span>

#include "design/old_texts.h"
#include "design/sourcestore/text_pair.h"
#include "formats/adapters.h"

namespace weft::sourcestore {

namespace {

constexpr size_t kRevisionAt = 13;
constexpr size_t kFirstHeaderSize = 80;

// ---- Cards. Revisions 0 to 2 knew few settings, so the others are what cards did in those days.

constexpr uint8_t kOldModes = 0x19;  ///< integral, backup always and into the map's folder
constexpr uint8_t kOldModesReusing = 0x1B;
constexpr uint8_t kOldOutcomes = 0x05;  ///< rollback on failure, adapter warnings ignored

// How the flag byte of an old card is split: the bits of 0x8F go into today's flags unchanged,
// while bits 4 to 6 held settings that now live in other fields.
enum OldCardBits : uint8_t { kKeptBits = 0x8F, kAppends = 0x10, kReuses = 0x20, kUpdates = 0x40 };

void TakeFirstWords(CardRecord& card, ByteView bytes) {
    card.name = LoadLe16(&bytes[0]);
    card.type = LoadLe16(&bytes[2]);
    card.spares[0] = LoadLe16(&bytes[4]);
    card.tree = LoadLe16(&bytes[6]);
    card.file = LoadLe16(&bytes[8]);
}

// A byte of 0x31, for example, gives the flags 0x01, OnSuccess::Append and the modes 0x1B.
// kUpdates is left to ReadSecondCard, because it counts only together with the adapter.
void TakeOldBits(CardRecord& card, uint8_t bits) {
    card.flags.bits = bits & kKeptBits;
    card.onSuccess = bits & kAppends ? OnSuccess::Append : OnSuccess::Keep;
    card.modes = bits & kReuses ? kOldModesReusing : kOldModes;
    card.outcomes = kOldOutcomes;
    card.scope = CardScope::Map;
}

CardRecord ReadFirstCard(ByteView bytes) {
    CardRecord card;
    TakeFirstWords(card, bytes);
    TakeOldBits(card, bytes[10]);
    card.updateNumber = bytes[11];
    card.wideSpares[2] = LoadLe32(&bytes[12]);
    return card;
}

CardRecord ReadSecondCard(ByteView bytes) {
    CardRecord card;
    TakeFirstWords(card, bytes);
    card.query = LoadLe16(&bytes[10]);
    card.table = LoadLe16(&bytes[12]);
    card.adapter = bytes[17];
    const uint8_t bits = bytes[18];
    // Assigns all the flags at once, so it has to run before Older is set below, or the mark for
    // NameUpdates would be overwritten.
    TakeOldBits(card, bits);
    // The command of these cards is a text, which only the pools can give; see NameUpdates.
    card.flags.Set(CardFlag::Older,
                   (bits & kAppends) == 0 && (bits & kUpdates) != 0 && card.adapter == kAdapterDatabase);
    card.updateNumber = bytes[19];
    card.wideSpares[2] = LoadLe32(&bytes[20]);
    return card;
}

/// 48 bytes: without the location of meta data and the spare words of today.
CardRecord ReadThirdCard(ByteView bytes) {
    // Starts as zeros, so what the 48 bytes lack reads as 0. The copies then open the gaps: file
    // byte 14 lands at 16, byte 26 at 28, byte 40 at 44 and byte 44 at 56. File bytes 24 and 25
    // are left to ReadThirdCardWithUnit.
    uint8_t record[CardRecord::kSize] = {};
    std::copy_n(&bytes[0], 14, record);
    std::copy_n(&bytes[14], 10, record + 16);
    std::copy_n(&bytes[26], 14, record + 28);
    std::copy_n(&bytes[40], 4, record + 44);
    std::copy_n(&bytes[44], 4, record + 56);
    return ReadRecord<CardRecord>(record);
}

/// Only revision 3 kept the fetch unit here; see WidenFetchUnits.
CardRecord ReadThirdCardWithUnit(ByteView bytes) {
    CardRecord card = ReadThirdCard(bytes);
    card.spares[1] = LoadLe16(&bytes[24]);
    return card;
}

CardRecord ReadCard(ByteView bytes) {
    return ReadRecord<CardRecord>(bytes.data());
}

/// Without remarks, options and reference.
MapRecord ReadFirstMap(ByteView bytes) {
    // The stored record is the beginning of today's, so the tail stays 0. The copy takes all the
    // bytes it is given, which must not exceed MapRecord::kSize; FormsOf asks for 16.
    uint8_t record[MapRecord::kSize] = {};
    std::copy(bytes.begin(), bytes.end(), record);
    return ReadRecord<MapRecord>(record);
}

MapRecord ReadMap(ByteView bytes) {
    return ReadRecord<MapRecord>(bytes.data());
}

// ---- From one revision to the next

template <class Visit>
void ForEachMap(MapSource& source, Visit&& visit) {
    // Free records are passed over here and in the two helpers below. Steps that treat free
    // records like the others, such as WidenAudits, loop over the table themselves.
    for (MapRecord& map : source.tables.maps.records) {
        if (map.InUse()) visit(map);
    }
}
template <class Visit>
void ForEachCard(MapSource& source, Visit&& visit) {
    for (CardRecord& card : source.tables.cards.records) {
        if (card.InUse()) visit(card);
    }
}
template <class Visit>
void ForEachOptions(MapSource& source, Visit&& visit) {
    for (OptionsRecord& options : source.tables.options.records) {
        if (options.InUse()) visit(options);
    }
}

void NameUpdates(MapSource& source) {
    // The length of 4 makes the closing zero part of the stored text; a view made from the literal
    // alone would end before it.
    constexpr std::string_view kUpdateCommand("-UP\0", 4);
    ForEachCard(source, [&](CardRecord& card) {
        if (!card.flags.Has(CardFlag::Older)) return;
        card.command = source.Texts(Pool::Database).Intern(kUpdateCommand);
        card.flags.Clear(CardFlag::Older);
    });
}

void WidenFetchUnits(MapSource& source) {
    ForEachCard(source, [](CardRecord& card) { card.fetchUnit = std::exchange(card.spares[1], uint16_t{0}); });
}

/// Until then nobody told which options were in use.
void CollectOptions(MapSource& source) {
    // First the records that maps name are marked as in use, then the list of free ones is rebuilt
    // from the marks; in the other order, records that maps still need would be freed. map.options
    // counts from 1, so 3 means the record at index 2, and 0 or a number past the end is ignored.
    Table<OptionsRecord>& options = source.tables.options;
    ForEachMap(source, [&](MapRecord& map) {
        if (map.options != 0 && map.options <= options.Size()) {
            options[map.options - size_t{1}].switches[1] |= OptionsRecord::kInUse;
        }
    });
    options.free.clear();
    for (size_t i = options.Size(); i-- > 0;) {
        if (!options[i].InUse()) options.Free(static_cast<uint16_t>(i));
        for (uint16_t& folder : options[i].folders) {
            if (!source.Texts(Pool::Texts).Has(folder)) folder = 0;
        }
    }
}

void ClearOldCardFlag(MapSource& source) {
    ForEachCard(source, [](CardRecord& card) { card.flags.Clear(CardFlag::Older); });
}

void MarkOldOptions(MapSource& source) {
    // This is bit 7 of switches[1], which WidenAudits later copies to burstAudit. Options in use
    // in files below revision 7 therefore end with burstAudit at 1.
    constexpr uint8_t kFromOldFile = 0x80;
    ForEachOptions(source, [](OptionsRecord& options) { options.switches[1] |= kFromOldFile; });
}

void CheckSuccessActions(MapSource& source) {
    ForEachCard(source, [](CardRecord& card) {
        // Targets and sources have separate word lists, so an action may be known for one and not
        // for the other. Without a word it falls back to Keep.
        const bool isOutput = card.flags.Has(CardFlag::Output);
        const std::string_view word =
            isOutput ? WordOfBit(kTargetActionWords, card.onSuccess) : WordOfBit(kSourceActionWords, card.onSuccess);
        if (word.empty()) card.onSuccess = OnSuccess::Keep;
    });
}

void CheckAuditFolders(MapSource& source) {
    ForEachOptions(source, [&](OptionsRecord& options) {
        // Below revision 5, CollectOptions has already checked all the folders. In files of
        // revisions 5 to 8 only this first one is checked.
        if (!source.Texts(Pool::Texts).Has(options.folders[0])) options.folders[0] = 0;
    });
}

void WidenRestrictions(MapSource& source) {
    for (OptionsRecord& options : source.tables.options.records) options.restrictions = options.switches[2] & 0x01;
}

void WidenAudits(MapSource& source) {
    // With switches[0] at 0x14, bits 2 and 4 are set, so dataLog and auditLog both become 1.
    const auto bit = [](uint8_t bits, unsigned number) { return static_cast<uint8_t>(bits >> number & 1); };
    for (OptionsRecord& options : source.tables.options.records) {
        options.auditLog = bit(options.switches[0], 4);
        options.burstAudit = bit(options.switches[1], 7);
        options.dataLog = bit(options.switches[0], 2);
        options.mapAudit = bit(options.switches[3], 6);
        options.cardAudit = bit(options.switches[3], 7);
    }
}

void ClearReferences(MapSource& source) {
    ForEachMap(source, [](MapRecord& map) {
        if (!map.IsExternal()) map.reference = 0;
    });
}

/// The general texts that stay in the system code page.
std::set<uint16_t> SystemTexts(const Tables& tables) {
    std::set<uint16_t> ids;
    for (const CardRecord& card : tables.cards.records) {
        for (const CardText& text : kCardTexts) {
            if (card.InUse() && text.pool == Pool::Texts && !text.isUtf8) ids.insert(card.*text.id);
        }
    }
    for (const OptionsRecord& options : tables.options.records) {
        if (options.InUse()) ids.insert(options.folders.begin(), options.folders.end());
    }
    return ids;
}

void ConvertTexts(MapSource& source, std::string (*convert)(std::string_view)) {
    // Collected up front, while the ids in the records are still those of the file.
    const std::set<uint16_t> systemTexts = SystemTexts(source.tables);
    const auto change = [&](Pool pool, uint16_t id, std::string_view text) -> std::string {
        constexpr size_t kMapNumber = 2;
        switch (pool) {
            case Pool::CardNames:
                // The first two bytes are a map number and no text, so they are copied as they
                // are; of a name of 7 bytes the last 5 are converted.
                return std::string(text.substr(0, kMapNumber)) +
                       (text.size() > kMapNumber ? convert(text.substr(kMapNumber)) : "");
            case Pool::Rules:
            case Pool::Remarks: {
                const TextPair pair = ReadPair(text);
                return WritePair(convert(pair.first), convert(pair.second));
            }
            default:
                return pool == Pool::Texts && systemTexts.contains(id) ? std::string(text) : convert(text);
        }
    };
    // Pool::Database is not listed, so its texts, among them the command from NameUpdates, keep
    // their bytes.
    for (Pool pool : {Pool::MapNames, Pool::CardNames, Pool::TypeNames, Pool::Texts, Pool::Rules, Pool::Remarks}) {
        if (source.Texts(pool).Size() == 0) continue;
        const PoolIds ids =
            source.Texts(pool).Convert([&](uint16_t id, std::string_view text) { return change(pool, id, text); });
        // Conversion may number the texts anew, so the ids that refer to this pool are exchanged
        // at once; otherwise records would name the wrong texts.
        ForEachReference(source.tables, pool, [&ids](uint16_t& id) { id = ids(id); });
    }
}

void ClearRuntime(MapSource& source) {
    // Runs before MoveRuntime, which then finds no Runtime1 to turn into Runtime2 in files below
    // revision 14.
    for (MapRecord& map : source.tables.maps.records) map.flags.Clear(MapFlag::Runtime1);
}

constexpr uint8_t kSourcesThatAreGone[] = {113, 143, 152}, kTargetsThatAreGone[] = {4};

/// Adapters that cards may no longer have, and scopes that theirs does not offer.
void CheckAdapters(MapSource& source) {
    ForEachCard(source, [](CardRecord& card) {
        const bool isInput = card.flags.Has(CardFlag::Input);
        const uint16_t scopes =
            AdptGetFlags(card.adapter, isInput ? AdapterChoice::SourceScope : AdapterChoice::TargetScope);
        // An answer of 0 sets no limit. The scope is judged by the adapter that the file names, so
        // this comes before that adapter may be reset to 0.
        if (scopes != 0 && (scopes & card.scope) == 0) card.scope = CardScope::Map;
        const std::span<const uint8_t> gone =
            isInput ? std::span<const uint8_t>(kSourcesThatAreGone) : kTargetsThatAreGone;
        if (std::ranges::find(gone, card.adapter) != gone.end()) card.adapter = 0;
    });
}

void MoveRuntime(MapSource& source) {
    for (MapRecord& map : source.tables.maps.records) {
        if (map.flags.Has(MapFlag::Runtime1)) map.flags.Set(MapFlag::Runtime2);
        map.flags.Clear(MapFlag::Runtime1);
    }
}

struct Step {
    uint8_t below;  ///< for files of a revision below this one
    void (*run)(MapSource&);
};
// Run takes the rows from the front, so they must stay in ascending order. A file of revision 8
// skips the first five and begins with CheckAuditFolders.
constexpr Step kStepsToTexts[] = {
    {4, &WidenFetchUnits},    {5, &CollectOptions},      {6, &ClearOldCardFlag},
    {7, &MarkOldOptions},     {8, &CheckSuccessActions}, {9, &CheckAuditFolders},
    {10, &WidenRestrictions}, {11, &WidenAudits},        {12, &ClearReferences},
};
constexpr uint8_t kTextsInUtf8 = 13;
constexpr Step kStepsFromTexts[] = {{14, &ClearRuntime}, {16, &CheckAdapters}, {17, &MoveRuntime}};

template <size_t count>
void Run(const Step (&steps)[count], MapSource& source, uint8_t revision) {
    for (const Step& step : steps) {
        if (revision < step.below) step.run(source);
    }
}

}  // namespace

size_t AdoptHeader(std::array<uint8_t, kHeaderSize>& header) {
    if (header[kRevisionAt] != 0) return kHeaderSize;
    // The moves read from this copy because the areas overlap: bytes 48 to 67 go to 64 to 83,
    // across bytes 68 to 71 that the next move still needs.
    const std::array<uint8_t, kHeaderSize> old = header;
    const auto move = [&](size_t from, size_t size, size_t to) { std::copy_n(&old[from], size, &header[to]); };
    std::fill(header.begin() + 48, header.end(), uint8_t{0});
    move(48, 20, 64);  // sizes of five pools
    move(68, 4, 88);   // and of the lists
    move(72, 6, 112);  // record shifts of the same
    move(78, 2, 52);   // free cards
    header[118] = header[119] = 2;
    return kFirstHeaderSize;
}

RecordForms FormsOf(uint8_t revision) {
    struct Row {
        uint8_t below;  ///< for files of a revision below this one
        RecordForms forms;
    };
    constexpr Row kRows[] = {
        {1, {16, &ReadFirstMap, 16, &ReadFirstCard}},
        {2, {16, &ReadFirstMap, 24, &ReadSecondCard}},
        {3, {MapRecord::kSize, &ReadMap, 24, &ReadSecondCard}},
        {4, {MapRecord::kSize, &ReadMap, 48, &ReadThirdCardWithUnit}},
        {16, {MapRecord::kSize, &ReadMap, 48, &ReadThirdCard}},
    };
    // The first row with a bound above the revision wins, so the rows must ascend. Revision 2 gets
    // 24-byte cards, revision 3 the 48-byte ones with the fetch unit, 4 to 15 those without it,
    // and 16 onwards today's sizes.
    const auto row = std::ranges::find_if(kRows, [revision](const Row& one) { return revision < one.below; });
    return row == std::end(kRows) ? RecordForms{MapRecord::kSize, &ReadMap, CardRecord::kSize, &ReadCard} : row->forms;
}

void Upgrade(MapSource& source, uint8_t revision, Flags<FileFlag> flags) {
    if (revision >= kRevision) return;
    source.changed = true;
    if (revision < 3) {
        NameUpdates(source);
        // Going on as revision 4 skips WidenFetchUnits, because the readers of these cards put no
        // fetch unit into spares[1]. The later steps still run, as their bounds start at 5.
        revision = 4;
    }
    Run(kStepsToTexts, source, revision);
    // Has to follow the first table: SystemTexts asks which options are in use, and files below
    // revision 5 can answer that only after CollectOptions.
    if (revision < kTextsInUtf8) {
        ConvertTexts(source, flags.Has(FileFlag::Japanese) ? &JapaneseToUtf8 : &SystemToUtf8);
    }
    Run(kStepsFromTexts, source, revision);
}

}  // namespace weft::sourcestore
