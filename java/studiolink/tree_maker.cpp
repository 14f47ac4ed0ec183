// Natives of TTmaker: type trees are made of scripts.

#include <array>

#include "com_korvane_skyloom_vrx_ttmaker_TTmaker.h"
#include "design/treesmith/treesmith.h"
#include "formats/quoted_path.h"
#include "host/libraries.h"
#include "java/studiolink/native.h"

using namespace weft;
using namespace weft::studio;

// Imports type tree scripts and writes the outcome into a Java object. ImportMts uses the import
// that is linked in, ImportOMts one of the same signature from a library that is loaded for the
// call; both go through Import.
#define NATIVE(name) Java_com_korvane_skyloom_vrx_ttmaker_TTmaker_##name

namespace {

void Import(JNIEnv* env, decltype(&ImportMts) import, jstring script, jobject result) {
    uint16_t errors = 0, warnings = 0;
    // The import isn't told this size, so 4,096 bytes, closing zero included, are all that it may
    // write.
    std::array<char, 4096> tree = {};
    import(QuotedPath(FromJavaText(env, script)).c_str(), &errors, &warnings, tree.data());
    JavaFrame java(env);
    java.Set(result, "nErrors", "I", jint(errors));
    java.Set(result, "nWarnings", "I", jint(warnings));
    java.Set(result, "filename", "Ljava/lang/String;", std::string(tree.data()));
}

}  // namespace

void NATIVE(ImportMts)(JNIEnv* env, jclass, jstring script, jobject result) {
    InNative([&] { Import(env, ImportMts, script, result); });
}

void NATIVE(ImportOMts)(JNIEnv* env, jclass, jstring script, jobject result) {
    InNative([&] {
        // Has to outlive the import, whose code lies in it. Without the library or the entry the
        // result object isn't touched.
        const Library library("treeimport");
        if (auto* import = library.Find<std::remove_pointer_t<decltype(&ImportMts)>>("ImportMts"))
            Import(env, import, script, result);
    });
}

/// Not one that waits for the import.
void NATIVE(CancelImportMts)(JNIEnv*, jclass) {
    CancelImportMts();
}
