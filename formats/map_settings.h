// The settings that a compiled map carries behind its header: how it runs unless its caller says otherwise.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "formats/calls/exec_options.h"
#include "formats/record_fields.h"

namespace weft {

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

        auto exactSizeErrors = static_cast<uint16_t>(o.dwDataLog >> 16 & 1);
        auto dataLog = static_cast<uint8_t>(o.dwDataLog);
        field(50, exactSizeErrors);
        field(61, dataLog);
        if constexpr (!writes) o.dwDataLog = uint32_t{exactSizeErrors & 1u} << 16 | dataLog;

        std::array<uint8_t, 4> bits{};
        if constexpr (writes) {
            for (const Switch& s : kSwitches) {
                if (o.*s.option != 0) bits[s.byte] |= s.bit;
            }
            if (o.nWorkFileType == 1) bits[3] |= kUniqueWorkFiles;
        }
        for (size_t i = 0; i < bits.size(); ++i) field(56 + i, bits[i]);
        if constexpr (!writes) {
            for (const Switch& s : kSwitches) o.*s.option = (bits[s.byte] & s.bit) != 0;
            o.bUniqueWorkFilePrefix = (bits[3] & kUniqueWorkFiles) != 0;
        }
    }

  private:
    struct Switch {
        uint8_t byte;  ///< of the four from offset 56 on
        uint8_t bit;
        int32_t EXEOPTS::*option;
    };
    static constexpr uint8_t kUniqueWorkFiles = 0x10;  ///< in the last of the four
    static constexpr Switch kSwitches[] = {
        {0, 0x01, &EXEOPTS::bAuditOn},
        {0, 0x02, &EXEOPTS::bUniqueLog},
        {0, 0x08, &EXEOPTS::bAppendLog},
        {0, 0x20, &EXEOPTS::bUseQMCforAudit},
        {0, 0x40, &EXEOPTS::bTraceOn},
        {0, 0x80, &EXEOPTS::bUseQMCforTrace},
        {1, 0x01, &EXEOPTS::bDefaultAuditFileName},
        {1, 0x02, &EXEOPTS::bTraceMemory},
        {1, 0x04, &EXEOPTS::bTraceIn},
        {1, 0x08, &EXEOPTS::bTraceOut},
        {1, 0x10, &EXEOPTS::bCardSummary},
        {1, 0x20, &EXEOPTS::bStopOnFirstError},
        {2, 0x02, &EXEOPTS::bOmitPresentation},
        {2, 0x04, &EXEOPTS::bOmitSize},
        {2, 0x08, &EXEOPTS::bDeleteWorkFiles},
        {2, 0x10, &EXEOPTS::bUseQMCforWork},
        {2, 0x20, &EXEOPTS::bBurstRestart},
        {2, 0x40, &EXEOPTS::bMemoryLog},
        {2, 0x80, &EXEOPTS::bMemoryActionSized},
        {3, 0x01, &EXEOPTS::bMapRetry},
        {3, 0x02, &EXEOPTS::bCustomValidation},
        {3, 0x04, &EXEOPTS::bCenturySwitch},
        {3, 0x08, &EXEOPTS::bEveryMapWarning},
        {3, 0x20, &EXEOPTS::bDefaultTraceFileName},
    };
};

}  // namespace weft
