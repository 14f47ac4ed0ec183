#include "formats/database_types.h"

#include <algorithm>

namespace weft {
namespace {

constexpr ConnectionField kSourceFirst[] = {
    {&ConnectionTexts::source, 0, 256}, {&ConnectionTexts::user, 256, 33}, {&ConnectionTexts::password, 289, 47}};
constexpr ConnectionField kUserFirst[] = {
    {&ConnectionTexts::user, 0, 33}, {&ConnectionTexts::password, 33, 33}, {&ConnectionTexts::source, 66, 270}};
constexpr ConnectionField kServerLast[] = {
    {&ConnectionTexts::user, 0, 31}, {&ConnectionTexts::password, 31, 31}, {&ConnectionTexts::source, 62, 274}};
constexpr ConnectionField kPlanFirst[] = {{&ConnectionTexts::plan, 0, 9},
                                          {&ConnectionTexts::subsystem, 9, 5},
                                          {&ConnectionTexts::source, 14, 256},
                                          {&ConnectionTexts::user, 270, 33},
                                          {&ConnectionTexts::password, 303, 33}};
constexpr ConnectionField kUserOnly[] = {{&ConnectionTexts::user, 0, 33}, {&ConnectionTexts::password, 33, 33}};

constexpr auto kBoth = SourceTexts::DesignAndRun;

constexpr DatabaseType kTypes[] = {
    {"ODBC", "ODBC", " WINDOWS ", "SOURCE", kBoth, kSourceFirst},
    {"ODBC-UNIX", "ODBC", " WRENMOR SOLARIS HPUX NONSTOP LINUX MARNLINUX ", "SOURCE", kBoth, kSourceFirst},
    {"BASALT", "BASALT", " WINDOWS ", "SOURCE", kBoth, kSourceFirst},
    {"BASALT-UNIX", "BASALT", " WRENMOR SOLARIS HPUX LINUX MARNLINUX ", "SOURCE", kBoth, kSourceFirst},
    {"BASALT-TESSIX", "BASALT", " TESSIX ", "SOURCE", SourceTexts::PlanAndOne, kPlanFirst},
    {"BASALTTESSIXCLI", "BASALT", " TESSIX(CLI) ", "SOURCE", kBoth, kSourceFirst},
    {"BASALT/VELD", "", "", "SOURCE", kBoth, kSourceFirst},
    {"ORACLE", "ORACLE", " WINDOWS ", "CONNECT", kBoth, kUserFirst},
    {"ORA-UNIX", "ORACLE", " WRENMOR SOLARIS HPUX TESSIX LINUX HPITANIUM MARNLINUX ", "CONNECT", kBoth, kUserFirst},
    {"MSSQLSVR", "MSSQLSVR", " WINDOWS ", "SERVER", kBoth, kServerLast},
    {"MSSQLSVR7", "MSSQLSVR7", " WINDOWS ", "SERVER", kBoth, kSourceFirst},
    {"SYB", "SYBASE", " WINDOWS ", "SERVER", kBoth, kServerLast},
    {"SYB-UNIX", "SYBASE", " WRENMOR SOLARIS HPUX LINUX MARNLINUX ", "SERVER", kBoth, kServerLast},
    {"FRLX", "FERROLITE", " WINDOWS ", "SOURCE", kBoth, kSourceFirst},
    {"FRLX-UNIX", "FERROLITE", " WRENMOR SOLARIS HPUX LINUX MARNLINUX ", "SOURCE", kBoth, kSourceFirst},
    {"OLEDB", "OLEDB", " WINDOWS ", "LINK", kBoth, kSourceFirst},
    {"TAN_SQLMP", "SQLMP", " NONSTOP ", "SOURCE", SourceTexts::One, kUserOnly},
    {"SQLMX", "SQLMX", " NONSTOP ", "SOURCE", SourceTexts::One, kUserOnly},
};

}  // namespace

const DatabaseType* FindDatabaseType(std::string_view keyword) {
    constexpr size_t kStored = 9;  // characters of it in a query block, where all types still differ
    const auto found = std::ranges::find_if(kTypes, [&](const DatabaseType& type) {
        return type.keyword == keyword || (keyword.size() == kStored && type.keyword.starts_with(keyword));
    });
    return found == std::end(kTypes) ? nullptr : found;
}

const DatabaseType* FindDatabaseType(std::string_view name, std::string_view platform) {
    const std::string wanted = " " + std::string(platform) + " ";
    const auto found = std::ranges::find_if(kTypes, [&](const DatabaseType& type) {
        return !name.empty() && type.name == name && type.platforms.find(wanted) != std::string_view::npos;
    });
    return found == std::end(kTypes) ? nullptr : found;
}

bool IsDatabaseName(std::string_view name) {
    return !name.empty() && std::ranges::find(kTypes, name, &DatabaseType::name) != std::end(kTypes);
}

}  // namespace weft
