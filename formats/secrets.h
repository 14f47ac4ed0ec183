// What lets somebody in, as people and logs may see it. GetAdptMaskedCmd of adapters.h does the same for whole
// commands, which also have options with passwords.
#pragma once

#include <string>
#include <string_view>

namespace weft {

inline constexpr std::string_view kMask = "***";

/// Of a header line, a part of a URL, a variable or a setting: "X-Api-Key", "access_token", "DB_PASSWORD".
bool IsSecretName(std::string_view name);
/// Whether the word behind this one is a password or the like: "-pass", "--api-key".
bool IsSecretOption(std::string_view word);

/// With "***" in place of the values of such names: "?token=x&page=2", "X-Api-Key: x", "DSN=x;PWD=y", {"password":"x"}.
std::string MaskSecrets(std::string text);

/// Also without the password of its login, when there is no "//", too, and without the path of a hook, which is one.
std::string GetMaskedUrl(std::string_view url);

}  // namespace weft
