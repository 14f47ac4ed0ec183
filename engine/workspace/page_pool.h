// The pages of objects that are in memory, for all cards of a run together. When all are in use, the one that nobody
// has looked at for longest goes to its card's work file.

#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/base/spare_memory.h"
#include "formats/record_ids.h"

namespace weft::engine {

class CardObjects;

/// Objects of one type within a page; 0 is none.
struct PageList {
    uint16_t count = 0;
    uint16_t first = 0;
    uint16_t last = 0;
    uint16_t found = 0;  ///< where the last search for an object of the type ended

    bool operator==(const PageList&) const = default;
};

struct PageEntry {
    uint16_t next = 0;  ///< of the same type in this page
    uint16_t previous = 0;
    uint8_t flags = 0;
    uint8_t level = 0;
    TypeId type{};
    uint32_t start = 0;
    uint32_t length = 0;
};
static_assert(sizeof(PageList) == 8 && sizeof(PageEntry) == 16, "pages go to work files as they are");

/// How a page is laid out for a map of T types: a list for each type, then the entries. The list of type 0 is the
/// page's head, entry 0 is never used.
///
/// A card has at most 65,535 pages. For that small ones do not cut short what it holds, pages are larger than asked
/// for.
struct PageLayout {
    PageLayout(uint32_t askedSize, size_t typeCount, uint32_t least = kLeast)
        : asked(askedSize),
          size(std::max(asked, least)),
          lists(static_cast<uint32_t>(typeCount + 1) & ~1u),
          slots(size / 16 - lists / 2) {}

    uint32_t asked;
    uint32_t size;
    uint32_t lists;
    uint32_t slots;

    bool IsPossible() const { return asked >= 16 * lists; }
    PageList Head() const {
        return {.last = static_cast<uint16_t>(asked / 256), .found = static_cast<uint16_t>(lists)};
    }

    static constexpr uint32_t kSmallest = 2048;
    static constexpr uint32_t kLeast = 64 * 1024;
    static constexpr uint32_t kLargest = 1u << 20;
    /// The wanted size when it is a possible one, else what suits the number of types.
    static uint32_t ChoosePageSize(uint32_t wanted, size_t typeCount);
};

struct Page {
    char* bytes = nullptr;  // in one of the pool's slabs
    CardObjects* owner = nullptr;
    uint32_t number = 0;
    bool dirty = false;
    bool looked = false;  // since the search for a page last came by
    bool pinned = false;  // the page that its card is filling

    PageList* Lists() { return reinterpret_cast<PageList*>(bytes); }
    PageList& ListOf(TypeId type) { return Lists()[static_cast<size_t>(type)]; }
    PageEntry* Entries(const PageLayout& layout) {
        return reinterpret_cast<PageEntry*>(bytes + size_t{8} * layout.lists);
    }
};

class PagePool {
  public:
    static constexpr size_t kNoLimit = SIZE_MAX;

    /// `limit`: pages in memory; they may become `most` when too few.
    PagePool(PageLayout layout, size_t limit, size_t most = 0)
        : layout_(layout), limit_(std::max<size_t>(limit, 1)), most_(std::max(limit_, most)) {}
    PagePool(const PagePool&) = delete;
    ~PagePool() {
        for (SpareMemory::Piece& slab : slabs_) SpareMemory::OfThread().Give(std::move(slab));
    }

    const PageLayout& Layout() const { return layout_; }

    /// A page was wanted again and again: there is room for one more from now on, as far as there may be.
    void Grow() { limit_ = std::min(limit_ + 1, most_); }
    /// Somebody will look here and there in all that is read now.
    void GrowAtOnce() { limit_ = most_; }

    /// A page for this owner; its bytes are whatever they were.
    Page* Take(CardObjects& owner, uint32_t number);
    void Release(Page* page) {
        page->owner = nullptr;
        free_.push_back(page);
    }

  private:
    /// Null when no page can go: then there are more than the limit for a while.
    Page* SpillOne();
    Page* MakePage();

    PageLayout layout_;
    size_t limit_;
    size_t most_;
    size_t hand_ = 0;
    std::vector<std::unique_ptr<Page>> pages_;
    std::vector<SpareMemory::Piece> slabs_;  // each twice as large as the one before, up to a limit
    size_t slabPages_ = 0;
    size_t unusedPages_ = 0;  // at the end of the last slab
    std::vector<Page*> free_;
};

}  // namespace weft::engine
