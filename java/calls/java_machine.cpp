#include "java/calls/java_machine.h"

#include <mutex>

#include "host/immortal.h"
#include "host/libraries.h"

namespace weft {
namespace {

using CreateMachine = int(const char* classPath, JavaVM** machine);

struct BindingLibrary {
    std::mutex lock;
    Library library;
    CreateMachine* create = nullptr;
    JavaClassFinder* findClass = nullptr;
};

}  // namespace

JavaEntry EnterJava(const char* classPath) {
    static Immortal<BindingLibrary> binding;
    {
        const std::lock_guard guard(binding->lock);
        if (!binding->library) {
            binding->library = Library("platformjni");
            binding->create = binding->library.Find<CreateMachine>("importerCreateJavaVM");
            binding->findClass = binding->library.Find<JavaClassFinder>("qjpiFindClass");
        }
    }
    JavaVM* machine = nullptr;
    void* env = nullptr;
    if (!binding->create || !binding->findClass || !binding->create(classPath, &machine)) return {};
    if (machine->GetEnv(&env, JNI_VERSION_1_2) != JNI_OK) return {};
    return {static_cast<JNIEnv*>(env), binding->findClass};
}

}  // namespace weft
