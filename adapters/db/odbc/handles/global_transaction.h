// Global transactions: the work of several sessions is done as a whole or not at all. The coordinator is this process.
//
// A session that can prepare does it in two phases (PostgreSQL, when its server allows prepared transactions). One that
// cannot may join, too: it commits between the phases. What the process left behind in need stands in the databases'
// lists of prepared transactions, as in "vrx_6b0c..._1of2": while that first one is there, all are to be rolled back,
// and when it is gone, the others are to be committed.

#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include "adapters/db/odbc/handles/handles.h"

namespace weft::db {

class WEFT_EXPORT GlobalTransaction {
  public:
    GlobalTransaction();
    GlobalTransaction(const GlobalTransaction&) = delete;
    /// Rolls back what nobody ended.
    ~GlobalTransaction() { Abort(); }

    /// The session stays open until the end. False: there is one already that cannot prepare. `question`: any, where
    /// the client seems to commit in a session that is gone; else null.
    bool Join(std::shared_ptr<OdbcSession> session, bool canPrepare, const char* question);
    /// False: nothing was done, and everything can still be aborted; or some may be done, see WhatToDo.
    bool Commit();
    /// False also when it is too late.
    bool Abort();
    /// For people, when a database keeps what it has prepared: it waits there. Else empty.
    std::string WhatToDo() const;
    /// Once it is aborted: whether it failed for a passing reason.
    bool MayPass() const { return mayPass_ && !isDoubtful_; }
    /// Some of it is committed, or may be.
    bool MayBeStored() const { return isDecided_ || isDoubtful_; }
    /// What the database said when something failed.
    const std::string& Reason() const { return reason_; }

  private:
    struct Member {
        std::shared_ptr<OdbcSession> session;
        bool canPrepare = false;
        const char* question = nullptr;
        std::string prepared;  ///< its name in the database, once it may be there
    };
    bool Run(const OdbcSession& session, const std::string& sql, Diagnostics& why);
    bool RunAlone(OdbcSession& session, const std::string& sql, Diagnostics& why);
    bool FinishPrepared(const Member& member, bool rollBack);
    bool End(OdbcSession& session, bool rollBack);
    bool Finish(Member& member, bool rollBack);
    bool FinishAll(bool rollBack);

    std::vector<Member> members_;  ///< last the one that cannot prepare
    const std::string name_;       ///< no other process has it
    std::string reason_;
    std::chrono::seconds patience_{30};  ///< with servers that begin anew
    bool isDecided_ = false;             ///< to commit, and it was begun
    bool isPartlyDone_ = false;          ///< some of it is committed for sure
    bool isBroken_ = false;              ///< a member has lost its work, so that no other try can commit
    bool mayPass_ = false;               ///< as its session ended, or others were in its way
    bool isDoubtful_ = false;            ///< nobody knows whether the one that cannot prepare has committed
    bool isGivenUp_ = false;             ///< a database that has prepared cannot be told to roll back
};

/// The open one of a map, which its cards join wherever they run; null when there is none.
WEFT_EXPORT std::shared_ptr<GlobalTransaction> TransactionOf(const void* map);
/// Whatever the map had open is rolled back. Null: it has none any more.
WEFT_EXPORT void SetTransactionOf(const void* map, std::shared_ptr<GlobalTransaction>);

}  // namespace weft::db
