// What a map audits besides its run.

#include "design/sourcestore/contents.h"
#include "design/sourcestore/entry.h"
#include "design/sourcestore/open_sources.h"

using namespace weft;
using namespace weft::sourcestore;

namespace weft::sourcestore {

// Takes the audit at a 0-based position out of the map and gives back what it held: the text of
// its type, its slot in the audit table and its place in the map's list. The position is not
// checked here, so callers must have done that.
void RemoveAudit(MapSource& source, MapRecord& map, size_t position) {
    const uint16_t audit = map.audits[position];
    source.Texts(Pool::TypeNames).Release(source.tables.audits[audit].type);
    source.tables.audits.Free(audit);
    map.audits.erase(map.audits.begin() + static_cast<ptrdiff_t>(position));
    if (!map.audits.empty()) return;
    // auditList holds the index of the list plus one, so that 0 can mean "no list". Create takes a
    // list with a map's first audit, and it goes back with the last one.
    source.tables.auditLists.Free(static_cast<uint16_t>(map.auditList - 1));
    map.auditList = 0;
}

}  // namespace weft::sourcestore

namespace {

// AuditEntry::details packs two numbers: the item data in bits 0 to 3 and the detail in bits 4 to
// 6. Item data 1 with detail 2 is stored as 0x21. When bit 7 is set, Read ignores bits 4 to 6 and
// reports detail 1.
constexpr unsigned kItemDataBits = 0x0F, kDetailShift = 4, kDetailBits = 0x07, kOldDetailBit = 0x80;

// Callers count audits from 1, the vector from 0. The result refers into the audit table, not to a
// copy, so Set changes the stored entry through it.
AuditEntry& AuditOf(MapSource& source, const MapRecord& map, uint16_t number) {
    if (number == 0 || number > map.audits.size()) throw Refused();
    return source.tables.audits[map.audits[number - size_t{1}]];
}

/// False when the record names no type; its numbers count nevertheless.
template <class Char>
bool Fill(MapSource& source, AuditEntry& audit, const Audit<Char>& from) {
    // The new type is added before the old one is released. If adding it throws, the audit still
    // has its old type and numbers.
    NewTexts texts(source);
    const uint16_t type = texts.Add(Pool::TypeNames, Narrow(from.lpszType));
    texts.Keep();
    source.Texts(Pool::TypeNames).Release(std::exchange(audit.type, type));
    audit.forEach = static_cast<uint8_t>(from.wForEach);
    audit.details = static_cast<uint8_t>(from.wItemData | from.wDetail << kDetailShift);
    return from.lpszType != nullptr;
}

// Answers the 1-based number of the new audit, which is the new count, or 0 when refused. The
// entry is filled on the side first and enters the table once both the list and the slot are
// taken.
template <class Char>
uint16_t Create(MapSourceHandle handle, uint16_t number, const Audit<Char>* from) {
    return Answer([&] {
        MapSource& source = SourceOf(handle);
        MapRecord& map = MapToChange(source, number);
        if (!from) throw Refused();
        AuditEntry audit;
        Fill(source, audit, *from);
        Tables& tables = source.tables;
        bool hasNewList = false;
        try {
            if (map.auditList == 0) {
                map.auditList = static_cast<uint8_t>(tables.auditLists.Take(Tables::kMaxAuditLists) + 1);
                hasNewList = true;
            }
            map.audits.push_back(tables.audits.Take(Tables::kMaxAudits));
        } catch (...) {
            // Undoes the steps above: a list taken in this call goes back and auditList returns to
            // 0, while a list the map already had stays.
            if (hasNewList) tables.auditLists.Free(static_cast<uint16_t>(std::exchange(map.auditList, 0) - 1));
            source.Texts(Pool::TypeNames).Release(audit.type);
            throw;
        }
        tables.audits[map.audits.back()] = audit;
        source.Touch(map);
        return map.audits.size();
    });
}

// The answer is 0 for a refusal and also for a record without a type, although in that case the
// new numbers are stored and the map is touched.
template <class Char>
uint16_t Set(MapSourceHandle handle, uint16_t number, uint16_t place, const Audit<Char>* from) {
    return Answer([&] {
        MapSource& source = SourceOf(handle);
        MapRecord& map = MapToChange(source, number);
        AuditEntry& audit = AuditOf(source, map, place);
        if (!from) throw Refused();
        const bool hasType = Fill(source, audit, *from);
        source.Touch(map);
        return hasType;
    });
}

/// All but the text, which is the result.
template <class Char>
std::string_view Read(MapSourceHandle handle, uint16_t number, uint16_t place, Audit<Char>& to) {
    const FoundMap found = MapToRead(handle, number);
    const AuditEntry& audit = AuditOf(found.source, found.map, place);
    to.wForEach = audit.forEach;
    to.wItemData = audit.details & kItemDataBits;
    to.wDetail = audit.details & kOldDetailBit ? 1 : audit.details >> kDetailShift & kDetailBits;
    return found.source.Texts(Pool::TypeNames).Text(audit.type);
}

}  // namespace

extern "C" {

uint16_t GetAuditCount(MapSourceHandle handle, uint16_t map) {
    return Answer([&] { return MapToRead(handle, map).map.audits.size(); });
}

// The record is built locally and copied out last, so a refusal leaves the caller's record as it
// was. An audit without a type gives a null text; otherwise the caller frees it.
uint16_t GetAuditEx(MapSourceHandle handle, uint16_t map, uint16_t audit, SourceAuditEx* to) {
    return Answer([&] {
        if (!to) throw Refused();
        SourceAuditEx record = {};
        const std::string_view type = Read(handle, map, audit, record);
        if (!type.empty()) record.lpszType = NewText(ToUtf16(type));
        *to = record;
        return 1;
    });
}

// Read leaves lpszType alone, so it is still the caller's own buffer here. With a null buffer the
// caller gets just the numbers.
uint16_t GetAudit(MapSourceHandle handle, uint16_t map, uint16_t audit, SourceAudit* to) {
    return Answer([&] {
        if (!to) throw Refused();
        const std::string type = FromUtf8<char>(Read(handle, map, audit, *to));
        if (to->lpszType) FillText(to->lpszType, type);
        return 1;
    });
}

uint16_t CreateAuditEx(MapSourceHandle handle, uint16_t map, const SourceAuditEx* from) {
    return Create(handle, map, from);
}
uint16_t CreateAudit(MapSourceHandle handle, uint16_t map, const SourceAudit* from) {
    return Create(handle, map, from);
}
uint16_t SetAuditEx(MapSourceHandle handle, uint16_t map, uint16_t audit, const SourceAuditEx* from) {
    return Set(handle, map, audit, from);
}
uint16_t SetAudit(MapSourceHandle handle, uint16_t map, uint16_t audit, const SourceAudit* from) {
    return Set(handle, map, audit, from);
}

uint16_t DeleteAudit(MapSourceHandle handle, uint16_t number, uint16_t audit) {
    return Answer([&] {
        MapSource& source = SourceOf(handle);
        MapRecord& map = MapToChange(source, number);
        // Called for its check alone. Without it, audit 0 would wrap to a huge position in the
        // next line.
        AuditOf(source, map, audit);
        RemoveAudit(source, map, audit - size_t{1});
        source.Touch(map);
        return 1;
    });
}

}  // extern "C"
