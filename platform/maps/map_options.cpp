// The properties of a map: most of them are the execution options that its next run uses.

#include "platform/base/entry.h"
#include "platform/maps.h"
#include "platform/maps/mapped_values.h"

using namespace weft::platform;

void CQpiMap::BindOptions() {
    NewPropertySet(QPI_MAP_MAP_NAME, std::size(kQpiMapTypes), kQpiMapTypes);
    NewPropertyNameLookup(kQpiMapNames, std::size(kQpiMapNames));

    constexpr int OTHER_WORDS = 0;
    const auto bind = [this](int id, auto& field) {
        if (id == OTHER_WORDS) return;
        if constexpr (std::is_array_v<std::remove_reference_t<decltype(field)>>) {
            Property(id).AttachExternalText(field, sizeof field);
        } else {
            Property(id).AttachExternalInteger(field);
        }
    };
#define OPTION_SWITCH(field, byte, bit, property) bind(property, options_.field);
#define OPTION_NUMBER(field, property) bind(property, options_.field);
#define OPTION_TEXT(field, property) bind(property, options_.field);
#include "formats/exec_options.def"
}

// ------------------------------------------------------------------------ Options that a property tells in other words

namespace {

using Number = MappedNumber<EXEOPTS>;
using Value = std::optional<int>;

/// 16 bits of a field that hold a number from `from` to `to`.
template <auto kField, int kShift>
Value ReadHalf(const EXEOPTS& options, int from, int to) {
    const int value = options.*kField >> kShift & 0xFFFF;
    return value >= from && value <= to ? Value(value) : std::nullopt;
}
template <auto kField, int kShift>
bool WriteHalf(EXEOPTS& options, int value, int from, int to) {
    if (value < from || value > to) return false;
    options.*kField = (options.*kField & ~(0xFFFFu << kShift)) | static_cast<uint32_t>(value) << kShift;
    return true;
}

/// A trace that is off, or on with a level; switching it off keeps the level.
template <auto kSwitch, int kShift, int kLevels>
constexpr Number TraceLevel(int id) {
    return {id,
            [](EXEOPTS& options) {
                return options.*kSwitch ? ReadHalf<&EXEOPTS::dwTraceFlags, kShift>(options, 1, kLevels) : Value(0);
            },
            [](EXEOPTS& options, int value) {
                if (value && !WriteHalf<&EXEOPTS::dwTraceFlags, kShift>(options, value, 1, kLevels)) return false;
                options.*kSwitch = value != 0;
                return true;
            }};
}

/// Errors that count (the option is 0), that are ignored (1) or more (2): the property has 1, 0 and 2.
template <auto kField>
constexpr Number Tolerance(int id) {
    return {id, [](EXEOPTS& options) { return Value(options.*kField == 0   ? 1
                                                    : options.*kField == 1 ? 0
                                                                           : 2); },
            [](EXEOPTS& options, int value) {
                if (value < 0 || value > 2) return false;
                options.*kField = value == 2 ? 2 : 1 - value;
                return true;
            }};
}

/// Whether a kind of warning is ignored, told or fails the map. Other values are taken for no change.
template <int kKind>
constexpr Number Warning(int id) {
    enum { kIgnore = 0, kWarn = 16, kFail = 32 };
    constexpr uint32_t kFails = 1u << kKind, kIgnored = 0x10000u << kKind;
    return {id,
            [](EXEOPTS& options) {
                return Value(options.dwFailFlags & kFails ? kFail : options.dwFailFlags & kIgnored ? kIgnore : kWarn);
            },
            [](EXEOPTS& options, int value) {
                if (value != kIgnore && value != kWarn && value != kFail) return true;
                options.dwFailFlags &= ~(kFails | kIgnored);
                if (value != kWarn) options.dwFailFlags |= value == kFail ? kFails : kIgnored;
                return true;
            }};
}

constexpr Number kNumbers[] = {
    {QPI_MAP_AUDIT_BURST_DATA, [](EXEOPTS& options) { return ReadHalf<&EXEOPTS::dwDataLog, 0>(options, 0, 3); },
     [](EXEOPTS& options, int value) { return WriteHalf<&EXEOPTS::dwDataLog, 0>(options, value, 0, 3); }},
    Bit<&EXEOPTS::dwDataLog, DATA_AUDIT_EXACT_SIZES, 1>(QPI_MAP_AUDIT_BURST_DATA_SIZE_VALIDATION),
    // 2 a unique name, which stays in force; 1 the default name; 0 a name of its own.
    {QPI_MAP_AUDIT_FILENAME,
     [](EXEOPTS& options) { return Value(options.bUniqueLog ? 2 : options.bDefaultAuditFileName != 0); },
     [](EXEOPTS& options, int value) {
         if (value < 0 || value > 2) return false;
         (value == 2 ? options.bUniqueLog : options.bDefaultAuditFileName) = value != 0;
         return true;
     }},
    Switch<&EXEOPTS::bAppendLog, 2, 0>(QPI_MAP_AUDIT_FILENAME_ACTION),
    TraceLevel<&EXEOPTS::bTraceIn, 0, 3>(QPI_MAP_TRACE_INPUT_CONTENT),
    TraceLevel<&EXEOPTS::bTraceOut, 16, 2>(QPI_MAP_TRACE_RULES_CONTENT),
    {QPI_MAP_WORKSPACE_LOCATION,
     [](EXEOPTS& options) {
         const bool isKnown = options.nWorkFileType >= WORK_FILES_OF_MAP && options.nWorkFileType <= WORK_IN_MEMORY;
         return isKnown ? Value(options.nWorkFileType == WORK_IN_MEMORY) : std::nullopt;
     },
     [](EXEOPTS& options, int value) {
         if (value != 0 && value != 1) return false;
         const int onDisk = options.bUniqueWorkFilePrefix ? WORK_FILES_UNIQUE : WORK_FILES_OF_MAP;
         options.nWorkFileType = value ? static_cast<int>(WORK_IN_MEMORY) : onDisk;
         return true;
     }},
    // The flag remembers the kind of work files while the work space is in memory.
    {QPI_MAP_WORKSPACE_FILE_PREFIX,
     [](EXEOPTS& options) {
         if (options.nWorkFileType == WORK_FILES_OF_MAP || options.nWorkFileType == WORK_FILES_UNIQUE)
             options.bUniqueWorkFilePrefix = options.nWorkFileType;
         return Value(options.bUniqueWorkFilePrefix != 0);
     },
     [](EXEOPTS& options, int value) {
         if (value != 0 && value != 1) return false;
         options.bUniqueWorkFilePrefix = value;
         if (options.nWorkFileType == WORK_FILES_OF_MAP || options.nWorkFileType == WORK_FILES_UNIQUE)
             options.nWorkFileType = value;
         return true;
     }},
    Tolerance<&EXEOPTS::nRestrictions>(QPI_MAP_CV_RESTRICTION_ERROR),
    Tolerance<&EXEOPTS::bOmitSize>(QPI_MAP_CV_SIZE_ERROR),
    Tolerance<&EXEOPTS::bOmitPresentation>(QPI_MAP_CV_PRESENTATION_ERROR),
    Warning<0>(QPI_MAP_WARNINGS14),
    Warning<1>(QPI_MAP_WARNINGS18),
    Warning<2>(QPI_MAP_WARNINGS21),
    Warning<3>(QPI_MAP_WARNINGS26),
    Warning<4>(QPI_MAP_WARNINGS27),
    Warning<5>(QPI_MAP_WARNINGS28),
    Warning<6>(QPI_MAP_WARNINGS29),
    Warning<7>(QPI_MAP_WARNINGS34),
};

struct MappedPath {
    int id;
    char (EXEOPTS::*path)[EXEOPTS_TEXT_SIZE];
    PathPart part;
};
constexpr MappedPath kPaths[] = {
    {QPI_MAP_AUDIT_DIRECTORY_CUSTOM_VALUE, &EXEOPTS::szAuditDir, PathPart::Folder},
    {QPI_MAP_AUDIT_FILENAME_CUSTOM_VALUE, &EXEOPTS::szAuditDir, PathPart::File},
    {QPI_MAP_TRACE_DIRECTORY_CUSTOM_VALUE, &EXEOPTS::szTraceDir, PathPart::Folder},
    {QPI_MAP_TRACE_FILENAME_CUSTOM_VALUE, &EXEOPTS::szTraceDir, PathPart::File},
};

}  // namespace

int CQpiMap::IntegerMapper(int id, int write, int value) {
    if (const Number* number = Find(kNumbers, id))
        return number->Exchange(options_, write, value, QPI_INVALID_ARGUMENT, "CQpiMap::IntegerMapper");
    return CQpiObject::IntegerMapper(id, write, value);
}

void CQpiMap::TextMapper(int id, int write, CQpiString<char>& store, const char* text) {
    for (const MappedPath& row : kPaths) {
        if (row.id != id) continue;
        if (write) return SetPathPart(options_.*row.path, row.part, text, "CQpiMap::TextMapper");
        return store.Assign(GetPathPart(options_.*row.path, row.part));
    }
    CQpiObject::TextMapper(id, write, store, text);
}
