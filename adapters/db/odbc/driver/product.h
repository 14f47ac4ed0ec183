// What a database can do beyond ODBC, and what else is known of it: a row for each product, by what it calls itself.

#pragma once

#include <climits>
#include <span>
#include <string_view>

namespace weft::db {

/// Statements are null where there is none, and versions are the first that can; kNever: none can.
struct Product {
    static constexpr int kNever = INT_MAX;

    std::string_view name = "";  ///< as SQL_DBMS_NAME tells it; empty: all others

    // Transactions
    bool hasSavepoints = false;
    bool survivesDeadlocks = false;  ///< the statement alone is undone; elsewhere the transaction is gone
    /// Its own numbers of deadlocks, of locks that others keep, and of rows that they have changed meanwhile.
    std::span<const int> conflicts = {};
    std::span<const int> noRoom = {};            ///< its own numbers of a disk or memory that is full
    const char* endedWhenItRuns = nullptr;       ///< succeeds only when the transaction is over
    const char* openTransactions = nullptr;      ///< asks for their number
    const char* preparedTransactions = nullptr;  ///< asks how many there may be
    const char* anyNumber = nullptr;             ///< asks for 0: its client seems to commit in a session that is gone
    const char* mayAskOutcomes = nullptr;        ///< "true" when the user may ask the next three
    const char* transaction = nullptr;           ///< asks for the number of the session's own; "0": it changed nothing
    const char* lifetime = nullptr;              ///< asks for marks that another server has not, nor this after a crash
    const char* outcome = nullptr;               ///< "%s": number and marks; "committed", "aborted", "unknown" for ever
    int tellsOutcomesSince = kNever;             ///< these four
    bool locksReaders = false;                   ///< who has read in a transaction cannot wait to write in it

    // Sessions
    bool usersAreSchemas = false;             ///< names without a schema lead to the user's own
    const char* ownSchema = nullptr;          ///< asks where names without one lead to
    const char* serverProcess = nullptr;      ///< asks who serves the session
    const char* interruptsProcess = nullptr;  ///< "%s": that one
    const char* codePage = nullptr;           ///< asks for that of texts that are not Unicode
    const char* takesPlainDates = nullptr;    ///< makes the session understand "2024-02-03 04:05:06"

    const char* clocks = nullptr;  ///< asks for the offsets of the session's zone, in winter and in summer

    // Statements
    const char* timeWithZone = nullptr;  ///< "%s": the column, whose zone its client would drop
    bool alwaysQuotes = false;           ///< names without quotes could be words of its own
    bool countsOnlyChanges = false;      ///< an UPDATE that finds a row with the same values counts none
    int rowListsSince = kNever;          ///< "VALUES (1, 'a'), (2, 'b')"
    bool keepsPartsOfLists = false;      ///< a trigger may keep the rows before a refused one
    int givesCountersSince = kNever;     ///< only says OVERRIDING SYSTEM VALUE when a row has a value for its counter
    bool switchesCounters = false;       ///< takes such values only after SET IDENTITY_INSERT
    bool hasSequences = false;           ///< counters that go on where they were, whatever rows brought along
    int proceduresSince = kNever;        ///< which are called in another way than functions
    bool resultsAreRows = false;         ///< functions answer with a row, not through "?="

    // Its client
    bool describesByRunning = false;  ///< it hears that it is to stop while it executes, and not while it describes
    bool cutsColumnNames = false;     ///< of "Kd.Nr" it tells "Nr"
    bool endsAtComments = false;      ///< newer releases read nothing behind "--"
    bool seesNoValues = false;        ///< of "VALUES (1, 'a')" it gives no rows, unless WITH stands in front
    bool seesNoReturning = false;     ///< the same with "INSERT ... RETURNING"
    bool readsWithByCursor = false;   ///< which takes no statement that changes rows, unless a comment hides its WITH
    bool takesTimesAsTexts = false;   ///< it refuses the parts of their seconds, which the database takes
    bool keepsFirstLength = false;    ///< of a binary value that is bound again
    bool hidesDecimals = false;       ///< it tells them as texts, and writes 0.000001 as 1.0e-06
    bool writesUuidsLarge = false;    ///< the database itself has small letters
    bool hasFarDates = false;         ///< infinity, and years of five digits, which come as something else

    /// With the package orafce it stands in for Oracle.
    bool actsAsOracle = false;
};

const Product& ProductNamed(std::string_view name);

}  // namespace weft::db
