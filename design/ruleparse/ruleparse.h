// The rule parser: checks the text of one rule, turns it into rule code, and tells rule editors about its tokens.
//
//     ParsedRule* rule = nullptr;
//     if (int32_t position = ParseMapRule(u"= ABS(Total:Order)", &rule)) {
//         char16_t text[256];
//         GetLastParseError(text, 256);   // why, for the rule at that position
//     }
//     ... RuleBytes(rule) ...
//     BlockFree(rule);
//
// Entries whose names end in A or Ex take UTF-8, the others UTF-16; texts end with a zero. The library keeps what the
// last scan found: tokens, brackets and the error describe the text of the last parse or name check. One thread at a
// time may use it. Blocks that an entry hands out are freed with BlockFree.

#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "host/export.h"

/// Rule code as the parser writes it (formats/rule_code.h reads it): first START_OF_RULE, whose length covers the rest.
/// An empty rule is that record alone. Names, numbers and literals are UTF-16 texts with their terminator.
///
/// A path is a TYPE record whose length covers the records of its parts, the outermost part first: A:B:C is
/// TYPE { TYPE_NAME "C", STRUCTURE_COMPONENT, TYPE_NAME "B", STRUCTURE_COMPONENT, TYPE_NAME "A" }. The Old... entries
/// write one TYPE_NAME record for the whole path instead, as it was written: names joined by one blank, ":", ":.:",
/// "<>", "@", and U+0001 for IN; "path IN COMPONENT" is a COMPONENT_OP record followed by that of the path.
struct ParsedRule {
    uint8_t startOfRule[4];
};

inline std::span<const uint8_t> RuleBytes(const ParsedRule* rule) {
    const uint8_t* start = rule->startOfRule;
    return {start, size_t{4} + start[2] + (size_t{start[3]} << 8)};
}

enum RuleKind : int32_t {
    kRuleStructure = 0,   ///< the condition of a component
    kRuleIdentifier = 1,  ///< the condition of a group's identifier
    kRuleMap = 2,         ///< "=" and a value
};

/// Results of a parse. 1 to 32767 is where an invalid rule fails: the 1-based start of the token that does not fit.
enum ParseResult : int32_t {
    kRuleValid = 0,
    kRuleTooLong = 0x8000,  ///< a text of 32768 units or more, or rule code above 65535 bytes
    kRuleNoText = -32001,
    kRuleNoOutput = -32002,
    kRuleNoArguments = -32003,
};

/// Classes of tokens, as GetTokenInfo gives them. Records of GetAllTokens hold the low 8 bits.
enum TokenClass : int32_t {
    kClassUnknown = 0,
    kClassOperator = 1,
    kClassNumber = 2,
    kClassMapName = 3,
    kClassName = 4,
    kClassKeyword = 5,
    kClassText = 6,
    kClassComment = 7,  ///< also where a comment goes on in a new line
    kClassExternalFunction = 8,
    kClassLineFeed = 512,
    kClassBlanks = 513,
    kClassLineEnd = 514,  ///< a carriage return, and once more each line feed
};

/// Positions are 1-based and count UTF-16 units.
struct TokenRecord {
    uint8_t size;  ///< 8; the caller sets it in the first record of a buffer
    uint8_t tokenClass;
    uint16_t position;  ///< from GetAllTokenLines: within the line
    uint16_t length;
    uint8_t isBeforeError;
    uint8_t unused;
};

struct LineRecord {
    uint8_t size;  ///< 8
    uint8_t unused;
    uint16_t tokenCount;
    uint32_t firstToken;  ///< where the line's first TokenRecord begins, in bytes from the start of the buffer
};

/// What a rule function takes and gives. Kinds are those of ValueKind in formats/opcodes.h.
struct FunctionSignature {
    static constexpr size_t kNameSize = 25;
    static constexpr size_t kMaxParameters = 4;

    char16_t name[kNameSize];  ///< empty for functions of external libraries
    int32_t returnKind;
    int32_t parameterCount;  ///< may exceed kMaxParameters for external functions
    int32_t parameterKinds[kMaxParameters];
    const char16_t* returnText;  ///< descriptions live as long as the library
    const char16_t* parameterTexts[kMaxParameters];
};

/// What might be missing in the rule that failed last: the text is null when there is nothing to suggest.
struct ParserSuggestion {
    const char16_t* text;
    int32_t errorCode;
};

struct EXITPARAM;

extern "C" {

// ---- Parsing. The output is null for an invalid rule.

WEFT_EXPORT int32_t ParseRule(const char16_t* text, ParsedRule** output, int32_t kind);
WEFT_EXPORT int32_t ParseRuleA(const char* text, ParsedRule** output, int32_t kind);
WEFT_EXPORT int32_t ParseStructureRule(const char16_t* text, ParsedRule** output);
WEFT_EXPORT int32_t ParseIdentifierRule(const char16_t* text, ParsedRule** output);
WEFT_EXPORT int32_t ParseMapRule(const char16_t* text, ParsedRule** output);
WEFT_EXPORT int32_t ParseMapRuleA(const char* text, ParsedRule** output);
WEFT_EXPORT int32_t OldParseRule(const char16_t* text, ParsedRule** output, int32_t kind);
WEFT_EXPORT int32_t OldParseStructureRule(const char16_t* text, ParsedRule** output);
WEFT_EXPORT int32_t OldParseIdentifierRule(const char16_t* text, ParsedRule** output);
WEFT_EXPORT int32_t OldParseMapRule(const char16_t* text, ParsedRule** output);

/// Writes what the parser does to yydebug.txt in the current folder, or stops that. Returns its argument.
WEFT_EXPORT int32_t ParseRuleDebug(int32_t on);

// ---- The error of the last parse

/// Returns the number of units written, 0 when the text does not fit.
WEFT_EXPORT int32_t GetLastParseError(char16_t* buffer, int32_t size);
/// The size is in bytes; a text that does not fit is cut. Returns the text's length in UTF-16 units.
WEFT_EXPORT int32_t GetLastParseErrorEx(char* buffer, int32_t size);
WEFT_EXPORT ParserSuggestion GetParserSuggestion();

// ---- Tokens of the last scan

WEFT_EXPORT int32_t GetTokenCount();
/// Null pointers are skipped; all is 0 for an index that does not exist.
WEFT_EXPORT void GetTokenInfo(int32_t index, int32_t* tokenClass, int32_t* position, int32_t* length);
WEFT_EXPORT int32_t GetLineCount();
/// The capacity counts records. Returns the records written; below 0 the records that are missing.
WEFT_EXPORT int32_t GetAllTokens(TokenRecord* buffer, int32_t capacity);
/// Fills the buffer with one LineRecord a line and the lines' TokenRecords behind them; its first byte must be 8. The
/// size is in bytes, at least 8 x (GetLineCount() + GetTokenCount()). Returns the lines; below 0 the missing bytes.
WEFT_EXPORT int32_t GetAllTokenLines(void* buffer, int32_t size);
/// The position of the bracket that belongs to the one at the given position, 0 when there is none.
WEFT_EXPORT int32_t GetMatchingParen(int32_t position);
WEFT_EXPORT const char16_t* GetPrintabletoken(int32_t token);
/// One blank for every token.
WEFT_EXPORT const char* GetPrintabletokenEx(int32_t token);
WEFT_EXPORT int32_t GetLastLanguage(uint16_t* code);

// ---- Functions of the rule language

/// The token number of a keyword, in any case, or 261 for a plain name.
WEFT_EXPORT int32_t NameType(const char16_t* name);
WEFT_EXPORT int32_t NameTypeEx(const char* name);
/// 1 for the tokens of ANY, NONE, WHERE, TRUE, FALSE, IN and COMPONENT, which cannot be names.
WEFT_EXPORT int32_t IsReserved(int32_t token);

/// These return 1, or 0 for a token or a library function without a signature.
WEFT_EXPORT int32_t GetFTypeNA(int32_t token, FunctionSignature* signature);
/// What the function does, in one sentence; null for a token that is no function.
WEFT_EXPORT const char16_t* GetFunctionHelp(int32_t token);
WEFT_EXPORT int32_t GetFType(int32_t token, FunctionSignature** signature);
/// The call is "library->function"; the token is not used.
WEFT_EXPORT int32_t GetExtFType(int32_t token, FunctionSignature** signature, const char16_t* call);

// ---- Names. What passes these checks also works in rules; stores and scripts ask them, too.

WEFT_EXPORT int32_t IsTypeName(const char16_t* text);
WEFT_EXPORT int32_t IsTypeNameEx(const char* text);
/// Whether the text begins with a reserved word.
WEFT_EXPORT int32_t IsReservedWord(const char16_t* text);
WEFT_EXPORT int32_t IsReservedWordEx(const char* text);
/// A component name with an optional range, "Item (1:s)"; an open upper bound is 0. Rewrites the text in its normal
/// form: without the range when a bound is asked for, else with one blank before "(", so the buffer needs room for one
/// unit more than the text.
WEFT_EXPORT int32_t IsComponentName(char16_t* text, int32_t* min, int32_t* max);
WEFT_EXPORT int32_t IsComponentNameEx(const char* text, int32_t* min, int32_t* max);

/// Replaces what a type name cannot hold ("#" when the replacement is 0) and cuts the text after 256 units.
WEFT_EXPORT int32_t MakeTypeName(char16_t* text, char16_t replacement);
WEFT_EXPORT int32_t MakeTypeNameForDB(char* text, char replacement);
/// MakeTypeName as an exit: the data is the replacement character and the name, the answer is the clean name.
WEFT_EXPORT void ValidTypeName(EXITPARAM* call);

}  // extern "C"
