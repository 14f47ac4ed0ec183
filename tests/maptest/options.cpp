#include "tests/maptest/options.h"

#include <charconv>
#include <cstring>
#include <type_traits>

namespace weft::maptest {
namespace {

struct OptionField {
    std::string_view name;
    bool (*set)(EXEOPTS& options, std::string_view value);
};

template <class Number>
bool SetField(Number& field, std::string_view value) {
    const char* end = value.data() + value.size();
    return !value.empty() && std::from_chars(value.data(), end, field).ptr == end;
}
template <size_t Size>
bool SetField(char (&field)[Size], std::string_view value) {
    if (value.size() >= Size) return false;
    std::memset(field, 0, Size);
    std::memcpy(field, value.data(), value.size());
    return true;
}

template <auto Member>
constexpr OptionField Field(std::string_view name) {
    return {name, [](EXEOPTS& options, std::string_view value) { return SetField(options.*Member, value); }};
}

constexpr OptionField kFields[] = {
    Field<&EXEOPTS::dwTraceFlags>("dwTraceFlags"),
    Field<&EXEOPTS::dwTraceInStart>("dwTraceInStart"),
    Field<&EXEOPTS::dwTraceInEnd>("dwTraceInEnd"),
    Field<&EXEOPTS::dwFailFlags>("dwFailFlags"),
    Field<&EXEOPTS::nWorkFileType>("nWorkFileType"),
    Field<&EXEOPTS::bAuditOn>("bAuditOn"),
    Field<&EXEOPTS::bUniqueLog>("bUniqueLog"),
    Field<&EXEOPTS::dwDataLog>("dwDataLog"),
    Field<&EXEOPTS::bAppendLog>("bAppendLog"),
    Field<&EXEOPTS::dwAuditLog>("dwAuditLog"),
    Field<&EXEOPTS::dwMSAudit>("dwMSAudit"),
    Field<&EXEOPTS::dwCSAudit>("dwCSAudit"),
    Field<&EXEOPTS::dwBurstAudit>("dwBurstAudit"),
    Field<&EXEOPTS::bUseQMCforAudit>("bUseQMCforAudit"),
    Field<&EXEOPTS::bTraceOn>("bTraceOn"),
    Field<&EXEOPTS::bUseQMCforTrace>("bUseQMCforTrace"),
    Field<&EXEOPTS::bDefaultAuditFileName>("bDefaultAuditFileName"),
    Field<&EXEOPTS::bTraceMemory>("bTraceMemory"),
    Field<&EXEOPTS::bTraceIn>("bTraceIn"),
    Field<&EXEOPTS::bTraceOut>("bTraceOut"),
    Field<&EXEOPTS::bCardSummary>("bCardSummary"),
    Field<&EXEOPTS::bStopOnFirstError>("bStopOnFirstError"),
    Field<&EXEOPTS::nRestrictions>("nRestrictions"),
    Field<&EXEOPTS::bOmitPresentation>("bOmitPresentation"),
    Field<&EXEOPTS::bOmitSize>("bOmitSize"),
    Field<&EXEOPTS::bDeleteWorkFiles>("bDeleteWorkFiles"),
    Field<&EXEOPTS::bUseQMCforWork>("bUseQMCforWork"),
    Field<&EXEOPTS::bBurstRestart>("bBurstRestart"),
    Field<&EXEOPTS::bMemoryLog>("bMemoryLog"),
    Field<&EXEOPTS::bMemoryActionSized>("bMemoryActionSized"),
    Field<&EXEOPTS::bMapRetry>("bMapRetry"),
    Field<&EXEOPTS::bCustomValidation>("bCustomValidation"),
    Field<&EXEOPTS::bCenturySwitch>("bCenturySwitch"),
    Field<&EXEOPTS::bEveryMapWarning>("bEveryMapWarning"),
    Field<&EXEOPTS::bUniqueWorkFilePrefix>("bUniqueWorkFilePrefix"),
    Field<&EXEOPTS::bDefaultTraceFileName>("bDefaultTraceFileName"),
    Field<&EXEOPTS::wDateResolution>("wDateResolution"),
    Field<&EXEOPTS::wTraceICardNo>("wTraceICardNo"),
    Field<&EXEOPTS::wTraceOCardNo>("wTraceOCardNo"),
    Field<&EXEOPTS::wRetryCount>("wRetryCount"),
    Field<&EXEOPTS::wRetryInterval>("wRetryInterval"),
    Field<&EXEOPTS::wPageSizeInK>("wPageSizeInK"),
    Field<&EXEOPTS::wPageCount>("wPageCount"),
    Field<&EXEOPTS::wBurstErrorLimit>("wBurstErrorLimit"),
    Field<&EXEOPTS::szAuditDir>("szAuditDir"),
    Field<&EXEOPTS::szTraceDir>("szTraceDir"),
    Field<&EXEOPTS::szWorkDir>("szWorkDir"),
    Field<&EXEOPTS::szAdptTraceFile>("szAdptTraceFile"),
    Field<&EXEOPTS::wAdptTraceSwitch>("wAdptTraceSwitch"),
    Field<&EXEOPTS::wAdptTraceAction>("wAdptTraceAction"),
    Field<&EXEOPTS::byCPSubstitute>("byCPSubstitute"),
};

}  // namespace

bool SetOption(EXEOPTS& options, std::string_view name, std::string_view value) {
    for (const OptionField& field : kFields)
        if (field.name == name) return field.set(options, value);
    return false;
}

}  // namespace weft::maptest
