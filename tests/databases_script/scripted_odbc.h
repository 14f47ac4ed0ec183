// A database's client that answers from a script, and keeps a record of what it was asked.

#pragma once

#include <deque>
#include <map>
#include <string>
#include <vector>

namespace weft::test {

struct Script {
    struct Failure {
        std::string state, text;
        int number = 0;  ///< the database's own
    };
    /// What was called, with the texts and numbers that matter: "SQLConnect shop".
    std::vector<std::string> calls;
    /// The next calls that begin so fail, with these reasons; after that they succeed.
    std::map<std::string, std::deque<std::vector<Failure>>> failures;
    /// Rows of the statement that contains the text.
    std::map<std::string, std::vector<std::vector<std::string>>> rows;
    bool isLost = false;
    std::string product;  ///< what the database calls itself
    std::string quote;    ///< what it puts around names
    std::string driver;
    bool changesRows = true;  ///< else an UPDATE finds all values as they were

    size_t Count(const std::string& call) const;
};

/// Of the present test.
extern Script script;

}  // namespace weft::test
