// Memory for one parser. It ends a parse whose document grows out of all proportion to its size: entities in entities,
// which the parser itself counts only where elements hold them. It hears when a run has to end, also where the parser
// is busy with one tag for long. And it frees what the parser forgets, such as a part of each document type that is a
// file.
#pragma once

#include <cstddef>
#include <xercesc/framework/MemoryManager.hpp>
#include <xercesc/internal/XMLReader.hpp>
#include <xercesc/util/PlatformUtils.hpp>

#include "xml/parse/document_reader.h"
#include "xml/parse/entity_files.h"
#include "xml/parse/value_pattern.h"

namespace weft::xml {

class ParserMemory : public xercesc::MemoryManager {
  public:
    ParserMemory(const EntityFiles& files, StopIfAsked stop) : files_(files), stop_(std::move(stop)) {}
    ~ParserMemory() override {
        while (first_.next != &first_) deallocate(first_.next + 1);
    }
    ParserMemory(const ParserMemory&) = delete;

    void BeginDocument() { openedTexts_ = 0; }

    void* allocate(XMLSize_t size) override {
        // Every text that is read, be it a file or an entity, gets a reader of its own.
        const size_t most = files_.IsInDocument() ? kMostInDocument : kMostTexts;
        if (size > kLargestBlock)
            throw ParseFailure{kInvalid, "A comment, an attribute or an entity of the document is too large."};
        if (size >= sizeof(xercesc::XMLReader) && ++openedTexts_ > most)
            throw ParseFailure{kInvalid, "The entities of the document take too much memory."};
        if (++blocks_ % kAskEvery == 0) stop_();
        auto* block = static_cast<Block*>(Global().allocate(size + sizeof(Block)));
        *block = {&first_, first_.next};
        first_.next->previous = block;
        first_.next = block;
        return block + 1;
    }
    void deallocate(void* data) override {
        if (!data) return;
        Block* block = static_cast<Block*>(data) - 1;
        block->previous->next = block->next;
        block->next->previous = block->previous;
        Global().deallocate(block);
    }
    xercesc::MemoryManager* getExceptionMemoryManager() override { return &Global(); }

  private:
    /// In front of all that is allocated, in a ring.
    struct alignas(std::max_align_t) Block {
        Block *previous, *next;
    };
    static xercesc::MemoryManager& Global() { return *xercesc::XMLPlatformUtils::fgMemoryManager; }

    static constexpr XMLSize_t kLargestBlock = 64 * 1024 * 1024;
    static constexpr size_t kMostTexts = 60'000, kMostInDocument = 1'000;  ///< DTDs have thousands of entities

    static constexpr size_t kAskEvery = 1'000;

    const EntityFiles& files_;
    const StopIfAsked stop_;
    size_t openedTexts_ = 0, blocks_ = 0;
    Block first_{&first_, &first_};
};

}  // namespace weft::xml
