#include "java/platformjni/adapter_classes.h"

#include "formats/adapters.h"
#include "host/texts.h"
#include "java/platformjni/platformjni.h"

namespace weft::binding {
namespace {

constexpr std::string_view kEjb = "ejb:";

bool IsDiscoveryClass(JNIEnv* env, const std::string& name) {
    const jclass found = qjpiFindClass(env, name.c_str());
    const jclass discovery =
        found ? qjpiFindClass(env, "commonj/connector/metadata/discovery/MetadataDiscovery") : nullptr;
    return discovery && env->IsAssignableFrom(found, discovery);
}

}  // namespace

AdapterClasses::AdapterClasses(JNIEnv* env, std::string given) : alias(std::move(given)) {
    std::string_view package = alias;
    if (alias.size() >= kEjb.size() && EqualFolded(std::string_view(alias).substr(0, kEjb.size()), kEjb)) {
        kind = Kind::Ejb;
        alias.erase(0, kEjb.size());
        package = "com/korvane/skyloom/vrx/mejbapi";
    } else if (alias.size() >= kEjb.size() && IsDiscoveryClass(env, alias)) {
        kind = Kind::Discovery;
        package = "com/korvane/skyloom/vrx/j2ca";
    }
    const std::string folder(package);
    settings = kind == Kind::Ejb ? alias + "/MEjbAdapterSettingsImpl" : folder + "/MAdapterSettingsImpl";
    adapter = folder + "/MAdapterImpl";
    connection = folder + "/MConnectionImpl";
}

AdapterClasses::AdapterClasses(JNIEnv* env, uint16_t id)
    : AdapterClasses(env, std::string(GetAdptString(id, AdapterText::JavaAlias))) {}

}  // namespace weft::binding
