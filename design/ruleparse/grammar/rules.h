// The grammar of the rule language.
//
// Words in capitals are tokens, by their printable names, and lone characters are tokens too; words in small letters
// stand for what other rows say. Brackets are written as they are. What a rule does when it has been read stands behind
// it: nothing or a number (its value is that symbol), an opcode and its operands (a node of the parse tree), or an
// action of production.h. Operands are symbols by number, and the ready-made "none", "zero", "one" and "dollar".

#pragma once

#include <string_view>

namespace weft::ruleparse {

struct Rule {
    std::string_view left, right, does;
};

inline constexpr Rule kRules[] = {
    {"rule", "map_rule", "map-rule 1"},
    {"rule", "condition", "condition 1"},
    {"rule", "", "no-rule"},
    {"rule", "error", "bad-rule"},
    {"map_rule", "= rule_value", "2"},
    {"map_rule", "= error", "map-error 1"},
    {"map_rule", "= rule_value error", "error 11"},
    {"rule_value", "value", "EQ_OP dollar 1"},

    {"condition", "comparison", ""},
    {"condition", "condition_call", ""},
    {"condition", "condition & condition", "BOOL_AND_OP 1 3"},
    {"condition", "condition | condition", "BOOL_OR_OP 1 3"},
    {"condition", "condition ^ condition", "BOOL_XOR_OP 1 3"},
    {"condition", "condition = condition", "EQ_OP 1 3"},
    {"condition", "TRUE_TOK", "one"},
    {"condition", "FALSE_TOK", "zero"},
    {"comparison", "value = value", "equal 1 3"},
    {"comparison", "value NE_OP value", "differ 1 3"},
    {"comparison", "value < value", "LT_OP 1 3"},
    {"comparison", "value LE_OP value", "LE_OP 1 3"},
    {"comparison", "value > value", "GT_OP 1 3"},
    {"comparison", "value GE_OP value", "GE_OP 1 3"},

    {"value", "constant", ""},
    {"value", "number", ""},
    {"value", "text_sum", ""},
    {"constant", "plain_constant", ""},
    {"plain_constant", "STRING_LITERAL", ""},
    {"plain_constant", "NONE", "none"},
    {"any_value", "condition", ""},
    {"any_value", "value", ""},
    {"object", "object_sum", ""},
    {"object", "condition", ""},
    {"moment", "path", ""},
    {"moment", "call", ""},

    // Sums and products: of literals, of objects and calls, and of both.
    {"number", "literal_sum", ""},
    {"number", "object_sum", ""},
    {"number", "mixed_sum", ""},
    {"literal_sum", "literal_number", ""},
    {"literal_number", "plain_number", ""},
    {"literal_number", "+ plain_number", "2"},
    {"literal_number", "- plain_number", "negate-number 2"},
    {"plain_number", "CONSTANT", ""},
    {"plain_number", "FLOAT_CONSTANT", ""},
    {"object_sum", "term", ""},
    {"term", "commented_path", ""},
    {"term", "+ commented_path", "2"},
    {"term", "- commented_path", "NEGATE_OP 2"},
    {"term", "call", ""},
    {"term", "+ call", "2"},
    {"term", "- call", "NEGATE_OP 2"},
    {"term", "map_call", "map-only 1"},
    {"term", "library_call", "map-only 1"},

    {"text_sum", "STRING_LITERAL + STRING_LITERAL", "ADD_OP 1 3"},
    {"text_sum", "STRING_LITERAL + object_sum", "ADD_OP 1 3"},
    {"text_sum", "object_sum + STRING_LITERAL", "ADD_OP 1 3"},
    {"text_sum", "text_sum + object_sum", "ADD_OP 1 3"},
    {"text_sum", "text_sum + STRING_LITERAL", "ADD_OP 1 3"},
    {"text", "STRING_LITERAL", ""},
    {"text", "term", ""},
    {"text", "text + text", "ADD_OP 1 3"},

    {"series", "{ series_items }", "2"},
    {"series", "{ series_items error", "error 8"},
    {"series_items", "STRING_LITERAL", "series-item 1"},
    {"series_items", "literal_number", "series-item 1"},
    {"series_items", "NONE", "series-item none"},
    {"series_items", "series_items , series_items", "join-series 1 3"},

    // Calls that hold lists, and calls of maps and of outside functions.
    {"call", "map_only_call", "map-only 1"},
    {"call", "SUBSTITUTE ( substitute_list )", "3"},
    {"call", "SUBSTITUTE ( error", "missing SUBSTITUTE 1"},
    {"call", "SUBSTITUTE ( substitute_list error", "error 5"},
    {"either_list", "value", ""},
    {"either_list", "either_list , value", "EITHER 1 3"},
    {"either_list", "either_list , error", "missing EITHER 2"},
    {"substitute_item", "text", ""},
    {"substitute_item", "substitute_list", ""},
    {"substitute_list", "substitute_item , text , text", "SUBSTITUTE 1 3 5"},
    {"substitute_list", "substitute_item error", "error 3"},
    {"substitute_list", "substitute_item , error", "missing SUBSTITUTE 2"},
    {"substitute_list", "substitute_item , text error", "error 3"},
    {"substitute_list", "substitute_item , text , error", "missing SUBSTITUTE 3"},
    {"parameters", "value", "MAP_PARAMETER 1"},
    {"parameters", "parameters , parameters", "MAP_PARAMETER_LIST 1 3"},
    {"parameters", "parameters , error", "missing"},
    {"map_call", "MAP_NAME ( parameters )", "MAP_NODE 1 3"},
    {"map_call", "MAP_NAME ( error", "missing"},
    {"map_call", "MAP_NAME ( parameters error", "error 5"},
    {"library_call", "EXTERNAL_FUNC ( )", "check-call 1 one"},
    {"library_call", "EXTERNAL_FUNC ( parameters )", "check-call 1 3"},
    {"library_call", "EXTERNAL_FUNC ( error", "missing"},
    {"library_call", "EXTERNAL_FUNC ( parameters error", "error 5"},

    // Paths to objects, the innermost name first.
    {"commented_path", "path", ""},
    {"commented_path", "steps @ path", "COMMENT 1 3"},
    {"path", "steps", ""},
    {"path", "this", ""},
    {"path", "steps : this", "STRUCTURE_COMPONENT 1 3"},
    {"path", "steps ABREV_STRUCTURE_COMPONENT this", "ABREV_STRUCTURE_COMPONENT 1 3"},
    {"path", "steps PARTITION this", "PARTITION 1 3"},
    {"path", "steps IN_OP this", "IN_OP 1 3"},
    {"path", "steps IN_OP COMPONENT_OP", "IN_OP 1 3"},
    {"steps", "names", ""},
    {"steps", "steps : names", "STRUCTURE_COMPONENT 1 3"},
    {"steps", "steps ABREV_STRUCTURE_COMPONENT names", "ABREV_STRUCTURE_COMPONENT 1 3"},
    {"steps", "steps PARTITION names", "PARTITION 1 3"},
    {"steps", "steps IN_OP names", "IN_OP 1 3"},
    {"names", "name", ""},
    {"names", "names name", "TYPE_PATH 1 2"},
    {"name", "word", ""},
    {"name", "word [ LAST ]", "index-name 1 3"},
    {"name", "word [ LAST error", "error 7"},
    {"name", "word [ CONSTANT ]", "index-name 1 3"},
    {"name", "word [ CONSTANT error", "error 7"},
    {"word", "TYPE_NAME", ""},
    {"word", "LAST", ""},
    {"this", "DOLLARNAME", ""},
    {"this", "DOLLARNAME [ LAST ]", "index-name 1 3"},
    {"this", "DOLLARNAME [ LAST error", "error 7"},
    {"this", "DOLLARNAME [ CONSTANT ]", "index-name 1 3"},
    {"this", "DOLLARNAME [ CONSTANT error", "error 7"},

    {"object_name", "commented_path", ""},
};

/// X and (X): the left side, and what stands in the brackets.
inline constexpr std::string_view kBracketed[][2] = {
    {"condition", "condition"},
    {"constant", "plain_constant"},
    {"literal_sum", "literal_sum"},
    {"object_sum", "object_sum"},
    {"mixed_sum", "mixed_sum"},
    {"text_sum", "text_sum"},
    {"text", "text"},
};

/// What + - * / may join: the result, the left and the right operand.
inline constexpr std::string_view kArithmetic[][3] = {
    {"literal_sum", "literal_sum", "literal_sum"}, {"object_sum", "object_sum", "object_sum"},
    {"mixed_sum", "literal_sum", "object_sum"},    {"mixed_sum", "object_sum", "literal_sum"},
    {"mixed_sum", "mixed_sum", "literal_sum"},     {"mixed_sum", "mixed_sum", "object_sum"},
    {"mixed_sum", "literal_sum", "mixed_sum"},     {"mixed_sum", "object_sum", "mixed_sum"},
    {"mixed_sum", "mixed_sum", "mixed_sum"},
};

/// From the loosest to the tightest; the first word says to which side operators of one level bind.
inline constexpr std::string_view kPrecedence[] = {"left ,", "right =", "left |", "left & ^", "left + -", "left * /"};

/// Built-in functions that are called alike. Forms stand between "|", each with the operands to add behind ";", so that
/// a function always has the same number of them. An opcode stands in for the function's own.
///
/// What may be missing in a call, and so its error messages, follows from the forms.
struct Calls {
    std::string_view left, functions, forms, opcode = {};
};

inline constexpr Calls kCalls[] = {
    {"rule_value", "REFORMAT", "object_name"},

    {"call", "IF", "condition , value ; none | condition , value , value"},
    {"condition_call", "IF", "condition , condition ; one | condition , condition , condition", "WHEN"},
    {"condition_call", "WHEN", "condition , condition ; one | condition , condition , condition"},
    {"condition_call", "ALL NOT OR", "condition"},
    {"condition_call", "ONERROR", "condition , text"},
    {"condition_call", "ABSENT CONTAINSERRORS ISERROR PRESENT BINDABS", "object"},
    {"condition_call", "PARTITION_OP", "object_name , object_name"},
    {"condition_call", "TESTOFF TESTON", "number , number"},
    {"condition_call", "ISALPHA ISLOWER ISNUMBER ISUPPER", "text"},
    {"condition_call", "MEMBER_OP", "any_value , series | any_value , any_value"},

    {"call", "CURRENTDATE CURRENTTIME LASTERRORCODE LASTERRORMSG SIZENEXTCOMPONENT", ""},
    {"call", "CURRENTDATETIME", "; one | text"},
    {"call", "GETFILENAME GETDIRECTORY GETRESOURCENAME", "; one | name"},
    {"call", "DATETONUMBER DATETOTEXT TIMETOTEXT", "moment"},
    {"call", "FROMDATETIME", "moment ; one | moment , text"},
    {"call", "ADDDAYS ADDHOURS ADDMINUTES", "moment , number"},
    {"call", "MAX_OP MIN_OP REVERSEBYTE SERIESTOTEXT SORTDOWN SORTUP TEXT_OP", "value"},
    {"call", "TONUMBER TODATETIME", "value ; one | value , text"},
    {"call", "CLONE", "value , number"},
    {"call", "ABS INT NUMBERTODATE NUMBERTOTEXT PACK SQRT SUM SYMBOL GETXMLERRORMSG", "number"},
    {"call", "ECHOIN HANDLEIN", "number , text"},
    {"call", "FROMNUMBER", "number ; one | number , text"},
    {"call", "ROUND TRUNCATE", "number ; zero | number , number"},
    {"call", "FROMBASETEN MOD SETOFF SETON ZONE", "number , number"},
    {"call", "COUNT COUNTABS SIZE_OP CSIZE_OP OFFSET_OP UNIQUE NORMXML", "object"},
    {"call", "CHOOSE", "object , number"},
    {"call", "VALID", "object , text"},
    {"call", "GETPARTITIONNAME INDEX INDEXABS PACKAGE DEFAULT", "object_name"},
    {"call", "GETANDSET", "object_name , value ; one | object_name , value , number"},
    {"call", "SEARCHDOWN SEARCHUP", "object_name , object_name , value"},
    {"call", "EXTRACT LOOKUP", "object_name , condition | object_name WHERE_TOK condition"},
    {"map_only_call", "REJECT_OP", "object_name"},
    {"call",
     "BCDTOTEXT FAIL HEXTEXTTOSTREAM LEAVEALPHA LEAVEALPHANUM LEAVENUM LEAVEPRINT LOWERCASE PROPERCASE STREAMTOHEXTEXT "
     "TEXTTOBCD TEXTTODATE TEXTTONUMBER TEXTTOTIME UNPACK UNZONE UPPERCASE QUOTEDTOTEXT TEXTTOQUOTED SETTEXTSHAPING "
     "SETTEXTSHAPINGOFF BASE64TOTEXT TEXTTOBASE64",
     "text"},
    {"call", "TRIMLEFT TRIMRIGHT", "text ; none | text , text"},
    {"call", "RUN_OP", "text ; one | text , text"},
    {"call", "BCDTOHEX BCDTOINT LEFT_OP RIGHT_OP TOBASETEN", "text , number"},
    {"call", "MID", "text , number , number"},
    {"call",
     "CONVERT_OP COUNTSTRING CTEXT_OP CPACKAGE CSERIESTOTEXT SQUEEZE SETORIENTATIONLTR SETORIENTATIONRTL "
     "SETLOGICALORDER SETVISUALORDER",
     "text , text"},
    {"call", "FIND", "text , text ; one | text , text , number"},
    {"call", "GET_OP", "text , text ; one | text , text , text"},
    {"call", "DBLOOKUP_OP DBQUERY_OP", "text , text ; one | text , STRING_LITERAL , STRING_LITERAL"},
    {"call", "WORD_OP FILLLEFT FILLRIGHT", "text , text , number"},
    {"call", "DDEQUERY EXIT PUT_OP", "text , text , text"},
    {"call", "JEXIT", "text , text ; one one | text , text , text ; one | text , text , text , text"},
    {"call", "EITHER", "value , either_list"},

    {"object_name", "CHOOSE", "object , number"},
    {"object_name", "SEARCHUP SEARCHDOWN", "object_name , object_name , value"},
    {"object_name", "LOOKUP EXTRACT", "object_name , condition"},
};

/// Where a call's forms do not tell what may follow a parameter: the function, its symbols so far, and the error.
struct CallError {
    std::string_view function, soFar;
    int code;
};

inline constexpr CallError kCallErrors[] = {
    {"JEXIT", "text , text , text", 2},
    {"EITHER", "value , either_list", 5},
    {"LOOKUP", "object_name", 4},
    {"DBLOOKUP_OP", "text , STRING_LITERAL", 5},
};

}  // namespace weft::ruleparse
