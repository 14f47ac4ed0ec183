// The objects of one card, in the order in which they were recognised or built: the parts of an object come before it.
//
//     ObjectRef order = objects.Add({.type = orderType, .level = 2, .start = 0, .length = 80});
//     for (ObjectRef line = objects.FirstInside(order, lineType); line; line = objects.NextInside(order, line)) ...
//
// Objects live in pages of a fixed size. As many pages as the work space has stay in memory, the others go to the
// card's work file and come back when they are asked for. A page is written only when it has to leave, so small cards
// never touch the disk. A reference stays valid for the whole run; objects are handed out by value, so nothing is
// pinned.
//
// Finding the parts of an object costs as much as it has parts of that type, not as much as the card has objects.

#pragma once

#include <algorithm>
#include <compare>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/environment.h"
#include "engine/workspace/object_notes.h"
#include "engine/workspace/page_pool.h"
#include "engine/workspace/stored_values.h"
#include "formats/flags.h"
#include "formats/record_ids.h"

namespace weft::engine {

enum class ObjectFlag : uint8_t {
    Warning = 0x10,  ///< valid, but something about it was let pass
    Invalid = 0x20,
    OwnValue = 0x40,  ///< the value is not what the data hold at its place: see CardObjects::StoreValue
    Row = 0x80,       ///< a record whose fields can be cut out of its data: see engine/output/row_plan.h
};

/// What is wrong with an object that is invalid or let pass with a warning: the low half of its flags. Audit logs print
/// the numbers.
enum class ObjectFault : uint8_t {
    None = 0,
    Restricted = 1,
    WrongPresentation = 2,
    WrongSize = 3,  ///< of a fixed size
    TerminatorMissing = 5,
    TooFewComponents = 6,
    BadComponent = 7,
    WrongType = 8,  ///< no partition fits, or the card's type is in error
    RuleFailed = 9,
    SkippedData = 10,  ///< no object at all, or the place of one that is missing
    TooManyOccurrences = 12,
    TooShort = 13,
    TooLong = 14,
};

struct Object {
    TypeId type{};      ///< never kNoType
    uint8_t level = 0;  ///< the card's own object is on level 1
    Flags<ObjectFlag> flags;
    uint32_t start = 0;  ///< in the card's data
    uint32_t length = 0;

    /// Of what is nothing but an empty place in a group that tracks them.
    static constexpr Flags<ObjectFlag> kOnlyPlace{0x0F};

    bool IsInvalid() const { return flags.Has(ObjectFlag::Invalid); }
    bool IsOnlyPlace() const { return flags == kOnlyPlace; }
    ObjectFault Fault() const { return static_cast<ObjectFault>(flags.bits & 0x0F); }
    void SetFault(ObjectFault fault, ObjectFlag gravity) {
        flags.bits =
            static_cast<uint8_t>((flags.bits & 0xC0) | static_cast<uint8_t>(gravity) | static_cast<uint8_t>(fault));
    }
    uint64_t End() const { return uint64_t{start} + length; }
    bool operator==(const Object&) const = default;
};

/// Page number and index in the page, so later objects have greater references. 0 is none.
struct ObjectRef {
    uint32_t value = 0;

    explicit operator bool() const { return value != 0; }
    auto operator<=>(const ObjectRef&) const = default;

    uint32_t Page() const { return value >> 16; }
    uint16_t Index() const { return static_cast<uint16_t>(value); }
    static ObjectRef At(uint32_t page, uint16_t index) { return {page << 16 | index}; }
};

class CardObjects {
  public:
    /// Opens the card's work file when the first page has to leave memory; empty: all stay.
    using OpenWorkFile = std::function<EnvironmentFile()>;

    CardObjects(PagePool& pool, size_t typeCount, OpenWorkFile openWorkFile);
    ~CardObjects();
    CardObjects(const CardObjects&) = delete;
    CardObjects& operator=(const CardObjects&) = delete;

    // Recording.
    ObjectRef Add(const Object& object);
    /// Many in their order. `offset`: what `start` of each counts from.
    void AddAll(std::span<const Object> objects, uint32_t offset);
    /// For flags or an extent that change later; the type stays.
    void Change(ObjectRef ref, const Object& object);
    /// Forgets everything that was recorded after `last`, stored values too, as if it had never been there.
    void DropAfter(ObjectRef last);
    void Clear() { DropAfter({}); }
    /// Whether several threads may look at them, until somebody looks at other cards or records more.
    bool AreInMemory();
    /// From now on several threads look at the objects, and nobody changes them. False when some are not in memory.
    bool Share();

    /// The bytes of an object whose value is not what its data hold: without release characters, for example.
    void StoreValue(ObjectRef ref, std::string_view value) {
        values_.Begin();
        values_.Append(value);
        StoreValue(ref);
    }
    std::string_view StoredValue(ObjectRef ref, Arena& arena) { return values_.Keep(ref.value, arena); }
    /// For large ones: a value that was begun and written there is given to the object.
    void StoreValue(ObjectRef ref);
    StoredValues& Values() { return values_; }

    /// Of an object that was recorded just now.
    void KeepNote(ObjectRef ref, const std::string& note) { notes_.Give(ref.value, note); }
    std::string_view NoteOf(ObjectRef ref) const { return notes_.Of(ref.value); }

    Object Get(ObjectRef ref) {
        const PageEntry& entry = EntryOf(ref);
        return {entry.type, entry.level, {entry.flags}, entry.start, entry.length};
    }

    /// Brings an object nearer to the processor, as somebody will Get it soon.
    void Prefetch(ObjectRef ref) const {
        if (Page* const page = pages_[ref.Page()]) __builtin_prefetch(page->Entries(layout_) + ref.Index());
    }

    // In the order of recording, whatever the type.
    ObjectRef Latest() const { return next_ > 1 ? ObjectRef::At(current_, next_ - 1) : LastOfPage(current_); }
    /// The one that Add gives next, unless its page is full.
    ObjectRef Upcoming() const { return ObjectRef::At(current_, next_); }
    ObjectRef Before(ObjectRef ref) const {
        return ref.Index() > 1 ? ObjectRef{ref.value - 1} : LastOfPage(ref.Page());
    }

    /// `ref` is not the latest.
    ObjectRef After(ObjectRef ref) const {
        return ref.Index() + 1u < layout_.slots ? ObjectRef{ref.value + 1} : ObjectRef::At(ref.Page() + 1, 1);
    }

    /// An object and those recorded just before it, in their order: at most `most`, and only what its page has of them.
    /// A quick look, valid until the next call.
    std::span<const PageEntry> UpTo(ObjectRef ref, size_t most) {
        const PageEntry* last = &EntryOf(ref);
        const size_t count = ref.Index() < most ? ref.Index() : most;
        return {last + 1 - count, count};
    }

    /// All objects of its page, each at its index. Valid until the next call.
    const PageEntry* PageAround(ObjectRef ref) { return PageOf(ref.Page()).Entries(layout_); }

    // All objects of one type, invalid ones included.
    ObjectRef First(TypeId type);
    ObjectRef Last(TypeId type);
    ObjectRef Next(ObjectRef ref);
    ObjectRef Previous(ObjectRef ref);
    /// The first one recorded after `mark`; none: the first of all.
    ObjectRef FirstAfter(ObjectRef mark, TypeId type);

    // The objects of a type that lie inside another one, at any depth.
    ObjectRef FirstInside(ObjectRef whole, TypeId type);
    ObjectRef LastInside(ObjectRef whole, TypeId type);
    ObjectRef NextInside(ObjectRef whole, ObjectRef part) {
        const ObjectRef next = Next(part);
        return next < whole ? next : ObjectRef{};
    }

    // The work file of a finished card can serve a later run over the same data.
    /// Writes what is not there yet, and what Reuse needs. It must be known before anything is recorded.
    void WillBeKept() { isKept_ = true; }
    void Keep();
    /// False when the file was not kept by a run with the same types and page size.
    bool Reuse(EnvironmentFile file);

  private:
    friend class PagePool;

    bool CanSpill() const { return static_cast<bool>(openWorkFile_); }
    void Spill(Page& page);
    void WritePage(Page& page);

    Page& PageOf(uint32_t number) {
        Page* page = pages_[number];
        if (!page) return Load(number);
        if (!page->looked) page->looked = true;  // others may look at the same time
        return *page;
    }
    Page& Load(uint32_t number);
    PageEntry& EntryOf(ObjectRef ref) { return PageOf(ref.Page()).Entries(layout_)[ref.Index()]; }

    EnvironmentFile& WorkFile();
    void CheckPage(Page& page) const;

    void BeginPage();
    void Enter(Page& page, uint16_t index, const Object& object, uint32_t offset);
    void Unlink(Page& page, uint16_t index);
    ObjectRef LastOfPage(uint32_t page) const {
        return page == 0 ? ObjectRef{} : ObjectRef::At(page - 1, static_cast<uint16_t>(layout_.slots - 1));
    }
    /// The last object of the type before `ref`.
    ObjectRef LastBefore(ObjectRef ref, TypeId type);
    ObjectRef LastInPagesBefore(uint32_t page, TypeId type);
    bool LiesInside(ObjectRef part, ObjectRef whole, const Object& wholeObject);

    PagePool& pool_;
    PageLayout layout_;
    OpenWorkFile openWorkFile_;
    EnvironmentFile workFile_;
    bool fromEarlierRun_ = false;  // the work file was written by another run: its pages are checked when they come

    std::vector<Page*> pages_;                       // null: in the work file
    std::vector<bool> wereLoaded_;                   // from there, by page
    ById<TypeId, std::vector<uint16_t>> typePages_;  // the pages that hold objects of the type
    uint32_t current_ = 0;
    uint16_t next_ = 1;  // next free entry of the current page

    bool isShared_ = false;
    bool isKept_ = false;  // then the work file has room for nothing but what Reuse wants
    StoredValues values_;
    ObjectNotes notes_;
};

}  // namespace weft::engine
