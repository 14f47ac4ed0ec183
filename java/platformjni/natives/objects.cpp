// Natives of MBase and MObject: kinds and properties.

#include <vector>

#include "com_korvane_skyloom_vrx_vrxpi_MBase.h"
#include "com_korvane_skyloom_vrx_vrxpi_MObject.h"
#include "java/platformjni/natives/native.h"

using namespace weft;
using namespace weft::binding;

namespace {

std::vector<int> ReadInts(JNIEnv* env, jintArray array) {
    std::vector<int> values(array ? static_cast<size_t>(env->GetArrayLength(array)) : 0);
    if (array) env->GetIntArrayRegion(array, 0, jsize(values.size()), values.data());
    return values;
}

}  // namespace

NATIVE(jint, MBase_getType) {
    return OnObject<CQpiBase>(env, self, [](CQpiBase& object) { return object.GetType(); });
}

NATIVE(jint, MObject_getIntegerProperty, jint id, jint index) {
    return OnObject<CQpiObject>(env, self, [&](CQpiObject& object) { return ValueOf(object, id, index).GetInt(); });
}

NATIVE(jobject, MObject_getQpiObjectProperty, jint id, jint index) {
    return OnObject<CQpiObject>(
        env, self, [&](CQpiObject& object) { return PeerOf(env, ValueOf(object, id, index).GetObjectA()); });
}

NATIVE(jstring, MObject_getTextProperty, jint id, jint index) {
    return OnObject<CQpiObject>(
        env, self, [&](CQpiObject& object) { return GiveText(env, ValueOf(object, id, index).GetText().GetView()); });
}

NATIVE(void, MObject_setIntegerProperty, jint id, jint index, jint value) {
    OnObject<CQpiObject>(env, self,
                         [&](CQpiObject& object) { ValueOf(object, id, index).Set(static_cast<int>(value)); });
}

NATIVE(void, MObject_setQpiObjectProperty, jint id, jint index, jobject value) {
    OnObject<CQpiObject>(env, self,
                         [&](CQpiObject& object) { SetObjectProperty(object, id, index, *QjpiGetObject(env, value)); });
}

NATIVE(void, MObject_setTextProperty, jint id, jint index, jstring value) {
    OnObject<CQpiObject>(env, self, [&](CQpiObject& object) {
        ValueOf(object, id, index).Set(static_cast<const char*>(JavaTextArgument(env, value)));
    });
}

NATIVE(void, MObject_setBinaryProperty, jint id, jint index, jbyteArray value) {
    OnObject<CQpiObject>(env, self, [&](CQpiObject& object) {
        const std::string bytes = FromJavaBytes(env, value);
        ValueOf(object, id, index)
            .GetBin()
            .Assign({reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size()});
    });
}

NATIVE(void, MObject_newPropertySet, jint first, jint count, jintArray types) {
    OnObject<CQpiObject>(env, self, [&](CQpiObject& object) {
        const std::vector<int> given = ReadInts(env, types);
        RequireRange(given.size(), 0, count);
        object.NewPropertySet(first, count, given.data());
    });
}

NATIVE(jint, MObject_getPropertyCount, jint id) {
    return OnObject<CQpiObject>(env, self, [&](CQpiObject& object) { return object[id].GetCount(); });
}

NATIVE(jstring, MObject_getPropertiesXML, jintArray ids, jint first, jint count) {
    return OnObject<CQpiObject>(env, self, [&](CQpiObject& object) {
        const std::vector<int> given = ReadInts(env, ids);
        RequireRange(given.size(), first, count);
        CQpiString<char> xml;
        object.GetPropertiesXML(given.data(), first, count, xml);
        return GiveText(env, xml.GetView());
    });
}

NATIVE(void, MObject_setPropertiesXML, jstring xml) {
    OnObject<CQpiObject>(env, self, [&](CQpiObject& object) { object.SetPropertiesXML(JavaTextArgument(env, xml)); });
}

NATIVE(jstring, MObject_getAllPropertiesXML, jboolean recursive) {
    return OnObject<CQpiObject>(env, self, [&](CQpiObject& object) {
        CQpiString<char> xml;
        object.GetAllPropertiesXML(xml, recursive == JNI_TRUE);
        return GiveText(env, xml.GetView());
    });
}
