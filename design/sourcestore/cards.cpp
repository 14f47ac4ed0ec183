// The input and output cards of maps.

#include <cstddef>
#include <cstring>

#include "design/sourcestore/contents.h"
#include "design/sourcestore/entry.h"
#include "design/sourcestore/open_sources.h"

using namespace weft;
using namespace weft::sourcestore;

namespace weft::sourcestore {

// Gives back the texts and the record of a card, but leaves the lists of maps alone. Whoever frees
// a listed card must also take its number out of the list, as Delete does.
void FreeCard(MapSource& source, uint16_t number) {
    const CardRecord& card = source.tables.cards[number];
    source.Texts(Pool::CardNames).Release(card.name);
    for (const CardText& text : kCardTexts) source.Texts(text.pool).Release(card.*text.id);
    source.tables.cards.Free(number);
    source.tables.cards[number].flags.Set(CardFlag::Free);
}

}  // namespace weft::sourcestore

namespace {

// Names the list in MapRecord and the flag that set inputs and outputs apart, so that one set of
// functions serves both sides.
struct Side {
    ItemList MapRecord::*cards;
    CardFlag flag;
};
constexpr Side kInputs = {&MapRecord::inputs, CardFlag::Input};
constexpr Side kOutputs = {&MapRecord::outputs, CardFlag::Output};

// ---- Numbers

/// The switches in CardRecord::modes and CardRecord::outcomes, from the lowest bit up.
template <class Char>
constexpr uint8_t Card<Char>::*kModes[] = {&Card<Char>::bIntegralMode, &Card<Char>::bReuseWorkArea,
                                           &Card<Char>::bBackupSwitch, &Card<Char>::bBackupAlways,
                                           &Card<Char>::bMapDirectory, &Card<Char>::bAppendBackup};
// The position in this list is the bit in the stored byte: rollback is bit 0, retry bit 1, ignored
// warnings bit 2. Reordering it would change the meaning of records already stored.
template <class Char>
constexpr uint8_t Card<Char>::*kOutcomes[] = {&Card<Char>::bRollbackOnFailure, &Card<Char>::bRetrySwitch,
                                              &Card<Char>::bIgnoreAdapterWarnings};

// Any value other than 0 counts as set. A card with bIntegralMode 1 and bBackupSwitch 5 sets bits
// 0 and 2 of the modes, which gives 5.
template <class Char, size_t count>
uint8_t Pack(const Card<Char>& card, uint8_t Card<Char>::*const (&switches)[count]) {
    unsigned bits = 0;
    for (size_t i = 0; i < count; ++i) bits |= unsigned{card.*switches[i] != 0} << i;
    return static_cast<uint8_t>(bits);
}

// The reverse of Pack, except that a set switch comes back as 1 whatever the caller once gave.
// Modes of 5 set bIntegralMode and bBackupSwitch and clear the other four.
template <class Char, size_t count>
void Unpack(uint8_t bits, Card<Char>& card, uint8_t Card<Char>::*const (&switches)[count]) {
    for (size_t i = 0; i < count; ++i) card.*switches[i] = bits >> i & 1;
}

/// Calls `link` with each number of the callers' record and its place in the file's.
template <class Card, class Record, class Link>
void LinkNumbers(Card& card, Record& record, Link&& link) {
    // Store and Load both run through this list, with a link that assigns in opposite directions.
    // A number added here is therefore both saved and read back; one left out is lost in both.
    link(card.dwFetchUnit, record.fetchUnit);
    link(card.byDocVer, record.documentCheck);
    link(card.wMapSuccessAction, record.onSuccess);
    link(card.wScope, record.scope);
    link(card.wRetryAttempts, record.retryAttempts);
    link(card.wRetryInterval, record.retryInterval);
    link(card.byIOType, record.adapter);
    link(card.byUpdateNo, record.updateNumber);
    link(card.byBackupIOType, record.backupAdapter);
    link(card.bUniqueBackup, record.uniqueBackup);
}

// ---- Texts. The name begins with the number of the map, so that names need to differ only within one map.

constexpr size_t kMapNumberSize = 2;

// Puts the map number in front as two bytes, the low one first: "In" in map 3 becomes the bytes 03
// 00 followed by "In". The same name in map 4 is thus a different key.
std::string NameKey(uint16_t map, std::string_view name) {
    std::string key;
    AppendLe(key, map);
    return key.append(name);
}

// Stored text counts up to its first zero byte. Empty text becomes a null pointer, so callers see
// no difference between a text that is empty and one that is absent.
char16_t* StoredText(std::string_view stored, bool isUtf8) {
    const std::string_view text = UpToZero(stored);
    if (text.empty()) return nullptr;
    return NewText(isUtf8 ? ToUtf16(text) : SystemTextToUtf16(text));
}

/// Fills the record of a card that is in no list yet, or anew. Nothing changes when it is refused.
template <class Char>
void Store(MapSource& source, uint16_t map, uint16_t number, const Card<Char>* given) {
    // All changes go into a copy, which replaces the record in the last line. The copy also
    // carries over what is not set here, such as the flag that tells an input from an output.
    CardRecord& card = source.tables.cards[number];
    CardRecord next = card;
    RecordPool& names = source.Texts(Pool::CardNames);
    const std::string name = given ? Narrow(given->lpszName) : std::string();
    // A null record gives an empty name and is refused here together with names that are empty or
    // all blanks. The code below relies on this when it uses the given record without another
    // check.
    if (name.find_first_not_of(' ') == name.npos) throw Refused();
    const std::string key = NameKey(map, name);
    // The key may already exist if it belongs to this very card; otherwise Set could not keep a
    // card's name while changing the rest.
    const uint16_t sameName = names.Find(key);
    if (sameName != 0 && sameName != card.name) throw Refused();

    NewTexts texts(source);
    next.name = texts.Add(Pool::CardNames, key);
    for (size_t i = 0; i < std::size(kCardTexts); ++i) {
        // The name is stored apart with its map number and has no entry in kCardTexts, so entry i
        // belongs to text i + 1 of the caller's record. Load pairs them in the same way.
        const std::u16string text = Wide(given->*Card<Char>::kTexts[i + 1]);
        next.*kCardTexts[i].id =
            texts.Add(kCardTexts[i].pool, kCardTexts[i].isUtf8 ? ToUtf8(text) : Utf16ToSystemText(text));
    }
    texts.Keep();
    // The old texts go after all new ones have been added. Released earlier, they would be missing
    // from the record if a later text failed.
    names.Release(card.name);
    for (const CardText& text : kCardTexts) source.Texts(text.pool).Release(card.*text.id);

    names.SetChain(next.name, number);
    LinkNumbers(*given, next, [](auto from, auto& to) { to = from; });
    next.modes = Pack(*given, kModes<Char>);
    next.outcomes = Pack(*given, kOutcomes<Char>);
    card = next;
}

// Overwrites the text pointers without freeing them, so the record must come in empty. Callers
// pass a fresh Owned record, which also frees the texts made so far if a later one fails.
void Load(const MapSource& source, const CardRecord& card, SourceCardEx& to) {
    const std::string_view name = source.Texts(Pool::CardNames).Text(card.name);
    // Cuts the map number off the key. The limit matters for a stored name shorter than two bytes:
    // substr would throw an exception that Answer does not turn into 0.
    to.lpszName = StoredText(name.substr(std::min(name.size(), kMapNumberSize)), true);
    for (size_t i = 0; i < std::size(kCardTexts); ++i) {
        const CardText& text = kCardTexts[i];
        to.*SourceCardEx::kTexts[i + 1] = StoredText(source.Texts(text.pool).Text(card.*text.id), text.isUtf8);
    }
    LinkNumbers(to, card, [](auto& to, auto from) { to = from; });
    Unpack(card.modes, to, kModes<char16_t>);
    Unpack(card.outcomes, to, kOutcomes<char16_t>);
}

// ---- Entries

/// The record number of a card that a list names by its 1-based place.
uint16_t CardOf(const MapSource& source, const ItemList& cards, uint16_t place) {
    if (place == 0 || place > cards.items.size()) throw Refused();
    const uint16_t number = cards.items[place - size_t{1}];
    // The number comes from a stored list, so it is checked against the table before it is used as
    // an index. A listed card that is no longer in use is refused too.
    if (number >= source.tables.cards.Size() || !source.tables.cards[number].InUse()) throw Refused();
    return number;
}

// The answer 0 means an empty list as well as a map that cannot be read.
uint16_t Count(MapSourceHandle handle, uint16_t map, const Side& side) {
    return Answer([&] { return (MapToRead(handle, map).map.*side.cards).items.size(); });
}

void Read(MapSourceHandle handle, uint16_t map, uint16_t place, const Side& side, SourceCardEx& card) {
    const FoundMap found = MapToRead(handle, map);
    Load(found.source, found.source.tables.cards[CardOf(found.source, found.map.*side.cards, place)], card);
}

// Until Release, the texts belong to the local record and go with it on failure. The caller's
// record is written in one step at the end, and from then on the texts are the caller's to free.
uint16_t Get(MapSourceHandle handle, uint16_t map, uint16_t place, const Side& side, SourceCardEx* to) {
    return Answer([&] {
        if (!to) throw Refused();
        Owned<SourceCardEx> card;
        Read(handle, map, place, side, card);
        *to = card.Release();
        return 1;
    });
}

// Reads the card in its wide form and converts that into the caller's record. The wide texts are
// freed on return, and the result is that of the conversion.
uint16_t Get(MapSourceHandle handle, uint16_t map, uint16_t place, const Side& side, SourceCard* to) {
    return Answer([&] {
        if (!to) throw Refused();
        Owned<SourceCardEx> card;
        Read(handle, map, place, side, card);
        return CopyExCardToOldCard(&card, to);
    });
}

// Answers the 1-based place of the new card, or 0. The card enters the map's list after its record
// is complete, so the list does not name a half-filled card.
template <class Char>
uint16_t Create(MapSourceHandle handle, uint16_t map, const Side& side, const Card<Char>* from) {
    return Answer([&] {
        MapSource& source = SourceOf(handle);
        MapRecord& owner = MapToChange(source, map);
        const uint16_t number = source.tables.cards.Take(Tables::kMaxCards);
        try {
            Store(source, map, number, from);
            source.tables.cards[number].flags.Set(side.flag);
            source.Append(owner.*side.cards, number);
        } catch (...) {
            // The number was taken before anything could be refused, so a bad name or a failed
            // Append must give it back, with any texts that Store had already put in the record.
            FreeCard(source, number);
            throw;
        }
        source.Touch(owner);
        return (owner.*side.cards).items.size();
    });
}

template <class Char>
uint16_t Set(MapSourceHandle handle, uint16_t map, uint16_t place, const Side& side, const Card<Char>* from) {
    return Answer([&] {
        MapSource& source = SourceOf(handle);
        MapRecord& owner = MapToChange(source, map);
        Store(source, map, CardOf(source, owner.*side.cards, place), from);
        source.Touch(owner);
        return 1;
    });
}

// CardOf refuses place 0 and places past the end, so the subtraction below cannot wrap. The record
// is freed while the list still names it; the list entry goes next.
uint16_t Delete(MapSourceHandle handle, uint16_t map, uint16_t place, const Side& side) {
    return Answer([&] {
        MapSource& source = SourceOf(handle);
        MapRecord& owner = MapToChange(source, map);
        FreeCard(source, CardOf(source, owner.*side.cards, place));
        source.RemoveAt(owner.*side.cards, place - size_t{1});
        source.Touch(owner);
        return 1;
    });
}

// Converts between the two forms of a card. A null record on either side counts as done and
// answers 1. A null text is skipped, so the target keeps what it had there.
template <class From, class To>
int CopyCard(const Card<From>* from, Card<To>* to) {
    return Answer<int>([&] {
        if (!from || !to) return 1;
        for (size_t i = 0; i < std::size(Card<From>::kTexts); ++i) {
            const From* text = from->*Card<From>::kTexts[i];
            if (!text) continue;
            // A reference to the pointer itself, so that a new block can be stored in the record.
            // A buffer that is already there is filled; where there is none, a block is made that
            // the caller must free.
            To*& target = to->*Card<To>::kTexts[i];
            const std::basic_string<To> converted = FromWide<To>(Wide(text));
            if (target) {
                FillText(target, converted);
            } else {
                target = NewText(converted);
            }
        }
        // The numbers lie together, at the same place in both forms.
        constexpr size_t kFirst = offsetof(Card<From>, dwFetchUnit), kEnd = offsetof(Card<From>, lpszXmlNameSpacePairs);
        // Checks that the copied range begins and ends at the same offsets in both forms. Numbers
        // must stay between these two fields to be copied, and a text pointer placed among them
        // would be copied as it is, leaving two records with one block.
        static_assert(kFirst == offsetof(Card<To>, dwFetchUnit) && kEnd == offsetof(Card<To>, lpszXmlNameSpacePairs));
        std::memcpy(reinterpret_cast<char*>(to) + kFirst, reinterpret_cast<const char*>(from) + kFirst, kEnd - kFirst);
        return 1;
    });
}

}  // namespace

extern "C" {

// The functions from here on only choose the side. The type of the card record then selects the
// wide or the narrow form by overload or template deduction.
uint16_t GetInputCardCount(MapSourceHandle handle, uint16_t map) {
    return Count(handle, map, kInputs);
}
uint16_t GetOutputCardCount(MapSourceHandle handle, uint16_t map) {
    return Count(handle, map, kOutputs);
}

uint16_t GetInputCardEx(MapSourceHandle handle, uint16_t map, uint16_t card, SourceCardEx* to) {
    return Get(handle, map, card, kInputs, to);
}
uint16_t GetInputCard(MapSourceHandle handle, uint16_t map, uint16_t card, SourceCard* to) {
    return Get(handle, map, card, kInputs, to);
}
uint16_t GetOutputCardEx(MapSourceHandle handle, uint16_t map, uint16_t card, SourceCardEx* to) {
    return Get(handle, map, card, kOutputs, to);
}
uint16_t GetOutputCard(MapSourceHandle handle, uint16_t map, uint16_t card, SourceCard* to) {
    return Get(handle, map, card, kOutputs, to);
}

uint16_t CreateInputCardEx(MapSourceHandle handle, uint16_t map, const SourceCardEx* from) {
    return Create(handle, map, kInputs, from);
}
uint16_t CreateInputCard(MapSourceHandle handle, uint16_t map, const SourceCard* from) {
    return Create(handle, map, kInputs, from);
}
uint16_t CreateOutputCardEx(MapSourceHandle handle, uint16_t map, const SourceCardEx* from) {
    return Create(handle, map, kOutputs, from);
}
uint16_t CreateOutputCard(MapSourceHandle handle, uint16_t map, const SourceCard* from) {
    return Create(handle, map, kOutputs, from);
}

uint16_t SetInputCardEx(MapSourceHandle handle, uint16_t map, uint16_t card, const SourceCardEx* from) {
    return Set(handle, map, card, kInputs, from);
}
uint16_t SetInputCard(MapSourceHandle handle, uint16_t map, uint16_t card, const SourceCard* from) {
    return Set(handle, map, card, kInputs, from);
}
uint16_t SetOutputCardEx(MapSourceHandle handle, uint16_t map, uint16_t card, const SourceCardEx* from) {
    return Set(handle, map, card, kOutputs, from);
}
uint16_t SetOutputCard(MapSourceHandle handle, uint16_t map, uint16_t card, const SourceCard* from) {
    return Set(handle, map, card, kOutputs, from);
}

uint16_t DeleteInputCard(MapSourceHandle handle, uint16_t map, uint16_t card) {
    return Delete(handle, map, card, kInputs);
}
uint16_t DeleteOutputCard(MapSourceHandle handle, uint16_t map, uint16_t card) {
    return Delete(handle, map, card, kOutputs);
}

// These two also serve callers directly. Get relies on the second one for cards in the narrow
// form.
int CopyOldCardToExCard(const SourceCard* from, SourceCardEx* to) {
    return CopyCard(from, to);
}
int CopyExCardToOldCard(const SourceCardEx* from, SourceCard* to) {
    return CopyCard(from, to);
}

}  // extern "C"
