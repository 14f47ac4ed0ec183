// Natives of MStream.

#include <algorithm>
#include <vector>

#include "com_korvane_skyloom_vrx_vrxpi_MStream.h"
#include "java/platformjni/natives/native.h"
#include "java/platformjni/natives/owned_objects.h"

using namespace weft;
using namespace weft::binding;

namespace {

/// What is read goes straight to Java; a large array costs no more memory than there are data.
jint ReadInto(JNIEnv* env, CQpiStream& stream, jbyteArray target, jint offset, jint length) {
    const uint32_t left = stream.IsEnd() ? 0 : stream.GetSize() - stream.Tell();
    std::vector<jbyte> data(std::min(left, static_cast<uint32_t>(length)));
    const auto count = jint(stream.Read(data.data(), static_cast<uint32_t>(data.size())));
    env->SetByteArrayRegion(target, offset, count, data.data());
    return count;
}

jint Write(CQpiStream& stream, std::string_view bytes) {
    return jint(stream.Write(bytes.data(), static_cast<uint32_t>(bytes.size())));
}

/// From the first to the last byte; the position stays.
std::string ReadAll(CQpiStream& stream) {
    struct Position {
        explicit Position(CQpiStream& s) : stream(s), before(s.Tell()) { stream.Seek(0, QPI_SEEK_START); }
        ~Position() { stream.Seek(static_cast<int>(before), QPI_SEEK_START); }
        CQpiStream& stream;
        const uint32_t before;
    } const position(stream);
    std::string data(stream.GetSize(), '\0');
    data.resize(stream.Read(data.data(), static_cast<uint32_t>(data.size())));
    return data;
}

std::string_view NextPage(CQpiStream& stream) {
    return stream.ReadPage()->GetView();
}

size_t LengthOf(JNIEnv* env, jarray array) {
    if (!array) Refuse(QPI_NULL_ARGUMENT);
    return static_cast<size_t>(env->GetArrayLength(array));
}

uint32_t Threshold(jint size) {
    if (size < 0) Refuse(QPI_INVALID_ARGUMENT);
    return static_cast<uint32_t>(size);
}

}  // namespace

NATIVE(void, MStream__1init, jint size, jstring folder, jstring fileName, jboolean keepsFile) {
    InNative(env, [&] {
        auto stream = std::make_unique<CQpiStream>(Threshold(size), JavaTextArgument(env, folder),
                                                   JavaTextArgument(env, fileName), keepsFile == JNI_TRUE);
        stream->SetJavaInstance(self);
        QjpiSetObject(env, self, stream.get());
        OwnForJava(std::move(stream));
    });
}

NATIVE(void, MStream__1fini) {
    OnObject<CQpiStream>(env, self, [&](CQpiStream& stream) {
        const auto ended = EndForJava(stream);
        QjpiSetObject(env, self, nullptr);
        stream.SaveKeptFile();
    });
}

NATIVE(void, MStream_modify, jint size, jstring folder, jstring fileName, jboolean keepsFile) {
    OnObject<CQpiStream>(env, self, [&](CQpiStream& stream) {
        stream.Modify(Threshold(size), JavaTextArgument(env, folder), JavaTextArgument(env, fileName),
                      keepsFile == JNI_TRUE);
    });
}

NATIVE(void, MStream_flush) {
    OnObject<CQpiStream>(env, self, [](CQpiStream& stream) { stream.Flush(); });
}

NATIVE(jint, MStream_getSize) {
    return OnObject<CQpiStream>(env, self, [](CQpiStream& stream) { return jint(stream.GetSize()); });
}

NATIVE(jboolean, MStream_isEnd) {
    return OnObject<CQpiStream>(env, self, [](CQpiStream& stream) -> jboolean { return stream.IsEnd() != 0; });
}

NATIVE(jint, MStream_tell) {
    return OnObject<CQpiStream>(env, self, [](CQpiStream& stream) { return jint(stream.Tell()); });
}

NATIVE(void, MStream_seek, jint offset, jint origin) {
    OnObject<CQpiStream>(env, self, [&](CQpiStream& stream) { stream.Seek(offset, origin); });
}

NATIVE(void, MStream_setSize, jint size) {
    OnObject<CQpiStream>(env, self, [&](CQpiStream& stream) { stream.SetSize(Threshold(size)); });
}

NATIVE(void, MStream_toFile, jstring path, jboolean append) {
    OnObject<CQpiStream>(env, self, [&](CQpiStream& stream) {
        if (!path) Refuse(QPI_NULL_ARGUMENT);
        stream.ToFile(JavaTextArgument(env, path), append == JNI_TRUE);
    });
}

// ------------------------------------------------------------------------------------------------------------- Reading

NATIVE(jbyte, MStream_read__) {
    return OnObject<CQpiStream>(env, self, [](CQpiStream& stream) {
        jbyte byte = 0;
        if (stream.Read(&byte, 1) != 1) Refuse(QPI_END_OF_FILE);
        return byte;
    });
}

NATIVE(jint, MStream_read___3B, jbyteArray buffer) {
    return OnObject<CQpiStream>(
        env, self, [&](CQpiStream& stream) { return ReadInto(env, stream, buffer, 0, jint(LengthOf(env, buffer))); });
}

NATIVE(jint, MStream_read___3BII, jbyteArray buffer, jint offset, jint length) {
    return OnObject<CQpiStream>(env, self, [&](CQpiStream& stream) {
        RequireRange(LengthOf(env, buffer), offset, length);
        return ReadInto(env, stream, buffer, offset, length);
    });
}

NATIVE(jstring, MStream_readString__) {
    return OnObject<CQpiStream>(env, self, [&](CQpiStream& stream) { return GiveText(env, ReadAll(stream)); });
}

NATIVE(jstring, MStream_readString__Ljava_lang_String_2, jstring charset) {
    return OnObject<CQpiStream>(env, self, [&](CQpiStream& stream) {
        JavaFrame java(env);
        const jbyteArray bytes = java.BytesToJava(ReadAll(stream));
        const jclass text = java.Class("java/lang/String");
        return static_cast<jstring>(java.Leave(java.New(text, "([BLjava/lang/String;)V", bytes, charset)));
    });
}

NATIVE(jbyteArray, MStream_readPage) {
    return OnObject<CQpiStream>(env, self, [&](CQpiStream& stream) { return GiveBytes(env, NextPage(stream)); });
}

NATIVE(jstring, MStream_readPageString) {
    return OnObject<CQpiStream>(env, self, [&](CQpiStream& stream) { return GiveText(env, NextPage(stream)); });
}

// ------------------------------------------------------------------------------------------------------------- Writing

NATIVE(jint, MStream_write__B, jbyte value) {
    return OnObject<CQpiStream>(env, self, [&](CQpiStream& stream) { return jint(stream.Write(&value, 1)); });
}

NATIVE(jint, MStream_write___3B, jbyteArray data) {
    return OnObject<CQpiStream>(env, self, [&](CQpiStream& stream) { return Write(stream, FromJavaBytes(env, data)); });
}

NATIVE(jint, MStream_write___3BII, jbyteArray data, jint offset, jint length) {
    return OnObject<CQpiStream>(env, self, [&](CQpiStream& stream) {
        RequireRange(LengthOf(env, data), offset, length);
        std::string part(static_cast<size_t>(length), '\0');
        env->GetByteArrayRegion(data, offset, length, reinterpret_cast<jbyte*>(part.data()));
        return Write(stream, part);
    });
}

NATIVE(jint, MStream_write__Ljava_lang_String_2, jstring text) {
    return OnObject<CQpiStream>(env, self, [&](CQpiStream& stream) { return Write(stream, FromJavaText(env, text)); });
}

NATIVE(jint, MStream_write__Ljava_lang_String_2II, jstring text, jint offset, jint length) {
    return OnObject<CQpiStream>(env, self, [&](CQpiStream& stream) {
        const std::string bytes = FromJavaText(env, text);
        RequireRange(bytes.size(), offset, length);
        return Write(stream, std::string_view(bytes).substr(static_cast<size_t>(offset), static_cast<size_t>(length)));
    });
}
