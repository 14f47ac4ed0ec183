/*
 * Treats an XML document as a store of settings, each reached by a path of names from the top
 * element or from a given node. Reading follows the path and falls back to the caller's default
 * when it breaks off; writing follows it equally far and makes the rest. Elements that repeat a
 * name are visited by taking a first or last position and stepping from there. Setters test names
 * and values against what the XML parser can read back before they change anything. The C
 * functions collect their names from argument lists that end with null.
 */
#include "platform/xml_ini.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "host/files.h"
#include "host/texts.h"
#include "platform/base/entry.h"

using namespace weft::platform;

namespace {

using Node = CQpiXmlNode;
using Names = CQpiXmlIni::Names;

enum class Direction { Forward, Backward };

Node* Neighbour(const Node* node, Direction direction) {
    return direction == Direction::Forward ? node->NextSibling() : node->PrevSibling();
}

Node* FirstElement(const CQpiXml& document) {
    // A declaration or comment may stand in front of the top element.
    Node* node = document.GetRoot();
    while (node && node->type != QPI_XML_ELEMENT) node = node->NextSibling();
    return node;
}

/// The node itself or the next one that has the name.
Node* FindNamed(Node* node, std::string_view name, Direction direction) {
    while (node && (node->type == QPI_XML_COMMENT || node->name != name)) node = Neighbour(node, direction);
    // Null when the siblings run out. Attributes match as well as elements, and as they stand
    // first, a forward search meets them before child elements.
    return node;
}

/// How far the names lead: the last node found and the names that are left.
struct Walk {
    // Stays null when the walk began without a node and not even the first name matched.
    Node* found;
    // Only a view: the caller's array of names must outlive it.
    Names missing;
};

Walk Follow(const CQpiXml& document, Node* from, Names names, Direction direction) {
    // Takes the first match for each name and never goes back. In "<c><s/><s p='1'/></c>" the
    // names c, s, p lead forward to the first s and leave p missing; backward they reach the p of
    // the second s.
    Walk walk{from, names};
    while (!walk.missing.empty()) {
        // Without a starting node the first name is compared with the top element itself, not with
        // its children.
        Node* candidate = !walk.found                       ? FirstElement(document)
                          : direction == Direction::Forward ? walk.found->FirstChild()
                                                            : walk.found->LastChild();
        candidate = FindNamed(candidate, walk.missing.front(), direction);
        if (!candidate) break;
        walk = {candidate, walk.missing.subspan(1)};
    }
    return walk;
}

Node* Find(const CQpiXml& document, Node* from, Names names, Direction direction) {
    Walk walk = Follow(document, from, names, direction);
    // With no names at all this is the starting node itself.
    return walk.missing.empty() ? walk.found : nullptr;
}

/// Where a node keeps its value; null when it has none.
Node* ValueNode(Node* node) {
    if (!node || node->type == QPI_XML_ATTRIBUTE || node->type == QPI_XML_TEXT) return node;
    if (node->type != QPI_XML_ELEMENT) return nullptr;
    // A loaded "<a></a>" has an empty text, because Load trims, and so has a value; "<a/>" has
    // none, and getters give the default.
    Node* child = node->FirstChild();
    while (child && child->type != QPI_XML_TEXT) child = child->NextSibling();
    return child;
}

bool IsName(std::string_view name) {
    // Must accept no more than ReadName of the parser does, or a saved file could not be loaded
    // again.
    auto isLetter = [](char c) { return weft::UpperAscii(c) >= 'A' && weft::UpperAscii(c) <= 'Z'; };
    return !name.empty() && isLetter(name[0]) &&
           std::all_of(name.begin(), name.end(), [&](char c) { return isLetter(c) || (c >= '0' && c <= '9'); });
}

/// Whether the value would come back from a file as it is.
bool IsReadable(std::string_view value, bool isAttribute) {
    // The parser ends a value at '<' in either place. An attribute can be quoted in one way only,
    // so it may hold one kind of quote but not both. White space around a text would be lost in
    // trimming, while an empty text comes back as it is.
    if (value.find('<') != value.npos) return false;
    if (isAttribute) return value.find('"') == value.npos || value.find('\'') == value.npos;
    constexpr std::string_view kWhite = " \t\r\n";
    return value.empty() || (kWhite.find(value.front()) == kWhite.npos && kWhite.find(value.back()) == kWhite.npos);
}

}  // namespace

int CQpiXmlIni::Load(const char* path, int* line) {
    std::optional<std::string> text = path ? weft::ReadTextFile(std::string_view(path)) : std::nullopt;
    // A file that cannot be read throws, whereas a syntax error is returned as a code; `line` is
    // written only in the second case.
    if (!text) Fail(QPI_FILE_OPEN_FAILED, "CQpiXmlIni::Load");
    // Saved texts stand on lines of their own; without trimming they would grow each time.
    int code = document_.Parse(weft::TextView(text->c_str()), false, true);
    if (code && line) *line = document_.GetErrLine();
    return code;
}

void CQpiXmlIni::Save(const char* path) const {
    constexpr const char* kName = "CQpiXmlIni::Save";
    std::string text;
    // Done before the file is touched, so a document that cannot be written leaves no trace on
    // disk.
    document_.Generate(text, true);
    if (!path) Fail(QPI_FILE_OPEN_FAILED, kName);
    weft::FileReplacement file{std::string_view(path)};
    if (!file.Content()) Fail(QPI_FILE_OPEN_FAILED, kName);
    // Commit comes only after a complete write; a result other than 0 from it counts as a failure.
    if (!file.Content().Write(text) || file.Commit()) Fail(QPI_FILE_WRITE_FAILED, kName);
}

int CQpiXmlIni::GetInt(int otherwise, Node* from, Names names) const {
    Node* value = ValueNode(GetFirstPos(from, names));
    // Takes the leading number, so "12ab" gives 12. A value that is there but holds no number
    // gives 0, not the default.
    return value ? static_cast<int>(std::strtol(value->value.c_str(), nullptr, 10)) : otherwise;
}

const char* CQpiXmlIni::GetText(const char* otherwise, Node* from, Names names) const {
    Node* value = ValueNode(GetFirstPos(from, names));
    // Points into the document: it ends when the value is set again or the node goes. The default
    // is handed back as it came.
    return value ? value->value.c_str() : otherwise;
}

int CQpiXmlIni::SetInt(int value, Node* from, Names names) {
    return SetText(std::to_string(value).c_str(), from, names);
}

int CQpiXmlIni::SetText(const char* value, Node* from, Names names) {
    std::string_view newValue = weft::TextView(value);
    Walk walk = Follow(document_, from, names, Direction::Forward);
    Node* node = walk.found;
    Names missing = walk.missing;
    // A document takes one element at its top, so when that has another name, the whole path is
    // made below it.
    if (!node && !missing.empty()) node = FirstElement(document_);
    // This and the test of the value below come before any change: when they give 0, the document
    // is as it was.
    if (!std::all_of(missing.begin(), missing.end(), IsName)) return 0;

    // The last name becomes an attribute when there is an element to hold it.
    bool makesAttribute = options_ & QPI_XML_INI_ATTRIBUTES && !missing.empty() && (node || missing.size() > 1);
    bool isAttribute = missing.empty() ? node && node->type == QPI_XML_ATTRIBUTE : makesAttribute;
    // New nodes can only go into an element or an empty document; an existing target just has to
    // be there.
    bool canHold = missing.empty() ? node != nullptr : !node || node->type == QPI_XML_ELEMENT;
    if (!canHold || !IsReadable(newValue, isAttribute)) return 0;

    // With the attribute option, "<c/>" and the names c, s, p with value 80 become "<c><s
    // p="80"/></c>". Without it, p is an element with the text 80 inside s.
    for (size_t i = 0; i < missing.size(); ++i) {
        bool asAttribute = makesAttribute && i + 1 == missing.size();
        // Attributes go to the front, because the writer refuses one that follows content.
        Node& made = !node ? document_.NewRoot() : asAttribute ? node->NewAsFirstChild() : node->NewAsLastChild();
        // A parent that gets a child element needs an end tag; one that only gets an attribute can
        // still end in "/>".
        if (node && !asAttribute) node->hasEnd = 1;
        made.name = missing[i];
        made.type = asAttribute ? QPI_XML_ATTRIBUTE : QPI_XML_ELEMENT;
        made.hasEnd = 0;
        node = &made;
    }
    // An element keeps its value in a text child, which is made here for new elements and for
    // existing ones that had none.
    if (node->type == QPI_XML_ELEMENT && !ValueNode(node)) {
        node->NewAsLastChild().type = QPI_XML_TEXT;
        node->hasEnd = 1;
    }
    node = ValueNode(node);
    // Reached without a value node when the path led to something like a comment, which has no
    // value to set.
    if (!node) return 0;
    node->value = newValue;
    return 1;
}

Node* CQpiXmlIni::GetFirstPos(Node* from, Names names) const {
    return Find(document_, from, names, Direction::Forward);
}

Node* CQpiXmlIni::GetLastPos(Node* from, Names names) const {
    return Find(document_, from, names, Direction::Backward);
}

namespace {

/// A document has one element at its top: there is no place beside it.
bool HasRoomBeside(const Node& node) {
    // The parent of a top-level element is the internal top node, which has no parent itself.
    return node.Parent() && node.Parent()->Parent();
}

Node* MakeBeside(Node& node, Node& made) {
    made.name = node.name;
    made.hasEnd = 0;
    return &made;
}

}  // namespace

Node* CQpiXmlIni::GetNextPos(Node* node, bool create) {
    if (!node) return nullptr;
    Node* next = FindNamed(node->NextSibling(), node->name, Direction::Forward);
    if (next || !create || !HasRoomBeside(*node)) return next;
    // Goes to the end of the parent's list, not right behind `node`. As no later sibling has the
    // name, it is still the next match.
    return MakeBeside(*node, node->Parent()->NewAsLastChild());
}

Node* CQpiXmlIni::GetPrevPos(Node* node, bool create) {
    if (!node) return nullptr;
    Node* previous = FindNamed(node->PrevSibling(), node->name, Direction::Backward);
    if (previous || !create || !HasRoomBeside(*node)) return previous;
    // Attributes stay in front of everything else.
    Node* first = node->Parent()->FirstChild();
    while (first && first->type == QPI_XML_ATTRIBUTE) first = first->NextSibling();
    // Placed before the first child that is not an attribute, or last when there are only
    // attributes.
    return MakeBeside(*node, first ? first->NewBefore() : node->Parent()->NewAsLastChild());
}

// ---------------------------------------------------------------------------------------------------------------- In C

namespace {

/// The names of an argument list up to its null.
std::vector<const char*> ToNames(va_list arguments) {
    // The caller must end the names with a null pointer, since nothing else stops the reading.
    // This uses the list up, so it can run only once for each va_start.
    std::vector<const char*> names;
    while (const char* name = va_arg(arguments, const char*)) names.push_back(name);
    return names;
}

}  // namespace

/// Defines the form with a list of names through the one with an argument list.
#define QPI_WITH_NAMES(Result, Name, Type, argument)                         \
    Result Name(QPIXMLINI* settings, Type argument, QPIXMLNODE* from, ...) { \
        va_list names;                                                       \
        va_start(names, from);                                               \
        Result result = Name##V(settings, argument, from, names);            \
        va_end(names);                                                       \
        return result;                                                       \
    }

int qpiXmlIniCreate(QPIXMLINI** settings) {
    return Create(settings, __func__, [] { return std::make_unique<CQpiXmlIni>(); });
}

void qpiXmlIniDestroy(QPIXMLINI* settings) {
    std::unique_ptr<CQpiXmlIni> owned(settings);
}

int qpiXmlIniLoad(QPIXMLINI* settings, const char* path, int* line) {
    return Enter(__func__, [&] {
        // Turns the returned syntax code into an error like the thrown ones, so that both leave
        // through Enter.
        if (int code = settings->Load(path, line)) Fail(code, "CQpiXmlIni::Load");
    });
}

int qpiXmlIniSave(QPIXMLINI* settings, const char* path) {
    return Enter(__func__, [&] { settings->Save(path); });
}

int qpiXmlIniGetIntV(QPIXMLINI* settings, int otherwise, QPIXMLNODE* from, va_list names) {
    // The temporary vector lives until the call returns, long enough for the view that GetInt
    // works with.
    return settings->GetInt(otherwise, from, ToNames(names));
}

const char* qpiXmlIniGetTextV(QPIXMLINI* settings, const char* otherwise, QPIXMLNODE* from, va_list names) {
    return settings->GetText(otherwise, from, ToNames(names));
}

int qpiXmlIniSetIntV(QPIXMLINI* settings, int value, QPIXMLNODE* from, va_list names) {
    return settings->SetInt(value, from, ToNames(names));
}

int qpiXmlIniSetTextV(QPIXMLINI* settings, const char* value, QPIXMLNODE* from, va_list names) {
    return settings->SetText(value, from, ToNames(names));
}

// Each use relies on the V function of the same name being declared with the same argument types.
QPI_WITH_NAMES(int, qpiXmlIniGetInt, int, otherwise)
QPI_WITH_NAMES(const char*, qpiXmlIniGetText, const char*, otherwise)
QPI_WITH_NAMES(int, qpiXmlIniSetInt, int, value)
QPI_WITH_NAMES(int, qpiXmlIniSetText, const char*, value)

QPIXMLNODE* qpiXmlIniGetFirstPosV(QPIXMLINI* settings, QPIXMLNODE* from, va_list names) {
    return settings->GetFirstPos(from, ToNames(names));
}

QPIXMLNODE* qpiXmlIniGetLastPosV(QPIXMLINI* settings, QPIXMLNODE* from, va_list names) {
    return settings->GetLastPos(from, ToNames(names));
}

// Written out by hand, because the macro expects one more argument between the settings and the
// starting node.
QPIXMLNODE* qpiXmlIniGetFirstPos(QPIXMLINI* settings, QPIXMLNODE* from, ...) {
    va_list names;
    va_start(names, from);
    QPIXMLNODE* found = qpiXmlIniGetFirstPosV(settings, from, names);
    va_end(names);
    return found;
}

QPIXMLNODE* qpiXmlIniGetLastPos(QPIXMLINI* settings, QPIXMLNODE* from, ...) {
    va_list names;
    va_start(names, from);
    QPIXMLNODE* found = qpiXmlIniGetLastPosV(settings, from, names);
    va_end(names);
    return found;
}

QPIXMLNODE* qpiXmlIniGetNextPos(QPIXMLINI* settings, QPIXMLNODE* node) {
    return settings->GetNextPos(node);
}

QPIXMLNODE* qpiXmlIniGetPrevPos(QPIXMLINI* settings, QPIXMLNODE* node) {
    return settings->GetPrevPos(node);
}

QPIXMLNODE* qpiXmlIniGetNextPosCreate(QPIXMLINI* settings, QPIXMLNODE* node) {
    // Gives null when nothing follows and `node` is the top element, as there is no room beside
    // it.
    return settings->GetNextPos(node, true);
}

QPIXMLNODE* qpiXmlIniGetPrevPosCreate(QPIXMLINI* settings, QPIXMLNODE* node) {
    return settings->GetPrevPos(node, true);
}

void qpiXmlIniSetOptionFlags(QPIXMLINI* settings, unsigned bits) {
    // Of these bits SetText looks at QPI_XML_INI_ATTRIBUTES, and only for names it has to make;
    // nodes that exist keep their kind.
    settings->SetOptionFlags(bits);
}

void qpiXmlIniClearOptionFlags(QPIXMLINI* settings, unsigned bits) {
    settings->ClearOptionFlags(bits);
}

unsigned qpiXmlIniGetOptionFlags(QPIXMLINI* settings) {
    return settings->GetOptionFlags();
}
