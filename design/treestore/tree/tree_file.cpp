/*
 * Turns the bytes of a type tree file into a Tree and a Tree back into bytes, and tells files of
 * another kind by how they begin. DecodeTree checks the header, reads the sections in the order in
 * which EncodeTree writes them, and then hangs the component and restriction lists on the records
 * of their types, which needs the tables in memory. EncodeTree works on a copy of the tables,
 * since texts and lists get their own numbers in the file. A list that cannot be found costs only
 * its type the list, while sections that do not fit the file make all of it unreadable.
 */
#include "design/treestore/tree/tree_file.h"

#include <cstring>

#include "design/treestore/tree/file_header.h"
#include "design/treestore/tree/references.h"
#include "host/files.h"

namespace weft::treestore {

namespace {

constexpr size_t kOldestHeader = 88;  ///< what every revision has
constexpr uint8_t kMaxListShift = 15;

// ---- Reading

/// A table's bytes stay at hand, as lists hang on words that the records in memory do not have.
template <class Record>
ByteView ReadTable(ByteReader& file, const TableHead& head, std::vector<Record>& records) {
    const ByteView bytes = file.Take(size_t{head.capacity} * Record::kSize);
    if (!file.Ok()) return {};
    records.reserve(head.capacity);
    for (size_t at = 0; at < bytes.size(); at += Record::kSize) {
        Record record = ReadRecord<Record>(bytes.data() + at);
        // A free record keeps nothing but its link, which AppendTable writes back the same way;
        // other bytes left in its place are dropped.
        if (!record.InUse()) {
            record = {};
            record.nextFree = LoadLe16(bytes.data() + at + Record::kLinkOffset);
        }
        records.push_back(std::move(record));
    }
    return bytes;
}

template <class Record>
ByteView ReadTable(ByteReader& file, const TableHead& head, Table<Record>& table) {
    table.used = head.used;
    table.firstFree = head.firstFree;
    return ReadTable(file, head, table.records);
}

struct ListArea {
    ByteView bytes;
    uint8_t recordShift;

    std::optional<std::vector<uint16_t>> Read(uint16_t id) const { return ReadCountedList(bytes, recordShift, id); }
};

/// The word of a record that names its list or holds its only element, and the word behind it.
template <class Record>
std::pair<uint16_t, uint16_t> ListWords(ByteView table, size_t record) {
    // The record must lie in the table; the callers make sure of it through GroupOf or
    // RestrictionsOf, which answer null otherwise.
    const uint8_t* at = table.data() + record * Record::kSize + Record::kListOffset;
    return {LoadLe16(at), LoadLe16(at + 2)};
}

void AttachComponents(Tree& tree, uint16_t type, const ListArea& lists, ByteView groups) {
    GroupRecord* group = tree.GroupOf(type);
    if (!group || !tree.types[type].HasComponents()) return;
    const uint16_t word = ListWords<GroupRecord>(groups, tree.types[type].groupRecord).first;
    // Without the mark the word is itself the only component: 12 gives a list of just 12, and 0 is
    // component 0, not an empty list.
    if (!tree.types[type].marks.Has(TypeMark::ComponentList)) {
        group->components = {word};
    } else if (auto list = lists.Read(word)) {
        group->components = std::move(*list);
    } else {
        tree.lostLists.push_back(type);
    }
}

void AttachRestrictions(Tree& tree, uint16_t type, const ListArea& lists, ByteView items, ByteView numbers) {
    std::vector<Restriction>* restrictions = tree.RestrictionsOf(type);
    if (!restrictions) return;
    const uint16_t record = tree.types[type].itemRecord;
    const auto [word, description] =
        tree.types[type].IsNumber() ? ListWords<NumberRecord>(numbers, record) : ListWords<ItemRecord>(items, record);
    if (!tree.types[type].marks.Has(TypeMark::RestrictionList)) {
        // Unlike for a component, word 0 here means that there is no restriction.
        if (word != 0) *restrictions = {{word, description}};
    } else if (auto list = lists.Read(word)) {
        // The list holds value and description in turn; an odd last word is left out, so five
        // words give two restrictions.
        for (size_t i = 0; i + 1 < list->size(); i += 2) restrictions->push_back({(*list)[i], (*list)[i + 1]});
    } else {
        tree.lostLists.push_back(type);
    }
}

bool ReadPools(ByteReader& file, const FileHeader& header, Tree& tree) {
    // The heads lie in the order of kPools, while Texts goes by the pool's number: the head at 6
    // belongs to Xml1, which is number 10.
    for (size_t i = 0; i < std::size(kPools); ++i) {
        const PoolHead& head = header.pools[i];
        PoolImage image;
        image.recordShift = head.recordShift;
        image.gapHead = head.gapHead;
        // A pool without bytes counts as one without entries, whatever its head says.
        if (!image.Read(file, head.size, head.size ? head.entries : 0)) return false;
        PoolTraits traits = TraitsOf(kPools[i]);
        // The record size of the file wins over the one that TraitsOf gives for new pools.
        traits.recordShift = head.recordShift;
        std::optional<RecordPool> pool = RecordPool::Read(traits, std::move(image));
        if (!pool) return false;
        tree.Texts(kPools[i]) = std::move(*pool);
    }
    return true;
}

bool ReadSections(ByteReader& file, const FileHeader& header, Tree& tree) {
    if (!ReadPools(file, header, tree)) return false;
    // Checked before a list is read with the shift. The tree keeps both shifts, so that EncodeTree
    // lays the lists out with the same record size.
    if (header.restrictionLists.recordShift > kMaxListShift || header.componentLists.recordShift > kMaxListShift) {
        return false;
    }
    tree.restrictionListShift = header.restrictionLists.recordShift;
    tree.componentListShift = header.componentLists.recordShift;
    const ListArea restrictionLists{file.Take(header.restrictionLists.size), header.restrictionLists.recordShift};
    const ListArea componentLists{file.Take(header.componentLists.size), header.componentLists.recordShift};
    ReadTable(file, header.types, tree.types);
    const ByteView groups = ReadTable(file, header.groups, tree.groups);
    ReadTable(file, header.syntaxes, tree.syntaxes);
    const ByteView numbers = ReadTable(file, header.numbers, tree.numbers);
    const ByteView items = ReadTable(file, header.items, tree.items);
    ReadTable(file, header.components, tree.components);
    tree.xml.used = header.xml.used;
    tree.xml.nextRecord = header.xml.firstFree;
    ReadTable(file, header.xml, tree.xml.records);
    // The reads above are not checked one by one, so this answers for them. Bytes left over mean
    // that the sizes in the header do not fit the file, and without record 0 there would be no
    // root, which other code takes for granted.
    if (!file.Ok() || file.Remaining() != 0 || !tree.Type(0)) return false;

    // This waits for the tables, since finding a type's property record needs its table and the
    // owner named there.
    for (size_t i = 0; i < tree.types.Size(); ++i) {
        if (!tree.Type(i)) continue;
        const uint16_t type = static_cast<uint16_t>(i);
        AttachComponents(tree, type, componentLists, groups);
        AttachRestrictions(tree, type, restrictionLists, items, numbers);
    }
    return true;
}

// ---- Writing

template <class Record>
void AppendTable(std::vector<uint8_t>& file, const std::vector<Record>& records) {
    for (const Record& record : records) {
        // An offset and not a pointer, as resize may move the bytes. The new ones are zero, so a
        // free record is all zeros but for its link.
        const size_t at = file.size();
        file.resize(at + Record::kSize);
        if (record.InUse()) {
            WriteRecord(record, file.data() + at);
        } else {
            StoreLe16(file.data() + at + Record::kLinkOffset, record.nextFree);
        }
    }
}

/// Of records with a list, the words at its place follow the others.
template <class Record, class Lists>
void AppendTable(std::vector<uint8_t>& file, const std::vector<Record>& records, const Lists& lists) {
    const size_t begin = file.size();
    AppendTable(file, records);
    for (size_t i = 0; i < records.size(); ++i) {
        if (records[i].InUse()) lists.Store(records[i], &file[begin + i * Record::kSize + Record::kListOffset]);
    }
}

/// The lists of one kind, laid out in the order of the types.
class FileLists {
  public:
    PoolHead Head() const { return {0, image_.gapHead, static_cast<uint32_t>(image_.area.size()), image_.recordShift}; }
    void AppendTo(std::vector<uint8_t>& file) const { file.insert(file.end(), image_.area.begin(), image_.area.end()); }

  protected:
    FileLists(const Tables& tables, TypeMark mark) : tables_(tables), mark_(mark) {}

    void Add(uint16_t type, std::vector<uint16_t> words) {
        // A type without the mark gets no list: its first element stands in the record itself and
        // further ones would not be written, so the mark has to be set once there are two.
        if (!tables_.types[type].marks.Has(mark_)) return;
        types_.push_back(type);
        words_.push_back(std::move(words));
    }
    // To be called once, after the last Add, since the ids are known only when the lists are laid
    // out together. The types, their words and the ids of the image run in step: list i belongs to
    // the type at i in types_.
    void LayOut(uint8_t recordShift) {
        std::optional<ListImage> fitting = LayOutLists(words_, {.recordShift = recordShift});
        if (!fitting) throw TreeRefusal{};
        image_ = std::move(*fitting);
        ids_.resize(tables_.types.Size());
        for (size_t i = 0; i < types_.size(); ++i) ids_[types_[i]] = image_.ids[i];
    }

    const Tables& tables_;
    TypeMark mark_;
    std::vector<uint16_t> types_;
    std::vector<std::vector<uint16_t>> words_;
    ListImage image_;
    std::vector<uint16_t> ids_;  ///< by type; 0 for one without a list
};

class RestrictionLists : public FileLists {
  public:
    RestrictionLists(const Tables& tables, uint8_t recordShift) : FileLists(tables, TypeMark::RestrictionList) {
        for (size_t i = 0; i < tables.types.Size(); ++i) {
            const uint16_t type = static_cast<uint16_t>(i);
            const std::vector<Restriction>* restrictions = tables.Type(i) ? tables.RestrictionsOf(type) : nullptr;
            if (!restrictions) continue;
            std::vector<uint16_t> words;
            for (const Restriction& restriction : *restrictions) {
                words.push_back(restriction.value);
                words.push_back(restriction.description);
            }
            Add(type, std::move(words));
        }
        LayOut(recordShift);
    }

    template <class Record>
    void Store(const Record& item, uint8_t* at) const {
        // Several records may name the same owner, but the list id goes only to the one that the
        // type refers to. That is told by address, so the item must come from the very tables that
        // the lists were built from. Asking Type first also keeps the owner within ids_.
        const bool isUsed = tables_.Type(item.owner) && tables_.RestrictionsOf(item.owner) == &item.restrictions;
        if (isUsed && ids_[item.owner] != 0) {
            StoreLe16(at, ids_[item.owner]);
        } else if (!item.restrictions.empty()) {
            StoreLe16(at, item.restrictions[0].value);
            StoreLe16(at + 2, item.restrictions[0].description);
        }
    }
};

class ComponentLists : public FileLists {
  public:
    ComponentLists(const Tables& tables, uint8_t recordShift) : FileLists(tables, TypeMark::ComponentList) {
        for (size_t i = 0; i < tables.types.Size(); ++i) {
            const uint16_t type = static_cast<uint16_t>(i);
            if (const GroupRecord* group = tables.Type(i) ? tables.GroupOf(type) : nullptr)
                Add(type, group->components);
        }
        LayOut(recordShift);
    }

    void Store(const GroupRecord& group, uint8_t* at) const {
        const bool isUsed = tables_.Type(group.owner) && tables_.GroupOf(group.owner) == &group;
        // Id 0 means that the type has no list in the file; its first component then takes the
        // place of the id.
        if (isUsed && ids_[group.owner] != 0) {
            StoreLe16(at, ids_[group.owner]);
        } else if (!group.components.empty()) {
            StoreLe16(at, group.components[0]);
        }
    }
};

template <class Record>
TableHead HeadOf(const Table<Record>& table) {
    return {table.used, static_cast<uint16_t>(table.Size()), table.firstFree};
}

/// All but what tells of pools and lists.
FileHeader HeaderOf(const Tree& tree) {
    FileHeader header;
    header.version = kVersion;
    header.revision = kRevision;
    header.types = HeadOf(tree.types);
    header.groups = HeadOf(tree.groups);
    header.syntaxes = HeadOf(tree.syntaxes);
    header.numbers = HeadOf(tree.numbers);
    header.items = HeadOf(tree.items);
    header.components = HeadOf(tree.components);
    // The third number is a record number as it stands, where the other tables give one that
    // counts from 1.
    header.xml = {tree.xml.used, static_cast<uint16_t>(tree.xml.records.size()), tree.xml.nextRecord};
    // This sets all the bits at once, so the single flags have to follow.
    header.flags.bits = tree.access & kAccessBits;
    header.flags.Set(TreeFlag::KeepsOldFile, tree.keepsOldFile);
    header.flags.Set(TreeFlag::Other, tree.otherFlag);
    header.blankSubstitute = tree.blankSubstitute;
    header.language = tree.language;
    header.charSet = tree.charSet;
    header.conversion.Set(ConversionFlag::WantsNameCheck, tree.wantsNameCheck);
    header.conversion.Set(ConversionFlag::CurrentCharSets, tree.hasCurrentCharSets);
    header.schemaStamp = tree.schemaStamp;
    header.analysis.Set(AnalysisFlag::Passed, tree.analyzed);
    return header;
}

}  // namespace

ReadTree DecodeTree(ByteView file) {
    if (file.size() < kOldestHeader || std::memcmp(file.data(), kMagic, kMagicLength) != 0) return {};
    const uint8_t version = file[12], revision = file[13];
    if (version < 1 || version > kVersion) return {};
    // Answered before the full header is asked for, as an older file may have a shorter one. A
    // revision above kRevision is read like the present one.
    if (revision < kRevision) return {ReadResult::Older, nullptr};
    if (file.size() < FileHeader::kSize) return {};

    const FileHeader header = ReadRecord<FileHeader>(file.data());
    auto tree = std::make_unique<Tree>();
    ByteReader sections(file.subspan(FileHeader::kSize));
    if (!ReadSections(sections, header, *tree)) return {};
    tree->language = header.language;
    tree->charSet = header.charSet;
    tree->blankSubstitute = header.blankSubstitute;
    tree->wantsNameCheck = header.conversion.Has(ConversionFlag::WantsNameCheck);
    tree->hasCurrentCharSets = header.conversion.Has(ConversionFlag::CurrentCharSets);
    tree->schemaStamp = header.schemaStamp;
    tree->analyzed = header.analysis.Has(AnalysisFlag::Passed);
    tree->keepsOldFile = header.flags.Has(TreeFlag::KeepsOldFile);
    tree->otherFlag = header.flags.Has(TreeFlag::Other);
    tree->hasFile = true;
    return {ReadResult::Ok, std::move(tree)};
}

std::vector<uint8_t> EncodeTree(const Tree& tree) {
    FileHeader header = HeaderOf(tree);

    // In the file the texts have other ids.
    std::array<PoolImage, 14> images;
    for (size_t i = 0; i < std::size(kPools); ++i) {
        PoolImage& image = images[static_cast<size_t>(kPools[i])] = tree.Texts(kPools[i]).Image();
        header.pools[i] = {static_cast<uint16_t>(image.index.size()), image.gapHead,
                           static_cast<uint32_t>(image.area.size()), image.recordShift};
    }
    // A copy of the tables alone, so that the open tree keeps its own text ids.
    Tables tables = tree;
    // This has to come before the lists are built, as RestrictionLists copies value and
    // description into its words, where a later change of the ids would not reach them.
    VisitTexts(tables, [&](Pool pool, uint16_t& id) { id = images[static_cast<size_t>(pool)].ids(id); });
    const RestrictionLists restrictions(tables, tree.restrictionListShift);
    const ComponentLists components(tables, tree.componentListShift);
    header.restrictionLists = restrictions.Head();
    header.componentLists = components.Head();

    std::vector<uint8_t> file(FileHeader::kSize);
    WriteRecord(header, file.data());
    // Laid over the finished header, so it has to follow WriteRecord.
    std::memcpy(file.data(), kMagic, sizeof kMagic);
    // From here on the order is that of ReadSections: a section moved or added on one side needs
    // the same on the other. The records must be those of the copy, as Store compares their
    // addresses.
    for (Pool pool : kPools) images[static_cast<size_t>(pool)].AppendTo(file);
    restrictions.AppendTo(file);
    components.AppendTo(file);
    AppendTable(file, tables.types.records);
    AppendTable(file, tables.groups.records, components);
    AppendTable(file, tables.syntaxes.records);
    AppendTable(file, tables.numbers.records, restrictions);
    AppendTable(file, tables.items.records, restrictions);
    AppendTable(file, tables.components.records);
    AppendTable(file, tables.xml.records);
    return file;
}

bool IsForeignFile(const std::string& path) {
    File file(path, FileMode::Read);
    char begin[sizeof kMagic];
    // A file that cannot be opened or is shorter than the magic is not called foreign; only other
    // bytes at its beginning make it so.
    if (!file || file.Read(begin, sizeof begin) != sizeof begin) return false;
    return std::memcmp(begin, kMagic, kMagicLength) != 0;
}

}  // namespace weft::treestore
