/*
 * Encodes and decodes single instructions of item programs and turns finished programs to
 * big-endian. The operand sizes in kItemCodes drive reading, writing and swapping alike, so the
 * three agree on where the next instruction begins. ReverseItemPrograms has to come last, because
 * ReadItemInstruction understands little-endian operands only.
 */
#include "formats/item_program.h"

#include <algorithm>

namespace weft {
namespace {

/// Ids are stored less 1.
constexpr uint32_t StoredLess(ItemOperand operand) {
    return operand == ItemOperand::Literal || operand == ItemOperand::Rule ? 1 : 0;
}

// Low byte first: literal 259 is stored as 258 and gives the bytes 02 01. An operand of size 0
// adds nothing.
void AppendOperand(std::vector<uint8_t>& out, ItemOperand operand, size_t size, uint32_t value) {
    value -= StoredLess(operand);
    for (size_t i = 0; i < size; ++i) out.push_back(static_cast<uint8_t>(value >> (8 * i)));
}

// A code without a long form comes back unchanged.
ItemCode LongForm(ItemCode code) {
    switch (code) {
        case ItemCode::RepeatWhilePresent:
            return ItemCode::RepeatWhilePresentFar;
        case ItemCode::Repeat:
            return ItemCode::RepeatFar;
        case ItemCode::RepeatShared:
            return ItemCode::RepeatSharedFar;
        default:
            return code;
    }
}

}  // namespace

std::optional<ItemInstruction> ReadItemInstruction(ByteView programs, size_t at) {
    if (at >= programs.size()) return std::nullopt;
    const ItemCodeInfo* info = FindItemCode(programs[at]);
    // `at` lies below the size here, so the subtraction cannot wrap.
    if (info == nullptr || info->Length() > programs.size() - at) return std::nullopt;
    const auto number = [](const uint8_t* from, size_t size) -> uint32_t {
        return size == 4 ? LoadLe32(from) : size == 2 ? LoadLe16(from) : size == 1 ? *from : 0;
    };
    const uint8_t* first = programs.data() + at + 1;
    ItemInstruction item{static_cast<ItemCode>(programs[at])};
    item.first = number(first, info->firstSize) + StoredLess(info->first);
    item.second = static_cast<uint16_t>(number(first + info->firstSize, info->secondSize) + StoredLess(info->second));
    return item;
}

void AppendItemInstruction(std::vector<uint8_t>& program, const ItemInstruction& item) {
    const ItemCodeInfo& info = item.Info();
    program.push_back(static_cast<uint8_t>(item.code));
    AppendOperand(program, info.first, info.firstSize, item.first);
    AppendOperand(program, info.second, info.secondSize, item.second);
}

void AppendRepeat(std::vector<uint8_t>& program, ItemCode code, size_t body) {
    // Taken before the code is added, so it counts from the code's own byte: a body at 10 and a
    // code at 50 give 40.
    const size_t distance = program.size() - body;
    if (distance > UINT16_MAX) code = LongForm(code);
    AppendItemInstruction(program, {code, static_cast<uint32_t>(distance), 0});
}

bool ReverseItemPrograms(std::span<uint8_t> programs) {
    // The first pass only checks, which keeps the bytes unchanged on failure and lets the second
    // index kItemCodes without a test.
    size_t at = 0;
    while (const auto item = ReadItemInstruction(programs, at)) at += item->Length();
    if (at != programs.size()) return false;

    for (at = 0; at < programs.size();) {
        const ItemCodeInfo& info = kItemCodes[programs[at]];
        const auto first = programs.begin() + static_cast<ptrdiff_t>(at) + 1;
        std::reverse(first, first + info.firstSize);
        std::reverse(first + info.firstSize, first + info.firstSize + info.secondSize);
        at += info.Length();
    }
    return true;
}

}  // namespace weft
