// The oldest form: texts behind the lengths that a head of decimal numbers gives.
//
//     QuilQueries     000         1      6      4      8orderssshopselect 1       head, then the queries
//     QuilDatabases   000         1ODBC      Y        16shop.lite.u.p.            head, then the databases; "." is a
//     zero
#include <charconv>

#include "formats/scrambled_text.h"
#include "querycatalog/query_file.h"
#include "querycatalog/querycatalog.h"

namespace weft::querycatalog {
namespace {

class RecordReader {
  public:
    explicit RecordReader(std::string_view text) : rest_(text) {}

    bool Ok() const { return isOk_; }
    std::string_view Take(size_t size) {
        if (size > rest_.size()) isOk_ = false;
        const std::string_view taken = isOk_ ? rest_.substr(0, size) : std::string_view();
        rest_.remove_prefix(taken.size());
        return taken;
    }
    size_t Number(size_t width) {
        std::string_view digits = Take(width);
        digits.remove_prefix(std::min(digits.find_first_not_of(' '), digits.size()));
        size_t value = 0;
        std::from_chars(digits.data(), digits.data() + digits.size(), value);
        return value;
    }
    /// How many records follow a head.
    size_t Count() {
        constexpr size_t kBeforeCount = 20, kCount = 10;
        Take(kBeforeCount);
        return Number(kCount);
    }

  private:
    std::string_view rest_;
    bool isOk_ = true;
};

std::string_view NextText(std::string_view& data) {
    const std::string_view text = data.substr(0, data.find('\0'));
    data.remove_prefix(std::min(data.size(), text.size() + 1));
    return text;
}

}  // namespace

int ReadRecordForm(std::string_view text, QueryFile& file) {
    constexpr size_t kLength = 7, kKeyword = 10, kDataLength = 10;
    file.form = Form::Records;
    RecordReader reader(text);
    for (size_t left = reader.Count(); left > 0 && reader.Ok(); --left) {
        const size_t name = reader.Number(kLength), database = reader.Number(kLength), query = reader.Number(kLength);
        Query record{TextOf(reader.Take(name)), TextOf(reader.Take(database)), TextOf(reader.Take(query))};
        if (reader.Ok()) file.queries.push_back(std::move(record));
    }
    for (size_t left = reader.Count(); left > 0 && reader.Ok(); --left) {
        std::string_view keyword = reader.Take(kKeyword);
        const std::string_view hasUser = reader.Take(1);
        std::string_view data = reader.Take(reader.Number(kDataLength));
        if (!reader.Ok()) break;
        keyword = keyword.substr(0, keyword.find_first_of(std::string_view(" \0", 2)));
        Database database;
        database.name = TextOf(NextText(data));
        database.typeName = keyword;
        database.type = FindDatabaseType(keyword);
        if (!database.type) return kQueryFileInvalid;
        database.connection.source = TextOf(NextText(data));
        if (hasUser == "Y" || hasUser == "y") {
            database.connection.user = TextOf(NextText(data));
            database.connection.password = UnscramblePassword(TextOf(NextText(data)));
        }
        file.databases.push_back(std::move(database));
    }
    return reader.Ok() ? 0 : kQueryFileRead;
}

}  // namespace weft::querycatalog
