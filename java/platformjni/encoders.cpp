// Encoders written in Java.

#include "formats/adapters.h"
#include "host/blocks.h"
#include "host/texts.h"
#include "java/platformjni/adapter_classes.h"
#include "java/platformjni/adapters.h"
#include "java/platformjni/errors.h"
#include "java/platformjni/machine.h"
#include "java/platformjni/platformjni.h"

using namespace weft;
using namespace weft::binding;

const QPI_ENCODER_FAMILY platformjni_encoder_config = {
    .size = QPI_ENCODER_FAMILY_LAYOUT,
    .Execute = qjpiEncoderExecute,
    .FreeData = qjpiEncoderFreeData,
    .ErrorLookup = qjpiEncoderErrorLookup,
};

namespace {

void Require(const void* argument, const char* what, const char* function) {
    if (argument) return;
    Trace().Printf("*ERR: Null argument - %s", what);
    Fail(QPI_NULL_ARGUMENT, function);
}

jclass ClassOf(JavaFrame& java, const char* encoder) {
    const AdapterClasses classes(java.Env(), GetAdptFromString(encoder));
    if (classes.kind == AdapterClasses::Kind::Ejb) {
        Trace().Printf("*ERR: EJB encoders are not supported");
        Fail(QPI_ILLEGAL_CALL, "ClassOf");
    }
    return java.Class((classes.alias + "/MEncoderImpl").c_str());
}

/// Null when the encoder has no text for the code.
std::optional<std::string> AskForText(JavaFrame& java, jclass type, int code) {
    constexpr const char *kMethod = "errorLookup", *kSignature = "(I)Ljava/lang/String;";
    const bool isThere = java.Env()->GetStaticMethodID(type, kMethod, kSignature) != nullptr;
    java.Env()->ExceptionClear();
    const jstring text = isThere ? java.CallStatic<jstring>(type, kMethod, kSignature, jint(code)) : nullptr;
    return text ? std::optional(FromJavaText(java.Env(), text)) : std::nullopt;
}

}  // namespace

int qjpiEncoderExecute(const char* encoder, const void* data, int length, const char* text, void** result,
                       int* resultLength) {
    return Answer([&] {
        Require(encoder, "alias", "qjpiEncoderExecute");
        Require(result, "alias", "qjpiEncoderExecute");
        Require(resultLength, "alias", "qjpiEncoderExecute");
        if (length < 0 || (length > 0 && !data)) Fail(QPI_INVALID_ARGUMENT, "qjpiEncoderExecute");
        QjpiInitialize(nullptr);
        JavaFrame java(QjpiThreadJniEnv(), qjpiFindClass);
        const jclass type = ClassOf(java, encoder);
        const jbyteArray given = java.BytesToJava({static_cast<const char*>(data), static_cast<size_t>(length)});
        const std::string answer =
            FromJavaBytes(java.Env(), java.CallStatic<jbyteArray>(type, "execute", "([BIILjava/lang/String;)[B", given,
                                                                  jint{0}, jint(length), text));
        *result = Block::CopyOf(answer.data(), answer.size()).Release();
        *resultLength = static_cast<int>(answer.size());
    });
}

int qjpiEncoderFreeData(const char*, void* data) {
    BlockFree(data);
    return QPI_SUCCESS;
}

int qjpiEncoderErrorLookup(const char* encoder, int code, char* buffer, unsigned* size) {
    constexpr int kNoText = 1;
    return Answer([&] {
        Require(encoder, "alias", "qjpiEncoderErrorLookup");
        Require(buffer, "message buffer", "qjpiEncoderErrorLookup");
        Require(size, "size", "qjpiEncoderErrorLookup");
        QjpiInitialize(nullptr);
        JavaFrame java(QjpiThreadJniEnv(), qjpiFindClass);
        const std::optional<std::string> text = AskForText(java, ClassOf(java, encoder), code);
        if (text) return qpiStringCopyHelper(text->c_str(), buffer, size);
        const char* own = BindingText(code);
        return own ? qpiStringCopyHelper(own, buffer, size) : kNoText;
    });
}
