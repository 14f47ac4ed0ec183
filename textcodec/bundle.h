// The texts of one module for C++ callers.
//
//     TextSource& Texts() {
//         static TextSource texts("treestoreres");
//         return texts;
//     }
//     FillInserts(Texts().Get("1012"), {typeName});

#pragma once

#include <string>

#include "host/texts.h"
#include "textcodec/textcodec.h"

namespace weft {

/// Opens its bundle at once. Any thread may read.
class TextSource {
  public:
    explicit TextSource(const std::string& package) {
        int32_t status = 0;
        bundle_ = textcodec_openResource(package.c_str(), (package + "_dat").c_str(), "", &status);
    }
    TextSource(const TextSource&) = delete;
    ~TextSource() {
        int32_t status = 0;
        if (bundle_) textcodec_closeResource(bundle_, &status);
    }

    /// False when the bundle's library is missing; every text is then empty.
    bool IsOpen() const { return bundle_ != nullptr; }

    /// Empty when there is no such key.
    std::u16string Get(const std::string& key) const {
        std::u16string text(kUsualSize, u'\0');
        int32_t status = TEXTCODEC_NO_BUNDLE;
        for (int attempt = 0; bundle_ && attempt < 2; ++attempt) {
            int32_t capacity = static_cast<int32_t>(text.size());
            textcodec_getString(bundle_, key.c_str(), text.data(), &capacity, &status);
            if (status != TEXTCODEC_BUFFER_TOO_SMALL) break;
            text.resize(static_cast<size_t>(capacity));
        }
        text.resize(status == TEXTCODEC_OK ? TextLength(text.data()) : 0);
        return text;
    }
    std::string GetUtf8(const std::string& key) const { return ToUtf8(Get(key)); }

  private:
    static constexpr size_t kUsualSize = 256;
    TextBundle* bundle_ = nullptr;
};

}  // namespace weft
