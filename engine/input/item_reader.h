// Where the data of an item end, and what of them is its value. Private to this folder.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/input/item_check.h"
#include "engine/types/stops.h"

namespace weft::engine {

class CardReader;
struct Context;
struct Found;

class ItemReader {
  public:
    ItemReader(CardReader& reader, ItemCheck& check) : r_(reader), check_(check) {}

    void Read(const Context& context, Found& found);

    // Of the item read last, when its data are not its value.
    std::string_view OwnValue() const { return value_; }
    void SetOwnValue(std::string_view value) {
        ForgetValue();
        value_ = value;
    }
    void StoreOwnValue(ObjectRef object);

  private:
    uint32_t Measure(const InputType& type, const Context& context, bool padded, uint32_t at);
    uint32_t FixedLength(const InputType& type, bool padded, uint32_t at);
    uint32_t Remaining(uint32_t at);
    uint32_t CutLength(const StopSet& stops, const InputType& type, uint32_t at, uint32_t fixed);
    bool IsShifted(const InputType& type, const Context& context, uint32_t at, uint32_t tooMany);
    bool HoldsDelimiters(const InputType& type, const Context& context, bool padded, uint32_t at, uint32_t size);
    uint32_t ScanTo(const StopSet& ends, const InputType& type, uint32_t at);
    uint32_t ScanBytes(const StopSet& stops, uint32_t at);
    uint32_t ScanCharacters(const StopSet& stops, const Charset& set, uint32_t at);
    uint32_t ScanSubstituted(const StopSet& stops, const CharacterClass& characters, const Charset& set, uint32_t at);
    StopSet::Released ReleasedAt(const StopSet& stops, uint32_t at);
    size_t MarkAt(std::string_view data);
    void KeepReleased(uint32_t from, uint32_t to, std::string_view data);
    bool ReadInPieces(const InputType& type, Found& found);
    void KeepShifts(bool doubleByte, Found& found);
    static void TellUnexplained(const CharacterClass& characters, std::string_view data);
    void Substitute(const CharacterClass& characters, const Charset& set, std::string_view data, Found& found);

    struct Scan {
        const StopSet* stops = nullptr;
        uint32_t limit = 0, from = 0, to = 0;
    };

    bool HasOwnValue() const { return !value_.empty() || isMovedOut_; }
    void ForgetValue() {
        value_.clear();
        isMovedOut_ = false;
    }
    void MoveOut();
    void BringBack();

    CardReader& r_;
    ItemCheck& check_;
    std::vector<const InputSyntax*> marks_;  // delimiters and terminators of all that the card can hold
    Scan lastScan_;                          // where data ended that had no release characters
    std::string value_;
    bool isMovedOut_ = false;  // it is large: what was in value_ is in the card's stored values
};

}  // namespace weft::engine
