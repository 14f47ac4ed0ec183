// Memory for one parser, which ends a parse whose document grows out of all proportion to its size: entities in
// entities, which the parser itself counts only where elements hold them.
#pragma once

#include <xercesc/framework/MemoryManager.hpp>
#include <xercesc/internal/XMLReader.hpp>
#include <xercesc/util/PlatformUtils.hpp>

#include "xml/parse/document_reader.h"

namespace weft::xml {

class ParserMemory : public xercesc::MemoryManager {
  public:
    void BeginDocument() { openedTexts_ = 0; }

    void* allocate(XMLSize_t size) override {
        // Every text that is read, be it a file or an entity, gets a reader of its own.
        if (size >= sizeof(xercesc::XMLReader) && (size > kLargestBlock || ++openedTexts_ > kMostTexts))
            throw ParseFailure{kInvalid, "The entities of the document take too much memory."};
        return xercesc::XMLPlatformUtils::fgMemoryManager->allocate(size);
    }
    void deallocate(void* block) override { xercesc::XMLPlatformUtils::fgMemoryManager->deallocate(block); }
    xercesc::MemoryManager* getExceptionMemoryManager() override { return xercesc::XMLPlatformUtils::fgMemoryManager; }

  private:
    static constexpr XMLSize_t kLargestBlock = 64 * 1024 * 1024;
    static constexpr size_t kMostTexts = 60'000;

    size_t openedTexts_ = 0;
};

}  // namespace weft::xml
