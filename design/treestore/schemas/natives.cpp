// What the schema registry calls while it builds a tree: the native methods of its class TypesDB.

#include <com_korvane_skyloom_kyx_typeTree_jni_TypesDB.h>

#include <memory>

#include "design/treestore/entries/open_trees.h"
#include "design/treestore/schemas/java_records.h"
#include "design/treestore/schemas/schema_files.h"
#include "design/treestore/schemas/schema_types.h"

using namespace weft;
using namespace weft::treestore;

// Java finds a native method by its exported name, made of package, class and method with
// underscores for the dots. Moving or renaming the class or a method in Java needs the same change
// here.
#define NATIVE(name) JNIEXPORT jint JNICALL Java_com_korvane_skyloom_kyx_typeTree_jni_TypesDB_##name

namespace {

/// Java's ints are words here; whatever does not fit is refused.
template <class Number>
Number Narrow(jint value) {
    const auto narrow = static_cast<Number>(value);
    // Casting and comparing finds both kinds of misfit: 70000 becomes 4464 as uint16_t, and -1
    // becomes 65535; neither equals the value given. Serve turns the exception into a 0 for Java.
    if (narrow != value) throw JavaError("A number is too large");
    return narrow;
}

/// 0 for what Java gave wrongly. Nothing is thrown into Java.
template <class Work>
jint Serve(JNIEnv* env, Work&& work) {
    // The frame is made inside the try, so a failure there also ends as 0. A C++ exception must
    // not unwind through the Java caller.
    try {
        JavaFrame java(env);
        return work(java);
    } catch (const std::exception&) {
        return 0;
    }
}

/// Makes a record of the Java object and hands it to the store's setter.
template <class Record>
jint Set(JNIEnv* env, jint tree, jint type, jobject object, int (*set)(TypeTreeHandle, uint16_t, const Record*)) {
    return Serve(env, [&](JavaFrame& java) -> jint {
        // Handles and types count from 1; a 0 names nothing.
        if (tree == 0 || type == 0 || !object) return 0;
        const auto record = std::make_unique<Record>();
        // This owns the texts that the record points to, so it has to stay alive until the setter
        // returns.
        FieldsOwned fields(java, object);
        Describe(*record, fields);
        return set(static_cast<TypeTreeHandle>(tree), Narrow<uint16_t>(type), record.get());
    });
}

}  // namespace

extern "C" {

NATIVE(createTypeDBEx)(JNIEnv* env, jobject, jstring schema, jint subtypes, jint firstSubtype) {
    return Serve(env, [&](JavaFrame&) -> jint {
        const std::string path = CachePath(FromJavaText(env, schema));
        // Without a path no tree is made, and Java gets 0 in place of a handle.
        if (path.empty()) return 0;
        std::shared_ptr<Tree> tree = MakeSchemaTree({Narrow<uint16_t>(subtypes), Narrow<uint16_t>(firstSubtype)});
        tree->fileName = path;
        // The handle table takes over the tree. The handle is also kept in treeInTheMaking,
        // besides going to Java, which passes it to the calls that add types and components.
        treeInTheMaking = AddHandle(std::move(tree), kTreeReadWrite);
        return static_cast<jint>(treeInTheMaking);
    });
}

NATIVE(addTypeEx)
(JNIEnv* env, jobject, jint handle, jint parent, jstring name, jint typeClass, jint next, jint subtypes,
 jint firstSubtype, jint attribute) {
    return Serve(env, [&](JavaFrame&) -> jint {
        const std::string text = FromJavaText(env, name);
        SchemaType type;
        type.name = text;
        type.typeClass = Narrow<uint8_t>(typeClass);
        // Java counts parents from 1, the tree from 0: 1 becomes 0, and 0, no parent, wraps to
        // 65535.
        type.parent = static_cast<uint16_t>(Narrow<uint16_t>(parent) - 1);
        type.next = Narrow<uint16_t>(next);
        type.subtypes = {Narrow<uint16_t>(subtypes), Narrow<uint16_t>(firstSubtype)};
        // Cast and not narrowed: a larger value is not refused but loses its high bits, so 300
        // becomes 44.
        type.attribute = static_cast<uint8_t>(attribute);
        return WithTree(static_cast<TypeTreeHandle>(handle), Access::Write,
                        [&](Tree& tree) { return AddSchemaType(tree, type); });
    });
}

NATIVE(addComponentEx)(JNIEnv* env, jobject, jint handle, jint group, jobject object, jbyte resolve) {
    return Serve(env, [&](JavaFrame& java) -> jint {
        if (handle == 0 || group == 0 || !object) return 0;
        StructComponentEx component{};
        FieldsOwned fields(java, object);
        Describe(component, fields);
        const auto tree = static_cast<TypeTreeHandle>(handle);
        // A component that the group already has is not added twice; the call then reports
        // success. Component types count from 1 and HasComponentOf from 0, so the test for 0 must
        // come first. Narrow also refuses a group that is too large before the plain cast below
        // could cut it.
        const bool isThere = WithType(tree, Access::Read, Narrow<uint16_t>(group), [&](Tree& found, uint16_t index) {
            return component.hType != 0 && HasComponentOf(found, index, component.hType - 1);
        });
        return isThere ? 1 : AddComponentEx(tree, static_cast<uint16_t>(group), &component, resolve);
    });
}

NATIVE(setTypeXmlNames)(JNIEnv* env, jobject, jint tree, jint type, jbyteArray names, jint length, jint) {
    return Serve(env, [&](JavaFrame&) -> jint {
        const std::string bytes = FromJavaBytes(env, names);
        if (length <= 0 || bytes.empty()) return 0;
        // The told length may cut the array but not reach past its end. More than 65535 bytes are
        // refused by Narrow.
        const size_t size = std::min(bytes.size(), static_cast<size_t>(length));
        return __SetTypeXmlString(static_cast<TypeTreeHandle>(tree), Narrow<uint16_t>(type), kStringXmlFirst,
                                  bytes.data(), Narrow<uint16_t>(static_cast<jint>(size)));
    });
}

NATIVE(setTypeStringEx)(JNIEnv* env, jobject, jint tree, jint type, jint kind, jstring text, jint length, jint) {
    return Serve(env, [&](JavaFrame&) -> jint {
        std::u16string given = FromJavaText16(env, text);
        // A negative length gives an empty text, which is still set. The setter gets no length, so
        // the text ends at its first zero.
        given.resize(std::min(given.size(), static_cast<size_t>(std::max(length, 0))));
        return SetTypeStringEx(static_cast<TypeTreeHandle>(tree), Narrow<uint16_t>(type), Narrow<uint16_t>(kind),
                               given.c_str());
    });
}

NATIVE(setTypeInfo)(JNIEnv* env, jobject, jint tree, jint type, jobject info) {
    return Set<StructTypeInfo>(env, tree, type, info, SetTypeInfo);
}
NATIVE(setTextAttributesEx)(JNIEnv* env, jobject, jint tree, jint type, jobject attributes) {
    return Set<StructTextAttributesEx>(env, tree, type, attributes, SetTextAttributesEx);
}
NATIVE(setNumberAttributesEx)(JNIEnv* env, jobject, jint tree, jint type, jobject attributes) {
    return Set<StructNumberAttributesEx>(env, tree, type, attributes, SetNumberAttributesEx);
}
NATIVE(setDateTimeAttributesEx)(JNIEnv* env, jobject, jint tree, jint type, jobject attributes) {
    return Set<StructDateTimeAttributesEx>(env, tree, type, attributes, SetDateTimeAttributesEx);
}

}  // extern "C"
