#include "platform/encoders.h"

#include <variant>

#include "formats/adapters.h"
#include "host/libraries.h"
#include "host/texts.h"
#include "platform/base/entry.h"

using namespace weft;
using namespace weft::platform;

namespace {

/// The record of either form; null when there is no such encoder.
using Encoder = std::variant<std::nullptr_t, const QPI_ENCODER*, const QPI_ENCODER_FAMILY*>;

/// The record that the plug-in of this name exports; null without one. Plug-ins stay loaded.
const void* FindRecord(const char* name) {
    const uint16_t adapter = GetAdptFromString(name);
    const bool isJava = !GetAdptString(adapter, AdapterText::JavaAlias).empty();
    const std::string path(isJava ? "platformjni" : GetAdptString(adapter, AdapterText::Library));
    if (path.empty()) return nullptr;
    Library library(path);
    const void* record = library ? library.Find(PluginRecordName(path) + "_encoder_config") : nullptr;
    if (record) library.Detach();
    return record;
}

Encoder Load(const char* name) {
    const void* record = FindRecord(name);
    if (!record) return nullptr;
    switch (*static_cast<const unsigned*>(record)) {
        case QPI_ENCODER_LAYOUT:
            return static_cast<const QPI_ENCODER*>(record);
        case QPI_ENCODER_FAMILY_LAYOUT:
            return static_cast<const QPI_ENCODER_FAMILY*>(record);
        default:
            Refuse(QPI_LIBRARY_LOAD_FAILED);
    }
}

template <class Body, class FamilyBody>
int WithEncoder(const char* name, const char* function, Body body, FamilyBody familyBody) {
    return Enter(function, [&] {
        Require(name);
        const Encoder encoder = Load(name);
        if (const auto* single = std::get_if<const QPI_ENCODER*>(&encoder)) return body(**single);
        if (const auto* family = std::get_if<const QPI_ENCODER_FAMILY*>(&encoder)) return familyBody(**family);
        Refuse(QPI_LIBRARY_LOAD_FAILED);
    });
}

}  // namespace

int qpiEncoderExecute(const char* encoder, const void* data, int length, const char* command, void** result,
                      int* resultLength) {
    return WithEncoder(
        encoder, __func__, [&](const QPI_ENCODER& e) { return e.Execute(data, length, command, result, resultLength); },
        [&](const QPI_ENCODER_FAMILY& e) { return e.Execute(encoder, data, length, command, result, resultLength); });
}

int qpiEncoderFreeData(const char* encoder, void* data) {
    return WithEncoder(
        encoder, __func__, [&](const QPI_ENCODER& e) { return e.FreeData(data); },
        [&](const QPI_ENCODER_FAMILY& e) { return e.FreeData(encoder, data); });
}

int qpiEncoderErrorLookup(const char* encoder, int code, char* buffer, unsigned* size) {
    return Enter(__func__, [&] {
        Require(encoder);
        Require(buffer);
        Require(size);
        const char* text = nullptr;
        const Encoder found = Load(encoder);
        if (const auto* single = std::get_if<const QPI_ENCODER*>(&found)) {
            if ((*single)->ErrorText) text = (*single)->ErrorText(code);
        } else if (const auto* family = std::get_if<const QPI_ENCODER_FAMILY*>(&found)) {
            constexpr int kNoText = 1;
            if ((*family)->ErrorLookup && (*family)->ErrorLookup(encoder, code, buffer, size) != kNoText)
                return static_cast<int>(QPI_SUCCESS);
        }
        return qpiStringCopyHelper(text ? text : qpiErrorGetText(code), buffer, size);
    });
}

int qpiStringCopyHelper(const char* text, char* buffer, unsigned* size) {
    return Enter(__func__, [&] {
        Require(text);
        Require(buffer);
        const std::string_view whole = TextView(text);
        const size_t room = Require(size);
        CopyText(buffer, room, whole);
        if (room > whole.size()) return static_cast<int>(QPI_SUCCESS);
        *size = static_cast<unsigned>(whole.size() + 1);
        return static_cast<int>(QPI_TEXT_CUT);
    });
}
