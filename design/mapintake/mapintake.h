// The map importer: makes a map source from the XML document that ExportMap (design/sourcestore) writes, or that people
// write by hand.
//
//     if (MapSourceHandle source = ImportMap("trade.xml")) {
//         SaveMapFile(source, "trade.qms", kSourceInPlace);
//         CloseMapFile(source);
//     }
//
// A document may leave out whatever has its default value. Exported paths are not always well-formed XML, and rules may
// hold plain "<" and "&"; both are read as they stand.

#pragma once

#include "design/sourcestore/sourcestore.h"

extern "C" {

/// An open map source that has not been saved; 0 when the document cannot be read or says something unknown.
WEFT_EXPORT MapSourceHandle ImportMap(const char* path);

/// Why there is none, as in "line 7: <Mpa> is not known here". Valid until the thread's next import.
WEFT_EXPORT const char* GetLastImportError();

/// What that import passed over without failing, a line each, as in "line 9: <Nonsense> means nothing here". As long
/// valid.
WEFT_EXPORT const char* GetLastImportRemarks();

}  // extern "C"
