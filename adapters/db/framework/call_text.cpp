/*
 * Takes apart statements that carry their values in the text: "CALL name(...)" and statements with
 * ":bind(...)" in them. The small helpers read from the front of a string_view and cut off what
 * they have taken, so their calls follow the order of the text; a null result means that the text
 * has no proper end, and the whole statement is given up. ReadCall splits a call without asking
 * the database. PlanCall then has the connection describe the procedure, pairs the arguments with
 * its parameters and gets the SQL text.
 */
#include <algorithm>

#include "adapters/db/framework/card_rows.h"
#include "adapters/db/framework/query.h"
#include "host/texts.h"

namespace weft::db {
namespace {

constexpr std::string_view kBind = ":bind";

void PassBlanks(std::string_view& text) {
    // For text of nothing but blanks the search gives npos; the minimum makes that its length, as
    // more must not be removed.
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
}

/// Up to the closing quote, a doubled one standing for itself. Null without an end.
std::optional<std::string> TakeQuoted(std::string_view& text) {
    std::string value;
    text.remove_prefix(1);
    while (!text.empty()) {
        const char c = text.front();
        text.remove_prefix(1);
        // A quote ends the value only if no second one follows: 'it''s' gives it's.
        if (c == '\'' && !text.starts_with('\'')) return value;
        if (c == '\'') text.remove_prefix(1);
        value += c;
    }
    return std::nullopt;
}

// The character that ends the word stays in the text for the caller to check. Blanks before it are
// passed but not returned: "ab  ,c" gives "ab" and leaves ",c". Separators before `from` belong to
// the value.
std::string TakeBare(std::string_view& text, std::string_view ends, size_t from = 0) {
    const std::string_view value = text.substr(0, std::min(text.find_first_of(ends, from), text.size()));
    text.remove_prefix(value.size());
    return std::string(value.substr(0, value.find_last_not_of(" \t\r\n") + 1));
}

/// How long a "[a|[b|c]]" is at the beginning; 0: there is none that ends.
size_t GroupLength(std::string_view text) {
    static const char kRelease = RowFormat().release;
    int depth = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        depth += text[i] == '[' ? 1 : text[i] == ']' ? -1 : 0;
        // "[a|[b|c]]" comes back to depth 0 at its ninth character, so its length is 9.
        if (depth == 0) return i == 0 ? 0 : i + 1;
        // A released bracket must not change the depth.
        if (text[i] == kRelease) ++i;
    }
    return 0;
}

/// ":bind(value)" without its word, also where the value has no quotes. Null when a bracket is missing.
std::optional<std::string> TakeBind(std::string_view& text) {
    text.remove_prefix(kBind.size());
    if (!text.starts_with('(')) return std::nullopt;
    text.remove_prefix(1);
    PassBlanks(text);
    std::optional<std::string> value = text.starts_with('\'') ? TakeQuoted(text) : std::optional(TakeBare(text, ")"));
    PassBlanks(text);
    if (!value || !text.starts_with(')')) return std::nullopt;
    text.remove_prefix(1);
    return value;
}

bool BeginsWithBind(std::string_view text) {
    return EqualFolded(text.substr(0, kBind.size()), kBind);
}

/// "'text'", ":bind('text')", "[a|b]" or a bare word. Null when it has no end.
std::optional<Value> TakeArgument(std::string_view& text) {
    const bool isBound = BeginsWithBind(text);
    if (isBound || text.starts_with('\'')) {
        std::optional<std::string> value = isBound ? TakeBind(text) : TakeQuoted(text);
        if (!value) return std::nullopt;
        if (isBound) TakeTypeMark(*value);  // the parameter has its own type
        return Value{std::move(*value), false};
    }
    // The end is looked for behind the group, so "[a,b],c" gives "[a,b]" and not "[a". An empty
    // word is NULL, while '' is a text of no characters.
    const std::string word = TakeBare(text, ",)", GroupLength(text));
    return Value{word, word.empty()};
}

}  // namespace

std::optional<BoundText> TakeBinds(std::string_view statement) {
    BoundText out;
    bool isQuoted = false;
    while (!statement.empty()) {
        if (isQuoted || !BeginsWithBind(statement)) {
            // A doubled quote switches twice and so changes nothing. Inside quotes ":bind" stays
            // plain text.
            isQuoted ^= statement.front() == '\'';
            out.sql += statement.front();
            statement.remove_prefix(1);
            continue;
        }
        const std::optional<std::string> value = TakeBind(statement);
        if (!value) return std::nullopt;
        out.sql += '?';
        out.values.push_back(*value);
    }
    return out;
}

// "[NUM] 12" becomes "12" and gives 'N'; "[1] a" stays as it is and gives 0, since 1 is no known
// mark.
char TakeTypeMark(std::string& value) {
    constexpr std::string_view kMarks[] = {"T", "TEXT", "N", "NUM", "NUMBER", "D", "DATE"};
    constexpr std::string_view kSeparators = " :";  // without one it is a text such as "[1]"
    const size_t end = value.find(']');
    // Without a ']' the sum end + 1 wraps round to 0, and the '[' found there is no separator, so
    // the answer is 0 too.
    if (!value.starts_with('[') || end + 1 >= value.size() || kSeparators.find(value[end + 1]) == value.npos) return 0;
    const std::string mark = UpperAscii(value.substr(1, end - 1));
    if (std::ranges::find(kMarks, mark) == std::end(kMarks)) return 0;
    value.erase(0, end + 2);
    return mark[0];
}

std::optional<ProcedureCall> ReadCall(std::string_view statement) {
    constexpr size_t kWord = 4;  // "CALL"
    ProcedureCall call;
    // The statement has to begin with this word: it is removed without a look at it.
    statement.remove_prefix(kWord);
    PassBlanks(statement);
    if (statement.starts_with('?')) {
        call.wantsReturn = true;
        statement.remove_prefix(std::min(statement.find_first_not_of("?= "), statement.size()));
    }
    call.name = TakeBare(statement, " (");
    PassBlanks(statement);
    // Without a list PlanCall counts all parameters as given; "name()" gives none.
    if (statement.empty()) return call;
    if (!statement.starts_with('(')) return std::nullopt;
    call.hasList = true;
    do {
        statement.remove_prefix(1);
        PassBlanks(statement);
        // Only directly behind the opening bracket does this mean no arguments. "p(1,)" has two,
        // the second one NULL.
        if (statement.starts_with(')') && call.arguments.empty()) break;
        const bool isMarker = statement.starts_with('?');
        if (isMarker) statement.remove_prefix(std::min(statement.find_first_not_of("?/\\ "), statement.size()));
        std::optional<Value> value = TakeArgument(statement);
        if (!value) return std::nullopt;
        call.arguments.push_back({isMarker, std::move(*value)});
        PassBlanks(statement);
    } while (statement.starts_with(','));
    const bool isWhole = statement.starts_with(')') && statement.find_first_not_of(" \t\r\n;", 1) == statement.npos;
    return isWhole ? std::optional(std::move(call)) : std::nullopt;
}

/// The members of an object or list, which stand in the text as in a card.
static bool TakeParts(const Column& column, Value& value) {
    if (!IsGroup(column.kind) || value.isNull) return true;
    // The text moves out first, because `value` is emptied to receive the parts while `rest` still
    // looks at the characters.
    const std::string text = std::move(value.text);
    std::string_view rest = text;
    value = {};
    return CardRows::TakeGroup(rest, {}, column, value) && rest.empty();
}

int PlanCall(Connection& connection, std::string_view statement, CallPlan& plan) {
    const std::optional<ProcedureCall> call = ReadCall(statement);
    if (!call) {
        connection.lastError = "A call is CALL name(value, ...) and no more; a value is a word, a 'text' or ?.";
        return DB_BAD_CALL;
    }
    std::vector<Column> parameters;
    // Cleared so that a text found below comes from the description: no parameters and an error
    // mean no procedure, no parameters alone mean one that takes none.
    connection.lastError.clear();
    if (const int code = connection.DescribeProcedure(call->name, parameters)) return code;
    if (parameters.empty() && !connection.lastError.empty()) return DB_NO_RESULT;  // it is not there
    const auto isReturn = [](const Column& column) { return column.passing == Passing::Return; };
    if (call->wantsReturn && std::ranges::none_of(parameters, isReturn)) {
        connection.trace.Error("Procedure/function %s does not return a value but one was requested.", call->name);
        return DB_NO_RETURN_VALUE;
    }
    if (!call->wantsReturn) std::erase_if(parameters, isReturn);
    // Arguments are paired by index from the front, so the plan has to come without parameters.
    // The columns move away here; only the size of `parameters` may be used afterwards.
    for (Column& parameter : parameters) plan.parameters.push_back({std::move(parameter)});
    const size_t first = call->wantsReturn ? 1 : 0;
    const size_t given = call->hasList ? call->arguments.size() : parameters.size() - first;
    // Surplus arguments are not stored and missing ones leave their parameter untouched; the count
    // at the end refuses both. With a return value, two parameters and one argument, 3 is compared
    // with 1 + 1.
    for (size_t i = 0; i < call->arguments.size() && first + i < parameters.size(); ++i) {
        plan.parameters[first + i].value = call->arguments[i].value;
        plan.parameters[first + i].isMarker = call->arguments[i].isMarker;
    }
    for (CallPlan::Parameter& parameter : plan.parameters) {
        if (TakeParts(parameter.column, parameter.value)) continue;
        connection.lastError = FormatTemplate("The value of %s is no [a|b].", parameter.column.name);
        return DB_NO_OBJECT;
    }
    plan.sql = connection.CallText(call->name, given, call->wantsReturn);
    if (parameters.size() == given + first) return 0;
    connection.lastError =
        FormatTemplate("%s has %d parameters, the call %d.", call->name, parameters.size() - first, given);
    if (call->wantsReturn) {
        connection.lastError += FormatTemplate(
            " Of functions with one name the first is called, with all parameters; SELECT %s(...) finds the others.",
            call->name);
    }
    return DB_BAD_CALL;
}

}  // namespace weft::db
