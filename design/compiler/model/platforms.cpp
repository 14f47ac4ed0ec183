/*
 * Looks up what a target platform means for a compiled map: character sets, byte order, file
 * extension and line end. PlatformNumber brings a number into the table and GetPlatform returns
 * its row, on which the exported GetPlatformInfo builds its answer. The table is constant, so the
 * references stay valid and calls need no order.
 */
#include "design/compiler/model/platforms.h"

#include <iterator>

#include "design/compiler/compiler.h"

namespace weft::compiler {
namespace {

constexpr CharsetCode kAscii = kCharsetAscii, kEbcdic = kCharsetEbcdic, kLatin1 = kCharsetLatin1;
constexpr CharsetCode kEuc = kCharsetEuc, kSjis = kCharsetShiftJis, kKanji = kCharsetKorvaneKanji;
constexpr ByteOrder kLittle = ByteOrder::Little, kBig = ByteOrder::Big;
constexpr std::string_view kCrLf = "\r\n", kLf = "\n";

// The position of a row is its platform number, so rows can't be moved or taken out;
// kAppliancePlatform counts on row 26.
constexpr Platform kPlatforms[] = {
    {kLatin1, kSjis, kLittle, "qmc", kCrLf},  // 0
    {kLatin1, kEuc, kLittle, "qmc", kLf},     // 1
    {kLatin1, kEuc, kLittle, "qmc", kCrLf},   // 2
    {kLatin1, kEuc, kLittle, "qmc", kCrLf},   // 3
    {kLatin1, kEuc, kBig, "hp", kLf},         // 4
    {kEbcdic, kKanji, kBig, "vld", kLf},      // 5
    {kLatin1, kEuc, kBig, "wrm", kLf},        // 6
    {kEbcdic, kKanji, kBig, "tsx", kLf},      // 7
    {kLatin1, kEuc, kLittle, "qmc", kLf},     // 8
    {kLatin1, kEuc, kLittle, "qmc", kLf},     // 9
    {kLatin1, kEuc, kBig, "ftx", kLf},        // 10
    {kAscii, kEuc, kBig, "vos", kLf},         // 11
    {kLatin1, kEuc, kBig, "sun", kLf},        // 12
    {kLatin1, kSjis, kLittle, "qmc", kCrLf},  // 13
    {kLatin1, kSjis, kLittle, "qmc", kCrLf},  // 14
    {kLatin1, kSjis, kLittle, "qmc", kCrLf},  // 15
    {kLatin1, kSjis, kLittle, "qmc", kCrLf},  // 16
    {kLatin1, kEuc, kBig, "ftx", kCrLf},      // 17
    {kLatin1, kEuc, kBig, "vos", kLf},        // 18
    {kLatin1, kEuc, kBig, "rel", kLf},        // 19
    {kLatin1, kEuc, kBig, "nsk", kLf},        // 20
    {kLatin1, kSjis, kLittle, "qmc", kCrLf},  // 21
    {kLatin1, kSjis, kLittle, "qmc", kCrLf},  // 22
    {kLatin1, kEuc, kLittle, "lnx", kLf},     // 23, Linux
    {kLatin1, kEuc, kBig, "hpi", kLf},        // 24
    {kLatin1, kEuc, kBig, "tzx", kLf},        // 25
    {kLatin1, kEuc, kLittle, "qra", kCrLf},   // 26, the integration appliance
};

}  // namespace

uint32_t PlatformNumber(uint32_t number) {
    return number < std::size(kPlatforms) ? number : 0;
}

const Platform& GetPlatform(uint32_t number) {
    return kPlatforms[PlatformNumber(number)];
}

}  // namespace weft::compiler

extern "C" int32_t GetPlatformInfo(char16_t* extension, uint32_t number) {
    using namespace weft::compiler;
    const Platform& platform = GetPlatform(number);
    const Platform& first = GetPlatform(0);
    // std::copy returns the place behind the last character, where the terminator goes. The
    // longest extensions have three characters, so the buffer needs room for four; null skips the
    // copy.
    if (extension) *std::copy(platform.extension.begin(), platform.extension.end(), extension) = u'\0';
    // The Japanese character set and the extension aren't compared: platform 2 gives 0 although
    // its Japanese set differs from that of platform 0, while platform 1 gives 1 for its line end.
    return platform.western != first.western || platform.order != first.order || platform.lineEnd != first.lineEnd;
}
