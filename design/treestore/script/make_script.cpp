// Writing a tree as a script, from which the type-tree maker builds it again.

#include "design/treestore/script/script_parts.h"
#include "design/treestore/tree/names.h"
#include "host/files.h"

namespace weft::treestore {

namespace {

// Places 0 and 1 both read ASCENDING. A number beyond the table falls back to place 0, so an order
// of 9 is written as ASCENDING too.
constexpr std::string_view kOrders[] = {"ASCENDING", "ASCENDING", "DESCENDING", "ADDFIRST", "ADDLAST"};

std::string_view OrderOf(const TypeRecord& type) {
    return kOrders[type.order < std::size(kOrders) ? type.order : 0];
}

/// Of a type made from a schema or a document type definition.
std::string DocumentPart(const Tree& tree, const TypeRecord& type) {
    // For any other document type the result is empty, and Optional then leaves the field out.
    // Only the location needs escaping, as the rest is fixed words.
    if (type.documentType != 1 && type.documentType != 2) return {};
    const std::string kind = type.metadata == 1 ? "Schema" : "DTD";
    return "[<DocumentType>XML,[<Metadata>" + kind + "],[<Location>" + Escape(tree.Text(Pool::Texts, type.location)) +
           "]]";
}

/// A copy that was made for a change of formats bears a mark of its own.
std::string TreeName(const Tree& tree) {
    // The text from the mark onward is dropped, so orders_qrm~.qtt is written as orders.qtt.
    const size_t mark = tree.fileName.find("_qrm~.qtt");
    return mark == std::string::npos ? tree.fileName : tree.fileName.substr(0, mark) + ".qtt";
}

class Script {
  public:
    // Keeps a reference to the tree, which must outlive the script.
    Script(TypeTreeHandle handle, const Tree& tree) : handle_(handle), tree_(tree) {
        text_ = "<PI>UTF-8,ANALYZE\r\n\r\n\r\n";
    }

    void AddTree() {
        const TypeRecord& root = tree_.types[0];
        ScriptLine line("<NEWTREE>");
        line.Field(Escape(TreeName(tree_)));
        // The bracket opened here spans all later fields of the line until Closed ends it.
        line.Field("[<ROOT>" + Escape(tree_.Name(0)));
        line.Field("DEFAULT");
        line.Field("DELETE");
        AddCommonFields(line, 0);
        line.Field(OrderOf(root));
        line.Optional(DocumentPart(tree_, root));
        text_ += line.Closed();
        text_ += kLineEnd;
        AddFormats(0);
        AddSubtypes(0);
    }

    // Opens the tree by name instead of making it. The type itself is written here because
    // AddSubtypes writes only what lies below its argument.
    void AddBranch(uint16_t type) {
        text_ += "<OPENTREE>" + Escape(TreeName(tree_));
        text_ += kLineEnd;
        AddType(type);
        AddSubtypes(type);
    }

    const std::string& Text() const { return text_; }

  private:
    /// Each type before its subtypes, in the order in which adding them puts them where they are.
    void AddSubtypes(uint16_t top) {
        // A stack with the next type to write at its back. Subtypes go on top of the siblings
        // still waiting, so a whole branch is written before the next sibling.
        std::vector<uint16_t> left = SubtypesOf(top);
        std::vector<bool> visited(tree_.types.Size());
        while (!left.empty()) {
            const uint16_t type = left.back();
            left.pop_back();
            // A type that the links reach twice is written once, which also ends the walk if they
            // run in a circle.
            if (visited[type]) continue;
            visited[type] = true;
            AddType(type);
            const std::vector<uint16_t> subtypes = SubtypesOf(type);
            left.insert(left.end(), subtypes.begin(), subtypes.end());
        }
    }

    /// The first to write stands last.
    std::vector<uint16_t> SubtypesOf(uint16_t type) const {
        const std::vector<uint16_t> children = tree_.ChildrenOf(type);
        // The order of the parent decides. For children A, B, C under ADDFIRST the list stays as
        // it is and C is written first; adding B and then A in front gives A, B, C again.
        // Otherwise the list is reversed, so that A is written first.
        if (tree_.types[type].order == kOrderAddFirst) return children;
        return {children.rbegin(), children.rend()};
    }

    void AddCommonFields(ScriptLine& line, uint16_t type) {
        line.Optional(Escape(tree_.Text(Pool::Texts, tree_.types[type].description)));
        line.Optional(SyntaxPart(tree_, type));
    }

    void AddType(uint16_t type) {
        const TypeRecord& record = tree_.types[type];
        // Whatever is not a group counts as an item here, so a category that is no group also gets
        // the partition field and the default value.
        const bool isItem = !record.IsGroup();
        ScriptLine line(record.IsCategory() ? "<CATEGORY>" : isItem ? "<ITEM>" : "<GROUP>");
        line.Field(Escape(ReversePathName(tree_, record.parent)));
        line.Field(Escape(tree_.Name(type)));
        line.Skip();  // whether the type takes after its parent
        // Together with the comma owed after the name, the two skips make three commas before the
        // description; an empty description adds one more.
        line.Skip();
        AddCommonFields(line, type);
        if (isItem) line.Field(YesOrNo(record.IsPartitioned()));
        line.Field(OrderOf(record));
        line.Optional(DocumentPart(tree_, record));
        if (isItem) line.Optional(Escape(DefaultValue(tree_, type)));
        text_ += line.Text();
        if (const XmlRecord* xml = tree_.XmlOf(type);
            xml && !record.IsCategory() && record.xmlMarks.Has(XmlMark::FromSchema)) {
            // The text is a line of its own as it was read, with the line feed before it.
            const std::string_view statement = tree_.Text(Pool::Xml4, xml->texts.back());
            // The statement brings its own line feed, so the carriage return completes the line
            // end before it. The line end added below closes the statement's line.
            if (!statement.empty()) (text_ += '\r') += statement;
        }
        text_ += kLineEnd;
        AddFormats(type);
    }

    void AddFormats(uint16_t type) {
        const TypeRecord& record = tree_.types[type];
        if (record.IsGroup()) {
            text_ += GroupLine(tree_, type);
            text_ += ComponentLines(tree_, type);
        }
        if (record.IsItem()) text_ += ItemLines(handle_, tree_, type);
    }

    TypeTreeHandle handle_;
    const Tree& tree_;
    std::string text_;
};

}  // namespace

}  // namespace weft::treestore

using namespace weft;
using namespace weft::treestore;

extern "C" int MakeMTS(int output, TypeTreeHandle handle, uint16_t type) {
    return WithType(handle, Access::Write, type, [&](const Tree& tree, uint16_t index) -> int {
        // The whole script is built in memory before the output is touched, so a failure while
        // building leaves nothing half written.
        Script script(handle, tree);
        if (index == 0) {
            script.AddTree();
        } else {
            script.AddBranch(index);
        }
        File file = File::Adopt(output);
        const bool isWritten = file.Write(script.Text());
        // The file belongs to the caller, so it is let go before the local object ends.
        static_cast<void>(file.Detach());
        return isWritten;
    });
}
