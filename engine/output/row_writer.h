// Runs called maps that make rows out of rows, without objects: see row_plan.h. Private to this folder.
//
// Whatever is not as it should be in a row is left to the general way, which gives the same where both can go.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "engine/output/field_writer.h"
#include "engine/output/losses.h"
#include "engine/output/output_text.h"
#include "engine/output/row_plan.h"
#include "engine/rules/rules.h"

namespace weft::engine {

class RowWriter {
  public:
    RowWriter(Run& run, OutputText& text, FieldWriter& fields, Losses& losses)
        : run_(run), text_(text), fields_(fields), losses_(losses) {}

    /// The row of one call: false when it has no data. Null when the general way has to be taken. `ends`: see
    /// ObjectWriter::EndsInside; an item that holds one is unusual.
    std::optional<bool> Write(const RowMap& map, const StopSet* ends, const Scope& called);
    /// Rows for the next combinations of the rule, which is at the end of one, as long as nothing about them is
    /// unusual. Returns how many. `isAhead`: the rule stands on another one, which is left to the general way.
    /// `behind`: the delimiter that stands behind each row.
    uint32_t WriteMore(const RowMap& map, const StopSet* ends, std::string_view behind, RuleFrame& frame, uint32_t most,
                       bool& isAhead);

  private:
    struct Work;
    struct WrittenRow;

    static std::span<const RuleNode> ArgumentsOf(const RuleFrame& frame);
    Work& WorkFor(const RowMap& map, const StopSet* ends);

    bool ReadRows(const Scope& called, Work& work);
    bool ReadOthers(Work& work, std::span<const RuleNode> operands, const RuleFrame& frame, size_t moving);
    bool ReadSource(Work& work, size_t index, Card& card, ObjectRef ref);
    static void FindValues(Work& work, const RowArgument& argument, size_t size, std::string_view* fields);
    static bool ReadParts(const RowArgument& argument, Card& card, ObjectRef ref, std::string_view data,
                          std::string_view* fields);
    template <bool kHasQuotes>
    WrittenRow WriteItems(Work& work, const Scope* called, char* out);
    char* WriteQuoted(const RowItem& item, const Scope* called, Work& work, char* out);
    char* WriteFound(const RowItem& item, const Scope& called, const Work& work, char* out);
    char* WriteValue(const RowItem& item, const Scope* called, Work& work, char* out);
    bool WriteInPlace(Work& work, const Scope* called, uint32_t& count);
    bool WriteRow(Work& work, const Scope* called, uint32_t& count);
    uint32_t WriteMoreCalls(const RowMap& map, const StopSet* ends, RuleFrame& frame, uint32_t most, bool& isAhead);
    bool MakeRow(Work& work, const Scope& called, uint32_t& count);
    bool MakeField(const RowItem& item, const Scope& called, Work& work, bool& isThere);
    bool TakesEnds(const InputItem& item, std::string_view bytes, uint32_t losses, Work& work);
    bool Evaluate(const RowItem& item, const Scope& called, Work& work, bool& isThere, std::string_view& bytes);

    Run& run_;
    OutputText& text_;
    FieldWriter& fields_;
    Losses& losses_;
    std::vector<std::shared_ptr<Work>> works_;  // by RowMap::number
};

}  // namespace weft::engine
