// Whole rules and their code. The code stands as calls with their operands; a path lists its records in brackets.

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>
#include <string>

#include "design/ruleparse/ruleparse.h"
#include "formats/rule_code.h"
#include "host/blocks.h"
#include "host/texts.h"

namespace weft {
namespace {

// Writes one record and, by calling itself, the operands that follow it. The code stands with the
// operation first, so the number of operands in the opcode table tells how far to read: ADD_OP,
// then A, then 1 becomes "ADD_OP([A], 1)". When the records end too early or a code is unknown,
// "?" takes the place of the operand, and the comparison fails with a readable text.
std::string Expression(RuleReader& reader) {
    const auto record = reader.Next();
    if (!record || !FindOpcode(record->code)) return "?";
    const OpcodeInfo& info = *FindOpcode(record->code);
    const std::string text = ToUtf8(WideRuleText(record->data));
    std::string result(info.name);
    switch (info.code) {
        case Opcode::Type: {
            // The records of a path lie within the data of this one, so they get a reader of their
            // own and the outer one stays at the next operand. Each part adds a space, and the
            // last space becomes the closing bracket. The path A:B gives "[B STRUCTURE_COMPONENT
            // A]".
            RuleReader parts(record->data);
            for (result = "["; !parts.AtEnd() && !parts.Damaged();) result += Expression(parts) + " ";
            result.back() = ']';
            return result;
        }
        case Opcode::TypeName: {
            std::string path = text;
            // In old paths a byte of 1 stands for IN; it is shown as "^" so that the tables stay
            // readable.
            std::replace(path.begin(), path.end(), '\x01', '^');  // IN
            return path;
        }
        case Opcode::FloatConstant:
            return text;
        case Opcode::StringLiteral:
            return '"' + text + '"';
        case Opcode::LiteralSeries:
            return "{" + text + "}";
        case Opcode::MapName:
            // Maps and outside functions are shown by the name in their data. Unlike the constants
            // above they go on to their operands, so they must not return here.
            result = text;
            break;
        case Opcode::ExternalFunc:
            result = text;
            break;
        default:
            // The other opcodes carry no data, so data found here is an error even when the text
            // would look right.
            EXPECT_TRUE(record->data.empty()) << info.name;
    }
    if (info.operands == 0) return result;
    result += "(";
    // The loop reads from the shared reader, so operands must be taken one by one from left to
    // right; each call leaves the reader at the start of the next.
    for (unsigned i = 0; i < info.operands; ++i) result += (i == 0 ? "" : ", ") + Expression(reader);
    return result + ")";
}

// Parses a rule and gives its code as text. Failures come back as text as well, such as "error at
// 7" or "no frame", so a table row that goes wrong shows the reason next to what it expected.
std::string CodeOf(const std::string& rule, RuleKind kind, bool old = false) {
    ParsedRule* parsed = nullptr;
    const std::u16string text = ToUtf16(rule);
    const int32_t result = old ? OldParseRule(text.c_str(), &parsed, kind) : ParseRule(text.c_str(), &parsed, kind);
    // The block takes over the parsed rule at once, so each return below frees it.
    const Block block = Block::Adopt(parsed);
    if (result != 0) return "error at " + std::to_string(result);
    EXPECT_EQ(block.Size(), RuleBytes(parsed).size());
    const auto body = OpenRule(RuleBytes(parsed));
    if (!body || !body->framed) return "no frame";
    // In a map rule the value is wrapped in further code, which is taken off first. Conditions are
    // read as they are.
    RuleReader reader(kind == kRuleMap ? MapRuleValue(body->code) : body->code);
    if (reader.AtEnd()) return "nothing";
    std::string code = Expression(reader);
    // A complete expression uses up the code. Whatever is left is told, as it would otherwise go
    // unseen.
    return reader.AtEnd() ? code : code + " and more";
}

/// Each line of a table is "rule => code".
void CheckTable(const char* table, RuleKind kind, bool old = false) {
    std::istringstream lines(table);
    for (std::string line; std::getline(lines, line);) {
        // The last arrow divides the line, so the rule itself may hold one. Lines without an arrow
        // are passed over, such as the empty one with which each table starts. The arrow and its
        // spaces are 4 characters: "= 1 => 1" gives the rule "= 1" and the code "1".
        const size_t arrow = line.rfind(" => ");
        if (arrow == line.npos) continue;
        EXPECT_EQ(CodeOf(line.substr(0, arrow), kind, old), line.substr(arrow + 4)) << line;
    }
}

// Values of map rules. Parameters that are left out still appear in the code, so that the number
// of operands is fixed: FIND gets 1, ROUND gets 0, and IF without a third part gets NONE. Longer
// lists become nested calls, as SUBSTITUTE with two pairs shows. Operators of one rank group from
// the left, so A - B - C subtracts B first. A minus before a number becomes part of it, before
// anything else it is NEGATE_OP. Paths are stored from the last name to the first, and comments
// leave no trace.
constexpr const char* kValues = R"(
= 1 => 1
= ABS(A) => ABS([A])
= ADDDAYS(D, 1) => ADDDAYS([D], 1)
= ADDHOURS(D, 1) => ADDHOURS([D], 1)
= ADDMINUTES(CURRENTTIME(), N) => ADDMINUTES(CURRENTTIME, [N])
= BASE64TOTEXT(A) => BASE64TOTEXT([A])
= BCDTOHEX(A, 2) => BCDTOHEX([A], 2)
= BCDTOINT(A, 2) => BCDTOINT([A], 2)
= BCDTOTEXT(A) => BCDTOTEXT([A])
= CHOOSE(A, 2) => CHOOSE([A], 2)
= CLONE(A, 2) => CLONE([A], 2)
= CONVERT(A, "t") => CONVERT_OP([A], "t")
= COUNT(A) => COUNT([A])
= COUNTABS(A) => COUNTABS([A])
= COUNTSTRING(A, "x") => COUNTSTRING([A], "x")
= CPACKAGE(A, "x") => CPACKAGE([A], "x")
= CSERIESTOTEXT(A, "x") => CSERIESTOTEXT([A], "x")
= CSIZE(A) => CSIZE_OP([A])
= CTEXT(A, "x") => CTEXT_OP([A], "x")
= CURRENTDATE() => CURRENTDATE
= CURRENTDATETIME() => CURRENTDATETIME(1)
= CURRENTDATETIME("x") => CURRENTDATETIME("x")
= CURRENTTIME() => CURRENTTIME
= DATETONUMBER(D) => DATETONUMBER([D])
= DATETOTEXT(CURRENTDATE()) => DATETOTEXT(CURRENTDATE)
= DBLOOKUP("q", "f") => DBLOOKUP_OP("q", "f", 1)
= DBLOOKUP("q", "f", "n") => DBLOOKUP_OP("q", "f", "n")
= DBQUERY(A + "q", B) => DBQUERY_OP(ADD_OP([A], "q"), [B], 1)
= DDEQUERY(A, B, C) => DDEQUERY([A], [B], [C])
= DEFAULT(A) => DEFAULT([A])
= ECHOIN(1, A) => ECHOIN(1, [A])
= EITHER(A, B) => EITHER([A], [B])
= EITHER(A, B, C, NONE) => EITHER([A], EITHER(EITHER([B], [C]), NONE))
= EXIT("lib", "f", A) => EXIT("lib", "f", [A])
= EXTRACT(A, B = 1) => EXTRACT([A], EQ_OP([B], 1))
= EXTRACT(A WHERE B = 1) => EXTRACT([A], EQ_OP([B], 1))
= FAIL("x") => FAIL("x")
= FILLLEFT(A, "0", 5) => FILLLEFT([A], "0", 5)
= FILLRIGHT(A, "0", 5) => FILLRIGHT([A], "0", 5)
= FIND("a", A) => FIND("a", [A], 1)
= FIND("a", A, 2) => FIND("a", [A], 2)
= FROMBASETEN(A, 16) => FROMBASETEN([A], 16)
= FROMDATETIME(D) => FROMDATETIME([D], 1)
= FROMDATETIME(D, "x") => FROMDATETIME([D], "x")
= FROMNUMBER(N) => FROMNUMBER([N], 1)
= FROMNUMBER(N, "x") => FROMNUMBER([N], "x")
= GET("a", "b") => GET_OP("a", "b", 1)
= GET("a", "b", C) => GET_OP("a", "b", [C])
= GETANDSET(A, 1) => GETANDSET([A], 1, 1)
= GETANDSET(A, 1, 2) => GETANDSET([A], 1, 2)
= GETDIRECTORY() => GETDIRECTORY(1)
= GETFILENAME(Card) => GETFILENAME([Card])
= GETPARTITIONNAME(A) => GETPARTITIONNAME([A])
= GETRESOURCENAME() => GETRESOURCENAME(1)
= GETXMLERRORMSG(1) => GETXMLERRORMSG(1)
= HANDLEIN(1, A) => HANDLEIN(1, [A])
= HEXTEXTTOSTREAM("0D") => HEXTEXTTOSTREAM("0D")
= IF(A = 1, B) => IF(EQ_OP([A], 1), [B], NONE)
= IF(A = 1, "x", NONE) => IF(EQ_OP([A], 1), "x", NONE)
= INDEX(A) => INDEX([A])
= INDEXABS($) => INDEXABS([$])
= INT(N / 2) => INT(DIV_OP([N], 2))
= JEXIT("c", "m") => JEXIT("c", "m", 1, 1)
= JEXIT("c", "m", A) => JEXIT("c", "m", [A], 1)
= JEXIT("c", "m", A, B) => JEXIT("c", "m", [A], [B])
= LASTERRORCODE() => LASTERRORCODE
= LASTERRORMSG() => LASTERRORMSG
= LEAVEALPHA(A) => LEAVEALPHA([A])
= LEAVEALPHANUM(A) => LEAVEALPHANUM([A])
= LEAVENUM(A) => LEAVENUM([A])
= LEAVEPRINT(A) => LEAVEPRINT([A])
= LEFT(A, 1) => LEFT_OP([A], 1)
= LOOKUP(A, B = 1) => LOOKUP([A], EQ_OP([B], 1))
= LOWERCASE(A) => LOWERCASE([A])
= MAX(A) => MAX_OP([A])
= MID(A, 1, 2) => MID([A], 1, 2)
= MIN(A) => MIN_OP([A])
= MOD(7, 3) => MOD(7, 3)
= NORMXML(A) => NORMXML([A])
= NUMBERTODATE(N) => NUMBERTODATE([N])
= NUMBERTOTEXT(N) => NUMBERTOTEXT([N])
= OFFSET(A) => OFFSET_OP([A])
= PACK(12) => PACK(12)
= PACKAGE(A) => PACKAGE([A])
= PROPERCASE(A) => PROPERCASE([A])
= PUT("a", "b", C) => PUT_OP("a", "b", [C])
= QUOTEDTOTEXT(A) => QUOTEDTOTEXT([A])
= REFORMAT(A) => REFORMAT([A])
= REJECT(A) => REJECT_OP([A])
= REVERSEBYTE(A) => REVERSEBYTE([A])
= RIGHT(A, 1) => RIGHT_OP([A], 1)
= ROUND(N) => ROUND([N], 0)
= ROUND(N, 2) => ROUND([N], 2)
= RUN("m") => RUN_OP("m", 1)
= RUN("m", "-x") => RUN_OP("m", "-x")
= SEARCHDOWN(A, B, C) => SEARCHDOWN([A], [B], [C])
= SEARCHUP(A, B, C) => SEARCHUP([A], [B], [C])
= SERIESTOTEXT(A) => SERIESTOTEXT([A])
= SETLOGICALORDER(A, "x") => SETLOGICALORDER([A], "x")
= SETOFF(1, 2) => SETOFF(1, 2)
= SETON(1, 2) => SETON(1, 2)
= SETORIENTATIONLTR(A, "x") => SETORIENTATIONLTR([A], "x")
= SETORIENTATIONRTL(A, "x") => SETORIENTATIONRTL([A], "x")
= SETTEXTSHAPING(A) => SETTEXTSHAPING([A])
= SETTEXTSHAPINGOFF(A) => SETTEXTSHAPINGOFF([A])
= SETVISUALORDER(A, "x") => SETVISUALORDER([A], "x")
= SIZE(A) => SIZE_OP([A])
= SIZENEXTCOMPONENT() => SIZENEXTCOMPONENT
= SORTDOWN(A) => SORTDOWN([A])
= SORTUP(A) => SORTUP([A])
= SQRT(N) => SQRT([N])
= SQUEEZE(A, " ") => SQUEEZE([A], " ")
= STREAMTOHEXTEXT(A) => STREAMTOHEXTEXT([A])
= SUBSTITUTE(A, "a", "b") => SUBSTITUTE([A], "a", "b")
= SUBSTITUTE(A, "a", "b", "c", "d") => SUBSTITUTE(SUBSTITUTE([A], "a", "b"), "c", "d")
= SUM(N) => SUM([N])
= SYMBOL(65) => SYMBOL(65)
= TEXT(A) => TEXT_OP([A])
= TEXTTOBASE64(A) => TEXTTOBASE64([A])
= TEXTTOBCD(A) => TEXTTOBCD([A])
= TEXTTODATE(A) => TEXTTODATE([A])
= TEXTTONUMBER(A) => TEXTTONUMBER([A])
= TEXTTOQUOTED(A) => TEXTTOQUOTED([A])
= TEXTTOTIME(A) => TEXTTOTIME([A])
= TIMETOTEXT(T) => TIMETOTEXT([T])
= TOBASETEN(A, 16) => TOBASETEN([A], 16)
= TODATETIME(A) => TODATETIME([A], 1)
= TODATETIME(A, "x") => TODATETIME([A], "x")
= TONUMBER(A) => TONUMBER([A], 1)
= TONUMBER(A, "x") => TONUMBER([A], "x")
= TRIMLEFT(A) => TRIMLEFT([A], NONE)
= TRIMLEFT(A, "0") => TRIMLEFT([A], "0")
= TRIMRIGHT(A) => TRIMRIGHT([A], NONE)
= TRUNCATE(N) => TRUNCATE([N], 0)
= TRUNCATE(N, 2) => TRUNCATE([N], 2)
= UNIQUE(A) => UNIQUE([A])
= UNPACK(A) => UNPACK([A])
= UNZONE(A) => UNZONE([A])
= UPPERCASE(A) => UPPERCASE([A])
= VALID(A, "x") => VALID([A], "x")
= WORD(A, ",", 2) => WORD_OP([A], ",", 2)
= ZONE(1, 2) => ZONE(1, 2)
= INDEX(CHOOSE(A, 2)) => INDEX(CHOOSE([A], 2))
= INDEX(SEARCHUP(A, B, 1)) => INDEX(SEARCHUP([A], [B], 1))
= INDEX(LOOKUP(A, B = 1)) => INDEX(LOOKUP([A], EQ_OP([B], 1)))
= A + B - C * 2 / D => SUB_OP(ADD_OP([A], [B]), DIV_OP(MULT_OP([C], 2), [D]))
= A - B - C => SUB_OP(SUB_OP([A], [B]), [C])
= (A - (B - C)) => SUB_OP([A], SUB_OP([B], [C]))
= - 1 * 2 => MULT_OP(-1, 2)
= -A + +B => ADD_OP(NEGATE_OP([A]), [B])
= -SUM(N) => NEGATE_OP(SUM([N]))
= +5 + -.5 => ADD_OP(5, -.5)
= "a" + A + "b" => ADD_OP(ADD_OP("a", [A]), "b")
= "a" + A * B => ADD_OP("a", MULT_OP([A], [B]))
= ("a""b") => "a"b"
= NONE => NONE
= Map(A) => Map(MAP_PARAMETER([A]))
= Map(A, "x", 1 + 2) => Map(MAP_PARAMETER_LIST(MAP_PARAMETER_LIST(MAP_PARAMETER([A]), MAP_PARAMETER("x")), MAP_PARAMETER(ADD_OP(1, 2))))
= Outer(Inner(A), B) => Outer(MAP_PARAMETER_LIST(MAP_PARAMETER(Inner(MAP_PARAMETER([A]))), MAP_PARAMETER([B])))
= lib->f(A, B) + 1 => ADD_OP(lib->f(MAP_PARAMETER_LIST(MAP_PARAMETER([A]), MAP_PARAMETER([B]))), 1)
= lib->f () => lib->f(1)
= LAST(A) => LAST(MAP_PARAMETER([A]))
= A:B:C => [C STRUCTURE_COMPONENT B STRUCTURE_COMPONENT A]
= First Name:Order[2]:Orders[LAST]:$[1] => [$[1] STRUCTURE_COMPONENT Orders[LAST] STRUCTURE_COMPONENT Order[2] STRUCTURE_COMPONENT First Name]
= A:.:B => [B ABREV_STRUCTURE_COMPONENT A]
= B<>A => [A PARTITION B]
= A IN B IN COMPONENT => [COMPONENT_OP IN_OP B IN_OP A]
= A @ B:C => [C STRUCTURE_COMPONENT B COMMENT A]
= LAST:A => [A STRUCTURE_COMPONENT LAST]
= ABS:A => [A STRUCTURE_COMPONENT ABS]
= A /* one */ + B // two => ADD_OP([A], [B])
)";

// Conditions of structure rules. IF becomes WHEN here, with 1 for a third part that is left out,
// the same as for TRUE. Comparing with NONE, on either side, becomes ABSENT or PRESENT. The rows
// with several operators fix their ranks: "&" binds more closely than "|", and "^" more closely
// than "&". In a chain of "=" the last pair is grouped first. The last row has only a comment and
// must give no code at all, which is not an error.
constexpr const char* kConditions = R"(
ABSENT(A) => ABSENT([A])
ALL(A = 1) => ALL(EQ_OP([A], 1))
BINDABS(A) => BINDABS([A])
CONTAINSERRORS(A) => CONTAINSERRORS([A])
IF(A = 1, B = 2) => WHEN(EQ_OP([A], 1), EQ_OP([B], 2), 1)
IF(A = 1, B = 2, C = 3) => WHEN(EQ_OP([A], 1), EQ_OP([B], 2), EQ_OP([C], 3))
ISALPHA(A) => ISALPHA([A])
ISERROR(A) => ISERROR([A])
ISLOWER(A) => ISLOWER([A])
ISNUMBER(A) => ISNUMBER([A])
ISUPPER(A) => ISUPPER([A])
MEMBER(A, {"a", "b""c", NONE}) => MEMBER_OP([A], {"a","b""c",NONE})
MEMBER(A, {1, -2, 3.5}) => MEMBER_OP([A], {1,-2,3.5})
MEMBER(A, B) => MEMBER_OP([A], [B])
NOT(A = 1) => NOT(EQ_OP([A], 1))
ONERROR(A = 1, "x") => ONERROR(EQ_OP([A], 1), "x")
OR(A = 1) => OR(EQ_OP([A], 1))
PARTITION(A, B) => PARTITION_OP([A], [B])
PRESENT(A = 1) => PRESENT(EQ_OP([A], 1))
TESTOFF(1, 2) => TESTOFF(1, 2)
TESTON(1, 2) => TESTON(1, 2)
WHEN(A = 1, B = 2) => WHEN(EQ_OP([A], 1), EQ_OP([B], 2), 1)
WHEN(A = 1, B = 2, TRUE) => WHEN(EQ_OP([A], 1), EQ_OP([B], 2), 1)
A = 1 | B != 2 & C < 3 => BOOL_OR_OP(EQ_OP([A], 1), BOOL_AND_OP(NE_OP([B], 2), LT_OP([C], 3)))
A = 1 ^ B <= 2 & C > 3 => BOOL_AND_OP(BOOL_XOR_OP(EQ_OP([A], 1), LE_OP([B], 2)), GT_OP([C], 3))
A >= 1 = B = 2 => EQ_OP(GE_OP([A], 1), EQ_OP([B], 2))
(A) = 1 => EQ_OP([A], 1)
(A = 1) => EQ_OP([A], 1)
((A + 1) * 2 = 3) & FALSE => BOOL_AND_OP(EQ_OP(MULT_OP(ADD_OP([A], 1), 2), 3), 0)
A = NONE => ABSENT([A])
NONE != A => PRESENT([A])
$ = "x" => EQ_OP([$], "x")
 /* nothing */ => nothing
)";

// The old parser keeps a path as one text in the order in which it was written, without the spaces
// around its names. In the last row EQ_OP takes COMPONENT_OP and the path as its two operands, so
// something remains and "and more" is what the test expects.
constexpr const char* kOldPaths = R"(
A:B = 1 => EQ_OP(A:B, 1)
First  Name : Order[2]:.:$ = 1 => EQ_OP(First Name:Order[2]:.:$, 1)
A IN B<>C @ D = 1 => EQ_OP(A^B<>C@D, 1)
A:B IN COMPONENT = 1 => EQ_OP(COMPONENT_OP, A:B) and more
)";

TEST(Rules, ValuesBecomeCode) {
    CheckTable(kValues, kRuleMap);
}

TEST(Rules, ConditionsBecomeCode) {
    CheckTable(kConditions, kRuleStructure);
    // Both kinds of condition must give the same code, so one table serves for both.
    CheckTable(kConditions, kRuleIdentifier);
}

TEST(Rules, EveryFunctionIsInTheTables) {
    // Keeps the tables complete: a function that is added to the opcodes fails here until a row
    // uses it. BINDABS counts as well, although it has no signature.
    const std::string tables = std::string(kValues) + kConditions;
    for (const OpcodeInfo& info : kOpcodes) {
        const bool isFunction = info.isKeyword && !IsReserved(static_cast<int32_t>(info.code)) &&
                                info.code != Opcode::Last && info.code != Opcode::ExternalFunc;
        // Looks for the keyword with its parenthesis, as a rule would write it. The name in the
        // code can differ, as CONVERT becomes CONVERT_OP.
        EXPECT_TRUE(!isFunction || tables.find(std::string(info.Keyword()) + "(") != tables.npos) << info.name;
    }
}

TEST(Rules, OldPathsAreOneText) {
    // The last argument chooses the old parser; with the new one these paths would come out as
    // lists of records.
    CheckTable(kOldPaths, kRuleStructure, true);
}

}  // namespace
}  // namespace weft
