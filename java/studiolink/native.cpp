#include "java/studiolink/native.h"

#include "host/immortal.h"

namespace weft::studio {

std::mutex& DesignLock() {
    static Immortal<std::mutex> lock;
    return *lock;
}

jobjectArray ToJavaTexts(JNIEnv* env, std::span<const std::u16string> texts) {
    if (texts.empty()) return nullptr;
    JavaFrame java(env);
    const jobjectArray array =
        java.Checked(env->NewObjectArray(jsize(texts.size()), java.Class("java/lang/String"), nullptr));
    for (size_t i = 0; i < texts.size(); ++i) {
        JavaFrame each(env);
        env->SetObjectArrayElement(array, jsize(i), each.ToJava(texts[i]));
    }
    return java.Leave(array);
}

}  // namespace weft::studio
