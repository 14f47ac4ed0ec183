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
    /// False: nothing was done, and everything can still be aborted.
    bool Commit();
    bool Abort();

  private:
    struct Member {
        std::shared_ptr<OdbcSession> session;
        bool canPrepare = false;
        std::string prepared;  ///< its name in the database, once it is
    };
    void Finish(Member& member, bool rollBack) const;

    std::vector<Member> members_;
};

/// That of the calling thread, else of the map; null when none was begun.
std::shared_ptr<GlobalTransaction> TransactionFor(const void* map);

}  // namespace weft::db
