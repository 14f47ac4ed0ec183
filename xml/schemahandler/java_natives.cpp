// Natives of CoreEngineHandler.

#include <cstdlib>

#include "com_korvane_skyloom_kyx_extDataHandler_jni_CoreEngineHandler.h"
#include "formats/charsets.h"
#include "host/immortal.h"
#include "host/libraries.h"
#include "platform/object_values.h"
#include "xml/schemahandler/java_handler.h"
#include "xml/schemahandler/told_documents.h"

using namespace weft;
using namespace weft::xml;

#define NATIVE(Result, name, ...) \
    Result Java_com_korvane_skyloom_kyx_extDataHandler_jni_CoreEngineHandler_##name(JNIEnv* env, jclass, __VA_ARGS__)

namespace {

/// Only a key: whoever gets it looks for it among those that are open.
EXITPARAM* KeyOf(const std::string& handle) {
    constexpr int kHexadecimal = 16;
    // Text that is no number gives 0, hence null: InitiateFor refuses that, and no document is
    // filed under it.
    return reinterpret_cast<EXITPARAM*>(std::strtoull(handle.c_str(), nullptr, kHexadecimal));
}

struct Binding {
    // Has to stay first: members are made in the order of their declaration, and the two lookups
    // use it.
    Library library{"platformjni"};
    QPIOBJ* (*callingAdapter)() = library.Find<QPIOBJ*()>("qjpiGetCallingAdapter");
    jobject (*peer)(QPIOBJ*) = library.Find<jobject(QPIOBJ*)>("qjpiGetJavaInstance");
};
const Binding& TheBinding() {
    static Immortal<Binding> binding;
    return *binding;
}

/// The adapter must be at work on this thread and know the handle itself: nothing else proves that it is one.
template <class Initiate>
int32_t InitiateFor(JNIEnv* env, jstring handle, jobject handler, Initiate initiate) {
    constexpr int32_t kRefused = -1;
    const Binding& binding = TheBinding();
    QPIOBJ* adapter = binding.callingAdapter ? binding.callingAdapter() : nullptr;
    EXITPARAM* parameters = KeyOf(FromJavaText(env, handle));
    // Both handles are compared as numbers, so 0x1F and 1f are the same one.
    if (!adapter || !parameters || parameters != KeyOf(TextOf(adapter, QPI_ADAPT_EXIT_PARAM))) return kRefused;
    return initiate(parameters, adapter, handler ? handler : binding.peer(adapter));
}

/// Names and texts of Java come as UTF-8.
struct Piece {
    Piece(JNIEnv* env, jstring handle, jstring name, jstring nameSpace)
        : parameters(KeyOf(FromJavaText(env, handle))), name_(env, name), nameSpace_(env, nameSpace) {
        // Set in the body because `about` is declared, and so made, before the two texts it points
        // into. The record is of use only while its Piece lives.
        about = {.dataType = ITEM_TEXT, .codePage = kCharsetUtf8, .typeName = name_, .typeUri = nameSpace_};
    }
    EXITPARAM* const parameters;
    ItemInformationRecord about;

  private:
    const JavaTextArgument name_, nameSpace_;
};

}  // namespace

NATIVE(jint, initiateInputTraversal, jstring handle, jobject handler) {
    return InitiateFor(env, handle, handler, InitiateJavaInputTraversal);
}

NATIVE(jlong, initiateOutputTraversal, jstring handle, jobject handler) {
    return InitiateFor(env, handle, handler, InitiateJavaOutputTraversal);
}

NATIVE(jint, startDocument, jstring handle) {
    return StartDocument(KeyOf(FromJavaText(env, handle)), nullptr);
}

NATIVE(void, endDocument, jstring handle) {
    EndDocument(KeyOf(FromJavaText(env, handle)), nullptr);
}

NATIVE(jint, startElement, jstring handle, jstring name, jstring nameSpace) {
    Piece piece(env, handle, name, nameSpace);
    // Java does not say which of the two it tells. The first try leaves it to the document; if
    // that refuses, the name is told once more as an attribute. The first try may have closed the
    // open tag by then, and in that case the attribute is a late one, handed to the objects at its
    // end.
    piece.about.isAttribute = kElementOrAttribute;
    const int32_t result = StartElement(piece.parameters, &piece.about);
    if (result == 0) return result;
    piece.about.isAttribute = 1;
    return StartElement(piece.parameters, &piece.about);
}

NATIVE(jint, endElement, jstring handle, jstring name, jstring nameSpace) {
    const Piece piece(env, handle, name, nameSpace);
    return EndElement(piece.parameters, &piece.about);
}

NATIVE(jint, docCharacters, jstring handle, jstring text, jint) {
    const Piece piece(env, handle, nullptr, nullptr);
    const std::string bytes = FromJavaText(env, text);
    // The length counts bytes of UTF-8, not characters of Java: a text of two letters ä has length
    // 4.
    return DocCharacters(piece.parameters, &piece.about, bytes.data(), static_cast<int32_t>(bytes.size()));
}
