#include <algorithm>

#include "adapters/db/framework/query.h"
#include "host/texts.h"

namespace weft::db {
namespace {

constexpr std::string_view kBind = ":bind";

void PassBlanks(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
}

/// Up to the closing quote, a doubled one standing for itself. Null without an end.
std::optional<std::string> TakeQuoted(std::string_view& text) {
    std::string value;
    text.remove_prefix(1);
    while (!text.empty()) {
        const char c = text.front();
        text.remove_prefix(1);
        if (c == '\'' && !text.starts_with('\'')) return value;
        if (c == '\'') text.remove_prefix(1);
        value += c;
    }
    return std::nullopt;
}

std::string TakeBare(std::string_view& text, std::string_view ends) {
    const std::string_view value = text.substr(0, std::min(text.find_first_of(ends), text.size()));
    text.remove_prefix(value.size());
    return std::string(value.substr(0, value.find_last_not_of(" \t\r\n") + 1));
}

}  // namespace

std::optional<BoundText> TakeBinds(std::string_view statement) {
    BoundText out;
    bool isQuoted = false;
    while (!statement.empty()) {
        if (isQuoted || !EqualFolded(statement.substr(0, kBind.size()), kBind)) {
            isQuoted ^= statement.front() == '\'';
            out.sql += statement.front();
            statement.remove_prefix(1);
            continue;
        }
        statement.remove_prefix(kBind.size());
        if (!statement.starts_with('(')) return std::nullopt;
        statement.remove_prefix(1);
        PassBlanks(statement);
        const std::optional<std::string> value =
            statement.starts_with('\'') ? TakeQuoted(statement) : std::optional(TakeBare(statement, ")"));
        PassBlanks(statement);
        if (!value || !statement.starts_with(')')) return std::nullopt;
        statement.remove_prefix(1);
        out.sql += '?';
        out.values.push_back(*value);
    }
    return out;
}

std::optional<ProcedureCall> ReadCall(std::string_view statement) {
    constexpr size_t kWord = 4;  // "CALL"
    ProcedureCall call;
    statement.remove_prefix(kWord);
    PassBlanks(statement);
    if (statement.starts_with('?')) {
        call.wantsReturn = true;
        statement.remove_prefix(std::min(statement.find_first_not_of("?= "), statement.size()));
    }
    call.name = TakeBare(statement, " (");
    PassBlanks(statement);
    if (statement.empty()) return call;
    if (!statement.starts_with('(')) return std::nullopt;
    do {
        statement.remove_prefix(1);
        PassBlanks(statement);
        if (statement.starts_with(')') && call.arguments.empty()) return call;
        ProcedureCall::Argument argument;
        if (statement.starts_with('\'')) {
            const std::optional<std::string> value = TakeQuoted(statement);
            if (!value) return std::nullopt;
            argument.value = {*value, false};
        } else {
            std::string text = TakeBare(statement, ",)");
            argument.isMarker = text.starts_with('?');
            if (argument.isMarker) text.erase(0, std::min(text.find_first_not_of("?/\\ "), text.size()));
            argument.value = {text, text.empty()};
        }
        call.arguments.push_back(std::move(argument));
        PassBlanks(statement);
    } while (statement.starts_with(','));
    return statement.starts_with(')') ? std::optional(std::move(call)) : std::nullopt;
}

int PlanCall(Connection& connection, std::string_view statement, CallPlan& plan) {
    const std::optional<ProcedureCall> call = ReadCall(statement);
    if (!call) return DB_BAD_CALL;
    std::vector<Column> parameters;
    connection.lastError.clear();
    if (const int code = connection.DescribeProcedure(call->name, parameters)) return code;
    if (parameters.empty() && !connection.lastError.empty()) return DB_NO_RESULT;  // it is not there
    const auto isReturn = [](const Column& column) { return column.passing == Passing::Return; };
    if (call->wantsReturn && std::ranges::none_of(parameters, isReturn)) {
        connection.trace.Error("Procedure/function %s does not return a value but one was requested.", call->name);
        return DB_NO_RETURN_VALUE;
    }
    if (!call->wantsReturn) std::erase_if(parameters, isReturn);
    for (Column& parameter : parameters) plan.parameters.push_back({std::move(parameter)});
    const size_t first = call->wantsReturn ? 1 : 0, given = call->arguments.size();
    for (size_t i = 0; i < given && first + i < parameters.size(); ++i) {
        plan.parameters[first + i].value = call->arguments[i].value;
        plan.parameters[first + i].isMarker = call->arguments[i].isMarker;
    }
    plan.sql = connection.CallText(call->name, given, call->wantsReturn);
    if (parameters.size() == given + first) return 0;
    connection.lastError =
        FormatTemplate("%s has %d parameters, the call %d.", call->name, parameters.size() - first, given);
    return DB_BAD_CALL;
}

}  // namespace weft::db
