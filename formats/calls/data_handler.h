/* Programs that give a card's data as the parts of a document, or take them so, in place of bytes.
 *
 * Such a card has the adapter XML. Whoever runs the map attaches a DataHandler to the card's adapter object, with
 * qpiAdaptSetExternalDataHandler. When the map reads an input card, traverseInput is called; it tells the document
 * with the functions below, which schemahandler exports:
 *
 *     static void Traverse(InputTraversal* call) {
 *         ItemInformationRecord order = {.isComplex = 1, .typeName = "order"};
 *         ItemInformationRecord id = {.dataType = ITEM_TEXT, .codePage = kCharsetUtf8, .typeName = "id"};
 *         StartDocument(call->parameters, &order);
 *         StartElement(call->parameters, &order);
 *         StartElement(call->parameters, &id);
 *         DocCharacters(call->parameters, &id, "A1", 2);
 *         EndElement(call->parameters, &id);
 *         ...
 *
 * An output card is told to the other functions of the record, once it is built. Functions may be null. All calls come
 * on the thread of the run.
 */
#pragma once

#include <stdint.h>

#include "formats/calls/exit_param.h"
#include "host/export.h"

struct InstanceContext;

/* Values of dataType whose data are texts in the character set codePage: 2 to 5 and 8 to 11. */
enum { ITEM_TEXT = 2 };

/* One element, attribute or piece of text of a document. */
typedef struct ItemInformationRecord {
    int32_t isComplex;   /* it has parts */
    int32_t isAttribute; /* of the element that began last; 2: the declaration of a namespace */
    int32_t dataType;
    int32_t iteration; /* which occurrence in the element around it, from 1 */
    int32_t level;     /* how deep it lies, from 1 */
    int32_t codePage;
    const char* typeName; /* local name */
    const char* typeUri;  /* namespace, may be null */
    char typePrefix[128];

    /* Of output cards only: */
    int32_t kind;    /* what its type is, as TypeRecord::documentType has it */
    uint32_t object; /* different for each */
} ItemInformationRecord;

/* What traverseInput gets. */
typedef struct InputTraversal {
    struct InstanceContext* instance;
    EXITPARAM* parameters; /* for the functions that tell the document; valid until traverseInput returns */
    void* handler;         /* the handler's own */
} InputTraversal;

typedef struct DataHandler {
    struct InstanceContext* instance; /* set for each call, like the next one */
    EXITPARAM* parameters;
    void* handler; /* the handler's own */
    void (*traverseInput)(InputTraversal*);
    int32_t (*startDocument)(struct DataHandler*, ItemInformationRecord*);
    void (*endDocument)(struct DataHandler*, ItemInformationRecord*);
    int32_t (*startProlog)(struct DataHandler*, ItemInformationRecord*);
    void (*endProlog)(struct DataHandler*, ItemInformationRecord*);
    int32_t (*startElement)(struct DataHandler*, ItemInformationRecord*);
    int32_t (*endElement)(struct DataHandler*, ItemInformationRecord*);
    int32_t (*docCharacters)(struct DataHandler*, ItemInformationRecord*, const void* bytes, int32_t length,
                             int32_t flag);
} DataHandler;

#ifdef __cplusplus
extern "C" {
#endif

/* The parts of the document that an input card gets. 0, or -1 for what has no place there; it is then left out. */
WEFT_EXPORT int32_t StartDocument(EXITPARAM*, const ItemInformationRecord*);
WEFT_EXPORT int32_t EndDocument(EXITPARAM*, const ItemInformationRecord*);
WEFT_EXPORT int32_t StartElement(EXITPARAM*, const ItemInformationRecord*); /* or attribute */
WEFT_EXPORT int32_t EndElement(EXITPARAM*, const ItemInformationRecord*);
WEFT_EXPORT int32_t DocCharacters(EXITPARAM*, const ItemInformationRecord*, const void* bytes, int32_t length);

/* For the adapter: they name the handler of the card that is being read or was built. 0, or a code of the platform. */
WEFT_EXPORT int32_t InitiateInputTraversal(EXITPARAM*, const DataHandler*);
WEFT_EXPORT int32_t InitiateOutputTraversal(EXITPARAM*, const DataHandler*);
/* The same for an object of Java; `adapter` is the card's adapter object. */
WEFT_EXPORT int32_t InitiateJavaInputTraversal(EXITPARAM*, void* adapter, void* handler);
WEFT_EXPORT int32_t InitiateJavaOutputTraversal(EXITPARAM*, void* adapter, void* handler);

#ifdef __cplusplus
}
#endif
