// Natives of Dbkit: adapters, databases and queries that a card can be given.

#include <memory>
#include <vector>

#include "com_korvane_skyloom_vrx_dbkit_Dbkit.h"
#include "formats/adapters.h"
#include "host/texts.h"
#include "java/studiolink/native.h"
#include "querycatalog/querycatalog.h"

using namespace weft;
using namespace weft::studio;

// Answers Java's questions about adapters and about the databases and queries of a query file.
// Adapter numbers arrive as a jint and are cut to 16 bits where the functions here pass them on
// themselves. Both kinds of list come from the same call, BuildDBQueryList, whose output pointers
// choose between databases and queries. The entries are copied to UTF-16 before their list is
// freed, and a failed status gives Java an empty array.
#define NATIVE(name) Java_com_korvane_skyloom_vrx_dbkit_Dbkit_##name

// ------------------------------------------------------------------------------------------------------------ Adapters

FORWARD_TO(AdptTestCondition, weft::AdptTestConditionByNumber)
FORWARD_TO(AdptGetFlags, weft::AdptGetFlagsByNumber)

jstring NATIVE(GetAdptString)(JNIEnv* env, jclass, jint adapter) {
    return WithoutLock(
        [&] { return ToJavaText(env, GetAdptString(static_cast<uint16_t>(adapter), AdapterText::LongName)); });
}

jint NATIVE(GetAdptFromString)(JNIEnv* env, jclass, jstring name, jint) {
    return WithoutLock([&]() -> jint { return GetAdptFromString(FromJavaText(env, name)); });
}

jint NATIVE(GetAdptType)(JNIEnv*, jclass, jint adapter) {
    // The cut drops the high bits, so 65537 is looked up, and returned, as 1.
    return PlaceOfData(static_cast<uint16_t>(adapter)) == DataPlace::Unknown ? kAdapterUnknown
                                                                             : static_cast<uint16_t>(adapter);
}

jint NATIVE(AdptIsTrigger)(JNIEnv*, jclass, jint adapter) {
    return AdptTestCondition(static_cast<uint16_t>(adapter), AdapterAbility::StartsRuns);
}

jintArray NATIVE(GetAdptValues)(JNIEnv* env, jclass) {
    return WithoutLock([&] {
        const std::vector<uint16_t> adapters = GetAdptValues();
        // SetIntArrayRegion reads jint elements lying side by side, so the 16-bit numbers are
        // widened into a vector first.
        const std::vector<jint> values(adapters.begin(), adapters.end());
        const jintArray array = env->NewIntArray(jsize(values.size()));
        // A null array means that NewIntArray failed and left an exception pending in Java; the
        // null is returned as it is.
        if (array) env->SetIntArrayRegion(array, 0, jsize(values.size()), values.data());
        return array;
    });
}

jstring NATIVE(GetAdptMaskedCmd)(JNIEnv*, jclass, jstring, jint, jint, jint) {
    return nullptr;
}
jboolean NATIVE(GetAdptRange)(JNIEnv*, jclass, jint, jint) {
    return true;
}
jboolean NATIVE(FreeAdptValues)(JNIEnv*, jclass, jintArray) {
    return true;
}

// ------------------------------------------------------------------------------------------------ Database query files

namespace {

jobjectArray DatabasesOf(JNIEnv* env, jstring path) {
    return WithoutLock([&]() -> jobjectArray {
        DatabaseEntry* first = nullptr;
        const int status =
            BuildDBQueryList(JavaTextArgument(env, path), nullptr, &first, nullptr, nullptr, nullptr, nullptr, 0);
        // Takes the list before the status is looked at, so it is freed after a failure and after
        // an exception as well.
        const std::unique_ptr<DatabaseEntry, void (*)(DatabaseEntry*)> list(first, FreeDBList);
        std::vector<std::u16string> names;
        for (const DatabaseEntry* entry = first; entry && !status; entry = entry->lpNext)
            if (*entry->lpszName) names.push_back(ToUtf16(entry->lpszName));
        return ToJavaTexts(env, names);
    });
}

}  // namespace

jobjectArray NATIVE(BuildDatabaseList)(JNIEnv* env, jclass, jstring path) {
    return DatabasesOf(env, path);
}
jobjectArray NATIVE(BuildTableList)(JNIEnv* env, jclass, jstring path) {
    return DatabasesOf(env, path);
}

jobjectArray NATIVE(BuildDBQueryList)(JNIEnv* env, jclass, jstring path, jstring database) {
    return WithoutLock([&]() -> jobjectArray {
        QueryEntry* first = nullptr;
        const int status =
            BuildDBQueryList(JavaTextArgument(env, path), &first, nullptr, nullptr, nullptr, nullptr, nullptr, 0);
        const std::unique_ptr<QueryEntry, void (*)(QueryEntry*)> list(first, FreeDBQueryList);
        const std::string wanted = FromJavaText(env, database);
        std::vector<std::u16string> names;
        // The database must match as exact text: "Orders" does not find "orders". The call lists
        // the queries of all databases, and they are sifted here.
        for (const QueryEntry* entry = first; entry && !status; entry = entry->lpNext)
            if (*entry->lpszName && entry->lpszDatabase == wanted) names.push_back(ToUtf16(entry->lpszName));
        return ToJavaTexts(env, names);
    });
}
