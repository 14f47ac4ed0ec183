// What buildmap finds out about a document of maps by itself: where its maps, cards and rules stand.

#pragma once

#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

class MapDocument {
  public:
    explicit MapDocument(std::string_view text);

    /// Where the map has this rule, else the object or the card of this name; else where the map itself begins.
    size_t LineOf(const std::string& map, const std::string& object, const std::string& rule) const;

    /// Whether the map says what becomes of characters that an output's character set lacks.
    bool HasFallback(const std::string& map) const { return withFallback_.contains(map); }

    /// Lines of commands that tell a database's password.
    const std::vector<size_t>& Passwords() const { return passwords_; }

    /// The files of all cards' types, as the cards name them.
    const std::set<std::string>& TypeTrees() const { return trees_; }

    /// The types of all input cards.
    const std::set<std::string>& ReadTypes() const { return read_; }

  private:
    std::unordered_map<std::string, size_t> lines_;
    std::unordered_set<std::string> withFallback_;
    std::set<std::string> trees_, read_;
    std::vector<size_t> passwords_;
};
