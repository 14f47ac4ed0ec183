// The rows of a query, or what a procedure answers, go into the adapter's output stream.

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "adapters/db/framework/driver.h"

namespace weft::db {

/// 0: there are more rows for the next call of this adapter; DB_ALL_DATA: the last ones are in the stream.
int RunQuery(QPIOBJ* adapter, Connection& connection);

/// What stands in ":bind(...)" outside of quotes becomes a value, its place a marker. Null when a bracket is missing.
struct BoundText {
    std::string sql;
    std::vector<std::string> values;
};
std::optional<BoundText> TakeBinds(std::string_view statement);
/// "[N] 12.5" becomes "12.5" and tells that it is a number: 'N'; 'T' is a text, 'D' a date, 0 what has no such mark.
char TakeTypeMark(std::string& value);

/// "CALL ?= name(?, 'literal', :bind('literal'), [a|b])": what the call gives to the procedure, and what it wants back.
struct ProcedureCall {
    struct Argument {
        bool isMarker = false;  ///< the card gets the value back
        Value value;
    };
    std::string name;
    bool wantsReturn = false;
    bool hasList = false;  ///< without one, the card gets all parameters
    std::vector<Argument> arguments;
};
std::optional<ProcedureCall> ReadCall(std::string_view statement);

/// A call beside what the database says of its procedure.
struct CallPlan {
    struct Parameter {
        Column column;
        Value value;
        bool isMarker = true;
    };
    std::string sql;
    std::vector<Parameter> parameters;
};
/// DB_BAD_CALL when the arguments do not fit; the parameters are in the plan then, too.
int PlanCall(Connection& connection, std::string_view statement, CallPlan& plan);

}  // namespace weft::db
