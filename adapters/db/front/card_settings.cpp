/*
 * Fills one CardSettings from up to three layers: the fields of the card's data, the options
 * stored behind them, and the options of the call. ReadSettings recognizes the form of the data by
 * its first bytes, resolves resource names in what it found, and then lets ReadOptions go over
 * both option texts, so that later words replace earlier ones. Reading stops at the first word
 * that is not understood, which is left in wrongWord for the caller to report.
 */
#include "adapters/db/front/card_settings.h"

#include <algorithm>
#include <charconv>

#include "formats/adapter_words.h"
#include "formats/adapters.h"
#include "formats/query_blocks.h"
#include "formats/scrambled_text.h"
#include "formats/sealed_values.h"
#include "host/texts.h"

namespace weft::db {
namespace {

// The length comes from the field, so that zero bytes belong to the mark; a view of the bare
// literal would end before them.
constexpr std::string_view kQueryBlockVersion("003\0", sizeof QueryBlock::szVersion);

/// "server\database" says both; elsewhere it is one name.
void SetSource(CardSettings& settings, std::string source) {
    // "srv\sales" gives the server srv and the database sales, while source keeps the whole.
    // Without a backslash, server and database stay as they were.
    const size_t split = source.find('\\');
    if (split != source.npos) {
        settings.server = source.substr(0, split);
        settings.database = source.substr(split + 1);
    }
    settings.source = std::move(source);
}

// The data must hold at least a whole QueryBlock, which ReadSettings checks. Offsets in the block
// count from the first byte behind it.
std::string ReadBlock(CardSettings& settings, std::string_view data, bool isTarget) {
    const auto& block = *reinterpret_cast<const QueryBlock*>(data.data());
    const std::string_view texts = data.substr(sizeof block);
    // An offset behind the end gives an empty text, and a size that is too large is cut to what is
    // there.
    const auto text = [&](size_t at, size_t size) {
        return at <= texts.size() ? std::string(texts.substr(at, size)) : std::string();
    };
    settings.type = TextView(block.szType, sizeof block.szType);
    // Where the connection's fields lie depends on the type; for an unknown one they stay empty,
    // but the other texts are still read.
    if (const DatabaseType* type = FindDatabaseType(settings.type)) {
        ConnectionTexts connection;
        for (const ConnectionField& field : type->fields) {
            connection.*field.text = TextView(block.Connection + field.offset, field.width);
        }
        SetSource(settings, connection.source);
        settings.user = connection.user;
        settings.password = UnscramblePassword(connection.password);
    }
    (isTarget ? settings.table : settings.statement) = text(0, NumberIn(block.nText));
    settings.trigger = text(NumberIn(block.nTriggerAt), NumberIn(block.nTrigger));
    return text(NumberIn(block.nExtraAt), NumberIn(block.nExtra));
}

// The texts stand one behind the other, each ended by a zero byte, so the order of the calls of
// next is the format.
std::string ReadTexts(CardSettings& settings, std::string_view data) {
    const auto next = [&] {
        const std::string text(data.substr(0, data.find('\0')));
        // The last text may lack its zero byte; the limit keeps the view from going past the end,
        // and further texts are then empty.
        data.remove_prefix(std::min(data.size(), text.size() + 1));
        return text;
    };
    next();  // the mark
    settings.type = next();
    SetSource(settings, next());
    settings.user = next();
    settings.password = UnscramblePassword(next());
    return next();
}

// ---- Options

enum class Needs : uint8_t { Nothing, Text, Number };

// With neither text nor number the option is a mere switch; with one of them the next word is its
// value, even if that begins with a hyphen.
struct Option {
    std::string_view name;
    uint32_t flags = 0;
    std::string CardSettings::*text = nullptr;
    int CardSettings::*number = nullptr;
};

constexpr Option kOptions[] = {
    {"-DBTYPE", 0, &CardSettings::type},
    {"-SOURCE", 0, &CardSettings::source},
    {"-SERVER", 0, &CardSettings::server},
    {"-DATABASE", 0, &CardSettings::database},
    {"-USER", 0, &CardSettings::user},
    {"-PASSWORD", 0, &CardSettings::password},
    {"-TABLE", 0, &CardSettings::table},
    {"-PROCEDURE", 0, &CardSettings::procedure},
    {"-QUERY", 0, &CardSettings::statement},
    {"-TRIG", 0, &CardSettings::trigger},
    {"-ROWS", 0, nullptr, &CardSettings::rowsAtOnce},
    {"-LOGINTIME", 0, nullptr, &CardSettings::loginTime},
    {"-QUERYTIME", 0, nullptr, &CardSettings::queryTime},
    {"-UPDATE", DB_UPDATE},
    {"-DELETE", DB_DELETE_FIRST},
    {"-CCARD", DB_COMMIT_CARD},
    {"-CSTMT", DB_COMMIT_STATEMENTS, nullptr, &CardSettings::commitAfter},
    {"-BADDATA", DB_KEEP_BAD_DATA, &CardSettings::badDataFile},
    {"-BADDATA+", DB_KEEP_BAD_DATA | DB_APPEND_BAD_DATA, &CardSettings::badDataFile},
};

struct TraceOption {
    std::string_view name;
    uint32_t mode;
    bool appends;
};
// Kept apart from kOptions because the file name behind them may be missing.
constexpr TraceOption kTraceOptions[] = {{"-T", 1, false},        {"-TRACE", 1, false}, {"-TALL", 1, false},
                                         {"-T+", 1, true},        {"-TRACE+", 1, true}, {"-TE", 2, false},
                                         {"-TRACEERR", 2, false}, {"-TE+", 2, true},    {"-TRACEERR+", 2, true}};

bool IsOption(std::string_view word) {
    return word.starts_with('-');
}

void ReadOptions(CardSettings& settings, std::string_view text) {
    const std::vector<std::string> words = AdapterWords(text);
    for (size_t i = 0; i < words.size(); ++i) {
        if (IsEmptyValue(words[i])) continue;
        const std::string name = UpperAscii(words[i]);
        const bool hasValue = i + 1 < words.size();
        if (const auto trace = std::ranges::find(kTraceOptions, name, &TraceOption::name);
            trace != std::end(kTraceOptions)) {
            settings.traceMode = trace->mode;
            settings.appendsTrace = trace->appends;
            if (hasValue && !IsOption(words[i + 1])) settings.traceFile = Opened(words[++i]);
            continue;
        }
        if (name == "-GTX") {
            settings.isGlobal = true;
            continue;
        }
        if (name == "-AUDIT" || name == "-AUDIT+" || name == "-AUDITG" || name == "-AUDITG+") {
            // Replaces what an earlier -AUDIT option had set. "-AUDITG+ run.log" gives isOfRun,
            // appends and the file run.log.
            settings.audit = {.isOfRun = name.find('G') != name.npos, .appends = name.ends_with('+')};
            settings.audit->file = hasValue && !IsOption(words[i + 1]) ? Opened(words[++i]) : "dbadapter.log";
            continue;
        }
        const auto option = std::ranges::find(kOptions, name, &Option::name);
        const bool isKnown = option != std::end(kOptions);
        const bool needsValue = isKnown && (option->text || option->number);
        if (!isKnown || (needsValue && !hasValue)) {
            // It may be the rest of a password with blanks.
            const bool isSecret = i > 1 && EndsInSecret(words[i - 2] + " " + words[i - 1]);
            // With "-PASSWORD my secret" the value is "my", and "secret" arrives here as an
            // unknown word. The caller puts wrongWord into its error text, so the word must not
            // appear there.
            settings.wrongWord = isSecret ? "***" : Opened(words[i]);
            return;
        }
        settings.flags |= option->flags;
        // Server and database of the earlier source must not outlive it. A -SERVER that stands
        // before -SOURCE is dropped, too; one behind it counts.
        if (option->text == &CardSettings::source) settings.server = settings.database = "";
        if (option->text) settings.*option->text = Opened(words[++i]);
        // A value that does not begin with a number becomes 0.
        if (option->number) settings.*option->number = atoi(Opened(words[++i]).c_str());
        // -UPDATE takes no value, so i has not moved and hasValue still speaks of the next word.
        // Any word but ONLY is left for the next round.
        if (option->flags == DB_UPDATE && hasValue && EqualFolded(words[i + 1], "ONLY")) {
            settings.flags |= DB_NO_INSERT;
            ++i;
        }
    }
}

// The first prefix that fits wins, so MSSQLSVR7 has to stand before MSSQLSVR, or its types would
// get the number 4 instead of 7.
constexpr DatabaseLibrary kLibraries[] = {
    {"ODBC", 0, "odbcadapter"},   {"BASALT", 1, "basaltadapter"},   {"FRLX", 2, "ferroliteadapter"},
    {"OLEDB", 3, "oledbadapter"}, {"MSSQLSVR7", 7, "oledbadapter"}, {"MSSQLSVR", 4, "oledbadapter"},
    {"ORA", 5, "oracleadapter"},  {"SYB", 6, "sybaseadapter"},
};

}  // namespace

CardSettings ReadSettings(std::string_view data, std::string_view options, bool isTarget, const ResourceNames* names) {
    CardSettings settings;
    std::string stored;
    if (data.starts_with(kDatabaseBlockMark)) {
        stored = ReadTexts(settings, data);
    } else if (data.starts_with(kQueryBlockVersion) && data.size() >= sizeof(QueryBlock)) {
        stored = ReadBlock(settings, data, isTarget);
    } else {
        stored = TextView(data.data(), data.size());  // of a rule that names no query file
    }
    if (names) {
        for (std::string* text : {&settings.source, &settings.server, &settings.database, &settings.user,
                                  &settings.password, &settings.statement, &settings.table, &stored}) {
            // Done before the stored options are split into words; a text that does not resolve
            // stays as it is.
            if (std::optional<std::string> resolved = names->Resolve(*text)) *text = std::move(*resolved);
        }
    }
    ReadOptions(settings, stored);
    // Left out after an error, so that wrongWord keeps the first word that was wrong.
    if (settings.wrongWord.empty()) ReadOptions(settings, options);
    // Needed after -SOURCE, which has cleared the server, and for a resource name that became
    // "srv\sales". The copy is passed because SetSource writes to the same member.
    if (settings.server.empty()) SetSource(settings, std::string(settings.source));
    return settings;
}

const DatabaseLibrary* LibraryFor(std::string_view type) {
    const auto found = std::ranges::find_if(
        kLibraries, [&](const DatabaseLibrary& library) { return type.starts_with(library.prefix); });
    // Points into the constant table, so nobody has to free it. An empty type fits no prefix and
    // gives null.
    return found == std::end(kLibraries) ? nullptr : found;
}

}  // namespace weft::db
