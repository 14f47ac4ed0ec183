/*
 * Offers the rule parser to callers outside as plain functions. They share one RuleParser, so
 * questions about errors, tokens and lines are answered for the text that was parsed last, and a
 * parse has to come first. The name checks clear the tokens of that parse. Work that may throw
 * runs inside Guarded(), which turns an exception into a notice and a failure value. UTF-8 entries
 * convert their text and then take the same way as the UTF-16 ones. Signatures and parsed rules
 * are handed out as blocks that the caller then owns.
 */
#include "design/ruleparse/ruleparse.h"

#include <algorithm>
#include <new>
#include <string>

#include "design/ruleparse/parser/characters.h"
#include "design/ruleparse/parser/names.h"
#include "design/ruleparse/parser/rule_parser.h"
#include "design/ruleparse/parser/signatures.h"
#include "formats/calls/exit_param.h"
#include "host/blocks.h"
#include "host/immortal.h"
#include "host/notices.h"
#include "host/texts.h"

using namespace weft;
using namespace weft::ruleparse;

namespace {

/// The parser that all entries share.
RuleParser& Parser() {
    // Made at the first call. Its state carries over from one exported function to the next,
    // whichever of them did the parse.
    static Immortal<RuleParser> parser;
    return *parser;
}

/// No exception leaves the library.
template <class Result, class Work>
Result Guarded(Result failure, Work work) {
    // The failure value is chosen by each caller: a parse reports kRuleTooLong even when memory
    // ran out, and most questions report 0.
    try {
        return work();
    } catch (const std::exception& error) {
        Notify("Rule parser", error.what());
        return failure;
    }
}

template <class Char>
int32_t Parse(const Char* text, ParsedRule** output, int32_t kind, PathForm form = PathForm::Records) {
    return Guarded(int32_t{kRuleTooLong}, [&]() -> int32_t {
        // Adds 1 for a missing text and 2 for a missing output. The result is then kRuleNoText,
        // kRuleNoText - 1 or, with both missing, kRuleNoText - 2, and the output is not touched.
        const int missing = (text ? 0 : 1) + (output ? 0 : 2);
        if (missing != 0) {
            Notify("Internal Error", FormatTemplate("Invalid parameter (%d)", missing));
            return kRuleNoText + 1 - missing;
        }
        if constexpr (std::is_same_v<Char, char>) {
            const std::optional<std::u16string> wide = Utf8ToUtf16(text);
            // Text that is not valid UTF-8 has no tokens to show, so the parser is reset and
            // reports position 1. Otherwise a position refers to the converted UTF-16 text, not to
            // the bytes that were passed.
            return wide ? Parser().Parse(*wide, output, kind, form) : Parser().Refuse(output);
        } else {
            return Parser().Parse(text, output, kind, form);
        }
    });
}

template <class Record>
bool IsRecordBuffer(const Record* buffer) {
    // The caller puts the record size into the first byte before the call. A buffer made for
    // another layout is refused before anything is written to it.
    if (buffer && *reinterpret_cast<const uint8_t*>(buffer) == sizeof(TokenRecord)) return true;
    Notify("Rule parser", "A buffer for tokens does not tell the size of its records.");
    return false;
}

/// A check of UTF-8 text; one that is not valid is no name of any kind.
template <class Check>
int32_t CheckNarrow(const char* text, Check check) {
    return Guarded(0, [&]() -> int32_t {
        // Null is answered with 1 before the check runs, so bounds that the caller asked for are
        // not set.
        if (!text) return 1;
        std::optional<std::u16string> wide = Utf8ToUtf16(text);
        return wide ? check(*wide) : 0;
    });
}

// Three characters and the terminator. The character itself is at index 1, where
// GetPrintabletoken() compares it.
constexpr char16_t kCharacterTokens[][4] = {u"'!'", u"'%'", u"'&'", u"'('", u"')'", u"'*'", u"'+'", u"','",
                                            u"'-'", u"'.'", u"'/'", u"':'", u"'<'", u"'='", u"'>'", u"'@'",
                                            u"'['", u"']'", u"'^'", u"'{'", u"'|'", u"'}'"};
// Indexed by token minus kFirstOpcode, so the entries of opcodes.def must stand in the order of
// their numbers and without gaps. The empty u"" in front makes each printable name a UTF-16
// literal.
constexpr const char16_t* kTokenNames[] = {
#define OPCODE(name, number, printable, operands, family, reach, result, keyword) u"" printable,
#include "formats/opcodes.def"
#undef OPCODE
};

}  // namespace

// ------------------------------------------------------------------------------------------------------------- parsing

int32_t ParseRule(const char16_t* text, ParsedRule** output, int32_t kind) {
    return Parse(text, output, kind);
}
int32_t ParseRuleA(const char* text, ParsedRule** output, int32_t kind) {
    return Parse(text, output, kind);
}
int32_t ParseStructureRule(const char16_t* text, ParsedRule** output) {
    return Parse(text, output, kRuleStructure);
}
int32_t ParseIdentifierRule(const char16_t* text, ParsedRule** output) {
    return Parse(text, output, kRuleIdentifier);
}
int32_t ParseMapRule(const char16_t* text, ParsedRule** output) {
    return Parse(text, output, kRuleMap);
}
int32_t ParseMapRuleA(const char* text, ParsedRule** output) {
    return Parse(text, output, kRuleMap);
}

int32_t OldParseRule(const char16_t* text, ParsedRule** output, int32_t kind) {
    // The old entries differ in the path form alone: a path becomes one TYPE_NAME text and not a
    // TYPE record with its steps.
    return Parse(text, output, kind, PathForm::Text);
}
int32_t OldParseStructureRule(const char16_t* text, ParsedRule** output) {
    return Parse(text, output, kRuleStructure, PathForm::Text);
}
int32_t OldParseIdentifierRule(const char16_t* text, ParsedRule** output) {
    return Parse(text, output, kRuleIdentifier, PathForm::Text);
}
int32_t OldParseMapRule(const char16_t* text, ParsedRule** output) {
    return Parse(text, output, kRuleMap, PathForm::Text);
}

int32_t ParseRuleDebug(int32_t on) {
    Parser().Trace().Switch(on != 0);
    // Steps are switched here only; the environment variable that a parse looks at turns on the
    // trace without them.
    Parser().Trace().SwitchSteps(on != 0);
    return on;
}

int32_t GetLastParseError(char16_t* buffer, int32_t size) {
    return Guarded(0, [&] {
        const std::u16string message = Parser().Error().Message();
        // The message is given whole or not at all, and the terminator needs room too: "The rule
        // is valid." has 18 characters and needs a size of 19.
        if (!buffer || size <= 0 || message.size() >= static_cast<size_t>(size)) return 0;
        return static_cast<int32_t>(CopyText(buffer, static_cast<size_t>(size), message));
    });
}

int32_t GetLastParseErrorEx(char* buffer, int32_t size) {
    return Guarded(0, [&] {
        const std::u16string message = Parser().Error().Message();
        if (!buffer || size <= 0) return 0;
        CopyText(buffer, static_cast<size_t>(size), ToUtf8(message));
        // Counts the UTF-16 units of the message, not the UTF-8 bytes in the buffer. A small
        // buffer is not refused here, unlike in GetLastParseError().
        return static_cast<int32_t>(message.size());
    });
}

ParserSuggestion GetParserSuggestion() {
    return Parser().Error().Suggestion();
}

// -------------------------------------------------------------------------------------------------------------- tokens

int32_t GetTokenCount() {
    return Parser().Tokens().Count();
}

void GetTokenInfo(int32_t index, int32_t* tokenClass, int32_t* position, int32_t* length) {
    const TokenLog& tokens = Parser().Tokens();
    // An index outside the log gives zeros and no failure. Each of the three results may be left
    // out with a null pointer.
    const bool exists = index >= 0 && index < tokens.Count();
    if (tokenClass) *tokenClass = exists ? tokens.At(index).tokenClass : 0;
    if (position) *position = exists ? tokens.At(index).position : 0;
    if (length) *length = exists ? tokens.Length(index) : 0;
}

int32_t GetLineCount() {
    return Parser().Tokens().Lines();
}

int32_t GetAllTokens(TokenRecord* buffer, int32_t capacity) {
    if (!IsRecordBuffer(buffer)) return 0;
    return Parser().Tokens().WriteTokens(buffer, capacity, Parser().ErrorPosition());
}

int32_t GetAllTokenLines(void* buffer, int32_t size) {
    // The cast gives the check a type to work with; the first byte must hold the size of a
    // TokenRecord here as well, although lines are asked for.
    if (!IsRecordBuffer(static_cast<uint8_t*>(buffer))) return 0;
    return Parser().Tokens().WriteLines(static_cast<uint8_t*>(buffer), size, Parser().ErrorPosition());
}

int32_t GetMatchingParen(int32_t position) {
    return Parser().Tokens().MatchingBracket(position);
}

const char16_t* GetPrintabletoken(int32_t token) {
    if (token == 0) return u"$end";
    // Named opcodes are looked up directly and single characters by search: token 40 is "(" and
    // gives "'('". Unknown tokens give an empty text, never null.
    if (token >= kFirstOpcode && token <= kLastOpcode) return kTokenNames[token - kFirstOpcode];
    for (const auto& name : kCharacterTokens)
        if (name[1] == token) return name;
    return u"";
}

const char* GetPrintabletokenEx(int32_t) {
    return " ";
}

int32_t GetLastLanguage(uint16_t* code) {
    if (!code) return 0;
    *code = 0;  // texts are never in a code page of their own
    return 1;
}

// ----------------------------------------------------------------------------------------------------------- functions

int32_t NameType(const char16_t* name) {
    return Guarded(static_cast<int32_t>(Opcode::TypeName), [&]() -> int32_t {
        const int32_t keyword = FindKeyword(TextView(name));
        // A word that is no keyword counts as a type name, and so does the failure value above.
        return keyword != 0 ? keyword : static_cast<int32_t>(Opcode::TypeName);
    });
}

int32_t NameTypeEx(const char* name) {
    return Guarded(static_cast<int32_t>(Opcode::TypeName), [&] { return NameType(ToUtf16(TextView(name)).c_str()); });
}

int32_t IsReserved(int32_t token) {
    return IsReservedToken(token) ? 1 : 0;
}

const char16_t* GetFunctionHelp(int32_t token) {
    return HelpOf(token);
}

int32_t GetFTypeNA(int32_t token, FunctionSignature* signature) {
    // Fills a signature that belongs to the caller, so nothing is allocated; GetFType() is the
    // variant that hands out a block.
    return signature && FillSignature(token, *signature) ? 1 : 0;
}

int32_t GetFType(int32_t token, FunctionSignature** signature) {
    if (!signature) return 0;
    *signature = nullptr;
    return Guarded(0, [&] {
        Block block(sizeof(FunctionSignature));
        // Until Release() the block stays with the local object, so an unknown token leaves the
        // caller with null and nothing to free.
        if (!FillSignature(token, *block.As<FunctionSignature>())) return 0;
        *signature = static_cast<FunctionSignature*>(block.Release());
        return 1;
    });
}

// The token is ignored. The function is found by the text of the call alone, as in
// "library->function".
int32_t GetExtFType(int32_t, FunctionSignature** signature, const char16_t* call) {
    if (!signature) return 0;
    *signature = nullptr;
    return Guarded(0, [&] {
        Block block(sizeof(FunctionSignature));
        if (!FillLibrarySignature(TextView(call), *block.As<FunctionSignature>())) return 0;
        *signature = static_cast<FunctionSignature*>(block.Release());
        return 1;
    });
}

// --------------------------------------------------------------------------------------------------------------- names

int32_t IsTypeName(const char16_t* text) {
    return Guarded(0, [&]() -> int32_t {
        // Clears the token log and the error position but not the error, so GetLastParseError()
        // still tells about the last parse.
        Parser().ForgetTokens();
        return IsName(TextView(text));
    });
}

int32_t IsReservedWord(const char16_t* text) {
    return Guarded(0, [&]() -> int32_t {
        Parser().ForgetTokens();
        // Looks at the first word only, so more text may follow the reserved word.
        return BeginsWithReservedWord(TextView(text));
    });
}

// Besides answering, this rewrites the text in its normal form, with one blank between words. A
// text that is no component name stays as it was, and the bounds are then 1 and 1.
int32_t IsComponentName(char16_t* text, int32_t* min, int32_t* max) {
    return Guarded(0, [&]() -> int32_t {
        Parser().ForgetTokens();
        const std::u16string_view given = TextView(text);
        const std::optional<ComponentName> name = given.empty() ? std::nullopt : ReadComponentName(given);
        if (min) *min = name ? name->min : 1;
        if (max) *max = name ? name->max : 1;
        if (!name) return 0;

        std::u16string normal = name->name;
        // The range goes back into the text only if the caller takes neither bound. "Item(1:5)"
        // then becomes "Item (1:5)", one character longer, so the buffer needs room for one more
        // than it holds.
        if (!min && !max && !name->range.empty()) normal += (normal.empty() ? u"" : u" ") + name->range;
        CopyText(text, normal.size() + 1, normal);
        return 1;
    });
}

int32_t IsTypeNameEx(const char* text) {
    return CheckNarrow(text, [](const std::u16string& wide) { return IsTypeName(wide.c_str()); });
}

int32_t IsReservedWordEx(const char* text) {
    return CheckNarrow(text, [](const std::u16string& wide) { return IsReservedWord(wide.c_str()); });
}

int32_t IsComponentNameEx(const char* text, int32_t* min, int32_t* max) {
    return CheckNarrow(text, [&](std::u16string& wide) {
        // The check writes into this copy, so the normal form is not seen by the caller, who gets
        // the answer and the bounds only.
        wide.push_back(u'\0');  // room for the blank in front of a range
        return IsComponentName(wide.data(), min, max);
    });
}

int32_t MakeTypeName(char16_t* text, char16_t replacement) {
    // Changes the caller's buffer in place. The replacement 0 stands for "#", and the result is 1
    // even for null.
    if (text) CleanName(text, replacement);
    return 1;
}

int32_t MakeTypeNameForDB(char* text, char replacement) {
    if (text) CleanName(text, replacement);
    return 1;
}

// The input is one byte with the replacement, followed by the name in UTF-8 up to its terminator.
// The cleaned name comes back in a new block, with its length in dwFromLen.
void ValidTypeName(EXITPARAM* call) {
    if (!call || !call->lpDataToApp) return;
    char* data = static_cast<char*>(call->lpDataToApp);
    call->dwFromLen = 0;
    call->nReturn = 0;
    // With neither a replacement nor a name there is nothing to do: length and return value are 0,
    // and the message field is left as it was.
    if (data[0] == 0 && data[1] == 0) return;
    const bool done = Guarded(false, [&] {
        std::u16string name = ToUtf16(std::string_view(data + 1));
        if (name.empty()) return true;
        // Taken as unsigned, since a byte from 0x80 up would otherwise turn into a character near
        // 0xFFFF.
        CleanName(name.data(), static_cast<unsigned char>(data[0]));
        // Cleaning may have put a terminator further to the front, while the string still has its
        // old size.
        name.resize(TextLength(name.c_str()));
        // With a replacement of 0 the first input byte also serves as an answer: it becomes "#"
        // when even the cleaned text is no name, for example because it is a reserved word.
        if (data[0] == 0 && !IsName(name)) data[0] = '#';

        const std::string result = ToUtf8(name);
        // At least as large as the caller's own length and one byte more, even if the name is
        // shorter; dwFromLen tells how much of it is the name.
        Block block(std::max<size_t>(call->dwToLen, result.size()) + 1);
        std::copy(result.begin(), result.end(), block.As<char>());
        call->dwFromLen = static_cast<uint32_t>(result.size());
        call->lpDataFromApp = block.Release();
        return true;
    });
    // An exception of whatever cause ends here, and the caller reads it as "Out of memory".
    if (!done) call->nReturn = -1;
    CopyText(call->szErrMsg, sizeof call->szErrMsg, done ? "Success" : "Out of memory");
}

// Some callers know the name checks with an underscore in front.
#define OTHER_NAME(name, parameters) extern "C" WEFT_EXPORT int32_t _##name parameters __attribute__((alias(#name)))
// The alias takes the symbol by its plain name, so it works for functions with C linkage that are
// defined in this same file.
OTHER_NAME(IsTypeName, (const char16_t*));
OTHER_NAME(IsTypeNameEx, (const char*));
OTHER_NAME(IsReservedWord, (const char16_t*));
OTHER_NAME(IsReservedWordEx, (const char*));
OTHER_NAME(IsComponentName, (char16_t*, int32_t*, int32_t*));
OTHER_NAME(IsComponentNameEx, (const char*, int32_t*, int32_t*));
