/* What the engine offers to exits that run inside a map.
 *
 * Every run instance has one ServiceTable, from its first run until it is freed. Exits get it in lpInternal of their
 * EXITPARAM and hand it back as the first argument of every callback. Types are numbers of the compiled map's type
 * records. A callback that fails leaves the reason in wError.
 */
#pragma once

#include <stdint.h>

#include "formats/calls/data_handler.h"
#include "formats/calls/exit_param.h"

struct InstanceContext;
typedef struct ServiceTable ServiceTable;

/* Values of wError. */
enum {
    SERVICE_ERROR_BUFFER_TOO_SMALL = 1,
    SERVICE_ERROR_ITEM_REFUSED = 19,
    SERVICE_ERROR_NO_NAME = 32,
    SERVICE_ERROR_NO_TEXT = 33
};

/* Faults of an object that an exit has found, for markObject. With NONE it may lack parts that its type requires. */
enum {
    SERVICE_FAULT_NONE = 0,
    SERVICE_FAULT_VALUE = 1,
    SERVICE_FAULT_PRESENTATION = 2,
    SERVICE_FAULT_PARTS = 6,     /* too few of them, or one that does not belong there */
    SERVICE_FAULT_COMPONENT = 7, /* an object inside it is invalid */
    SERVICE_FAULT_MISSING = 10,
    SERVICE_FAULT_TOO_MANY = 12
};

#define XML_EXIT_BUFFER_SIZE 10240

/* What a card wants to be checked (XmlValidationCall::bVerification). */
enum { XML_VERIFY_WELL_FORMED = 4 };

/* How the type of a document is described (XmlValidationCall::wValidationKind). */
enum { XML_VALIDATE_SCHEMA = 1, XML_VALIDATE_DTD = 2 };

/* A call that validates the data of an XML input card, or of a document inside other data. Set by the engine before the
 * call. */
typedef struct XmlValidationCall {
    char* lpszSchemaLocation; /* the card's schema, else that of its type; 256 bytes to spare for aliases */
    uint32_t dwDataPos;       /* where the document begins in the card */
    uint16_t wType;           /* its type */
    uint16_t wValidationKind; /* XML_VALIDATE_... */
    uint8_t bVerification;    /* XML_VERIFY_WELL_FORMED, or anything else */
    uint8_t bWholeCard;       /* the document is the whole card */

    uint8_t bLog;                         /* a log of the parse is wanted, */
    uint32_t dwFirstObject, dwLastObject; /* with these objects; 0 as the last: all */
    const char* lpszSource;               /* where the card comes from, for people; null when nobody knows */

    uint32_t dwEnd; /* answer: where the document ends; 0 when it has no end */
} XmlValidationCall;

/* A call that asks for the texts around an XML object or for an error's text. Cleared and set before each call. */
typedef struct XmlExitCallBlock {
    uint16_t wType;            /* type of the object; for an error's text the card number */
    uint8_t bInput;            /* the syntax is asked for an object of an input card */
    uint8_t bNewCard;          /* while output is built: the first object of a card, whatever became of the last one */
    uint8_t bDropped;          /* end of a group: nothing of it stays, its first text neither */
    char* lpStart;             /* XML_EXIT_BUFFER_SIZE bytes for the text before the value, or null */
    char* lpEnd;               /* likewise for the text after it */
    const void* lpItem;        /* the value, in the card's character set */
    char* lpEscaped;           /* where a copy of the value goes when it is not written as it is, or null */
    uint32_t dwEscapedRoom;    /* bytes there */
    uint8_t bLacksValue;       /* out: the object has no value, and its type wants one */
    uint32_t dwWantedRoom;     /* out: the copy needs so many; nothing was done, the call has to come again */
    uint32_t* lpdwStartLength; /* out: bytes at lpStart */
    uint32_t* lpdwEndLength;   /* out: bytes at lpEnd */
    uint32_t* lpdwItemLength;  /* bytes at lpItem */
    uint32_t* lpdwEscapedLength; /* raised by the bytes at lpEscaped */
    const uint8_t** lplpCard;    /* where the card is being read */
    uint32_t* lpdwTakenBack;     /* out, while output is built: bytes written last that the first text replaces, such as
                                    the end of a start tag that gets an attribute */
    const char* lpNote;          /* what noteObject has kept with the object that is copied here, or null */
    uint32_t dwNoteLength;
    uint8_t bNoteIsOfType; /* and the two are of the same type */
} XmlExitCallBlock;

struct ServiceTable {
    void* lpExitData; /* free for the exit */
    struct InstanceContext* instance;
    uint16_t wError;      /* SERVICE_ERROR_... of the last failed callback */
    uint16_t wExitEntry;  /* XML_EXIT_...; lpv of the EXITPARAM points here */
    uint32_t dwStreamPos; /* position of read, seek and tell in the current input card */

    const void* lpMap;       /* the weft::CompiledMap that runs */
    uintptr_t dwMap;         /* the loaded map: dwMapInstance when it is told to go */
    const char* lpszMap;     /* path of its file */
    uint16_t wCard;          /* the current card, counted from 0 through all cards of the map file */
    uint16_t wNativeCharset; /* what character set 0 of an item means */

    /* Handing over parsed objects. */
    int32_t (*addItem)(ServiceTable*, uint16_t type, const void* data, uint32_t position, uint32_t length);
    int32_t (*beginObject)(ServiceTable*, uint16_t type, uint32_t position, int32_t flag); /* the type */
    void* (*itemData)(ServiceTable*, const void* data, uint32_t offset, uint32_t length, int32_t checkNow,
                      uint32_t extraLength); /* null when refused */
    int32_t (*endObject)(ServiceTable*, uint16_t type, uint32_t length, int32_t last);
    int64_t (*walkOutput)(ServiceTable*, DataHandler*); /* tells the current output card to a handler */
    int32_t (*canAdd)(ServiceTable*, uint16_t type);
    int32_t (*tellFault)(ServiceTable*, uint32_t position, const char* text); /* what is wrong there, for people */
    int32_t (*markObject)(ServiceTable*, uint16_t fault); /* the innermost open object has a SERVICE_FAULT_... */
    int32_t (*mustStop)(ServiceTable*);                   /* the run has to end: the exit returns as soon as it can */

    /* Texts: the length, or -1. `object` is an object's reference in the work space. */
    int32_t (*typeName)(ServiceTable*, uint16_t type, char* buffer, int32_t size); /* its XML name */
    int32_t (*typeText)(ServiceTable*, uint16_t type, char* buffer, int32_t size); /* its XML text */
    int32_t (*cardNamespace)(ServiceTable*, const void* card, char* buffer, int32_t size);
    int32_t (*typeShortName)(ServiceTable*, uint16_t type, char* buffer, int32_t size); /* its name in the tree */

    /* Facts about types. */
    int32_t (*restrictionFlag1)(ServiceTable*, uint16_t type);
    int32_t (*restrictionFlag2)(ServiceTable*, uint16_t type);
    int32_t (*xmlKind)(ServiceTable*, uint16_t type);
    int32_t (*xmlValue)(ServiceTable*, uint16_t type);
    int32_t (*hasComponents)(ServiceTable*, uint16_t type);
    int32_t (*firstComponent)(ServiceTable*, uint16_t type); /* low half the type, 0 at the end */
    int32_t (*nextComponent)(ServiceTable*, uint16_t type);
    int32_t (*componentMinimum)(ServiceTable*, uint16_t type); /* of the component last returned; -1 without */
    int32_t (*componentMaximum)(ServiceTable*, uint16_t type);
    int32_t (*isPartitioned)(ServiceTable*, uint16_t type);
    int32_t (*firstPartition)(ServiceTable*, uint16_t type);
    int32_t (*nextPartition)(ServiceTable*, uint16_t type);
    int32_t (*hasDefault)(ServiceTable*, uint16_t type);

    /* The current input card as a stream. */
    int32_t (*read)(ServiceTable*, void* buffer, int32_t size);     /* bytes read, 0 at the end, -1 on failure */
    int64_t (*seek)(ServiceTable*, int64_t offset, int32_t origin); /* 0 start, 1 current, 2 end; -1 on failure */
    int64_t (*tell)(ServiceTable*);

    XmlValidationCall validation;
    XmlExitCallBlock xml;

    /* Keeps a text with the innermost open object, for the time when it is copied into an XML card (lpNote). */
    int32_t (*noteObject)(ServiceTable*, const char* note, uint32_t length);
};
