/* INI files that are changed in place: a save writes back every line that nobody changed.
 *
 *     QPIINI* ini;
 *     qpiIniCreate(&ini);
 *     if (qpiIniLoad(ini, path)) port = qpiIniGetInt(ini, "Server", "Port", 80);
 *
 * Names ignore case. Lines end with CR LF; a text without any is read and extended with LF alone. Load, Save and the
 * Set functions answer 1 or 0; 0 also for a name or value that could not be read back, as one with blanks at its ends.
 * A key that is missing in a section that is there reads as an empty text, not as the default.
 */
#pragma once

#include "host/export.h"
#include "platform/strings.h"

#ifdef __cplusplus
class CQpiIni;
typedef CQpiIni QPIINI;
extern "C" {
#else
typedef struct QPIINI QPIINI;
#endif

WEFT_EXPORT int qpiIniCreate(QPIINI** ini);
WEFT_EXPORT void qpiIniDestroy(QPIINI* ini);
WEFT_EXPORT int qpiIniLoad(QPIINI* ini, const char* path);
WEFT_EXPORT int qpiIniSave(QPIINI* ini, const char* path);
WEFT_EXPORT int qpiIniGetInt(QPIINI* ini, const char* section, const char* key, int otherwise);
/* Fills `out` and gives its text. */
WEFT_EXPORT const char* qpiIniGetText(QPIINI* ini, const char* section, const char* key, const char* otherwise,
                                      QPISTR* out);
WEFT_EXPORT int qpiIniSetInt(QPIINI* ini, const char* section, const char* key, int value);
WEFT_EXPORT int qpiIniSetText(QPIINI* ini, const char* section, const char* key, const char* value);

#ifdef __cplusplus
}

#include <optional>
#include <string>
#include <string_view>

class WEFT_EXPORT CQpiIni {
  public:
    int Load(const char* path);
    /// The file holds the old or the new text, never a part.
    int Save(const char* path) const;

    int GetInt(const char* section, const char* key, int otherwise) const;
    const char* GetText(const char* section, const char* key, const char* otherwise, CQpiString<char>& out) const;
    int SetInt(const char* section, const char* key, int value);
    int SetText(const char* section, const char* key, const char* value);

    const std::string& GetContent() const { return text_; }
    void SetContent(std::string text) { text_ = std::move(text); }

  private:
    std::string text_;
};

#endif
