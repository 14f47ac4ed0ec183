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

    /// The row of one call: false when it has no data. Null when the general way has to be taken. `releases`: see
    /// ObjectWriter::ReleasesInside; what needs one is unusual.
    std::optional<bool> Write(const RowMap& map, const StopSet* releases, const Scope& called);
    /// The row of the next call of the rule, which stands on it. False when the general way has to be taken.
    bool WriteNext(const RowMap& map, const StopSet* releases, RuleFrame& frame);
    /// More calls like the one that was just written, moving the walk's fastest step itself, as long as nothing about
    /// them is unusual. Returns how many.
    uint32_t WriteMore(const RowMap& map, const StopSet* releases, RuleFrame& frame, uint32_t most);

  private:
    struct Work;
    struct WrittenRow;

    /// Bytes of rows that are looked at together however few are needed.
    static constexpr uint32_t kNear = 4096;

    static std::span<const RuleNode> ArgumentsOf(const RuleFrame& frame);
    Work& WorkFor(const RowMap& map, const StopSet* releases);

    bool ReadRows(const Scope& called, Work& work);
    static bool ReadFields(Card& card, ObjectRef ref, const RowArgument& argument, std::string& copy, bool keeps,
                           std::string_view* fields);
    WrittenRow WriteItems(Work& work, const Scope* called, size_t most, char* out);
    bool WriteInPlace(Work& work, const Scope* called, uint32_t& count);
    bool WriteRow(Work& work, uint32_t& count);
    uint32_t WriteBlocks(Work& work, size_t moving, Place& place, ObjectRef whole, uint32_t most, uint32_t mostBytes);
    bool MakeRow(Work& work, const Scope& called, uint32_t& count);
    bool MakeField(const RowItem& item, const Scope& called, Work& work, bool& isThere);
    bool Evaluate(const RowItem& item, const Scope& called, Work& work, bool& isThere, std::string_view& bytes);

    Run& run_;
    OutputText& text_;
    FieldWriter& fields_;
    Losses& losses_;
    std::vector<std::shared_ptr<Work>> works_;  // by RowMap::number
};

}  // namespace weft::engine
