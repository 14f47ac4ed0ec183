// Memory for one parser. It ends a parse whose document grows out of all proportion to its size: entities in entities,
// which the parser itself counts only where elements hold them. And it frees what the parser forgets, such as a part of
// each document type that is a file.
#pragma once

#include <cstddef>
#include <xercesc/framework/MemoryManager.hpp>
#include <xercesc/internal/XMLReader.hpp>
#include <xercesc/util/PlatformUtils.hpp>

#include "xml/parse/document_reader.h"
#include "xml/parse/entity_files.h"

namespace weft::xml {

class ParserMemory : public xercesc::MemoryManager {
  public:
    explicit ParserMemory(const EntityFiles& files) : files_(files) {}
    ~ParserMemory() override {
        while (first_.next != &first_) deallocate(first_.next + 1);
    }
    ParserMemory(const ParserMemory&) = delete;

    void BeginDocument() { openedTexts_ = 0; }

    void* allocate(XMLSize_t size) override {
        // Every text that is read, be it a file or an entity, gets a reader of its own.
        const size_t most = files_.IsInDocument() ? kMostInDocument : kMostTexts;
        if (size >= sizeof(xercesc::XMLReader) && (size > kLargestBlock || ++openedTexts_ > most))
            throw ParseFailure{kInvalid, "The entities of the document take too much memory."};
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

    const EntityFiles& files_;
    size_t openedTexts_ = 0;
    Block first_{&first_, &first_};
};

}  // namespace weft::xml
