/*
 * Gives the text of a numbered message and tells which numbers are analysis errors. Two runs of
 * numbers are answered by the host's names for character sets and locales, the others by the
 * message table.
 */
#include <algorithm>
#include <iterator>

#include "design/treestore/tree/messages.h"
#include "design/treestore/treestore.h"
#include "host/texts.h"

using namespace weft;

extern "C" {

char16_t* LoadTypeDBMessage(uint32_t number, char16_t* buffer) {
    constexpr size_t kMaxMessage = 500;
    constexpr uint32_t kFirstCharset = 3252, kFirstLanguage = 3490, kLastLanguage = 3500;
    // The runs meet without overlap: 3489 is character set 237, 3490 is language 0 and 3500
    // language 10.
    if (number >= kFirstCharset && number < kFirstLanguage)
        return GetStringCharSetW(static_cast<uint8_t>(number - kFirstCharset), buffer);
    if (number >= kFirstLanguage && number <= kLastLanguage)
        return GetStringLocaleW(static_cast<uint8_t>(number - kFirstLanguage), buffer);
    // The buffer needs room for 501 characters.
    if (buffer) CopyText(buffer, kMaxMessage + 1, treestore::WideMessageText(number));
    return buffer;
}

int IsAnalysisError(uint32_t number) {
    struct Range {
        uint32_t first, last;
    };
    // Both ends belong to a range: 3193 is an error, 3194 is not.
    static constexpr Range kErrors[] = {
        {216, 216},   {2100, 2101}, {2118, 2118}, {2133, 2134}, {2143, 2144}, {2149, 2149}, {3000, 3193},
        {3207, 3212}, {3215, 3215}, {3220, 3221}, {3223, 3231}, {3236, 3236}, {3241, 3248}, {3504, 3504},
    };
    return std::any_of(std::begin(kErrors), std::end(kErrors),
                       [&](const Range& range) { return number >= range.first && number <= range.last; });
}

}  // extern "C"
