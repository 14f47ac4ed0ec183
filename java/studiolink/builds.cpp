// Natives of BuildMap and MapAnaylzer: maps are compiled and checked.

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

#include "com_korvane_skyloom_vrx_buildmap_BuildMap.h"
#include "com_korvane_skyloom_vrx_buildmap_MapAnaylzer.h"
#include "design/compiler/compiler.h"
#include "design/mapcheck/mapcheck.h"
#include "host/blocks.h"
#include "host/immortal.h"
#include "host/texts.h"
#include "java/studiolink/native.h"
#include "java/studiolink/records.h"

using namespace weft;
using namespace weft::studio;

// -------------------------------------------------------------------------------------------------------- The compiler

#define NATIVE(name) Java_com_korvane_skyloom_vrx_buildmap_BuildMap_##name

namespace {

constexpr const char* kText = "Ljava/lang/String;";

void SetText(JavaFrame& java, jobject object, const char* field, const char16_t* text) {
    if (text) java.Set(object, field, kText, std::u16string(text));
}

std::u16string GetText(JavaFrame& java, jobject object, const char* field) {
    return FromJavaText16(java.Env(), java.Get<jstring>(object, field, kText));
}

}  // namespace

jint NATIVE(CompileMap)(JNIEnv* env, jclass, jstring source, jstring map, jstring output, jint platform,
                        jboolean diagnostics, jobject error) {
    return InNative([&]() -> jint {
        std::array<char16_t, 5000> object = {};
        const uint16_t status = CompileMap(
            FromJavaText16(env, source).c_str(), FromJavaText16(env, map).c_str(), FromJavaText16(env, output).c_str(),
            nullptr, object.data(), static_cast<uint32_t>(platform), static_cast<uint32_t>(object.size()), diagnostics);
        if (!error) return status;
        try {
            JavaFrame java(env);
            java.Set(error, "nError", "I", jint(status));
            SetText(java, error, "stringError", object.data());
        } catch (const JavaError&) {
            // An object without these fields does not want to know.
        }
        return status;
    });
}

jboolean NATIVE(IsAuditValid)(JNIEnv* env, jclass, jlong tree, jshort type, jstring name) {
    return InNative([&]() -> jboolean {
        return IsAuditValid(TypeTreeHandle(tree), static_cast<uint16_t>(type), FromJavaText16(env, name).c_str()) != 0;
    });
}

jstring NATIVE(GetPlatformInfo)(JNIEnv* env, jclass, jint platform) {
    return InNative([&] {
        std::array<char16_t, 10> extension = {};
        GetPlatformInfo(extension.data(), static_cast<uint32_t>(platform));
        return ToJavaText(env, TextView(extension.data()));
    });
}

// -------------------------------------------------------------------------------------------------------- The analyzer

#undef NATIVE
#define NATIVE(name) Java_com_korvane_skyloom_vrx_buildmap_MapAnaylzer_##name

// Nobody has windows here.
constexpr void* kNoWindow = nullptr;

jint NATIVE(MapAnalyze)(JNIEnv* env, jclass, jstring source, jstring map, jboolean suppressWarnings, jint platform,
                        jstring output, jboolean diagnostics) {
    return InNative([&]() -> jint {
        return MapAnalyze(kNoWindow, FromJavaText16(env, source).c_str(), FromJavaText16(env, map).c_str(), true,
                          suppressWarnings, static_cast<uint32_t>(platform), FromJavaText16(env, output).c_str(),
                          diagnostics);
    });
}

namespace {

constexpr RecordField kRequestResult[] = {NUMBER(BuildRequest, wRet)};

BuildRequest ReadRequest(JavaFrame& java, jobject object) {
    BuildRequest request = {.hmsf = static_cast<uint32_t>(java.Get<jlong>(object, "hmsf", "J")),
                            .nPlatform = static_cast<uint32_t>(java.Get<jint>(object, "nPlatform", "I")),
                            .bDebuggerMode = java.Get<bool>(object, "bDebuggerMode", "Z")};
    const auto read = [&](const char* field, auto& text) {
        const std::u16string value = GetText(java, object, field);
        return CopyText(text, std::size(text), value) == value.size();
    };
    const bool fits =
        read("pCompMap", request.pCompMap) && read("pMapFile", request.pMapFile) && read("pMapName", request.pMapName);
    return fits ? request : BuildRequest{};
}

}  // namespace

/// A request that cannot be read, or whose texts are too long, is an empty one, and fails.
jboolean NATIVE(MultiMapAnalyze)(JNIEnv* env, jclass, jlong, jobjectArray objects, jint count, jboolean closeWhenDone,
                                 jboolean suppressWarnings, jobject) {
    return InNative([&]() -> jboolean {
        JavaFrame java(env);
        const jint there = objects ? std::clamp(count, 0, env->GetArrayLength(objects)) : 0;
        std::vector<BuildRequest> requests;
        std::vector<jint> places;
        for (jint i = 0; i < there; ++i) {
            JavaFrame each(env);
            const jobject object = env->GetObjectArrayElement(objects, i);
            if (!object) continue;
            places.push_back(i);
            try {
                requests.push_back(ReadRequest(each, object));
            } catch (const JavaError&) {
                requests.push_back({});
            }
        }
        const bool done = MultiMapAnalyze(kNoWindow, requests.data(), static_cast<int32_t>(requests.size()),
                                          closeWhenDone, suppressWarnings) != 0;
        for (size_t i = 0; i < requests.size(); ++i) {
            JavaFrame each(env);
            RecordTexts::Write(each, env->GetObjectArrayElement(objects, places[i]), &requests[i], kRequestResult);
        }
        return done;
    });
}

jobjectArray NATIVE(GetExecutableMapNames)(JNIEnv* env, jclass, jstring source, jbyte flags) {
    return InNative([&] {
        uint16_t count = 0;
        auto* found = GetExecutableMapNames(FromJavaText16(env, source).c_str(), &count, static_cast<uint8_t>(flags));
        const Block block = Block::Adopt(found);
        std::vector<std::u16string> names;
        for (uint16_t i = 0; found && i < count; ++i) names.emplace_back(TextView(found[i], std::size(found[i])));
        return ToJavaTexts(env, names);
    });
}

// ------------------------------------------------------------------------------------ Lists that Java keeps by numbers

namespace {

template <class List>
Numbered<List>& Lists() {
    static Immortal<Numbered<List>> lists;
    return *lists;
}

std::shared_ptr<FunctionalMaps> Own(FunctionalMaps* maps) {
    return {maps, FreeFunctionalMaps};
}

jobject ElementOf(JavaFrame& java, jobject list, size_t index) {
    return java.Call<jobject>(list, "get", "(I)Ljava/lang/Object;", jint(index));
}
void AddTo(JavaFrame& java, jobject list, jobject element) {
    java.Call<bool>(list, "add", "(Ljava/lang/Object;)Z", element);
}

#define BUILDMAP "com/korvane/skyloom/vrx/buildmap/"

void ShowCard(JavaFrame& java, const FunctionalMapOf<char16_t>& map, size_t card, jobject shown) {
    SetText(java, shown, "lpszStat", map.lpszStat[card]);
    java.Set(shown, "pbyStat", "B", jbyte(map.pbyStat[card]));
}
void ShowMap(JavaFrame& java, const FunctionalMapOf<char16_t>& map, jobject shown) {
    java.Set(shown, "bexists", "Z", map.bexists != 0);
    java.Set(shown, "byMapStat", "B", jbyte(map.byMapStat));
}

jobject NewMap(JNIEnv* env, const FunctionalMapOf<char16_t>& map) {
    JavaFrame java(env);
    const jobject shown = java.New(java.Class(BUILDMAP "FunctionalMap"), "()V");
    SetText(java, shown, "lpszMap", map.lpszMap);
    ShowMap(java, map, shown);
    for (size_t i = 0; i < map.wCards; ++i) {
        JavaFrame each(env);
        const jobject card = each.New(each.Class(BUILDMAP "FunctionalCard"), "()V");
        SetText(each, card, "strCardName", map.cards[i].strCardName);
        SetText(each, card, "strTypeName", map.cards[i].strTypeName);
        SetText(each, card, "strTreeName", map.cards[i].strTreeName);
        ShowCard(each, map, i, card);
        AddTo(each, shown, card);
    }
    return java.Leave(shown);
}

}  // namespace

jlong NATIVE(GetRuleProperties)(JNIEnv* env, jclass, jlong, jstring source, jstring map, jstring card, jstring rule,
                                jobject list) {
    return InNative([&]() -> jlong {
        const std::shared_ptr<RuleProperties> found(
            GetRuleProperties(kNoWindow, FromJavaText16(env, source).c_str(), FromJavaText16(env, map).c_str(),
                              FromJavaText16(env, card).c_str(), FromJavaText16(env, rule).c_str()),
            FreeRuleProperties);
        if (!found) return 0;
        if (list) {
            const Unlocked unlocked;
            for (const auto& entry : std::span(found->entries, found->count)) {
                JavaFrame java(env);
                const jobject shown = java.New(java.Class(BUILDMAP "RuleProperty"), "()V");
                SetText(java, shown, "lpszName", entry.lpszName);
                SetText(java, shown, "lpszTree", entry.lpszTree);
                java.Set(shown, "htype", "I", jint(entry.htype));
                java.Set(shown, "wRPtype", "I", jint(entry.wRPtype));
                AddTo(java, list, shown);
            }
        }
        return Lists<RuleProperties>().Add(found);
    });
}

jboolean NATIVE(FreeRuleProperties)(JNIEnv*, jclass, jlong list) {
    return InNative([&]() -> jboolean { return Lists<RuleProperties>().Remove(list); });
}

jlong NATIVE(GetFunctionalMaps)(JNIEnv* env, jclass, jstring source, jstring map, jobject rules, jobject list,
                                jint count) {
    return InNative([&]() -> jlong {
        std::vector<std::array<std::u16string, 2>> texts;
        if (rules) {
            const Unlocked unlocked;
            JavaFrame java(env);
            const jint there = std::min(count, java.Call<jint>(rules, "size", "()I"));
            for (jint i = 0; i < there; ++i) {
                JavaFrame each(env);
                const jobject rule = ElementOf(each, rules, static_cast<size_t>(i));
                texts.push_back({GetText(each, rule, "lpszLeft"), GetText(each, rule, "lpszRight")});
            }
        }
        std::vector<RuleRequest> requests;
        for (auto& [left, right] : texts) requests.push_back({left.data(), right.data()});
        const std::shared_ptr<FunctionalMaps> found =
            Own(GetFunctionalMaps(FromJavaText16(env, source).c_str(), FromJavaText16(env, map).c_str(),
                                  requests.data(), static_cast<int32_t>(requests.size())));
        if (!found) return 0;
        if (list) {
            const Unlocked unlocked;
            for (const auto& entry : std::span(found->entries, found->count)) {
                JavaFrame java(env);
                AddTo(java, list, NewMap(env, entry));
            }
        }
        return Lists<FunctionalMaps>().Add(found);
    });
}

/// Takes the cards' texts from Java, and tells there what is still to be corrected.
jboolean NATIVE(EvaluateFunctionalMaps)(JNIEnv* env, jclass, jlong number, jobject list) {
    return InNative([&]() -> jboolean {
        const std::shared_ptr<FunctionalMaps> maps = Lists<FunctionalMaps>().Find(number);
        if (!maps || !list) return false;
        const auto forEachCard = [&](const FunctionalMaps& known, auto onMap, auto onCard) {
            const Unlocked unlocked;
            for (size_t i = 0; i < known.count; ++i) {
                JavaFrame java(env);
                const jobject map = ElementOf(java, list, i);
                onMap(java, known.entries[i], map);
                for (size_t card = 0; card < known.entries[i].wCards; ++card) {
                    JavaFrame each(env);
                    onCard(each, known.entries[i], card, ElementOf(each, map, card));
                }
            }
        };
        std::vector<std::array<std::u16string, 3>> texts;
        forEachCard(
            *maps, [](auto&&...) {},
            [&](JavaFrame& java, const auto&, size_t, jobject card) {
                texts.push_back({GetText(java, card, "strCardName"), GetText(java, card, "strTypeName"),
                                 GetText(java, card, "strTreeName")});
            });
        auto next = texts.begin();
        for (auto& map : std::span(maps->entries, maps->count)) {
            for (auto& card : std::span(map.cards, map.wCards)) {
                const auto replace = [](char16_t*& text, const std::u16string& value) {
                    const Block old = Block::Adopt(text);
                    text = static_cast<char16_t*>(
                        Block::CopyOf(value.c_str(), (value.size() + 1) * sizeof value[0]).Release());
                };
                replace(card.strCardName, (*next)[0]);
                replace(card.strTypeName, (*next)[1]);
                replace(card.strTreeName, (*next)[2]);
                ++next;
            }
        }
        const bool done = EvaluateFunctionalMaps(maps.get()) != 0;
        const std::shared_ptr<FunctionalMaps> shown = Own(CopyFunctionalMaps(maps.get()));
        if (shown) forEachCard(*shown, ShowMap, ShowCard);
        return done;
    });
}

jobject NATIVE(CopyFunctionalMaps)(JNIEnv* env, jclass, jlong number) {
    return InNative([&]() -> jobject {
        const std::shared_ptr<FunctionalMaps> maps = Lists<FunctionalMaps>().Find(number);
        if (!maps) return nullptr;
        JavaFrame java(env);
        const jlong copy = Lists<FunctionalMaps>().Add(Own(CopyFunctionalMaps(maps.get())));
        return java.Leave(java.New(java.Class("java/lang/Long"), "(J)V", copy));
    });
}

jboolean NATIVE(FreeFunctionalMaps)(JNIEnv*, jclass, jlong list) {
    return InNative([&]() -> jboolean { return Lists<FunctionalMaps>().Remove(list); });
}
