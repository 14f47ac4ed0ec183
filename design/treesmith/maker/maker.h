// Runs the statements of one script. Statements that define a type are followed by others that say more of it; what
// the type store needs in one piece is gathered and written when the next type begins.

#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "design/treesmith/maker/fields.h"
#include "design/treesmith/maker/item_format.h"
#include "design/treesmith/maker/messages.h"
#include "design/treesmith/maker/syntax_text.h"
#include "design/treestore/treestore.h"

namespace weft::treesmith {

class Maker {
  public:
    /// `treeName` stands in place of the names that the script gives to new trees, unless it is empty.
    Maker(MessageLog& log, bool analyzes, std::string treeName, const std::atomic<bool>& cancelled)
        : log_(log), analyzes_(analyzes), treeName_(std::move(treeName)), cancelled_(cancelled) {}
    Maker(const Maker&) = delete;
    ~Maker() { CloseTypeDB(tree_); }

    /// Also saves the tree, whatever happens.
    void Run(std::string script);
    /// The file of the last tree; empty when there was none.
    const std::string& TreePath() const { return treePath_; }
    bool HasSaved() const { return hasSaved_; }

  private:
    /// Without what it needs, a statement does nothing.
    enum class Needs : uint8_t { Nothing, Tree, Type };
    struct Statement {
        std::string_view keyword;
        void (Maker::*run)(Fields&);
        Needs needs = Needs::Type;
    };
    static const Statement kStatements[];

    /// How a group's components are told apart.
    struct GroupSyntax {
        std::optional<SyntaxText> delimiter;
        uint8_t delimiterPlace = 1;
        bool holdsPlaces = false;  ///< delimiters also stand for components that are not there
        std::optional<std::string> whiteSpace;
        uint8_t whiteSpaceCharSet = 0;
        std::string comment;
    };

    /// The type that statements change.
    struct Current {
        uint16_t type = 0;
        uint32_t line = 0;           ///< of the last statement about it
        bool isDefinedHere = false;  ///< else only what statements name is changed
        StructTypeInfo info = {};
        // What is still to be written
        bool hasNewInfo = false;
        bool hasNewItem = false;
        bool hasNewGroup = false;

        ItemFormat item = {};
        GroupSyntax group = {};
        int32_t minimum = 1, maximum = 1;  ///< of the next component
    };

    void RunStatement(std::string_view text);

    // ---- Trees (trees.cpp)
    void SetOptions(Fields&);
    void NewTree(Fields&);
    void OpenTree(Fields&);
    void FinishTree();
    bool Save();
    void Analyze();
    std::string ReadTreePath(Fields&);

    // ---- Types (types.cpp)
    void AddItem(Fields& in) { DefineType(in, kClassItem); }
    void AddGroup(Fields& in) { DefineType(in, kClassGroup); }
    void AddCategory(Fields& in) { DefineType(in, kClassCategory); }
    void DefineType(Fields&, TypeClass);
    uint16_t FindOrAdd(uint16_t parent, const std::string& name, TypeClass);
    void BeginType(uint16_t type, TypeClass);
    void ReadOrder(Fields&);
    void ReadDocumentType(Fields&);
    void TakeRestrictionKind();
    void ClearContents(TypeClass);
    uint16_t ReadTypePath(Fields&);
    bool ReadCurrent(Fields&);
    void Continue(Fields&);  ///< adds to a type that is there
    void WriteInfo();
    void Complete();  ///< writes what was gathered
    void Propagate(Fields&);
    void SetXmlAttributes(Fields&);

    // ---- Syntax (syntax.cpp)
    void ReadTypeSyntax(Fields&);
    void SetSyntax(ControlKind, const std::optional<SyntaxText>&, Message failure);

    // ---- Groups (groups.cpp)
    void SetSequence(Fields&);
    void SetChoice(Fields&);
    void SetUnordered(Fields&);
    void BeginGroupFormat(GroupSubClass);
    void ReadDelimited(Fields&);
    void ReadWhiteSpace(Fields&);
    void WriteGroup();
    void AddSequencePart(Fields& in) { AddPart(in, kSequence); }
    void AddChoicePart(Fields& in) { AddPart(in, kChoice); }
    void AddUnorderedPart(Fields& in) { AddPart(in, kUnordered); }
    void AddPart(Fields&, GroupSubClass);
    void SettleFarParts();

    // ---- Items (items.cpp)
    void SetBinaryText(Fields&);
    void SetBinaryNumber(Fields&);
    void SetBinaryDate(Fields&);
    void SetText(Fields&);
    void SetNumber(Fields&);
    void SetDate(Fields&);
    void SetSyntaxItem(Fields&);
    void BeginItemFormat(ItemKind, bool isBinary);
    void WriteItemFormat();

    // ---- Restrictions (restrictions.cpp)
    void RestrictToValues(Fields&);
    void RestrictToRanges(Fields&);
    void RestrictToCharacters(Fields&);
    void ReadExclusion(Fields&, RestrictionKind);
    void AddValue(Fields&);
    void AddRange(Fields&);
    void BeginCharacter(Fields&) { AddFirstCharacter(); }
    void SetFirstCharacter(Fields&);
    void AddCharacter(Fields&);
    void AddExclusion(Fields&);
    void AddFirstCharacter();
    void AddRestriction(const StructMember&);

    MessageLog& log_;
    bool analyzes_;
    bool replaces_ = false;  ///< types may be defined that are there
    const std::string treeName_;
    const std::atomic<bool>& cancelled_;

    TypeTreeHandle tree_ = 0;
    std::string treePath_;
    bool keepsPrevious_ = false;  ///< the next save is the tree's first, and nobody else chose its file
    bool hasSaved_ = false;

    std::map<uint16_t, uint32_t> lines_;  ///< where types of this tree were defined
    std::string_view statement_;
    bool hasFailed_ = false;  ///< the last statement that was to define a type
    /// A component that took the only type of its name, wherever it is. One near the group may still be defined.
    struct FarPart {
        uint16_t group, position, type;
        std::string name;
    };
    std::vector<FarPart> farParts_;
    Current current_;
    /// Of a character restriction whose second text may follow.
    std::string firstCharacter_;
};

}  // namespace weft::treesmith
