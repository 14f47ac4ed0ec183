// A card without an engine, for tests of the parser.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "formats/calls/service_table.h"
#include "xml/parse/document_reader.h"

namespace weft::xml::test {

/// Holds a card's data and answers an exit's questions about them.
struct CardServices : ServiceTable {
    explicit CardServices(std::string bytes) : ServiceTable{}, data(std::move(bytes)) {
        read = [](ServiceTable* table, void* target, int32_t size) {
            auto& self = *static_cast<CardServices*>(table);
            const size_t count = self.data.copy(static_cast<char*>(target), static_cast<size_t>(size), self.position);
            self.position += count;
            return static_cast<int32_t>(count);
        };
        seek = [](ServiceTable* table, int64_t offset, int32_t) {
            auto& self = *static_cast<CardServices*>(table);
            self.position = std::min(static_cast<size_t>(offset), self.data.size());
            return offset;
        };
        mustStop = [](ServiceTable* table) -> int32_t { return static_cast<CardServices*>(table)->isStopped; };
        tellFault = [](ServiceTable* table, uint32_t, const char* text) -> int32_t {
            static_cast<CardServices*>(table)->told += std::string(text) + "\n";
            return 1;
        };
    }

    std::string data;
    std::string told;  ///< to people
    size_t position = 0;
    bool isStopped = false;
};

/// For those who only want to know whether a document is right.
struct Nothing : DocumentEvents {
    void StartDocument(uint32_t) override {}
    void Declaration(std::span<const Attribute>, Extent) override {}
    void DocumentType(Extent) override {}
    void StartElement(const StartTag&, const TextRun&) override {}
    void EndElement(Extent, const TextRun&) override {}
    void EndDocument(uint32_t) override {}
    bool PassesOver(uint8_t) override { return false; }
};

}  // namespace weft::xml::test
