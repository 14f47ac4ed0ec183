/*
 * Gathers what a parse finds wrong and turns it into one result code with its texts. Add keeps the
 * reports and the state from which Code picks the result: an error outranks passed-over errors,
 * and these outrank warnings. Answer hands the code, its text and the joined reports to the
 * engine, while TellTo passes the faults noted with a position to a service.
 */
#include "xml/parse/reports.h"

#include "host/blocks.h"
#include "host/texts.h"

namespace weft::xml {
namespace {

/// A damaged card can have an error in each of its elements.
constexpr size_t kMostReports = 1000;

}  // namespace

void Reports::Add(int16_t code, std::string text, bool isPassedOver) {
    // This comes before the limit is checked, so a dropped report still counts towards the result.
    // Of several errors, worst_ keeps the latest.
    if (code > 0) {
        hasWarnings_ = true;
    } else if (isPassedOver) {
        hasRestarted_ = true;
    } else {
        worst_ = code;
    }
    if (reports_.size() < kMostReports) {
        reports_.push_back({code, std::move(text)});
    } else {
        ++dropped_;
    }
}

int16_t Reports::Code() const {
    if (worst_ < 0) return worst_;
    if (hasRestarted_) return kRestarted;
    return hasWarnings_ ? kValidWithWarnings : kValid;
}

const char* Reports::TextOf(int16_t code) const {
    constexpr int kCodes = std::size(decltype(ResultTexts::byCode){});
    // Passed-over errors share the text of -1, at index 0; -15 is at index 14. Warnings get the
    // text of valid data.
    if (code == kRestarted) return texts_.byCode[0];
    return code < 0 && code >= -kCodes ? texts_.byCode[-code - 1] : "XMLParser: XML data is valid.";
}

std::string Reports::Text() const {
    std::string all;
    for (const Report& report : reports_) {
        const bool isError = report.code <= 0;
        const char* what = !isError ? texts_.warning : texts_.error ? texts_.error : TextOf(report.code);
        all += FormatTemplate("%s (%d), \"%s\"\n%s\n\n", isError ? "Error" : "Warning", report.code, what, report.text);
    }
    if (dropped_ != 0) all += FormatTemplate("%d more\n", dropped_);
    return all;
}

void Reports::TellTo(ServiceTable& services) const {
    for (const Told& told : told_) services.tellFault(&services, told.position, told.text.c_str());
    if (!told_.empty()) return;
    constexpr const char* kWayOut = ", but the schema allows it: if that is newer, build the map again";
    for (const Told& told : toldOfTypes_)
        services.tellFault(&services, told.position, (told.text + (hasSchema_ && told.isLack ? kWayOut : "")).c_str());
}

void Reports::Answer(EXITPARAM& parameters) const {
    parameters.nReturn = Code();
    CopyText(parameters.szErrMsg, sizeof parameters.szErrMsg, TextOf(Code()));
    HandBack(parameters, Text());
}

void HandBack(EXITPARAM& parameters, std::string_view text) {
    // Cleared first, so that an empty text or a failed allocation leaves null and a length of 0.
    parameters.lpDataFromApp = nullptr;
    parameters.dwFromLen = 0;
    if (text.empty()) return;
    char* block = static_cast<char*>(BlockAlloc(text.size() + 1));
    if (!block) return;
    text.copy(block, text.size());
    parameters.lpDataFromApp = block;
    parameters.dwFromLen = static_cast<uint32_t>(text.size());
}

}  // namespace weft::xml
