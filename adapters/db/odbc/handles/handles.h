// Sessions and statements of ODBC, freed with their objects.
//
//     OdbcSession session(2);
//     Diagnostics why;
//     if (!session.Connect("lite", "", "", why)) return Report(why);
//     OdbcStatement statement(session);
//     if (!statement.Prepare("insert into t values (?)")) return Report(statement.Why("SQLPrepare"));
//
// A library of its own, so that the adapters of a process connect under one lock: a driver manager's first calls, and
// some drivers' connects, change the whole process.

#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "host/export.h"

namespace weft::db {

/// Why a call failed, as the database says it.
struct WEFT_EXPORT Diagnostics {
    struct Record {
        std::string state, text;
        int number = 0;  ///< the database's own
    };
    std::string call;
    std::vector<Record> records;

    bool Has(std::string_view state) const;
    bool HasOneOf(std::span<const int> numbers) const;
};

/// Whoever reads a result that still lies with the database.
class RowReader {
  public:
    /// Fetches what is left, as the session is wanted for something else.
    virtual void KeepRest() = 0;

  protected:
    ~RowReader() = default;
};

class WEFT_EXPORT OdbcSession {
  public:
    /// version: of ODBC, which decides the numbers of types: 2 or 3.
    explicit OdbcSession(int version);
    OdbcSession(const OdbcSession&) = delete;
    /// Rolls back what is open.
    ~OdbcSession();

    /// With an empty user the data source says who connects. Nothing is committed by itself from then on.
    bool Connect(const std::string& source, const std::string& user, const std::string& password, Diagnostics& why);
    /// As the other one did.
    bool Connect(const OdbcSession& other, Diagnostics& why) {
        return Connect(other.login_.source, other.login_.user, other.login_.password, why);
    }
    /// False also when the driver took another value in place of this one.
    bool SetAttribute(int attribute, uintptr_t value, Diagnostics& why);
    bool End(bool rollBack, Diagnostics& why);

    /// False once the database has closed the session; rows that were not committed are gone with it.
    bool IsAlive() const;
    std::string Info(uint16_t what) const;
    uint32_t InfoBits(uint16_t what) const;
    /// PostgreSQL's client takes so many rows of a result at once from then on, also of one that is open. Others decide
    /// for themselves.
    void TakeRows(size_t atOnce) const;
    /// Before each command. Some databases have one result at a time: who read the earlier one keeps its rest. Whoever
    /// asks for rows is told in the same way, and calls Leave when it has them all, or gives them up.
    void MakeFree(RowReader* next = nullptr) const;
    void Leave(const RowReader* reader) const;
    /// The client changes numbers that do not fit, and cuts texts above LongestText, without a word.
    bool ChangesValues() const { return changesValues_; }
    size_t LongestText() const { return longestText_; }
    /// Of a statement that the server refused, the client may say that it is done with a remark.
    bool HidesFailures() const { return hidesFailures_; }
    void* Handle() const { return connection_; }
    const std::string& Source() const { return login_.source; }

  private:
    struct Login {
        std::string source, user, password;
    };

    Login login_;
    void* environment_ = nullptr;
    void* connection_ = nullptr;
    bool isConnected_ = false, takesRowsAsTold_ = false, hasOneResult_ = false, changesValues_ = false,
         hidesFailures_ = false;
    size_t longestText_ = SIZE_MAX;
    mutable RowReader* reader_ = nullptr;
};

class WEFT_EXPORT OdbcStatement {
  public:
    /// Look at Handle(): it is null when the session refuses.
    explicit OdbcStatement(const OdbcSession& session);
    OdbcStatement(const OdbcStatement&) = delete;
    ~OdbcStatement();

    bool Prepare(const std::string& sql);
    /// The call's own answer: a statement that changed no row is no failure.
    int Execute();
    /// Gives up the rows that are still to come; the statement can be executed again.
    void Close();
    /// From another thread.
    void Cancel();
    /// A value of the present row, as characters; empty for NULL. Columns count from 1 and are read in their order.
    std::string ValueText(uint16_t column) const;
    /// Once after a call that failed, before any other call.
    Diagnostics Why(const char* call) const;
    void* Handle() const { return handle_; }

  private:
    void* handle_ = nullptr;
    const bool hidesFailures_;
};

/// The names of all data sources that are set up here, but for those of a driver that calls itself `without`.
WEFT_EXPORT std::vector<std::string> DataSources(const char* without = nullptr);

}  // namespace weft::db
