// Natives of Typesdb that look into schemas and other XML files.

#include <atomic>

#include "com_korvane_skyloom_vrx_typesdb_Typesdb.h"
#include "host/immortal.h"
#include "java/studiolink/native.h"
#include "xml/parse/xml_file.h"

using namespace weft;
using namespace weft::studio;
using xml::XmlFile;

// Reads XML files and answers questions about their attributes and namespaces. Java gets a number
// from InitializeXML, has ParseXml put a file under it, asks for attribute values as often as it
// likes, and ends with TerminateXML. A question holds its own shared_ptr to the file, so a file
// that is replaced or removed on another thread lasts until the answer is done.
// GetPrefixNSPairList stands apart: it reads its file anew and needs no number.
#define NATIVE(name) Java_com_korvane_skyloom_vrx_typesdb_Typesdb_##name

namespace {

/// Null until a file was read.
using Document = std::atomic<std::shared_ptr<const XmlFile>>;

Numbered<Document>& Documents() {
    static Immortal<Numbered<Document>> documents;
    return *documents;
}
// Null both for an unknown number and for one that holds no file, so callers can't tell the two
// apart.
std::shared_ptr<const XmlFile> FileOf(jlong document) {
    const std::shared_ptr<Document> found = Documents().Find(document);
    return found ? found->load() : nullptr;
}

// Appends one new XMLPair to a Java list; what the list's add answers is dropped.
void AddPair(JNIEnv* env, jobject list, std::u16string_view prefix, std::u16string_view name) {
    JavaFrame java(env);
    const jobject pair = java.New(java.Class("com/korvane/skyloom/vrx/typesdb/XMLPair"), "()V");
    java.Set(pair, "wcPrefix", "Ljava/lang/String;", std::u16string(prefix));
    java.Set(pair, "wcNamespace", "Ljava/lang/String;", std::u16string(name));
    java.Call<bool>(list, "add", "(Ljava/lang/Object;)Z", pair);
}

}  // namespace

// None of these needs the lock of the design libraries.

jlong NATIVE(InitializeXML)(JNIEnv*, jclass) {
    return WithoutLock([] { return Documents().Add(std::make_shared<Document>()); });
}

jboolean NATIVE(TerminateXML)(JNIEnv*, jclass, jlong document) {
    return WithoutLock([&]() -> jboolean { return Documents().Remove(document); });
}

jboolean NATIVE(ParseXml)(JNIEnv* env, jclass, jlong document, jstring path) {
    return WithoutLock([&]() -> jboolean {
        const std::shared_ptr<Document> found = Documents().Find(document);
        if (!found) return false;
        const std::shared_ptr<const XmlFile> file = XmlFile::Read(FromJavaText(env, path));
        // Stored even when it's null: a failed read takes away the file that was there before, so
        // later questions fail and don't answer from the old file.
        found->store(file);
        return file != nullptr;
    });
}

/// That of the first element which has the attribute; null when none has it.
jstring NATIVE(GetAttributeValue)(JNIEnv* env, jclass, jlong document, jstring element, jstring attribute) {
    return WithoutLock([&]() -> jstring {
        const std::shared_ptr<const XmlFile> file = FileOf(document);
        if (!file) return nullptr;
        const auto values = file->Values(FromJavaText16(env, element), FromJavaText16(env, attribute));
        return values.empty() ? nullptr : ToJavaText(env, values[0]);
    });
}

jboolean NATIVE(GetAttributeValueList)(JNIEnv* env, jclass, jlong document, jstring element, jstring attribute,
                                       jobject list) {
    return WithoutLock([&]() -> jboolean {
        const std::shared_ptr<const XmlFile> file = FileOf(document);
        if (!file) return false;
        for (const std::u16string_view value :
             file->Values(FromJavaText16(env, element), FromJavaText16(env, attribute)))
            AddPair(env, list, file->PrefixOf(value), value);
        // True also when no value was found, and then the list is as it was. False means that
        // there is no file to ask.
        return true;
    });
}

jboolean NATIVE(GetPrefixNSPairList)(JNIEnv* env, jclass, jstring path, jobject list) {
    return WithoutLock([&]() -> jboolean {
        const std::shared_ptr<const XmlFile> file = XmlFile::Read(FromJavaText(env, path));
        if (!file) return false;
        for (const XmlFile::Namespace& declared : file->Namespaces())
            AddPair(env, list, declared.prefix, declared.name);
        return true;
    });
}
