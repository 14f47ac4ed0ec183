/*
 * Reads XML text into a tree of nodes, writes such a tree back as text, and offers both to C
 * callers. Elements, attributes, texts and comments alike are nodes in the child list of their
 * parent, below one internal top node that is not part of the document. The parser appends nodes
 * in reading order and reports an error by throwing a code, which Parse turns into a result and a
 * position. The writer walks the same lists, so attributes have to stand before other children.
 * Values pass both ways as they stand: no entity is decoded or produced.
 */
#include "platform/xml.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include "host/texts.h"
#include "platform/base/entry.h"

using namespace weft::platform;

// --------------------------------------------------------------------------------------------------------------- Nodes

CQpiXmlNode::CQpiXmlNode(const CQpiXmlNode& other) {
    TakeDataOf(other);
    // Through both trees side by side: a deep one must not need as many nested calls.
    CQpiXmlNode* parent = this;
    const CQpiXmlNode* node = other.FirstChild();
    while (node) {
        CQpiXmlNode& copy = parent->NewAsLastChild();
        copy.TakeDataOf(*node);
        if (node->FirstChild()) {
            parent = &copy;
            node = node->FirstChild();
            continue;
        }
        // Climbs from a last child to the nearest ancestor with a next sibling and moves the
        // copy's parent up by the same steps. It stops right below `other`, whose own siblings are
        // no part of the copy; NextSibling then gives null and the loop ends.
        for (; !node->NextSibling() && node->Parent() != &other; node = node->Parent()) parent = parent->Parent();
        node = node->NextSibling();
    }
}

CQpiXmlNode& CQpiXmlNode::operator=(const CQpiXmlNode& other) {
    CQpiXmlNode copy(other);  // before anything goes: the other node may lie below this one
    TakeDataOf(copy);
    // Swapping lists keeps their iterators valid, so self_ of each child still marks its own entry
    // and only parent_ has to be set anew. The former children leave with `copy`.
    children_.swap(copy.children_);
    for (auto& child : children_) child->parent_ = this;
    return *this;
}

// The place in a tree, parent_ and self_, is not data: a node that is assigned to stays where it
// is.
void CQpiXmlNode::TakeDataOf(const CQpiXmlNode& other) {
    name = other.name;
    value = other.value;
    type = other.type;
    hasEnd = other.hasEnd;
}

CQpiXmlNode::~CQpiXmlNode() {
    RemoveChildren();
}

void CQpiXmlNode::RemoveChildren() {
    // Grandchildren move up first: a deep tree must not end in as many nested calls.
    while (!children_.empty()) {
        // The child leaves the list before its own children take its place, so it dies with an
        // empty list and its destructor has nothing to walk. The moved nodes keep a stale parent_,
        // which nothing reads before they go too.
        std::unique_ptr<CQpiXmlNode> child = std::move(children_.front());
        children_.pop_front();
        children_.splice(children_.begin(), child->children_);
    }
}

CQpiXmlNode& CQpiXmlNode::New(Children::iterator before) {
    // Each node keeps its own list position, so siblings are found and made without searching the
    // parent's list.
    Children::iterator made = children_.insert(before, std::make_unique<CQpiXmlNode>());
    (*made)->parent_ = this;
    (*made)->self_ = made;
    return **made;
}

CQpiXmlNode& CQpiXmlNode::NewAfter() {
    // Only a node without a parent is refused. A top-level element has the internal top node as
    // its parent, so a comment can be made beside it; a second element there is refused later, in
    // Writer::Begin.
    if (!parent_) Fail(QPI_ONE_TOP_LEVEL, "CQpiTree::NewAfter");
    return parent_->New(std::next(self_));
}

CQpiXmlNode& CQpiXmlNode::NewBefore() {
    if (!parent_) Fail(QPI_ONE_TOP_LEVEL, "CQpiTree::NewBefore");
    return parent_->New(self_);
}

CQpiXmlNode* CQpiXmlNode::PrevSibling() const {
    // parent_ is tested first, because a node without one has no list that self_ could point into.
    return parent_ && self_ != parent_->children_.begin() ? std::prev(self_)->get() : nullptr;
}

CQpiXmlNode* CQpiXmlNode::NextSibling() const {
    return parent_ && std::next(self_) != parent_->children_.end() ? std::next(self_)->get() : nullptr;
}

// ------------------------------------------------------------------------------------------------------------- Reading

namespace {

// Limits the elements open at once. open_ also holds the internal top node, so the test in
// ReadStartTag lets 10,000 nested elements through and refuses one more below them.
constexpr size_t kMaximalDepth = 10'000;

// Not derived from std::exception: CQpiXml::Parse has to catch it by this type, as the handler in
// qpiXmlParse would not.
struct SyntaxError {
    int code;
};

/// Builds the tree; elements that are still open are in a list of their own, not on the stack.
class Parser {
  public:
    Parser(std::string_view text, bool skip, bool trim) : text_(text), skip_(skip), trim_(trim) {}

    // After success this is the end of the text, otherwise the place where the error was noticed.
    size_t Position() const { return at_; }

    // The top level is closed only by EndOfText, since an end tag there is an error; so the loop
    // cannot finish before the text does.
    void Run(CQpiXmlNode& top) {
        open_.push_back({&top});
        while (!open_.empty()) ReadContent();
    }

  private:
    struct Level {
        CQpiXmlNode* node;
        // Set by a direct child element. On the top level it makes a second element an error.
        bool hasElement = false;
    };

    bool IsTop() const { return open_.size() == 1; }

    /// One piece of the innermost open element.
    void ReadContent() {
        // White space in front of a piece is dropped even without trim_, which concerns only the
        // end of a text. The bare "<" has to be tried last, because it would match the longer
        // openings too.
        SkipWhite();
        if (Pass("</")) return IsTop() ? Fail(QPI_XML_INVALID_ELEMENT) : ReadEndTag();
        if (Pass("<!--")) return ReadSpecial(QPI_XML_COMMENT, "--", "-->");
        if (Pass("<?xml")) return ReadSpecial(QPI_XML_DECLARATION, "?>", "?>");
        if (Pass("<!DOCTYPE")) return ReadSpecial(QPI_XML_DOCUMENT_TYPE, ">", ">");
        if (Pass("<")) return ReadStartTag();

        size_t end = text_.find('<', at_);
        if (end == text_.npos) return EndOfText();
        std::string_view value = text_.substr(at_, end - at_);
        at_ = end;
        if (IsTop()) Fail(QPI_XML_INVALID_ELEMENT);
        // The value starts with a character that is neither white nor '<', so the search always
        // finds something.
        if (trim_) value = value.substr(0, value.find_last_not_of(kWhite) + 1);
        Add(QPI_XML_TEXT).value = value;
    }

    /// What is still open ends here, as long as it holds an element.
    void EndOfText() {
        // Runs once for each level still open. "<a><b/>" is accepted, because both a and the top
        // level hold an element; "<a>" fails with QPI_XML_NO_TOP_LEVEL, and so does an empty text.
        at_ = text_.size();
        if (!open_.back().hasElement) Fail(QPI_XML_NO_TOP_LEVEL);
        open_.pop_back();
    }

    void ReadStartTag() {
        if (IsTop() && open_.back().hasElement) Fail(QPI_XML_MANY_TOP_LEVEL);
        if (open_.size() > kMaximalDepth) Fail(QPI_XML_INTERNAL);
        open_.back().hasElement = true;
        CQpiXmlNode& element = Add(QPI_XML_ELEMENT);
        element.name = ReadName();
        while (true) {
            NeedMore();
            SkipWhite();
            if (Pass(">")) break;
            if (Pass("/>")) {
                // Lets Writer::End write "/>" again. The element is not pushed to open_, as no
                // content can follow.
                element.hasEnd = 0;
                return;
            }
            CQpiXmlNode& attribute = element.NewAsLastChild();
            attribute.type = QPI_XML_ATTRIBUTE;
            attribute.name = ReadName();
            Expect("=");
            attribute.value = ReadQuoted();
        }
        open_.push_back({&element});
    }

    void ReadEndTag() {
        const CQpiXmlNode& element = *open_.back().node;
        if (ReadName() != element.name) Fail(QPI_XML_TAGS_MISMATCH);
        Expect(">");
        // Attributes are read before any content, so an attribute as last child means that there
        // is none. With trim_ such an element gets an empty text: "<a></a>" then has a value,
        // while "<a/>" has not.
        const bool isEmpty = !element.LastChild() || element.LastChild()->type == QPI_XML_ATTRIBUTE;
        if (trim_ && isEmpty) Add(QPI_XML_TEXT);
        open_.pop_back();
    }

    /// `end` ends the text; `close` is what must stand there.
    void ReadSpecial(int type, std::string_view end, std::string_view close) {
        NeedMore();
        // A comment stops at its first "--", which must belong to "-->": "<!--a--b-->" fails at
        // the inner one. If no end is found, at_ goes to the end of the text and Pass fails there.
        // Skipped pieces are checked all the same, just not stored.
        size_t found = text_.find(end, at_);
        std::string_view value = text_.substr(at_, found - at_);
        at_ = std::min(found, text_.size());
        if (!skip_ && found != text_.npos) Add(type).value = value;
        if (!Pass(close)) Fail(QPI_XML_SYNTAX);
    }

    std::string_view ReadName() {
        NeedMore();
        // ASCII letters and digits, with a letter first: "h1" is read whole, "1h" fails, and "a-b"
        // ends before the hyphen. IsName in xml_ini.cpp follows the same rule, so change both
        // together.
        auto isLetter = [](char c) { return weft::UpperAscii(c) >= 'A' && weft::UpperAscii(c) <= 'Z'; };
        size_t start = at_;
        while (at_ < text_.size() && (isLetter(text_[at_]) || (at_ > start && text_[at_] >= '0' && text_[at_] <= '9')))
            ++at_;
        if (at_ == start) Fail(QPI_XML_SYNTAX);
        return text_.substr(start, at_ - start);
    }

    std::string_view ReadQuoted() {
        NeedMore();
        SkipWhite();
        std::string_view quote = text_.substr(at_, 1);
        if (quote != "\"" && quote != "'") Fail(QPI_XML_SYNTAX);
        size_t start = ++at_;
        // Stopping at '<' as well keeps it out of values: Pass then finds no closing quote and
        // fails.
        at_ = std::min(text_.find_first_of(std::string(quote) + "<", at_), text_.size());
        NeedMore();
        if (!Pass(quote)) Fail(QPI_XML_SYNTAX);
        // at_ is already behind the closing quote. With the opening quote at 0 and the value ab,
        // start is 1 and at_ is 4, which leaves 4 - 1 - 1 = 2 characters.
        return text_.substr(start, at_ - 1 - start);
    }

    // When only white space is left the search gives npos; the minimum keeps at_ inside the text,
    // as substr in Pass requires.
    void SkipWhite() { at_ = std::min(text_.find_first_not_of(kWhite, at_), text_.size()); }
    bool Pass(std::string_view literal) {
        bool isHere = text_.substr(at_).starts_with(literal);
        if (isHere) at_ += literal.size();
        return isHere;
    }
    void Expect(std::string_view literal) {
        NeedMore();
        SkipWhite();
        if (!Pass(literal)) Fail(QPI_XML_SYNTAX);
    }
    // Tells a text that was cut off from one that is wrong, so it has to come before the test that
    // would report a syntax error.
    void NeedMore() const {
        if (at_ == text_.size()) Fail(QPI_XML_END_OF_BUFFER);
    }
    CQpiXmlNode& Add(int type) {
        CQpiXmlNode& node = open_.back().node->NewAsLastChild();
        node.type = type;
        return node;
    }
    [[noreturn]] static void Fail(int code) { throw SyntaxError{code}; }

    static constexpr std::string_view kWhite = " \t\r\n";

    std::string_view text_;
    const bool skip_, trim_;
    size_t at_ = 0;
    std::vector<Level> open_;
};

}  // namespace

CQpiXml::CQpiXml() : top_(std::make_unique<CQpiXmlNode>()) {
    // Never written out, because Writer begins with the children of this node.
    top_->name = "QpiXmlInternalRoot";
}

CQpiXml& CQpiXml::operator=(const CQpiXml& other) {
    *top_ = *other.top_;
    // The position belongs to the last Parse of the other document and goes along with its tree.
    errorOffset_ = other.errorOffset_;
    errorLine_ = other.errorLine_;
    errorColumn_ = other.errorColumn_;
    return *this;
}

int CQpiXml::Parse(std::string_view text, bool skip, bool trim) {
    Empty();
    Parser parser(text, skip, trim);
    int code = QPI_SUCCESS;
    try {
        // After an error the tree keeps the nodes that were made up to there.
        parser.Run(*top_);
    } catch (const SyntaxError& error) {
        code = error.code;
    }
    errorOffset_ = parser.Position();
    std::string_view before = text.substr(0, errorOffset_);
    errorLine_ = 1 + static_cast<int>(std::count(before.begin(), before.end(), '\n'));
    errorColumn_ = static_cast<int>(errorOffset_ - (before.rfind('\n') + 1)) + 1;
    return code;
}

// ------------------------------------------------------------------------------------------------------------- Writing

namespace {

class Writer {
  public:
    Writer(std::string& out, bool indent, bool skip) : out_(out), indent_(indent), skip_(skip) {}

    /// Everything below a node, without nested calls: trees may be deep.
    void WriteBelow(const CQpiXmlNode& top) {
        // Only elements are entered. Each gets its End at once when it is childless, otherwise on
        // the climb from its last child; the climb stops below `top`, which has no tags.
        const CQpiXmlNode* node = top.FirstChild();
        while (node) {
            Begin(*node);
            if (node->type == QPI_XML_ELEMENT) {
                ++depth_;
                if (node->FirstChild()) {
                    node = node->FirstChild();
                    continue;
                }
                End(*node);
            }
            while (!node->NextSibling() && node->Parent() != &top) {
                node = node->Parent();
                End(*node);
            }
            node = node->NextSibling();
        }
    }

  private:
    static constexpr const char* kName = "CQpiXml::Generate";

    void Begin(const CQpiXmlNode& node) {
        switch (node.type) {
            case QPI_XML_ELEMENT:
                if (depth_ == 0 && hasElement_) Fail(QPI_XML_MANY_TOP_LEVEL, kName);
                CloseStartTag();
                Indent();
                out_ += "<" + node.name;
                // The ">" is held back until the next node shows whether attributes follow, or End
                // finds the element empty.
                hasElement_ = isOpen_ = true;
                return;
            case QPI_XML_ATTRIBUTE:
                // A text, comment or child element closes the start tag, so an attribute listed
                // after one of these is an error.
                if (!isOpen_) Fail(QPI_XML_INVALID_ELEMENT, kName);
                return WriteAttribute(node);
            case QPI_XML_TEXT:
                if (!hasElement_) Fail(QPI_XML_INVALID_ELEMENT, kName);
                return WriteLine(node.value);
            case QPI_XML_COMMENT:
                return WriteSpecial("<!--" + node.value + "-->");
            case QPI_XML_DECLARATION:
                return WriteSpecial("<?xml" + node.value + "?>");
            case QPI_XML_DOCUMENT_TYPE:
                return WriteSpecial("<!DOCTYPE" + node.value + ">");
        }
    }
    void End(const CQpiXmlNode& element) {
        // Comes before Indent, so that the end tag lines up with its start tag. With indentation,
        // a text x in an element a gives the lines "<a>", a tab with "x", and "</a>".
        --depth_;
        if (isOpen_ && !element.hasEnd) {
            out_ += "/>";
            isOpen_ = false;
        } else {
            CloseStartTag();
            Indent();
            out_ += "</" + element.name + ">";
        }
        EndLine();
    }

    void WriteAttribute(const CQpiXmlNode& node) {
        // Nothing is escaped, so the quote is chosen to suit the value: one that holds a double
        // quote is put in single quotes.
        const char* quote = node.value.find('"') == std::string::npos ? "\"" : "'";
        out_ += " " + node.name + "=" + quote + node.value + quote;
    }
    void WriteSpecial(const std::string& text) {
        // The start tag is closed even for a skipped piece, so skipping changes neither the form
        // of the end tag nor which attributes are accepted.
        if (skip_) return CloseStartTag();
        WriteLine(text);
    }
    void WriteLine(std::string_view text) {
        CloseStartTag();
        Indent();
        out_ += text;
        EndLine();
    }
    void CloseStartTag() {
        if (!isOpen_) return;
        isOpen_ = false;
        out_ += ">";
        EndLine();
    }
    void Indent() {
        if (indent_) out_.append(depth_, '\t');
    }
    void EndLine() {
        if (indent_) out_ += "\r\n";
    }

    std::string& out_;
    const bool indent_, skip_;
    size_t depth_ = 0;         ///< elements around the place
    bool hasElement_ = false;  ///< of the whole document
    bool isOpen_ = false;      ///< the innermost start tag still takes attributes
};

}  // namespace

void CQpiXml::Generate(std::string& out, bool indent, bool skip) const {
    // Only appends: what `out` held stays, and after a failure so does the part written before it.
    Writer(out, indent, skip).WriteBelow(*top_);
}

// ---------------------------------------------------------------------------------------------------------------- In C

int qpiXmlCreate(QPIXML** document) {
    return Create(document, __func__, [] { return std::make_unique<CQpiXml>(); });
}

void qpiXmlDestroy(QPIXML* document) {
    // Takes the document over and deletes it with its nodes on return; null does nothing.
    std::unique_ptr<CQpiXml> owned(document);
}

int qpiXmlParse(QPIXML* document, const char* text, unsigned length, int skip) {
    try {
        // The text needs no terminator. A null one is read as empty and gives
        // QPI_XML_NO_TOP_LEVEL.
        return document->Parse(text ? std::string_view(text, length) : std::string_view(), skip);
    } catch (const std::exception&) {
        return QPI_UNKNOWN_ERROR;
    }
}

int qpiXmlGenerate(QPIXML* document, QPISTR* out, int indent, int skip) {
    return Enter(__func__, [&] {
        Require(out);
        std::string text;
        try {
            document->Generate(text, indent, skip);
        } catch (const CQpiException&) {
            // The caller gets the text up to the node that could not be written, and the error as
            // well.
            out->Append(text);
            throw;
        }
        out->Append(text);
    });
}

QPIXMLNODE* qpiXmlGetRoot(QPIXML* document) {
    return document->GetRoot();
}

int qpiXmlNewRoot(QPIXMLNODE** node, QPIXML* document) {
    return Enter(__func__, [&] {
        // Required before NewRoot, so that no node is made that the caller could not be given.
        QPIXMLNODE*& made = Require(node);
        made = &document->NewRoot();
    });
}

int qpiXmlEmpty(QPIXML* document) {
    document->Empty();
    return QPI_SUCCESS;
}

int qpiXmlGetErrLineAndPos(QPIXML* document, int* line, int* column) {
    if (line) *line = document->GetErrLine();
    if (column) *column = document->GetErrColumn();
    return QPI_SUCCESS;
}

int qpiXmlGetErrPos(QPIXML* document) {
    return document->GetErrPos();
}

const char* qpiXmlElemName(QPIXMLNODE* node) {
    // The pointer is into the node's own string: it ends when the name is set again or the node
    // goes.
    return node->name.c_str();
}

const char* qpiXmlElemValue(QPIXMLNODE* node) {
    return node->value.c_str();
}

int qpiXmlElemType(QPIXMLNODE* node) {
    return node->type;
}

int qpiXmlElemHasEnd(QPIXMLNODE* node) {
    return node->hasEnd;
}

int qpiXmlSetElemName(QPIXMLNODE* node, const char* name) {
    return Enter(__func__, [&] { node->name = weft::TextView(name); });
}

int qpiXmlSetElemValue(QPIXMLNODE* node, const char* value) {
    return Enter(__func__, [&] { node->value = weft::TextView(value); });
}

int qpiXmlSetElemNameW(QPIXMLNODE* node, const char16_t* name) {
    // Nodes hold UTF-8, so wide text is converted on the way in.
    return Enter(__func__, [&] { node->name = weft::ToUtf8(weft::TextView(name)); });
}

int qpiXmlSetElemValueW(QPIXMLNODE* node, const char16_t* value) {
    return Enter(__func__, [&] { node->value = weft::ToUtf8(weft::TextView(value)); });
}

int qpiXmlSetElemType(QPIXMLNODE* node, int type) {
    // The number is not checked; for one that Writer::Begin has no case for, nothing is written.
    node->type = type;
    return QPI_SUCCESS;
}

int qpiXmlSetElemHasEnd(QPIXMLNODE* node, int hasEnd) {
    node->hasEnd = hasEnd;
    return QPI_SUCCESS;
}

int qpiXmlGetParent(QPIXMLNODE** found, QPIXMLNODE* node) {
    // For a top-level node this is the internal top node, not null.
    return Enter(__func__, [&] { Require(found) = node->Parent(); });
}

int qpiXmlGetFirstChild(QPIXMLNODE** found, QPIXMLNODE* node) {
    return Enter(__func__, [&] { Require(found) = node->FirstChild(); });
}

int qpiXmlGetLastChild(QPIXMLNODE** found, QPIXMLNODE* node) {
    return Enter(__func__, [&] { Require(found) = node->LastChild(); });
}

int qpiXmlGetPrevSibling(QPIXMLNODE** found, QPIXMLNODE* node) {
    return Enter(__func__, [&] { Require(found) = node->PrevSibling(); });
}

int qpiXmlGetNextSibling(QPIXMLNODE** found, QPIXMLNODE* node) {
    return Enter(__func__, [&] { Require(found) = node->NextSibling(); });
}

namespace {

/// The out argument is tested before anything is made.
int MakeNode(QPIXMLNODE** out, const char* function, QPIXMLNODE* node, CQpiXmlNode& (CQpiXmlNode::*make)()) {
    return Enter(function, [&] {
        QPIXMLNODE*& made = Require(out);
        made = &(node->*make)();
    });
}

}  // namespace

int qpiXmlNewAsFirstChild(QPIXMLNODE** made, QPIXMLNODE* node) {
    return MakeNode(made, __func__, node, &CQpiXmlNode::NewAsFirstChild);
}

int qpiXmlNewAsLastChild(QPIXMLNODE** made, QPIXMLNODE* node) {
    return MakeNode(made, __func__, node, &CQpiXmlNode::NewAsLastChild);
}

int qpiXmlNewAfter(QPIXMLNODE** made, QPIXMLNODE* node) {
    return MakeNode(made, __func__, node, &CQpiXmlNode::NewAfter);
}

int qpiXmlNewBefore(QPIXMLNODE** made, QPIXMLNODE* node) {
    return MakeNode(made, __func__, node, &CQpiXmlNode::NewBefore);
}
