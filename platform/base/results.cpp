#include "platform/results.h"

#include <algorithm>

#include "host/immortal.h"
#include "platform/threads.h"

namespace {

constexpr QPI_ERR_MSG kTexts[] = {
#define QPI_RESULT_ROW(constant, code, text) {code, text},
    QPI_RESULTS(QPI_RESULT_ROW)
#undef QPI_RESULT_ROW
};

const char* Find(int code, const QPI_ERR_MSG* table, size_t count) {
    const QPI_ERR_MSG* row = std::find_if(table, table + count, [&](const QPI_ERR_MSG& r) { return r.code == code; });
    return row == table + count ? nullptr : row->text;
}

CQpiException NoError() {
    return CQpiException(QPI_UNKNOWN_ERROR, "");
}

CQpiException& LastError() {
    static weft::Immortal<CQpiTls<CQpiException>> errors(NoError());
    return errors->GetValue();
}

}  // namespace

CQpiException::CQpiException(int code, const char* function) : CQpiException(code, function, nullptr, 0) {}

CQpiException::CQpiException(int code, const char* function, const QPI_ERR_MSG* table, unsigned count)
    : code_(code), text_(_Lookup(code, table, count)), function_(function) {}

const char* CQpiException::_Lookup(int code, const QPI_ERR_MSG* table, unsigned count) {
    if (const char* text = Find(code, kTexts, std::size(kTexts))) return text;
    if (const char* text = table ? Find(code, table, count) : nullptr) return text;
    return kTexts[0].text;
}

void QpiSetLastException(const CQpiException& exception) {
    try {
        LastError() = exception;
    } catch (const CQpiException&) {
        // Without memory for the record the error is not kept.
    }
}

void QpiSetLastException(int code, const char* function, const QPI_ERR_MSG* table, unsigned count) {
    QpiSetLastException(CQpiException(code, function, table, count));
}

const char* qpiErrorGetText(int code) {
    return CQpiException::_Lookup(code);
}

void qpiSetLastError(int code, const char* function, const QPI_ERR_MSG* table, unsigned count) {
    QpiSetLastException(code, function, table, count);
}

void qpiGetLastError(const char** text, const char** function, const int* code) {
    CQpiException last = NoError();
    try {
        std::swap(last, LastError());
    } catch (const CQpiException&) {
    }
    bool isOther = code && *code != last.GetRC();
    if (text) *text = isOther ? qpiErrorGetText(*code) : last.GetText();
    if (function) *function = isOther ? "Not available" : last.GetFunc();
}
