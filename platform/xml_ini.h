/* Settings in a small XML file, found by the names on the way to them.
 *
 *     qpiXmlIniSetText(settings, "80", NULL, "Settings", "Port", NULL);
 *     port = qpiXmlIniGetInt(settings, 80, NULL, "Settings", "Port", NULL);
 *
 * The names end with a null. They start at the document's top, or below a node (`from`) that an earlier call found.
 * With the option QPI_XML_INI_ATTRIBUTES (set at first) a new value becomes an attribute, else an element with a text.
 */
#pragma once

#include <stdarg.h>

#include "host/export.h"
#include "platform/xml.h"

#ifdef __cplusplus
class CQpiXmlIni;
typedef CQpiXmlIni QPIXMLINI;
extern "C" {
#else
typedef struct QPIXMLINI QPIXMLINI;
#endif

enum { QPI_XML_INI_ATTRIBUTES = 1 };

WEFT_EXPORT int qpiXmlIniCreate(QPIXMLINI** settings);
WEFT_EXPORT void qpiXmlIniDestroy(QPIXMLINI* settings);
/* A result code; `line` (may be null) gets the line of an error in the text. */
WEFT_EXPORT int qpiXmlIniLoad(QPIXMLINI* settings, const char* path, int* line);
WEFT_EXPORT int qpiXmlIniSave(QPIXMLINI* settings, const char* path);

WEFT_EXPORT int qpiXmlIniGetInt(QPIXMLINI* settings, int otherwise, QPIXMLNODE* from, ...);
WEFT_EXPORT int qpiXmlIniGetIntV(QPIXMLINI* settings, int otherwise, QPIXMLNODE* from, va_list names);
WEFT_EXPORT const char* qpiXmlIniGetText(QPIXMLINI* settings, const char* otherwise, QPIXMLNODE* from, ...);
WEFT_EXPORT const char* qpiXmlIniGetTextV(QPIXMLINI* settings, const char* otherwise, QPIXMLNODE* from, va_list names);
/* 1; 0 with nothing changed for a name or value that the file could not hold. */
WEFT_EXPORT int qpiXmlIniSetInt(QPIXMLINI* settings, int value, QPIXMLNODE* from, ...);
WEFT_EXPORT int qpiXmlIniSetIntV(QPIXMLINI* settings, int value, QPIXMLNODE* from, va_list names);
WEFT_EXPORT int qpiXmlIniSetText(QPIXMLINI* settings, const char* value, QPIXMLNODE* from, ...);
WEFT_EXPORT int qpiXmlIniSetTextV(QPIXMLINI* settings, const char* value, QPIXMLNODE* from, va_list names);

/* The first or last node of these names, null when there is none. */
WEFT_EXPORT QPIXMLNODE* qpiXmlIniGetFirstPos(QPIXMLINI* settings, QPIXMLNODE* from, ...);
WEFT_EXPORT QPIXMLNODE* qpiXmlIniGetFirstPosV(QPIXMLINI* settings, QPIXMLNODE* from, va_list names);
WEFT_EXPORT QPIXMLNODE* qpiXmlIniGetLastPos(QPIXMLINI* settings, QPIXMLNODE* from, ...);
WEFT_EXPORT QPIXMLNODE* qpiXmlIniGetLastPosV(QPIXMLINI* settings, QPIXMLNODE* from, va_list names);
/* The neighbour of the same name; the Create forms make it when there is none. */
WEFT_EXPORT QPIXMLNODE* qpiXmlIniGetNextPos(QPIXMLINI* settings, QPIXMLNODE* node);
WEFT_EXPORT QPIXMLNODE* qpiXmlIniGetPrevPos(QPIXMLINI* settings, QPIXMLNODE* node);
WEFT_EXPORT QPIXMLNODE* qpiXmlIniGetNextPosCreate(QPIXMLINI* settings, QPIXMLNODE* node);
WEFT_EXPORT QPIXMLNODE* qpiXmlIniGetPrevPosCreate(QPIXMLINI* settings, QPIXMLNODE* node);

WEFT_EXPORT void qpiXmlIniSetOptionFlags(QPIXMLINI* settings, unsigned bits);
WEFT_EXPORT void qpiXmlIniClearOptionFlags(QPIXMLINI* settings, unsigned bits);
WEFT_EXPORT unsigned qpiXmlIniGetOptionFlags(QPIXMLINI* settings);

#ifdef __cplusplus
}

#include <span>

class WEFT_EXPORT CQpiXmlIni {
  public:
    using Node = CQpiXmlNode;
    using Names = std::span<const char* const>;  ///< without the null at the end

    /// 0, or the code of what is wrong with the text; throws when the file cannot be read.
    int Load(const char* path, int* line = nullptr);
    void Save(const char* path) const;

    int GetInt(int otherwise, Node* from, Names names) const;
    const char* GetText(const char* otherwise, Node* from, Names names) const;
    int SetInt(int value, Node* from, Names names);
    int SetText(const char* value, Node* from, Names names);

    Node* GetFirstPos(Node* from, Names names) const;
    Node* GetLastPos(Node* from, Names names) const;
    Node* GetNextPos(Node* node, bool create = false);
    Node* GetPrevPos(Node* node, bool create = false);

    void SetOptionFlags(unsigned bits) { options_ |= bits; }
    void ClearOptionFlags(unsigned bits) { options_ &= ~bits; }
    unsigned GetOptionFlags() const { return options_; }

    CQpiXml& GetDocument() { return document_; }

  private:
    CQpiXml document_;
    unsigned options_ = QPI_XML_INI_ATTRIBUTES;
};

#endif
