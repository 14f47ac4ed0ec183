// The execution options of maps.

#include "design/sourcestore/contents.h"
#include "design/sourcestore/entry.h"
#include "design/sourcestore/open_sources.h"
#include "formats/option_switches.h"

using namespace weft;
using namespace weft::sourcestore;

namespace {

// ---- Which field of the callers' record is where in the file's

constexpr uint16_t EXEOPTS::*kWords[] = {&EXEOPTS::wDateResolution, &EXEOPTS::wTraceICardNo,   &EXEOPTS::wTraceOCardNo,
                                         &EXEOPTS::wRetryCount,     &EXEOPTS::wRetryInterval,  &EXEOPTS::wPageSizeInK,
                                         &EXEOPTS::wPageCount,      &EXEOPTS::wBurstErrorLimit};

// The order is that of OptionsRecord::folders: 0 for audits, 1 for traces, 2 for work files.
// CheckAuditFolders counts on audits being first.
constexpr char (EXEOPTS::*kFolders[])[EXEOPTS_TEXT_SIZE] = {&EXEOPTS::szAuditDir, &EXEOPTS::szTraceDir,
                                                            &EXEOPTS::szWorkDir};

template <class Options, class Record, class Link>
void LinkNumbers(Options& options, Record& record, Link&& link) {
    // One list serves both directions, so a number added here is both read and written. The link
    // receives the callers' field first and the file's second; Unpack assigns the second to the
    // first, Pack the first to the second. The words pair up by position, so the order of kWords
    // is part of the file format.
    link(options.dwTraceFlags, record.traceFlags);
    link(options.dwTraceInStart, record.traceInStart);
    link(options.dwTraceInEnd, record.traceInEnd);
    link(options.dwFailFlags, record.failFlags);
    link(options.nWorkFileType, record.workFileType);
    link(options.dwAuditLog, record.auditLog);
    link(options.dwMSAudit, record.mapAudit);
    link(options.dwCSAudit, record.cardAudit);
    link(options.dwBurstAudit, record.burstAudit);
    link(options.nRestrictions, record.restrictions);
    link(options.byCPSubstitute, record.substitute);
    for (size_t i = 0; i < std::size(kWords); ++i) link(options.*kWords[i], record.words[i]);
}

/// Of maps that have no settings. Those that the designer makes begin with `CDGExecOptions::OfNewMaps`, without retries
/// and with no audit of bursts.
EXEOPTS Defaults() {
    EXEOPTS options = {};
    // The same trace bits go into the lower and the upper 16 bits.
    options.dwTraceFlags = TRACE_ALL | TRACE_ALL << 16;
    options.dwAuditLog = options.dwBurstAudit = AUDIT_ALWAYS;
    for (auto option : {&EXEOPTS::bUseQMCforAudit, &EXEOPTS::bUseQMCforTrace, &EXEOPTS::bDefaultAuditFileName,
                        &EXEOPTS::bDeleteWorkFiles, &EXEOPTS::bUseQMCforWork, &EXEOPTS::bMemoryActionSized,
                        &EXEOPTS::bEveryMapWarning, &EXEOPTS::bDefaultTraceFileName}) {
        options.*option = 1;
    }
    options.wDateResolution = 1950;
    options.wRetryCount = 10;
    options.wRetryInterval = 5;
    options.wPageSizeInK = 64;
    options.wPageCount = 8;
    options.wBurstErrorLimit = 0x7FFF;
    return options;
}

EXEOPTS Unpack(const MapSource& source, const OptionsRecord& record) {
    EXEOPTS options = {};
    LinkNumbers(options, record, [](auto& to, auto from) { to = from; });
    // A type that is neither of these two, as a file may hold, is given to callers as 0.
    if (options.nWorkFileType != WORK_FILES_UNIQUE && options.nWorkFileType != WORK_IN_MEMORY)
        options.nWorkFileType = 0;
    UnpackSwitches(record.switches, options);
    // One value for callers, two fields in the file: the log itself and, in bit 0 of dataLogSizes,
    // whether sizes are exact. Pack splits it again.
    options.dwDataLog = record.dataLog + ((record.dataLogSizes & 1) != 0 ? uint32_t{DATA_AUDIT_EXACT_SIZES} : 0);
    for (size_t i = 0; i < std::size(kFolders); ++i) {
        // A text of the file may be longer than any that was taken in.
        const std::string_view folder = UpToZero(source.Texts(Pool::Texts).Text(record.folders[i]));
        CopyText(options.*kFolders[i], EXEOPTS_TEXT_SIZE, folder);
    }
    return options;
}

void Pack(const EXEOPTS& options, OptionsRecord& record) {
    // The cast cuts each value to the width of the file's field, so higher bits of a wider number
    // are dropped.
    LinkNumbers(options, record, [](auto from, auto& to) { to = static_cast<std::decay_t<decltype(to)>>(from); });
    record.switches = PackSwitches(options);
    // PackSwitches replaces the whole array, so the mark has to be set afterwards; without it the
    // record would count as free.
    record.switches[1] |= OptionsRecord::kInUse;
    record.dataLog = static_cast<uint8_t>(options.dwDataLog);
    record.dataLogSizes = (options.dwDataLog & DATA_AUDIT_EXACT_SIZES) != 0;
}

OptionsRecord* FindOptions(MapSource& source, const MapRecord& map) {
    // The number counts from 1, with 0 for none: 3 leads to index 2. A number past the end of the
    // table is treated like none.
    if (map.options == 0 || map.options > source.tables.options.Size()) return nullptr;
    return &source.tables.options[map.options - size_t{1}];
}

}  // namespace

namespace weft::sourcestore {

void FreeOptions(MapSource& source, MapRecord& map) {
    const OptionsRecord* options = FindOptions(source, map);
    // A record that is not in use is left alone, so its folders are not released and its number is
    // not freed a second time.
    if (!options || !options->InUse()) return;
    for (uint16_t folder : options->folders) source.Texts(Pool::Texts).Release(folder);
    source.tables.options.Free(static_cast<uint16_t>(map.options - 1));
    map.options = 0;
}

}  // namespace weft::sourcestore

extern "C" {

uint16_t GetExecOptions(MapSourceHandle handle, uint16_t map, EXEOPTS* options) {
    return Answer([&] {
        if (!options) throw Refused();
        const FoundMap found = MapToRead(handle, map);
        // An external map's options belong to the source that it leads to, and the folder ids have
        // a meaning only in that source's pool. Hence found.source goes along, not the source of
        // the handle.
        const OptionsRecord* record = FindOptions(found.source, found.map);
        *options = record ? Unpack(found.source, *record) : Defaults();
        return 1;
    });
}

uint16_t SetExecOptions(MapSourceHandle handle, uint16_t number, const EXEOPTS* options) {
    return Answer([&] {
        MapSource& source = SourceOf(handle);
        MapRecord& map = MapToChange(source, number);
        if (!options) throw Refused();
        // The three folder texts are added before the map or its record is touched, so a failure
        // while adding leaves the old options in place. Keep follows once there is a record to
        // hold the ids.
        NewTexts texts(source);
        std::array<uint16_t, std::size(kFolders)> folders;
        for (size_t i = 0; i < folders.size(); ++i) {
            // One character less than the field, so that a folder fits with its closing zero when
            // it is read back.
            folders[i] = texts.Add(Pool::Texts, TextView(options->*kFolders[i], EXEOPTS_TEXT_SIZE - 1));
        }
        if (!FindOptions(source, map)) {
            map.options = static_cast<uint16_t>(source.tables.options.Take(Tables::kMaxOptions) + 1);
        }
        texts.Keep();
        // Looked up again, because the map may have received its record just now.
        OptionsRecord& record = *FindOptions(source, map);
        for (size_t i = 0; i < folders.size(); ++i) {
            // The exchange puts the new id in place before the old text is released, so the record
            // does not name a text that was given up.
            source.Texts(Pool::Texts).Release(std::exchange(record.folders[i], folders[i]));
        }
        Pack(*options, record);
        source.Touch(map);
        return 1;
    });
}

}  // extern "C"
