// Maps: their names, their runtime, and what they refer to.

#include <algorithm>

#include "design/sourcestore/contents.h"
#include "design/sourcestore/entry.h"
#include "design/sourcestore/open_sources.h"

using namespace weft;
using namespace weft::sourcestore;

namespace {

constexpr uint8_t kRuntimeBits = static_cast<uint8_t>(MapFlag::Runtime1) | static_cast<uint8_t>(MapFlag::Runtime2);

// map refers into the table's records and may go stale once another map is added. The number stays
// good, so later steps such as RemoveMap go by it.
struct NewMap {
    uint16_t number;  ///< 1-based
    MapRecord& map;
};

// Adds the texts first, then takes a record, and calls Keep only when both have worked, so that
// texts are kept only along with a record that uses them. The External flag follows the id of the
// reference, where 0 means none. Records count from 0 and map numbers from 1: record 0 is returned
// as number 1.
NewMap AddMap(MapSource& source, std::string_view name, std::string_view reference) {
    NewTexts texts(source);
    const uint16_t nameId = texts.AddNew(Pool::MapNames, name);
    const uint16_t referenceId = texts.Add(Pool::Texts, reference);
    const uint16_t record = source.tables.maps.Take(kMostMaps);
    texts.Keep();
    source.Texts(Pool::MapNames).SetChain(nameId, record);
    MapRecord& map = source.tables.maps[record];
    map.name = nameId;
    map.reference = referenceId;
    map.flags.Set(MapFlag::InUse);
    map.flags.Set(MapFlag::External, referenceId != 0);
    source.Touch(map);
    return {static_cast<uint16_t>(record + 1), map};
}

// Takes apart what hangs on the record before the record itself is freed, since its lists are
// needed to find the cards, rules and remarks.
void RemoveMap(OpenSource& open, uint16_t number) {
    MapSource& source = *open.source;
    MapRecord& map = MapOf(source, number);
    // A copy, as the text in the pool is released below while DropReference needs it at the very
    // end.
    const std::string reference(source.Texts(Pool::Texts).Text(map.reference));
    while (!map.audits.empty()) RemoveAudit(source, map, map.audits.size() - 1);
    for (const ItemList* cards : {&map.inputs, &map.outputs}) {
        for (uint16_t card : cards->items) {
            // Card numbers past the end of the table, or of cards no longer in use, are passed
            // over.
            if (card < source.tables.cards.Size() && source.tables.cards[card].InUse()) FreeCard(source, card);
        }
    }
    for (uint16_t rule : map.rules.items) source.Texts(Pool::Rules).Release(rule);
    for (uint16_t remark : map.remarks.items) source.Texts(Pool::Remarks).Release(remark);
    FreeOptions(source, map);
    source.Texts(Pool::MapNames).Release(map.name);
    source.Texts(Pool::Texts).Release(map.reference);
    source.listArea.reset();
    source.changed = true;
    source.tables.maps.Free(static_cast<uint16_t>(number - 1));
    DropReference(open, reference);
}

/// Copies what one kind of entries reads and makes, so that the copy looks as if a caller had made it.
template <class Record, class Get, class Create>
void CopyAll(uint16_t count, Get&& get, Create&& create) {
    // Entries are numbered from 1 to count, and a count of 0 copies nothing. The first refusal
    // ends the work with an exception, upon which Copy removes the new map.
    for (uint16_t i = 1; i <= count; ++i) {
        Owned<Record> record;
        if (!get(i, &record) || !create(&record)) throw Refused();
    }
}

void CopyContent(MapSourceHandle from, uint16_t map, MapSourceHandle to, uint16_t copy) {
    // reader and maker bind the handle and map number to a getter or creator, so that CopyAll is
    // left with just the index and the record. Going by handles and numbers instead of references
    // keeps this valid when both maps are in one source and its tables grow.
    const auto reader = [&](auto get) { return [=](uint16_t i, auto* record) { return get(from, map, i, record); }; };
    const auto maker = [&](auto create) { return [=](auto* record) { return create(to, copy, record); }; };
    CopyAll<SourceCardEx>(GetInputCardCount(from, map), reader(GetInputCardEx), maker(CreateInputCardEx));
    CopyAll<SourceCardEx>(GetOutputCardCount(from, map), reader(GetOutputCardEx), maker(CreateOutputCardEx));
    CopyAll<SourceRuleEx>(GetRuleCount(from, map), reader(GetRuleEx), maker(CreateRuleEx));
    CopyAll<SourceRemarkEx>(GetRemarkCount(from, map), reader(GetRemarkEx), maker(CreateRemarkEx));
    CopyAll<SourceAuditEx>(GetAuditCount(from, map), reader(GetAuditEx), maker(CreateAuditEx));
    EXEOPTS options;
    if (!GetExecOptions(from, map, &options) || !SetExecOptions(to, copy, &options)) throw Refused();
}

template <class Char>
uint16_t Copy(MapSourceHandle from, uint16_t number, MapSourceHandle to, const Char* name) {
    return Answer([&] {
        MapSource& source = SourceOf(from);
        const MapRecord& map = MapOf(source, number);
        const std::string reference(map.IsExternal() ? source.Texts(Pool::Texts).Text(map.reference) : "");
        // An external map refers to the one of its own name.
        if (map.IsExternal() && Narrow(name) != source.Texts(Pool::MapNames).Text(map.name)) throw Refused();
        // Taken, like the reference, before AddMap: if both handles lead to the same source, a new
        // record can move the table and leave map dangling.
        const uint8_t runtime = map.flags.bits & kRuntimeBits;
        OpenSource& target = OpenSourceOf(to);
        const NewMap copy = AddMap(*target.source, Narrow(name), reference);
        copy.map.flags.bits |= runtime;
        // An external map is complete with its reference and has no content to copy; for other
        // maps the reference was left empty above.
        if (!reference.empty()) return 1;
        // A copy that fails halfway is removed again, so that the target does not keep a partial
        // map; the failure is then passed on.
        try {
            CopyContent(from, number, to, copy.number);
        } catch (...) {
            RemoveMap(target, copy.number);
            throw;
        }
        return 1;
    });
}

template <class Char>
uint16_t Create(MapSourceHandle handle, const Char* name) {
    return Answer([&] { return AddMap(SourceOf(handle), Narrow(name), {}).number; });
}

template <class Char>
uint16_t Insert(MapSourceHandle handle, const Char* name, const Char* reference) {
    return Answer([&] {
        const std::string path = Narrow(reference);
        // Refused here because AddMap also accepts an empty reference, as Create passes it for a
        // map with its own content.
        if (path.empty()) throw Refused();
        return AddMap(SourceOf(handle), Narrow(name), path).number;
    });
}

template <class Char>
uint16_t Rename(MapSourceHandle handle, uint16_t number, const Char* name) {
    return Answer([&] {
        MapSource& source = SourceOf(handle);
        MapRecord& map = MapToChange(source, number);
        NewTexts texts(source);
        // The new name is added before the old one is released, so a refused name leaves the map
        // as it was. Further down, exchange puts the new id into the record and hands the old one
        // to Release. The chain gets the 0-based record: map 3 is record 2.
        const uint16_t id = texts.AddNew(Pool::MapNames, Narrow(name));
        texts.Keep();
        source.Texts(Pool::MapNames).SetChain(id, static_cast<uint16_t>(number - 1));
        source.Texts(Pool::MapNames).Release(std::exchange(map.name, id));
        source.Touch(map);
        return 1;
    });
}

template <class Char>
Char* Name(MapSourceHandle handle, uint16_t number) {
    return Answer<Char*>([&] {
        MapSource& source = SourceOf(handle);
        // The pool holds UTF-8, so the text is converted to the caller's kind of character and
        // handed out as a new one, not as a pointer into the pool.
        return NewText(FromUtf8<Char>(source.Texts(Pool::MapNames).Text(MapOf(source, number).name)));
    });
}

template <class Char>
Char* Reference(MapSourceHandle handle, uint16_t number) {
    return Answer<Char*>([&] {
        MapSource& source = SourceOf(handle);
        const MapRecord& map = MapOf(source, number);
        // Refused rather than answered with an empty text, which tells a map with its own content
        // apart.
        if (!map.IsExternal()) throw Refused();
        return NewText(FromUtf8<Char>(source.Texts(Pool::Texts).Text(map.reference)));
    });
}

template <class Char>
uint16_t SetReference(MapSourceHandle handle, uint16_t number, const Char* newPath) {
    return Answer([&] {
        OpenSource& open = OpenSourceOf(handle);
        MapSource& source = *open.source;
        MapRecord& map = MapOf(source, number);
        // present is a copy, since DropReference still needs the old path after its text has been
        // released.
        const std::string path = Narrow(newPath), present(source.Texts(Pool::Texts).Text(map.reference));
        if (!map.IsExternal() || path.empty()) throw Refused();
        // The same path again counts as done: the map is not touched, and a reference already open
        // stays open.
        if (path == present) return 1;
        NewTexts texts(source);
        const uint16_t id = texts.Add(Pool::Texts, path);
        texts.Keep();
        source.Texts(Pool::Texts).Release(std::exchange(map.reference, id));
        source.Touch(map);
        DropReference(open, present);
        return 1;
    });
}

template <class Char>
uint16_t Refresh(MapSourceHandle handle, const Char* path) {
    return Answer([&] {
        OpenSource& open = OpenSourceOf(handle);
        // They are opened again when somebody asks for such a map.
        for (auto reference = open.references.begin(); reference != open.references.end();) {
            // Compared without regard to case, so one call can close several entries that differ
            // only in that.
            if (!EqualFolded(reference->first, Narrow(path))) {
                ++reference;
                continue;
            }
            // The handle is closed while the entry still holds it. erase then yields the next
            // entry, which is why this branch does not advance by itself.
            CloseHandle(reference->second);
            reference = open.references.erase(reference);
        }
        return 1;
    });
}

}  // namespace

extern "C" {

uint16_t GetMapCount(MapSourceHandle handle) {
    return Answer([&] {
        const std::vector<MapRecord>& maps = SourceOf(handle).tables.maps.records;
        // Records not in use are skipped, so the count can be below the highest map number: with
        // the second of three records free it is 2, while the last map is still number 3.
        return std::count_if(maps.begin(), maps.end(), [](const MapRecord& map) { return map.InUse(); });
    });
}

char16_t* GetMapNameEx(MapSourceHandle handle, uint16_t map) {
    return Name<char16_t>(handle, map);
}
char* GetMapName(MapSourceHandle handle, uint16_t map) {
    return Name<char>(handle, map);
}

uint16_t GetMapNumberEx(MapSourceHandle handle, const char16_t* name) {
    return Answer([&] { return NumberOf(SourceOf(handle), Narrow(name)); });
}
uint16_t GetMapNumber(MapSourceHandle handle, const char* name) {
    return Answer([&] { return NumberOf(SourceOf(handle), Narrow(name)); });
}

uint16_t CreateMapEx(MapSourceHandle handle, const char16_t* name) {
    return Create(handle, name);
}
uint16_t CreateMap(MapSourceHandle handle, const char* name) {
    return Create(handle, name);
}

uint16_t InsertMapEx(MapSourceHandle handle, const char16_t* name, const char16_t* reference) {
    return Insert(handle, name, reference);
}
uint16_t InsertMap(MapSourceHandle handle, const char* name, const char* reference) {
    return Insert(handle, name, reference);
}

uint16_t RenameMapEx(MapSourceHandle handle, uint16_t map, const char16_t* name) {
    return Rename(handle, map, name);
}
uint16_t RenameMap(MapSourceHandle handle, uint16_t map, const char* name) {
    return Rename(handle, map, name);
}

uint16_t CopyMapEx(MapSourceHandle source, uint16_t map, MapSourceHandle target, const char16_t* name) {
    return Copy(source, map, target, name);
}
uint16_t CopyMap(MapSourceHandle source, uint16_t map, MapSourceHandle target, const char* name) {
    return Copy(source, map, target, name);
}

uint16_t DeleteMap(MapSourceHandle handle, uint16_t map) {
    return Answer([&] {
        RemoveMap(OpenSourceOf(handle), map);
        return 1;
    });
}

uint16_t GetLastMapUsed(MapSourceHandle handle) {
    return Answer([&] { return SourceOf(handle).lastMapUsed; });
}

uint16_t SetLastMapUsed(MapSourceHandle handle, uint16_t map) {
    return Answer([&] {
        MapSource& source = SourceOf(handle);
        // Called for its check alone, so that a number without a map is refused before it is
        // stored.
        MapOf(source, map);
        source.lastMapUsed = map;
        source.changed = true;
        return 1;
    });
}

uint32_t GetMapTimeStamp(MapSourceHandle handle, uint16_t map) {
    return Answer<uint32_t>([&] { return MapOf(SourceOf(handle), map).savedAt; });
}

uint16_t IsMapValid(MapSourceHandle handle, uint16_t number) {
    return Answer([&] {
        const MapRecord* map = SourceOf(handle).FindMap(number);
        // The result is dropped; what counts is that a refusal on the way to the map behind the
        // reference leaves before the 1 is answered.
        if (map && map->IsExternal()) MapToRead(handle, number);
        return 1;
    });
}

uint16_t IsQMSInternational(MapSourceHandle) {
    return 0;
}

uint16_t GetMapRuntime(MapSourceHandle handle, uint16_t map) {
    return Answer([&] {
        const Flags<MapFlag> flags = MapOf(SourceOf(handle), map).flags;
        // Runtime1 goes first should both flags be set; neither gives 0.
        return flags.Has(MapFlag::Runtime1) ? 1 : flags.Has(MapFlag::Runtime2) ? 2 : 0;
    });
}

uint16_t SetMapRuntime(MapSourceHandle handle, uint16_t number, uint16_t runtime) {
    return Answer([&] {
        MapSource& source = SourceOf(handle);
        MapRecord& map = MapOf(source, number);
        // Both flags are set anew, so at most one stays on. A runtime of 2 clears the first and
        // sets the second; a number other than 1 and 2, such as 0, clears both.
        map.flags.Set(MapFlag::Runtime1, runtime == 1);
        map.flags.Set(MapFlag::Runtime2, runtime == 2);
        source.Touch(map);
        return 1;
    });
}

uint16_t IsQRMMap(MapSourceHandle handle, uint16_t map) {
    return GetMapRuntime(handle, map) != 0;
}

uint16_t IsMapExternal(MapSourceHandle handle, uint16_t map) {
    return Answer([&] {
        const uint8_t external = static_cast<uint8_t>(MapFlag::External);
        // Yields the flag's bit itself rather than a 1, so the answer is one to test against 0.
        return MapOf(SourceOf(handle), map).flags.bits & external;
    });
}

char16_t* GetReferenceFileEx(MapSourceHandle handle, uint16_t map) {
    return Reference<char16_t>(handle, map);
}
char* GetReferenceFile(MapSourceHandle handle, uint16_t map) {
    return Reference<char>(handle, map);
}

uint16_t SetReferenceFileEx(MapSourceHandle handle, uint16_t map, const char16_t* path) {
    return SetReference(handle, map, path);
}
uint16_t SetReferenceFile(MapSourceHandle handle, uint16_t map, const char* path) {
    return SetReference(handle, map, path);
}

uint16_t RefreshReferenceFileEx(MapSourceHandle handle, const char16_t* path) {
    return Refresh(handle, path);
}
uint16_t RefreshReferenceFile(MapSourceHandle handle, const char* path) {
    return Refresh(handle, path);
}

}  // extern "C"
