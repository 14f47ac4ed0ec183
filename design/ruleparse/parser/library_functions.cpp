// Functions of outside libraries, which rules call as "library->function(...)".

#include <algorithm>
#include <functional>
#include <map>
#include <string>

#include "design/ruleparse/parser/signatures.h"
#include "formats/opcodes.h"
#include "host/immortal.h"
#include "host/libraries.h"
#include "host/paths.h"
#include "host/process.h"

namespace weft::ruleparse {
namespace {

// What a library exports to describe its functions.
using GetParameterCount = int32_t(const char* function);
using GetInputParameter = int32_t(const char* function, int32_t index);
using GetReturnType = int32_t(const char* function);

struct LibraryCall {
    std::string library, function;
};

// Splits at the first arrow: "tools->Add" gives "tools" and "Add", "a->b->c" gives "a" and "b->c".
// Without an arrow both parts stay empty, and FindLibrary() then refuses the empty library name.
LibraryCall Split(std::u16string_view call) {
    const size_t arrow = call.find(u"->");
    if (arrow == call.npos) return {};
    return {ToUtf8(call.substr(0, arrow)), ToUtf8(call.substr(arrow + 2))};
}

/// Rules come from outside: they name a library of the one folder, never a path.
bool IsPlainName(const std::string& library) {
    // A zero character inside the name would end the path early for functions that take a C
    // string, so it is refused like the separators.
    return !library.empty() && library != "." && library != ".." && library.find_first_of("/\\:") == library.npos &&
           library.find('\0') == library.npos;
}

/// Libraries stay loaded, as runs may use them too. Null when there is none of this name.
const Library* FindLibrary(const std::string& name) {
    // A map keeps its nodes in place, so a pointer handed out stays good when other libraries are
    // added. The entry erased below is one that did not load, and no pointer to it was given out.
    static Immortal<std::map<std::string, Library, std::less<>>> libraries;
    if (!IsPlainName(name)) return nullptr;
    const auto [entry, isNew] = libraries->try_emplace(name);
    // Loading is tried for a new entry only; a name that is found again reuses the library that is
    // loaded already.
    if (isNew) entry->second = Library(JoinPath(FunctionLibraryFolder(), name));
    if (entry->second) return &entry->second;
    libraries->erase(entry);  // it may be installed later
    return nullptr;
}

const char16_t* DescriptionOf(int32_t kind) {
    switch (ValueKind(kind)) {
        case ValueKind::Any:
        case ValueKind::Object:
            return u"object";
        case ValueKind::Condition:
            return u"condition";
        case ValueKind::OptionalCondition:
            return u"[condition to test otherwise]";
        case ValueKind::Date:
            return u"date";
        case ValueKind::Number:
            return u"number";
        case ValueKind::Text:
        case ValueKind::OptionalText:
            return u"text";
        case ValueKind::Time:
            return u"time";
        case ValueKind::Stream:
            return u"bytes";
        default:
            return u"parameter";
    }
}

}  // namespace

// Checks a call against what its library tells. When the library or one of the two describing
// functions is absent there is nothing to check against, so the call passes;
// FillLibrarySignature() answers false in such cases.
bool AcceptsCall(std::u16string_view text, size_t parameters) {
    const LibraryCall call = Split(text);
    const Library* library = FindLibrary(call.library);
    if (!library) return true;
    auto* count = library->Find<GetParameterCount>("GetParameterCount");
    auto* kind = library->Find<GetInputParameter>("GetInputParameter");
    if (!count || !kind) return true;

    const int32_t expected = count(call.function.c_str());
    // A negative count refuses the call whatever was passed, so the cast sees only values that
    // size_t can hold.
    if (expected < 0 || static_cast<size_t>(expected) != parameters) return false;
    for (int32_t i = 0; i < expected; ++i)
        if (kind(call.function.c_str(), i) == 0) return false;
    return true;
}

bool FillLibrarySignature(std::u16string_view text, FunctionSignature& signature) {
    // Blanked first, so that each return of false leaves an empty signature and not the values of
    // an earlier call.
    signature = {};
    const LibraryCall call = Split(text);
    const Library* library = FindLibrary(call.library);
    if (!library) return false;
    auto* count = library->Find<GetParameterCount>("GetParameterCount");
    auto* kind = library->Find<GetInputParameter>("GetInputParameter");
    auto* result = library->Find<GetReturnType>("GetReturnType");
    if (!count || !kind || !result) return false;

    const char* function = call.function.c_str();
    const int32_t taken = count(function);
    if (taken < 0) return false;
    signature.parameterCount = std::max(taken, 1);  // where none is taken, a call passes the number 1
    // The count itself is not limited: with kMaxParameters + 2 taken, parameterCount keeps that
    // number, but only the first kMaxParameters slots are filled. Readers of the arrays need the
    // same limit.
    const auto described = std::min(signature.parameterCount, static_cast<int32_t>(FunctionSignature::kMaxParameters));
    for (int32_t i = 0; i < described; ++i) {
        // With none taken the library is not asked for a kind: the count is 1 and slot 0 becomes
        // Number with the text "number".
        signature.parameterKinds[i] = taken == 0 ? static_cast<int32_t>(ValueKind::Number) : kind(function, i);
        signature.parameterTexts[i] = DescriptionOf(signature.parameterKinds[i]);
    }
    signature.returnKind = result(function);
    signature.returnText = DescriptionOf(signature.returnKind);
    return true;
}

}  // namespace weft::ruleparse
