// Global transactions: the work of several sessions is done as a whole or not at all. The coordinator is this process.
//
// A session that can prepare does it in two phases (PostgreSQL, when its server allows prepared transactions). One that
// cannot may join, too: it commits between the phases. What the process left behind in need stands in the database's
// list of prepared transactions.

#pragma once

#include <memory>
#include <string>
#include <vector>

#include "adapters/db/odbc/handles/handles.h"

namespace weft::db {

class GlobalTransaction {
  public:
    GlobalTransaction() = default;
    GlobalTransaction(const GlobalTransaction&) = delete;
    /// Rolls back what nobody ended.
    ~GlobalTransaction() { Abort(); }

    /// The session stays open until the end. False: there is one already that cannot prepare.
    bool Join(std::shared_ptr<OdbcSession> session, bool canPrepare);
    /// False: nothing was done, and everything can still be aborted; or some is done, see Unfinished.
    bool Commit();
    /// False also when it is too late.
    bool Abort();
    /// The names of what is prepared and should be committed, but its database did not do it. It waits there.
    std::vector<std::string> Unfinished() const;

  private:
    struct Member {
        std::shared_ptr<OdbcSession> session;
        bool canPrepare = false;
        std::string prepared;  ///< its name in the database, once it is
    };
    static bool Finish(Member& member, bool rollBack);
    bool FinishAll(bool rollBack);

    std::vector<Member> members_;
    bool isDecided_ = false;  ///< to commit: some of it is done
    bool isBroken_ = false;   ///< a member has lost its work, so that no other try can commit
};

/// That of the calling thread, else of the map; null when none was begun.
std::shared_ptr<GlobalTransaction> TransactionFor(const void* map);

}  // namespace weft::db
