// Natives of Parser: what editors of rules ask.

#include <algorithm>
#include <array>
#include <vector>

#include "com_korvane_skyloom_vrx_parser_Parser.h"
#include "design/ruleparse/ruleparse.h"
#include "host/blocks.h"
#include "host/bytes.h"
#include "host/files.h"
#include "host/libraries.h"
#include "host/process.h"
#include "host/texts.h"
#include "java/calls/shown_rules.h"
#include "java/studiolink/native.h"
#include "java/studiolink/records.h"

using namespace weft;
using namespace weft::studio;

#define NATIVE(name) Java_com_korvane_skyloom_vrx_parser_Parser_##name

FORWARD_TO(IsTypeName, IsTypeNameEx)
FORWARD_TO(IsReservedWord, IsReservedWordEx)
FORWARD_TO(NameType, NameTypeEx)
FORWARD(IsReserved)
FORWARD(GetMatchingParen)

jboolean NATIVE(IsComponentName)(JNIEnv* env, jclass, jstring text, jobject range) {
    return InNative([&]() -> jboolean {
        JavaFrame java(env);
        jint least = java.Get<jint>(range, "lMin", "I"), most = java.Get<jint>(range, "lMax", "I");
        const bool isName = IsComponentNameEx(JavaTextArgument(env, text), &least, &most) != 0;
        java.Set(range, "lMin", "I", least);
        java.Set(range, "lMax", "I", most);
        return isName;
    });
}

// --------------------------------------------------------------------------------------------------------------- Rules

namespace {

int32_t Parse(JNIEnv* env, jstring rule, RuleKind kind) {
    return InNative([&] {
        ParsedRule* parsed = nullptr;
        const int32_t result = ParseRuleA(JavaTextArgument(env, rule), &parsed, kind);
        BlockFree(parsed);
        return result;
    });
}

}  // namespace

jboolean NATIVE(ParseMapRule)(JNIEnv* env, jclass, jstring rule) {
    return Parse(env, rule, kRuleMap) == kRuleValid;
}
jboolean NATIVE(ParseComponentRule)(JNIEnv* env, jclass, jstring rule) {
    return Parse(env, rule, kRuleStructure) == kRuleValid;
}
jint NATIVE(IsRuleValid)(JNIEnv* env, jclass, jstring rule) {
    return Parse(env, rule, kRuleStructure);
}

jstring NATIVE(GetLastParseError)(JNIEnv* env, jclass) {
    return InNative([&] {
        std::array<char16_t, 1024> text = {};
        GetLastParseError(text.data(), static_cast<int32_t>(text.size()));
        return ToJavaText(env, TextView(text.data()));
    });
}

jint NATIVE(GetLastLanguage)(JNIEnv*, jclass) {
    return InNative([]() -> jint {
        uint16_t code = 0;
        GetLastLanguage(&code);
        return code;
    });
}

/// Nobody waits for one.
jint NATIVE(GetParserSuggestion)(JNIEnv*, jclass) {
    return 0;
}

jstring NATIVE(GetPrintabletoken)(JNIEnv* env, jclass, jint token) {
    return InNative([&] { return ToJavaText(env, TextView(GetPrintabletoken(token))); });
}

jint NATIVE(GetFType)(JNIEnv*, jclass, jint token, jint) {
    return InNative([&]() -> jint {
        FunctionSignature signature = {};
        return GetFTypeNA(token, &signature);
    });
}

// -------------------------------------------------------------------------------------- Functions of outside libraries

namespace {

#define PARSER "com/korvane/skyloom/vrx/parser/"

/// What a library in this file tells of its functions goes into the list.
void AddLibrary(JNIEnv* env, jobject list, const std::string& path) {
    const Library library(path);
    auto* count = library.Find<int32_t()>("GetFunctionCount");
    auto* name = library.Find<const char*(int32_t)>("GetFunctionName");
    auto* description = library.Find<const char*(const char*)>("GetFunctionDesc");
    if (!count || !name || !description) return;

    JavaFrame java(env);
    const jobject told = java.New(java.Class(PARSER "ExternalLibrary"), "()V");
    std::string_view plain = SplitPath(std::string_view(path)).base;
    if (plain.starts_with("lib")) plain.remove_prefix(3);
    java.Call(told, "SetExternalLibrary", "(Ljava/lang/String;)V", plain);
    for (int32_t i = 0, all = count(); i < all; ++i) {
        JavaFrame each(env);
        const jobject function = each.New(each.Class(PARSER "ExternalFunction"), "()V");
        const char* called = name(i);
        each.Set(function, "m_strFunctionName", "Ljava/lang/String;", called);
        each.Set(function, "m_strFunctionDescription", "Ljava/lang/String;", called ? description(called) : nullptr);
        each.Call(told, "addExternalFunction", "(L" PARSER "ExternalFunction;)V", function);
    }
    java.Call<bool>(list, "add", "(Ljava/lang/Object;)Z", told);
}

}  // namespace

jint NATIVE(GetExternalFunctions)(JNIEnv* env, jclass, jobject list) {
    return WithoutLock([&]() -> jint {
        const std::string folder = FunctionLibraryFolder();
        for (const std::string& name : ListFolder(folder).value_or(std::vector<std::string>())) {
            if (name.ends_with(".so")) AddLibrary(env, list, JoinPath(folder, name));
        }
        return 0;
    });
}

// -------------------------------------------------------------------------------------------------------------- Tokens

namespace {

bool isInitialized = false;  // the lock guards it

constexpr RecordField kToken[] = {
    {"wStartPos", RecordField::Kind::Number, RECORD_PLACE(TokenRecord, position)},
    {"wLength", RecordField::Kind::Number, RECORD_PLACE(TokenRecord, length)},
    {"flValid", RecordField::Kind::Byte, RECORD_PLACE(TokenRecord, isBeforeError)},
    {"byTokenType", RecordField::Kind::Byte, RECORD_PLACE(TokenRecord, tokenClass)},
};

}  // namespace

void NATIVE(initParser)(JNIEnv*, jclass) {
    InNative([] { isInitialized = true; });
}
void NATIVE(exitParser)(JNIEnv*, jclass) {
    InNative([] { isInitialized = false; });
}

jobjectArray NATIVE(GetAllTokens)(JNIEnv* env, jclass) {
    return InNative([&]() -> jobjectArray {
        std::vector<TokenRecord> tokens(static_cast<size_t>(std::max(GetTokenCount(), 0)) + 1);
        tokens[0].size = sizeof(TokenRecord);
        const int32_t count = isInitialized ? GetAllTokens(tokens.data(), static_cast<int32_t>(tokens.size())) : 0;
        if (count <= 0) return nullptr;
        JavaFrame java(env);
        const jclass type = java.Class("com/korvane/skyloom/vrx/parser/TokenList");
        const jobjectArray array = java.Checked(env->NewObjectArray(count, type, nullptr));
        for (int32_t i = 0; i < count; ++i) {
            JavaFrame each(env);
            const jobject token = each.New(type, "()V");
            RecordTexts::Write(each, token, &tokens[static_cast<size_t>(i)], kToken);
            env->SetObjectArrayElement(array, i, token);
        }
        return java.Leave(array);
    });
}

// ------------------------------------------------------------------------- Code of the rules that debuggers were shown

jint NATIVE(GetWordFromRuleStack)(JNIEnv*, jclass, jlong place) {
    return WithoutLock([&]() -> jint {
        const std::optional<std::string> word = ShownRules::CodeAt(static_cast<uintptr_t>(place), sizeof(uint16_t));
        return word ? LoadLe16(word->data()) : 0;
    });
}

jstring NATIVE(GetTextRuleStack)(JNIEnv* env, jclass, jlong place, jint length) {
    return WithoutLock([&] {
        const std::string text =
            ShownRules::CodeAt(static_cast<uintptr_t>(place), static_cast<size_t>(length)).value_or("");
        return ToJavaText(env, TextView(text.c_str()));
    });
}

void NATIVE(FreeRuleStack)(JNIEnv*, jclass, jlong) {}
