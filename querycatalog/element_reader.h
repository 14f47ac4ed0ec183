// What the elements of the tagged forms and of XML mean. Both tell the same tree:
//
//     QDQ > DATABASE name > TYPE, PLATFORM, ... QUERY name > SQLStmt, TRIGGER, TABLELIST
//                                               TABLE name > KEYS

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "querycatalog/query_file.h"

namespace weft::querycatalog {

class ElementReader {
  public:
    explicit ElementReader(QueryFile& file) : file_(file) {}

    void Begin(std::string_view element, std::string name);
    /// False when such an element cannot stand here, or not with this text.
    bool End(const std::string& text);

  private:
    bool EndInDatabase(std::string_view element, const std::string& text);
    bool EndInQuery(std::string_view element, const std::string& text);

    QueryFile& file_;
    std::vector<std::string> open_;
    std::string table_;
};

}  // namespace weft::querycatalog
