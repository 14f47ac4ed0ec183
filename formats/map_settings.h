// The settings that a compiled map carries behind its header: how it runs unless its caller says otherwise.

#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "formats/calls/exec_options.h"
#include "formats/option_switches.h"
#include "formats/record_fields.h"

namespace weft {

// Describes the 64 bytes of a map's settings once, for reading and for writing. Fields hands each
// stored value with its offset to `field`, and a const Self marks writing. Values that the record
// keeps in another shape than EXEOPTS go through local copies, which are carried back into the
// options only when Self is not const.
struct MapSettings {
    static constexpr size_t kSize = 64;

    EXEOPTS options{};        ///< without its texts, which are entries of Pool::Texts:
    uint16_t auditPath = 0;   ///< szAuditDir
    uint16_t tracePath = 0;   ///< szTraceDir
    uint16_t workFolder = 0;  ///< szWorkDir

    template <class Self, class Io>
    static void Fields(Self& settings, Io&& field) {
        constexpr bool writes = std::is_const_v<Self>;
        auto& o = settings.options;
        // Keeps one byte of a wider option. Reading replaces the whole option, so its upper bits
        // become 0; writing drops them. The assignment must stay under `if constexpr`, since the
        // option is const when writing.
        const auto lowByte = [&field](size_t at, auto& value) {
            auto byte = static_cast<uint8_t>(value);
            field(at, byte);
            if constexpr (!writes) value = byte;
        };

        field(0, o.dwTraceFlags);
        field(4, o.dwTraceInStart);
        field(8, o.dwTraceInEnd);
        field(12, o.dwFailFlags);
        field(16, o.nWorkFileType);
        field(28, o.wDateResolution);
        field(30, o.wTraceICardNo);
        field(32, o.wTraceOCardNo);
        field(34, o.wRetryCount);
        field(36, o.wRetryInterval);
        field(38, o.wPageSizeInK);
        field(40, o.wPageCount);
        field(44, settings.auditPath);
        field(46, settings.tracePath);
        field(48, settings.workFolder);
        lowByte(53, o.byCPSubstitute);
        lowByte(54, o.dwAuditLog);
        lowByte(55, o.dwBurstAudit);
        lowByte(60, o.nRestrictions);
        lowByte(62, o.dwMSAudit);
        lowByte(63, o.dwCSAudit);

        // Two parts of dwDataLog are stored apart, bit 16 as a word and the low byte by itself:
        // 0x10003 gives 1 and 3, and reading joins them again. Its other bits are not kept.
        auto exactSizeErrors = static_cast<uint16_t>(o.dwDataLog >> 16 & 1);
        auto dataLog = static_cast<uint8_t>(o.dwDataLog);
        field(50, exactSizeErrors);
        field(61, dataLog);
        if constexpr (!writes) o.dwDataLog = uint32_t{exactSizeErrors & 1u} << 16 | dataLog;

        // Here the kind of work files tells whether their names are unique.
        SwitchBytes switches{};
        if constexpr (writes) {
            // A copy, because the options are const here and one switch must follow nWorkFileType.
            EXEOPTS stored = o;
            stored.bUniqueWorkFilePrefix = o.nWorkFileType == WORK_FILES_UNIQUE;
            switches = PackSwitches(stored);
        }
        for (size_t i = 0; i < switches.size(); ++i) field(56 + i, switches[i]);
        // Only now has the loop above filled the bytes.
        if constexpr (!writes) UnpackSwitches(switches, o);
    }
};

}  // namespace weft
