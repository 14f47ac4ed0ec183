/*
 * Decodes damaged date and number presentations and uses each to read a text and write the value
 * again. An input is a presentation, a byte 0xFF and the text; Sample joins them and Parts splits
 * them, so damage can hit either side or the border. Dates are also shifted and rewritten, and
 * numbers go through packed and zoned forms and arithmetic. No result is compared: the calls only
 * have to cope with whatever they get.
 */
#include <gtest/gtest.h>

#include "engine/values/date_text.h"
#include "engine/values/number_text.h"
#include "engine/values/packed_numbers.h"
#include "engine/values/plain_text.h"
#include "formats/patterns.h"
#include "tests/fuzz/driver.h"

namespace weft {
namespace {

/// A presentation, the byte that ends it, and the text that it is tried on.
fuzz::Bytes Sample(std::vector<uint8_t> presentation, std::string_view text) {
    presentation.push_back(0xFF);
    presentation.insert(presentation.end(), text.begin(), text.end());
    return presentation;
}

// Splits at the first 0xFF, so later ones belong to the text. Without one, all is presentation and
// the text is empty; the min keeps the start of the text from passing the end.
std::pair<ByteView, std::string_view> Parts(ByteView data) {
    const size_t end = std::find(data.begin(), data.end(), 0xFF) - data.begin();
    return {data.first(end), AsText(data.subspan(std::min(end + 1, data.size())))};
}

TEST(Fuzz, Dates) {
    const TextState state;
    const std::vector<fuzz::Bytes> samples = {
        Sample(*ParseDatePattern("{DAY, D MONTH CCYY}T{HH24:MM[:SS].0-9 +/-ZZ:ZZ}"),
               "Sunday, 1 May 2022T23:59.5 +01:00"),
        Sample(*ParseDatePattern("{EEYYMMDD} {HH12 AM/PM ZZZ}"), "昭和640107 11 PM EST"),
        Sample(*ParseDatePattern("CCYYDDD WW"), "2024366 52"),
    };
    fuzz::Run(samples, [&](ByteView data) {
        const auto [presentation, text] = Parts(data);
        for (const uint8_t charset : {10, 3, 5}) {
            // The parity of the code also sets the flag: false for 10, true for 3 and 5.
            const DateFormat format = DecodeDateFormat(state, GetCharset(charset), charset % 2, presentation);
            const DateReading reading = ReadDate(format, {}, PlainText(state, GetCharset(charset), text).View());
            DateTime value = reading.value;
            std::string out;
            AppendDate(format, {}, &value, out);
            // Shifts the date by an amount that the text length decides, back for up to 12 bytes
            // and forward from 13: 12 gives -4972 minutes and 13 gives 2947.
            AddMinutes(value, static_cast<int64_t>(text.size()) * 7919 - 100'000);
            AppendDate(format, {}, &value, out);
        }
    });
}

TEST(Fuzz, Numbers) {
    const TextState state;
    const std::vector<fuzz::Bytes> samples = {
        Sample(NumberPresentation(*ParseNumberPattern("L+-1#[',']###9['.'2##4]")), "+1,234,567.89"),
        Sample(NumberPresentation(*ParseNumberPattern("T-'CR'####V3")), "12345678901234567890123CR"),
    };
    fuzz::Run(samples, [&](ByteView data) {
        const auto [presentation, text] = Parts(data);
        const NumberStyle style = DecodeNumberStyle(state, GetCharset(10), presentation);
        const Decimal value = ScanNumber(style, text, {.pad = " ", .zoned = text.size() % 2 == 0}).value;
        // Only the low eight bits of the length remain, so 300 bytes give a limit of 44.
        const auto limit = static_cast<uint8_t>(text.size());
        std::string out;
        AppendNumber(style, {.minInteger = limit, .maxFraction = limit}, value, out);
        // The least and the greatest width are the same here, and dividing by 7 mostly gives a
        // fraction without end, so the writer has to cut or fill to fit.
        AppendNumber(style, {.minAll = limit, .maxAll = limit}, Divide(value, Decimal::FromUnsigned(7)), out);
        AppendPacked(value, limit, {}, out);
        for (const std::optional<Decimal>& other : {ReadPacked(AsText(data)), ReadZoned(text, true)}) {
            if (!other) continue;
            // Divides by the value unless it is zero, so the divisor is zero only when both
            // numbers are. With 7 and 3 this is 10 * 4 = 40, which leaves 5 after division by 7.
            Remainder(Multiply(Add(value, *other), Subtract(value, *other)), value.IsZero() ? *other : value);
        }
    });
}

}  // namespace
}  // namespace weft
