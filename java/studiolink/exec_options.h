// Execution options as objects of Java, both of map sources and of compiled maps.
#pragma once

#include "formats/calls/exec_options.h"
#include "java/studiolink/records.h"

namespace weft::studio {

// Ties the fields of EXEOPTS to their kind and place, so that the same code can copy them to a
// Java object and back. The natives of compiled maps and those of map sources both use this table,
// and a change here reaches both. Reading starts from the options already present and lays the
// object's values over them. Writing normally takes the whole table at once; GetExecOptions of the
// map sources goes field by field instead, to skip system texts that are empty. Those texts lie in
// the record itself, so their first character tells whether they are empty.
inline constexpr RecordField kExecOptions[] = {
    NUMBER(EXEOPTS, dwTraceFlags),
    NUMBER(EXEOPTS, dwTraceInStart),
    NUMBER(EXEOPTS, dwTraceInEnd),
    NUMBER(EXEOPTS, dwFailFlags),
    NUMBER(EXEOPTS, nWorkFileType),
    FLAG(EXEOPTS, bAuditOn),
    FLAG(EXEOPTS, bUniqueLog),
    NUMBER(EXEOPTS, dwDataLog),
    FLAG(EXEOPTS, bAppendLog),
    NUMBER(EXEOPTS, dwAuditLog),
    NUMBER(EXEOPTS, dwMSAudit),
    NUMBER(EXEOPTS, dwCSAudit),
    NUMBER(EXEOPTS, dwBurstAudit),
    FLAG(EXEOPTS, bUseQMCforAudit),
    FLAG(EXEOPTS, bTraceOn),
    FLAG(EXEOPTS, bUseQMCforTrace),
    FLAG(EXEOPTS, bDefaultAuditFileName),
    FLAG(EXEOPTS, bTraceMemory),
    FLAG(EXEOPTS, bTraceIn),
    FLAG(EXEOPTS, bTraceOut),
    FLAG(EXEOPTS, bCardSummary),
    FLAG(EXEOPTS, bStopOnFirstError),
    NUMBER(EXEOPTS, nRestrictions),
    FLAG(EXEOPTS, bOmitPresentation),
    FLAG(EXEOPTS, bOmitSize),
    FLAG(EXEOPTS, bDeleteWorkFiles),
    FLAG(EXEOPTS, bUseQMCforWork),
    FLAG(EXEOPTS, bBurstRestart),
    FLAG(EXEOPTS, bMemoryLog),
    FLAG(EXEOPTS, bMemoryActionSized),
    FLAG(EXEOPTS, bMapRetry),
    FLAG(EXEOPTS, bCustomValidation),
    FLAG(EXEOPTS, bCenturySwitch),
    FLAG(EXEOPTS, bEveryMapWarning),
    FLAG(EXEOPTS, bUniqueWorkFilePrefix),
    FLAG(EXEOPTS, bDefaultTraceFileName),
    NUMBER(EXEOPTS, wDateResolution),
    NUMBER(EXEOPTS, wTraceICardNo),
    NUMBER(EXEOPTS, wTraceOCardNo),
    NUMBER(EXEOPTS, wRetryCount),
    NUMBER(EXEOPTS, wRetryInterval),
    NUMBER(EXEOPTS, wPageSizeInK),
    NUMBER(EXEOPTS, wPageCount),
    NUMBER(EXEOPTS, wBurstErrorLimit),
    SYSTEM_TEXT(EXEOPTS, szAuditDir),
    SYSTEM_TEXT(EXEOPTS, szTraceDir),
    SYSTEM_TEXT(EXEOPTS, szWorkDir),
    SYSTEM_TEXT(EXEOPTS, szAdptTraceFile),
    NUMBER(EXEOPTS, wAdptTraceSwitch),
    NUMBER(EXEOPTS, wAdptTraceAction),
    BYTE(EXEOPTS, byCPSubstitute),
};

}  // namespace weft::studio
