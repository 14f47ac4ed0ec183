/* Encoders: transformations of data, such as signing, that a plug-in offers by name.
 *
 *     if (qpiEncoderExecute("pgp", data, length, "-SIGN", &result, &resultLength) == 0) {
 *         ...
 *         qpiEncoderFreeData("pgp", result);
 *     }
 *
 * A name is that of an adapter (formats/adapters.h), whose plug-in
 * exports one of the two records below, for example as pgpadapter_encoder_config. What the encoder answers is
 * handed on; QPI_LIBRARY_LOAD_FAILED tells that there is none.
 */
#pragma once

#include "host/export.h"

/* The first word of a record tells its form, not its bytes. */
enum { QPI_ENCODER_LAYOUT = 20, QPI_ENCODER_FAMILY_LAYOUT = 32 };
enum { QPI_TEXT_CUT = 3 }; /* of the functions that fill a buffer */

typedef struct QPI_ENCODER {
    unsigned size; /* QPI_ENCODER_LAYOUT */
    int (*Execute)(const void* data, int length, const char* command, void** result, int* resultLength);
    int (*FreeData)(void* data);
    void* reserved;
    const char* (*ErrorText)(int code); /* may be null */
} QPI_ENCODER;

/* For plug-ins with several encoders, which get the encoder's name first. */
typedef struct QPI_ENCODER_FAMILY {
    unsigned size; /* QPI_ENCODER_FAMILY_LAYOUT */
    void* reserved[4];
    int (*Execute)(const char* encoder, const void* data, int length, const char* command, void** result,
                   int* resultLength);
    int (*FreeData)(const char* encoder, void* data);
    /* As qpiEncoderErrorLookup; 1 when it has no text. May be null. */
    int (*ErrorLookup)(const char* encoder, int code, char* buffer, unsigned* size);
} QPI_ENCODER_FAMILY;

#ifdef __cplusplus
extern "C" {
#endif

WEFT_EXPORT int qpiEncoderExecute(const char* encoder, const void* data, int length, const char* command, void** result,
                                  int* resultLength);
WEFT_EXPORT int qpiEncoderFreeData(const char* encoder, void* data);
/* The text of a code that the encoder gave, as qpiStringCopyHelper copies it. */
WEFT_EXPORT int qpiEncoderErrorLookup(const char* encoder, int code, char* buffer, unsigned* size);
/* Copies what fits, with its terminator. When that is not all, *size becomes the size needed and the answer is
 * QPI_TEXT_CUT. */
WEFT_EXPORT int qpiStringCopyHelper(const char* text, char* buffer, unsigned* size);

#ifdef __cplusplus
}
#endif
