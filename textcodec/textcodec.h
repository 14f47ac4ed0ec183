/* Texts for people, by key, in the user's language; and conversions between encodings.
 *
 * Texts lie in bundles: ICU resource bundles, each in a data library of its own (lib<package>.so beside the other
 * libraries, built by weft_bundle in CMake). A module opens its bundle once and keeps it; several threads may read it.
 * C++ callers have an easier way in textcodec/bundle.h.
 *
 *     int32_t status, capacity = 500;
 *     char16_t text[500];
 *     TextBundle* texts = textcodec_openResource("treestoreres", "treestoreres_dat", "", &status);
 *     textcodec_getString(texts, "1012", text, &capacity, &status);
 *
 * The conversions take the length of the source and never that of the target; each tells the room it needs. They
 * return 0 for a null pointer, a length below 1, or a conversion that failed.
 */
#pragma once

#include <stdint.h>
#ifndef __cplusplus
#include <uchar.h>
#endif

#include "host/export.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct TextBundle TextBundle;

/* What the functions leave in *status. */
enum {
    TEXTCODEC_OK = 0,
    TEXTCODEC_NO_LIBRARY = 2,
    TEXTCODEC_NO_ENTRY = 3, /* the bundle's library lacks the data entry */
    TEXTCODEC_BAD_DATA = 4,
    TEXTCODEC_NO_BUNDLE = 5, /* no texts for the locale, not even English ones */
    TEXTCODEC_NO_KEY = 6,
    TEXTCODEC_BUFFER_TOO_SMALL = 7, /* the needed capacity is written back */
    TEXTCODEC_NO_TABLE = 8
};

/* ---- The user's locale: key "locale" of section [Execution] in vrx.ini of the home folder, else the process's. Read
 * once per process. */

WEFT_EXPORT const char* textcodec_getUserLocale(const char* unused, int32_t* status);
WEFT_EXPORT const char* textcodec_getDefaultLocale(void);
/* The code page that goes with the user's locale, for example 1252 or 932. */
WEFT_EXPORT int32_t textcodec_getCodePage(void);

/* A library with resources of the user's language: res/<language>/<name> below the home folder, else the English one,
 * else the plain name. */
WEFT_EXPORT void* textcodec_loadLibrary(const char* name, int32_t* status);
WEFT_EXPORT int32_t textcodec_freeLibrary(void* library, int32_t* status);

/* ---- Bundles. Capacities count units with the terminator; a text that fails is empty, never null. */

WEFT_EXPORT TextBundle* textcodec_openResource(const char* package, const char* entry, const char* unused,
                                               int32_t* status);
WEFT_EXPORT int32_t textcodec_closeResource(TextBundle* bundle, int32_t* status);
/* `buffer`, or another empty text when it fails; the buffer is then untouched. */
WEFT_EXPORT const char16_t* textcodec_getString(TextBundle* bundle, const char* key, char16_t* buffer,
                                                int32_t* capacity, int32_t* status);
/* The text at an index of a table of texts. */
WEFT_EXPORT const char16_t* textcodec_getKey(TextBundle* bundle, const char* table, int32_t index, char16_t* buffer,
                                             int32_t* capacity, int32_t* status);
/* In UTF-8. Always `buffer`, emptied when it fails. */
WEFT_EXPORT char* textcodec_getCharString(TextBundle* bundle, const char* key, char* buffer, int32_t* capacity,
                                          int32_t* status);

/* ---- Conversions. "Platform" is the system code page of stored texts, UTF-8 unless the user's settings name another.
 * Lengths count bytes, or UTF-16 units of a UTF-16 source; results count bytes.
 *
 * These end the target with a zero, for which it needs room too. Room for a UTF-16 target: one unit for each byte of
 * the source; for UTF-8 and platform targets: three bytes for each unit. */

/* Fails when the source is not valid UTF-8; the others put substitutes in place of what has no counterpart. */
WEFT_EXPORT int32_t textcodec_convertUtf8(const char* source, char16_t* target, int32_t length);
WEFT_EXPORT int32_t textcodec_convertUnicode(const char16_t* source, char* target, int32_t length);
WEFT_EXPORT int32_t textcodec_convertUnicodeEndianess(const char16_t* source, char* target, int32_t length);
WEFT_EXPORT int32_t textcodec_convertKanji(const char* source, char16_t* target, int32_t length);
WEFT_EXPORT int32_t textcodec_convertPlatformToUnicode(const char* source, char16_t* target, int32_t length);
WEFT_EXPORT int32_t textcodec_convertUnicodeToPlatform(const char16_t* source, char* target, int32_t length);
/* For the code pages 860, 932, 936, 949, 950, 1250, 1252 and 65001. To UTF-16, an invalid sequence is a failure. */
WEFT_EXPORT int32_t textcodec_convertUnicodeToCP(const char16_t* source, char* target, int32_t length,
                                                 int32_t codePage);
WEFT_EXPORT int32_t textcodec_convertCPToUnicode(const char* source, char16_t* target, int32_t length,
                                                 int32_t codePage);

/* These write no zero. Room for the target: three bytes for each byte of the source. A source of more than 32,768
 * UTF-16 units fails. */
WEFT_EXPORT int32_t textcodec_convertSJIS_ToUTF8(const char* source, char* target, int32_t length);
WEFT_EXPORT int32_t textcodec_convertPlatformToUTF8(const char* source, char* target, int32_t length);
WEFT_EXPORT int32_t textcodec_convertUTF8ToPlatform(const char* source, char* target, int32_t length);

/* ---- Character sets of cards, by the low byte of their code: bytes of a character, 0 when they vary or the code names
 * no converter; and the most that a character takes. */

WEFT_EXPORT int32_t textcodec_getCharLen(int32_t charset);
WEFT_EXPORT int32_t textcodec_getMaxCharLen(int32_t charset);

#ifdef __cplusplus
}
#endif
