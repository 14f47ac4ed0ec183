/* Ids and types of the properties that maps, cards, adapters and connections have: QPI_ERROR_CODE, QPI_MAP_INSTANCE,
 * QPI_CARD_NAME ... The table is property_ids.def.
 */
#pragma once

#include <stddef.h>

/* A property's type: a kind, with flags. */
enum {
    QPI_INTEGER = 1,
    QPI_TEXT = 2,
    QPI_BINARY = 3,
    QPI_OBJECT = 4,
    QPI_POINTER = 5,
    QPI_MAPPED = 0x4000, /* the object's mappers hold the value */
    QPI_INDEXED = 0x8000 /* many values, by a signed number */
};

enum {
#define QPI_ROW(id, constant, name, type) constant = id,
#define QPI_COMMON_PROPERTY QPI_ROW
#define QPI_MAP_PROPERTY QPI_ROW
#define QPI_CARD_PROPERTY QPI_ROW
#define QPI_ADAPTER_PROPERTY QPI_ROW
#define QPI_CONNECTION_PROPERTY QPI_ROW
#include "platform/property_ids.def"
#undef QPI_ROW
    QPI_FIRST_PRIVATE_PROPERTY = 1000 /* the first of an adapter's own */
};

/* Names of properties. A caller's table is not copied and must outlive the objects that it was given to; rows without
 * a name are passed over. */
typedef struct QPI_PROPNAME_ENTRY {
    int id;
    const char* name;
} QPI_PROPNAME_ENTRY;

#ifdef __cplusplus

/// What CQpiObject::NewPropertySet and NewPropertyNameLookup take, for each of the tables.
#define QPI_ROW_TYPE(id, constant, name, type) type,
#define QPI_ROW_NAME(id, constant, name, type) {id, name},

inline constexpr int kQpiCommonTypes[] = {
#define QPI_COMMON_PROPERTY QPI_ROW_TYPE
#include "platform/property_ids.def"
};
inline constexpr QPI_PROPNAME_ENTRY kQpiCommonNames[] = {
#define QPI_COMMON_PROPERTY QPI_ROW_NAME
#include "platform/property_ids.def"
};
inline constexpr int kQpiMapTypes[] = {
#define QPI_MAP_PROPERTY QPI_ROW_TYPE
#include "platform/property_ids.def"
};
inline constexpr QPI_PROPNAME_ENTRY kQpiMapNames[] = {
#define QPI_MAP_PROPERTY QPI_ROW_NAME
#include "platform/property_ids.def"
};
inline constexpr int kQpiCardTypes[] = {
#define QPI_CARD_PROPERTY QPI_ROW_TYPE
#include "platform/property_ids.def"
};
inline constexpr QPI_PROPNAME_ENTRY kQpiCardNames[] = {
#define QPI_CARD_PROPERTY QPI_ROW_NAME
#include "platform/property_ids.def"
};
inline constexpr int kQpiAdapterTypes[] = {
#define QPI_ADAPTER_PROPERTY QPI_ROW_TYPE
#include "platform/property_ids.def"
};
inline constexpr QPI_PROPNAME_ENTRY kQpiAdapterNames[] = {
#define QPI_ADAPTER_PROPERTY QPI_ROW_NAME
#include "platform/property_ids.def"
};
inline constexpr int kQpiConnectionTypes[] = {
#define QPI_CONNECTION_PROPERTY QPI_ROW_TYPE
#include "platform/property_ids.def"
};

#undef QPI_ROW_TYPE
#undef QPI_ROW_NAME

#endif
