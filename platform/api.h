/* Beginning and end of a program's use of maps, and where the system's files are.
 *
 *     if (qpiInitAPI(NULL) != QPI_SUCCESS) ...
 *     ... maps.h, cards.h, encoders.h ...
 *     qpiTermAPI();
 *
 * Several clients in one process each make their own pair of these calls.
 */
#pragma once

#include "host/export.h"

#ifdef __cplusplus
extern "C" {
#endif

/* `resourceNames` is a file of names that commands and paths may use, or null. QPI_LIBRARY_LOAD_FAILED without the run
 * library, QPI_FUNCTION_FAILED when the names cannot be read. */
WEFT_EXPORT int qpiInitAPI(const char* resourceNames);
WEFT_EXPORT int qpiTermAPI(void);
WEFT_EXPORT int qpiRefreshResourceNames(const char* resourceNames);

/* The system's home, with a separator at its end: the folder that the settings name, else where it is installed. */
WEFT_EXPORT int qpiGetHomeDir(char* buffer, unsigned size);
/* The path of the system's INI file, for all of the process. */
WEFT_EXPORT int qpiGetVRXINI(char* buffer, unsigned size);
WEFT_EXPORT int qpiSetVRXINI(const char* path);
/* Does nothing; for callers that offer a clock. */
WEFT_EXPORT int qpiSetTimeFunction(void);

#ifdef __cplusplus
}
#endif
