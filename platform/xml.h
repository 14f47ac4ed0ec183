/* A small reader and writer of XML, for settings files.
 *
 *     QPIXML* document;
 *     qpiXmlCreate(&document);
 *     if (qpiXmlParse(document, text, length, 1) == 0) puts(qpiXmlElemName(qpiXmlGetRoot(document)));
 *     qpiXmlDestroy(document);
 *
 * It knows elements, attributes, texts, comments, the XML declaration and the document type. Names are ASCII letters
 * and digits; references such as &amp; stay as they are written. Attributes are the first children of their element.
 * Nodes belong to their document and live until it is parsed again, emptied or destroyed.
 */
#pragma once

#include "host/export.h"
#include "platform/strings.h"

#ifdef __cplusplus
class CQpiXml;
class CQpiXmlNode;
typedef CQpiXml QPIXML;
typedef CQpiXmlNode QPIXMLNODE;
extern "C" {
#else
typedef struct QPIXML QPIXML;
typedef struct QPIXMLNODE QPIXMLNODE;
#endif

enum {
    QPI_XML_COMMENT = 0,
    QPI_XML_ELEMENT = 1,
    QPI_XML_TEXT = 2,
    QPI_XML_ATTRIBUTE = 3,
    QPI_XML_DECLARATION = 4,
    QPI_XML_DOCUMENT_TYPE = 5
};

WEFT_EXPORT int qpiXmlCreate(QPIXML** document);
WEFT_EXPORT void qpiXmlDestroy(QPIXML* document);
/* `skip` leaves out comments, declaration and document type, also below. Does not set the last error. */
WEFT_EXPORT int qpiXmlParse(QPIXML* document, const char* text, unsigned length, int skip);
/* Appends to the string. */
WEFT_EXPORT int qpiXmlGenerate(QPIXML* document, QPISTR* out, int indent, int skip);
/* The first node of the top level, null in an empty document. */
WEFT_EXPORT QPIXMLNODE* qpiXmlGetRoot(QPIXML* document);
WEFT_EXPORT int qpiXmlNewRoot(QPIXMLNODE** node, QPIXML* document);
WEFT_EXPORT int qpiXmlEmpty(QPIXML* document);
/* Where parsing stopped: line and column from 1, or the offset. */
WEFT_EXPORT int qpiXmlGetErrLineAndPos(QPIXML* document, int* line, int* column);
WEFT_EXPORT int qpiXmlGetErrPos(QPIXML* document);

WEFT_EXPORT const char* qpiXmlElemName(QPIXMLNODE* node);
WEFT_EXPORT const char* qpiXmlElemValue(QPIXMLNODE* node);
WEFT_EXPORT int qpiXmlElemType(QPIXMLNODE* node);
/* 0 for an element written as <a/>. */
WEFT_EXPORT int qpiXmlElemHasEnd(QPIXMLNODE* node);
WEFT_EXPORT int qpiXmlSetElemName(QPIXMLNODE* node, const char* name);
WEFT_EXPORT int qpiXmlSetElemValue(QPIXMLNODE* node, const char* value);
WEFT_EXPORT int qpiXmlSetElemNameW(QPIXMLNODE* node, const char16_t* name);
WEFT_EXPORT int qpiXmlSetElemValueW(QPIXMLNODE* node, const char16_t* value);
WEFT_EXPORT int qpiXmlSetElemType(QPIXMLNODE* node, int type);
WEFT_EXPORT int qpiXmlSetElemHasEnd(QPIXMLNODE* node, int hasEnd);

/* Null in *found when there is none. The parent of the top level is a node of the document's own. */
WEFT_EXPORT int qpiXmlGetParent(QPIXMLNODE** found, QPIXMLNODE* node);
WEFT_EXPORT int qpiXmlGetFirstChild(QPIXMLNODE** found, QPIXMLNODE* node);
WEFT_EXPORT int qpiXmlGetLastChild(QPIXMLNODE** found, QPIXMLNODE* node);
WEFT_EXPORT int qpiXmlGetPrevSibling(QPIXMLNODE** found, QPIXMLNODE* node);
WEFT_EXPORT int qpiXmlGetNextSibling(QPIXMLNODE** found, QPIXMLNODE* node);
WEFT_EXPORT int qpiXmlNewAsFirstChild(QPIXMLNODE** made, QPIXMLNODE* node);
WEFT_EXPORT int qpiXmlNewAsLastChild(QPIXMLNODE** made, QPIXMLNODE* node);
WEFT_EXPORT int qpiXmlNewAfter(QPIXMLNODE** made, QPIXMLNODE* node);
WEFT_EXPORT int qpiXmlNewBefore(QPIXMLNODE** made, QPIXMLNODE* node);

#ifdef __cplusplus
}

#include <list>
#include <memory>
#include <string>
#include <string_view>

#include "platform/results.h"

/// A node with all that lies below it.
class WEFT_EXPORT CQpiXmlNode {
  public:
    CQpiXmlNode() = default;
    /// With everything below. An assigned node stays in its place.
    CQpiXmlNode(const CQpiXmlNode& other);
    CQpiXmlNode& operator=(const CQpiXmlNode& other);
    ~CQpiXmlNode();

    std::string name;
    std::string value;
    int type = QPI_XML_ELEMENT;
    int hasEnd = 1;

    CQpiXmlNode* Parent() const { return parent_; }
    CQpiXmlNode* FirstChild() const { return children_.empty() ? nullptr : children_.front().get(); }
    CQpiXmlNode* LastChild() const { return children_.empty() ? nullptr : children_.back().get(); }
    CQpiXmlNode* PrevSibling() const;
    CQpiXmlNode* NextSibling() const;

    CQpiXmlNode& NewAsFirstChild() { return New(children_.begin()); }
    CQpiXmlNode& NewAsLastChild() { return New(children_.end()); }
    /// Throw QPI_ONE_TOP_LEVEL for a node without parent.
    CQpiXmlNode& NewAfter();
    CQpiXmlNode& NewBefore();

    void RemoveChildren();

  private:
    using Children = std::list<std::unique_ptr<CQpiXmlNode>>;
    CQpiXmlNode& New(Children::iterator before);
    void TakeDataOf(const CQpiXmlNode& other);

    CQpiXmlNode* parent_ = nullptr;
    Children::iterator self_;  ///< its place among the parent's children
    Children children_;
};

class WEFT_EXPORT CQpiXml {
  public:
    CQpiXml();
    CQpiXml(const CQpiXml& other) : top_(std::make_unique<CQpiXmlNode>(*other.top_)) {}
    CQpiXml& operator=(const CQpiXml& other);
    /// 0 or the code of what is wrong; nodes made before stay. `trim` takes white space off the end of texts,
    /// and elements without content get an empty one.
    int Parse(std::string_view text, bool skip = false, bool trim = false);
    /// Appends to the text; throws QPI_XML_MANY_TOP_LEVEL or QPI_XML_INVALID_ELEMENT.
    void Generate(std::string& out, bool indent = false, bool skip = false) const;

    CQpiXmlNode* GetRoot() const { return top_->FirstChild(); }
    CQpiXmlNode& NewRoot() { return top_->NewAsLastChild(); }
    void Empty() { top_->RemoveChildren(); }

    int GetErrPos() const { return static_cast<int>(errorOffset_); }
    int GetErrLine() const { return errorLine_; }
    int GetErrColumn() const { return errorColumn_; }

  private:
    std::unique_ptr<CQpiXmlNode> top_;
    size_t errorOffset_ = 0;
    int errorLine_ = 1;
    int errorColumn_ = 1;
};

#endif
