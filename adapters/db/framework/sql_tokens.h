// SQL texts of servers that put names into brackets, word by word.

#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace weft::db {

/// The length of what stands at the beginning: a text in quotes, a name in brackets, a comment, a word or one
/// character.
size_t TokenLength(std::string_view sql);

/// Blanks and comments.
bool IsSqlSpace(std::string_view token);

/// "SELECT" of "/* all */ (select id from orders)", in capitals.
std::string FirstWord(std::string_view sql);
/// Whether it stands anywhere outside of quotes; `word`: in capitals.
bool HasWord(std::string_view sql, std::string_view word);
/// Whether a statement that gives rows removes or changes them: "DELETE ... RETURNING", "DELETE ... OUTPUT deleted.id".
bool TakesRows(std::string_view sql);

/// The same statement without those that go to the end of their line.
std::string WithoutLineComments(std::string_view sql);

/// The parts of "shop.[dbo].orders", without what surrounds them.
std::vector<std::string> NameParts(std::string_view name);

/// What stands behind FROM and JOIN outside of quotes, each once.
std::vector<std::string> TablesIn(std::string_view sql);

}  // namespace weft::db
