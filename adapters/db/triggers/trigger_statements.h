// What drivers with triggers have in common: their statements, and the entries of messages.

#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "adapters/db/framework/driver.h"
#include "adapters/db/framework/triggers.h"

namespace weft::db {

class TriggerStatements : public TriggerDriver {
  public:
    /// The connection outlives this.
    explicit TriggerStatements(Connection& connection) : connection_(connection) {}

    int Test(const std::string& query, bool& holds) override;

  protected:
    using Texts = std::vector<std::string>;

    /// Commits after success, else rolls back.
    int End(int code);
    int Run(const std::string& sql, const Texts& values = {});
    /// The first column of all rows.
    int Numbers(const std::string& sql, const Texts& values, std::vector<int64_t>& numbers);

    Connection& connection_;
};

/// "41,42"
std::string EventList(const std::vector<int64_t>& events);

/// A run that was undone gets the changes of named rows once more; all others are done with.
struct SettledEvents {
    std::vector<int64_t> done, repeated;
};
SettledEvents ReadSettledEvents(std::string_view message, bool isUndone);

/// Settings have several names.
std::optional<std::string> FirstVariable(std::initializer_list<const char*> names);

}  // namespace weft::db
