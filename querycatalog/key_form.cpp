// Sections with a key a line, in a fixed order:
//
//     [FILE]
//     VERSION=5
//     [DATABASE shop]
//     TYPE=ODBC-UNIX
//     ...
//     [QUERY orders]
//     DATABASE=shop
//     QUERYSIZE=8
//     QUERY=select 1
//     TRIGGER=
//     TABLELIST=orders,items
#include <charconv>

#include "formats/scrambled_text.h"
#include "querycatalog/query_file.h"
#include "querycatalog/querycatalog.h"

namespace weft::querycatalog {
namespace {

constexpr int kWithPlatform = 5, kWithTrigger = 4, kWithRunSourceOnVeld = 7;

int NumberOf(std::string_view text) {
    int value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

class KeyReader {
  public:
    KeyReader(std::string_view text, QueryFile& file) : rest_(text), file_(file) {}

    int Read() {
        while (!rest_.empty() && status_ == 0) {
            const std::string_view line = Line();
            if (line.starts_with("VERSION=")) version_ = NumberOf(line.substr(line.find('=') + 1));
            if (const auto name = SectionName(line, "[DATABASE")) ReadDatabase(*name);
            if (const auto name = SectionName(line, "[QUERY")) ReadQuery(*name);
            if (line.starts_with("[KEY")) ReadKeys();
        }
        return status_;
    }

  private:
    std::string_view Line() {
        const size_t end = rest_.find('\n');
        std::string_view line = rest_.substr(0, end);
        rest_.remove_prefix(end == rest_.npos ? rest_.size() : end + 1);
        if (line.ends_with('\r')) line.remove_suffix(1);
        return line;
    }

    /// [DATABASE shop]
    static std::optional<std::string> SectionName(std::string_view line, std::string_view section) {
        if (!line.starts_with(section) || line.size() <= section.size()) return std::nullopt;
        line.remove_prefix(section.size() + 1);
        return TextOf(line.substr(0, line.rfind(']')));
    }

    /// The value of the key that is due; empty once another one stood there.
    std::string Value(std::string_view key) {
        if (status_ != 0) return {};
        const std::string_view line = Line();
        if (line.starts_with(key) && line.substr(key.size()).starts_with('='))
            return TextOf(line.substr(key.size() + 1));
        status_ = kQueryFileKey;
        return {};
    }

    void ReadDatabase(const std::string& name) {
        Database database;
        database.name = name;
        database.typeName = Value("TYPE");
        database.type = FindDatabaseType(database.typeName);
        if (version_ >= kWithPlatform) {
            database.platform = Value("PLATFORM");
            Value("QUALIFIEDNAMES");  // these two are not handed on in this form
            Value("SURROUNDCHARS");
        }
        if (status_ == 0 && !database.type) status_ = kQueryFileInvalid;
        if (status_ != 0) return;

        const DatabaseType& type = *database.type;
        ConnectionTexts& connection = database.connection;
        if (type.texts == SourceTexts::PlanAndOne) {
            connection.plan = Value("PLAN");
            connection.subsystem = Value("SUBSYSTEM");
        }
        connection.source = Value("WIN" + std::string(type.source));
        const bool isVeld = type.name.empty();
        if (type.texts == SourceTexts::DesignAndRun && (!isVeld || version_ >= kWithRunSourceOnVeld)) {
            database.runSource = Value("RUN" + std::string(type.source));
        }
        connection.user = Value("USER");
        connection.password = UnscramblePassword(Value("PASSWORD"));
        if (status_ == 0) file_.databases.push_back(std::move(database));
    }

    void ReadQuery(const std::string& name) {
        Query query{name, Value("DATABASE")};
        const int size = NumberOf(Value("QUERYSIZE"));
        constexpr std::string_view kStart = "QUERY=";
        if (status_ != 0) return;
        if (!rest_.starts_with(kStart)) {
            status_ = kQueryFileKey;
            return;
        }
        rest_.remove_prefix(kStart.size());
        if (size < 0 || static_cast<size_t>(size) > rest_.size()) {
            status_ = kQueryFileInvalid;
            return;
        }
        query.statement = TextOf(rest_.substr(0, size));  // it may hold line ends of its own
        rest_.remove_prefix(size);
        Line();
        if (version_ >= kWithTrigger) {
            query.trigger = Value("TRIGGER");
            query.tables = Value("TABLELIST");
        }
        if (status_ == 0) file_.queries.push_back(std::move(query));
    }

    void ReadKeys() {
        TableKeys keys{Value("DATABASE"), Value("TABLE"), Value("KEYS")};
        if (status_ == 0) file_.keys.push_back(std::move(keys));
    }

    std::string_view rest_;
    QueryFile& file_;
    int version_ = 0;
    int status_ = 0;
};

}  // namespace

int ReadKeyForm(std::string_view text, QueryFile& file) {
    file.form = Form::Keys;
    return KeyReader(text, file).Read();
}

}  // namespace weft::querycatalog
