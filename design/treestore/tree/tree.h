// An open type tree: its tables, its texts, and how the exported entries reach it.
//
// An entry looks its handle up and works on the tree; types are record numbers here, one less than the callers'
// numbers:
//
//     int ClearSyntax(TypeTreeHandle handle, uint16_t type, uint16_t kind) {
//         return WithType(handle, Access::Write, type, [&](Tree& tree, uint16_t index) { ...; return 1; });
//     }
//
// Whatever grows may throw TreeFailure. WithTree keeps it as the tree's state, from which there is no way back but
// closing: so an edit that fails half way leaves nothing that could be saved.

#pragma once

#include <array>
#include <memory>
#include <new>
#include <optional>
#include <string>
#include <type_traits>

#include "design/treestore/tree/records.h"
#include "design/treestore/treestore.h"
#include "formats/record_pool.h"

namespace weft::treestore {

/// Why a tree can only be closed.
enum class Failure : uint8_t {
    None = 0,
    Memory = 1,
    PoolFull = 3,
    ComponentsFull = 6,
    TableFull = 7,
    MergeMemory = 8,
};

struct TreeFailure {
    Failure why;
};

/// A call that cannot be carried out, for example because a text is longer than a pool takes. The tree stays usable.
struct TreeRefusal {};

/// The texts of a tree by what they are; the numbers are those of the pools in the file. Each distinct text is kept
/// once and counts its uses. A text is any bytes: UTF-8, or one of the small records that records.h describes.
enum class Pool : uint8_t {
    TypeNames = 1,  ///< the pool's chain word is the type that was named last, 1-based
    Restrictions = 2,
    RestrictionDescriptions = 3,
    Syntax = 4,
    Texts = 5,  ///< descriptions, locations, comments, names of components
    Rules = 6,
    Xml1 = 10,
    Xml2 = 11,
    Xml3 = 12,
    Xml4 = 13,
};
inline constexpr Pool kPools[] = {Pool::TypeNames, Pool::Restrictions, Pool::RestrictionDescriptions,
                                  Pool::Syntax,    Pool::Texts,        Pool::Rules,
                                  Pool::Xml1,      Pool::Xml2,         Pool::Xml3,
                                  Pool::Xml4};
PoolTraits TraitsOf(Pool pool);

/// The records of one kind. Free ones form a chain in ascending order.
template <class Record>
class Table {
  public:
    static constexpr size_t kStep = 256;
    static constexpr size_t kMaxSize = 0xFFFF;

    std::vector<Record> records;
    uint16_t used = 0;
    uint16_t firstFree = 0;  ///< 1-based, 0 none

    size_t Size() const { return records.size(); }
    Record& operator[](size_t index) { return records[index]; }
    const Record& operator[](size_t index) const { return records[index]; }
    /// Null unless the record is there and in use.
    Record* At(size_t index) { return index < records.size() && records[index].InUse() ? &records[index] : nullptr; }
    const Record* At(size_t index) const { return const_cast<Table*>(this)->At(index); }

    /// The first free record, emptied and counted; the caller marks it as in use. Grows the table when there is none.
    uint16_t Take();
    /// Empties the record and chains it.
    void PutBack(uint16_t index);

  private:
    void Grow();
};

extern template class Table<TypeRecord>;
extern template class Table<GroupRecord>;
extern template class Table<SyntaxRecord>;
extern template class Table<ItemRecord>;
extern template class Table<NumberRecord>;
extern template class Table<ComponentRecord>;

/// The XML settings of types, made when the first type gets some; record 0 stays unused.
class XmlTable {
  public:
    static constexpr size_t kStep = 100;

    std::vector<XmlRecord> records;
    uint16_t used = 0;
    uint16_t nextRecord = 0;  ///< the next to hand out; it may lie behind the last

    XmlRecord* At(size_t index) {
        return index > 0 && index < records.size() && records[index].InUse() ? &records[index] : nullptr;
    }
    uint16_t Take();
    void PutBack(uint16_t index);
};

/// All records of a tree. Record numbers and texts that the file gave in error stay as they are: whatever follows a
/// reference asks whether it leads anywhere.
struct Tables {
    Table<TypeRecord> types;  ///< record 0 is always in use
    Table<GroupRecord> groups;
    Table<SyntaxRecord> syntaxes;
    Table<NumberRecord> numbers;
    Table<ItemRecord> items;
    Table<ComponentRecord> components;
    XmlTable xml;

    /// Null unless the type is in use.
    TypeRecord* Type(size_t index) { return types.At(index); }
    const TypeRecord* Type(size_t index) const { return types.At(index); }

    // The property records of a type in use; null when it has none of its own. The root's are always there.
    GroupRecord* GroupOf(uint16_t type);
    SyntaxRecord* SyntaxOf(uint16_t type);
    ItemRecord* ItemOf(uint16_t type);      ///< null for a number item
    NumberRecord* NumberOf(uint16_t type);  ///< null for any other item
    XmlRecord* XmlOf(uint16_t type);
    std::vector<Restriction>* RestrictionsOf(uint16_t type);  ///< null without item properties
    const GroupRecord* GroupOf(uint16_t type) const { return const_cast<Tables*>(this)->GroupOf(type); }
    const SyntaxRecord* SyntaxOf(uint16_t type) const { return const_cast<Tables*>(this)->SyntaxOf(type); }
    const ItemRecord* ItemOf(uint16_t type) const { return const_cast<Tables*>(this)->ItemOf(type); }
    const NumberRecord* NumberOf(uint16_t type) const { return const_cast<Tables*>(this)->NumberOf(type); }
    const XmlRecord* XmlOf(uint16_t type) const { return const_cast<Tables*>(this)->XmlOf(type); }
    const std::vector<Restriction>* RestrictionsOf(uint16_t type) const {
        return const_cast<Tables*>(this)->RestrictionsOf(type);
    }

    /// Record numbers of a group's components in their order; empty for a type without components.
    std::vector<uint16_t> ComponentsOf(uint16_t type) const;
    /// The subtypes in their order.
    std::vector<uint16_t> ChildrenOf(uint16_t type) const;
    /// The type and the types around it, without the root.
    std::vector<uint16_t> ChainOf(uint16_t type) const;
    uint16_t ParentOf(uint16_t type) const;                 ///< the root for whatever leads nowhere
    bool IsInside(uint16_t type, uint16_t ancestor) const;  ///< also when both are the same
};

class Tree : public Tables {
  public:
    Tree();  ///< without any record

    // What the header of the file holds for the whole tree.
    uint8_t language = 0, charSet = 0;
    uint8_t blankSubstitute = ' ';
    bool wantsNameCheck = true;       ///< asks the next analysis to check the type names
    bool hasCurrentCharSets = false;  ///< character-set codes are in today's numbering
    uint32_t schemaStamp = 0;
    bool analyzed = false;                                     ///< passed the analysis since the last change
    bool keepsOldFile = false;                                 ///< the next backup is named ".OQT"
    bool otherFlag = false;                                    ///< kept for the tree
    uint8_t componentListShift = 2, restrictionListShift = 2;  ///< records of the lists in the file, 2^n words

    std::string fileName;  ///< UTF-8; of a new tree the name of its root type
    bool hasFile = false;
    bool changed = false;
    bool isAnalyzing = false;
    uint8_t access = 0;  ///< TreeAccess of all handles together
    Failure failure = Failure::None;
    uint16_t lastError = 0;  ///< TreeError
    /// Types whose component list or restriction list the file did not hold.
    std::vector<uint16_t> lostLists;

    RecordPool& Texts(Pool pool) { return pools_[static_cast<size_t>(pool)]; }
    const RecordPool& Texts(Pool pool) const { return pools_[static_cast<size_t>(pool)]; }
    /// Empty for id 0 and for one that the file gave in error. Valid until the text's last use goes.
    std::string_view Text(Pool pool, uint16_t id) const { return Texts(pool).Text(id); }
    /// The id of the text with one use more; 0 for an empty text. Throws when the pool cannot take it.
    uint16_t AddText(Pool pool, std::string_view text);
    /// Puts the text in place of the one that `id` refers to; an empty text leaves 0.
    void SetText(Pool pool, uint16_t& id, std::string_view text);
    void ClearText(Pool pool, uint16_t& id) { SetText(pool, id, {}); }

    std::string_view Name(uint16_t type) const;
    /// Types that bear the name (an id of Pool::TypeNames), the one named last first.
    std::vector<uint16_t> TypesNamed(uint16_t name) const;

    void MarkChanged() { changed = true; }
    /// The tree changed, and what the analysis found no longer holds.
    void MarkEdited() {
        changed = true;
        analyzed = false;
    }
    bool IsFromSchema() const { return types[0].documentType >= kFirstSchemaDocument; }

  private:
    std::array<RecordPool, 14> pools_;
};

enum class Access : uint8_t {
    Read = 1,
    Write = 3,  ///< any handle passes that may read or write
    EvenFailed = 0x41,
};

/// The tree of a handle; null when the handle is none of an open tree, lacks the access, or the tree has failed. While
/// a tree is analyzed, it can only be read.
/// Handles of trees that a schema backs are refused: an entry that can answer for them asks IsXmlTypeTree first.
Tree* FindTypeDBState(TypeTreeHandle handle, Access access);

/// Runs `work` on the handle's tree and hands its answer on; a refused or failed call answers 0 or null.
template <class Work>
auto WithTree(TypeTreeHandle handle, Access access, Work&& work) -> std::invoke_result_t<Work, Tree&> {
    Tree* tree = FindTypeDBState(handle, access);
    if (!tree) return {};
    try {
        return work(*tree);
    } catch (const TreeFailure& failure) {
        tree->failure = failure.why;
    } catch (const std::bad_alloc&) {
        tree->failure = Failure::Memory;
    } catch (const TreeRefusal&) {
    }
    return {};
}

/// The same for one type, which must be in use; `work` gets its record number.
template <class Work>
auto WithType(TypeTreeHandle handle, Access access, uint16_t type, Work&& work)
    -> std::invoke_result_t<Work, Tree&, uint16_t> {
    using Answer = std::invoke_result_t<Work, Tree&, uint16_t>;
    return WithTree(handle, access, [&](Tree& tree) -> Answer {
        if (type == 0 || !tree.Type(type - 1u)) return {};
        return work(tree, static_cast<uint16_t>(type - 1));
    });
}

}  // namespace weft::treestore
