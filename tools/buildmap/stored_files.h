// Map sources and type trees as designers store them, and their texts, of which buildmap makes them again.

#pragma once

#include <string>
#include <string_view>
#include <system_error>

#include "design/sourcestore/sourcestore.h"
#include "tools/buildmap/map_document.h"

bool IsMapSource(std::string_view path);  ///< by its name
bool IsTypeTree(std::string_view path);
bool IsSchemaTree(std::string_view path);

/// The map source of a text; 0 when that has errors, which GetLastImportError tells. Unless a map says otherwise,
/// characters that an output's set lacks become substitutes: fields keep their width, and people see what is missing.
MapSourceHandle MakeMaps(const std::string& textPath, const MapDocument& document);

std::string TextOf(MapSourceHandle source);
/// The same for the same content, wherever the file lies. Empty when there is none that can be read.
std::string TextOf(const std::string& storedPath);

/// What a stored file had before it is made anew of its text: somebody may have gone on drawing in it.
class OldFile {
  public:
    OldFile(std::string storedPath, std::string textPath);

    /// Keeps it beside the new file, as "trade.qtt.bak", when that one differs. Says so when the text was older, and no
    /// other one beside that has the same maps.
    void KeepWhatIsGone() const;

  private:
    std::string path_, textPath_, text_, content_;
    bool isNewer_ = false;
};

/// Before `text` of a stored file takes the place of another one at `path`: keeps that one, as "trade.qts.bak", when a
/// person wrote it, with comments perhaps, or changed it after the stored file. An error: it is still only at `path`.
[[nodiscard]] std::error_code KeepHandwriting(const std::string& path, const std::string& text,
                                              const std::string& storedPath);
