/* Adapters written in Java, as a plug-in of the resource manager. The classes that belong to one are told by
 * MAdapter.java and adapter_classes.h. */
#pragma once

#include "host/export.h"
#include "platform/adapters.h"
#include "platform/encoders.h"

#ifdef __cplusplus
extern "C" {
#endif

/* The record is the caller's from now on, as a block; 0 or a result code. */
WEFT_EXPORT int platformjniGetConfig(const char* alias, QPI_ADAPTER_CONFIG** config);
/* Why the calling thread's last one failed. */
WEFT_EXPORT const char* platformjniGetConfigError(void);

/* What the record names. */
WEFT_EXPORT int qjpiInitializeLibrary(void);
WEFT_EXPORT int qjpiDestroyLibrary(void);
WEFT_EXPORT int qjpiCreateAdapterInstance(QPIOBJ** adapter, QPIOBJ* card);
WEFT_EXPORT int qjpiDestroyAdapterInstance(QPIOBJ* adapter);
WEFT_EXPORT int qjpiCreateConnectionInstance(QPIOBJ** connection);
WEFT_EXPORT int qjpiDestroyConnectionInstance(QPIOBJ* connection);
WEFT_EXPORT int qjpiCombinedListen(QPIOBJ* adapters, QPIOBJ* connection);

/* Encoders: the class MEncoderImpl in the package of the alias, with the static methods
 * byte[] execute(byte[] data, int offset, int length, String text) and, if it likes, String errorLookup(int code). */
WEFT_EXPORT extern const QPI_ENCODER_FAMILY platformjni_encoder_config;
WEFT_EXPORT int qjpiEncoderExecute(const char* encoder, const void* data, int length, const char* text, void** result,
                                   int* resultLength);
WEFT_EXPORT int qjpiEncoderFreeData(const char* encoder, void* data);
WEFT_EXPORT int qjpiEncoderErrorLookup(const char* encoder, int code, char* buffer, unsigned* size);

#ifdef __cplusplus
}
#endif
