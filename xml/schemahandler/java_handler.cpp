/*
 * Lets a Java object serve as a data handler by filling a DataHandler record with static
 * callbacks, which find their JavaHandler again through `call->handler`. The constructor looks the
 * Java methods up once and keeps global references to the object and to one information object,
 * which is refilled before each event. For input, Traverse leaves the address of the card's
 * parameters in the adapter and then runs the object's traverseInput. Calls to the object go
 * through Guarded, which remembers the first exception and makes no more calls after it.
 */
#include "xml/schemahandler/java_handler.h"

#include <cstdio>

#include "host/texts.h"
#include "platform/object_values.h"
#include "xml/schemahandler/told_documents.h"

namespace weft::xml {
namespace {

#define ABOUT "Lcom/korvane/skyloom/kyx/extDataHandler/KyxItemInformation;"
constexpr const char* kAbout = "com/korvane/skyloom/kyx/extDataHandler/KyxItemInformation";

/// Null when the class has no such method.
jmethodID FindMethod(JNIEnv* env, jobject object, const char* name, const char* signature) {
    const jmethodID method = env->GetMethodID(env->GetObjectClass(object), name, signature);
    // GetMethodID leaves a NoSuchMethodError pending when it finds nothing, and hardly any JNI
    // call may follow until it is cleared.
    env->ExceptionClear();
    return method;
}

}  // namespace

// In the order of the enum Event, whose values are the indices: StartElement is 4, and so is the
// place of startElement. The two that return nothing, endDocument and endProlog, are served by
// TellEnd.
constexpr std::array<JavaHandler::Method, JavaHandler::kEvents> JavaHandler::kEventMethods{{
    {"startDocument", "(" ABOUT ")I"},
    {"endDocument", "(" ABOUT ")V"},
    {"startProlog", "(" ABOUT ")I"},
    {"endProlog", "(" ABOUT ")V"},
    {"startElement", "(" ABOUT ")I"},
    {"endElement", "(" ABOUT ")I"},
    {"docCharacters", "(" ABOUT "[BII)I"},
}};
constexpr std::array<JavaHandler::Method, JavaHandler::kSetters> JavaHandler::kSetterMethods{{
    {"setIsComplex", "(Z)V"},
    {"setIsAttribute", "(Z)V"},
    {"setDataType", "(B)V"},
    {"setIteration", "(I)V"},
    {"setLevel", "(I)V"},
    {"setCodePage", "(I)V"},
    {"setTypeName", "(Ljava/lang/String;)V"},
    {"setTypeUri", "(Ljava/lang/String;)V"},
    {"setTypePrefix", "(Ljava/lang/String;)V"},
}};

JavaHandler::JavaHandler(QPIOBJ* adapter, jobject handler) : adapter_(adapter) {
    const JavaEntry entry = EnterJava();
    JavaFrame java(entry.env, entry.findClass);
    if (!handler) throw JavaError("There is no data handler");
    const jobject about = java.New(java.Class(kAbout), "()V");
    for (size_t i = 0; i < setters_.size(); ++i)
        setters_[i] = java.Method(about, kSetterMethods[i].name, kSetterMethods[i].signature);
    for (size_t i = 0; i < events_.size(); ++i)
        events_[i] = FindMethod(entry.env, handler, kEventMethods[i].name, kEventMethods[i].signature);
    traverse_ = FindMethod(entry.env, handler, "traverseInput", "()V");
    // The references at hand are local and end with the native call that made them; events can
    // come later, so global ones are needed.
    handler_ = entry.env->NewGlobalRef(handler);
    about_ = entry.env->NewGlobalRef(about);

    record_.handler = this;
    // Null here makes ToldDocuments::Read answer false without running anything.
    record_.traverseInput = traverse_ ? Traverse : nullptr;
    record_.startDocument = Tell<StartDocument>;
    record_.endDocument = TellEnd<EndDocument>;
    record_.startProlog = Tell<StartProlog>;
    record_.endProlog = TellEnd<EndProlog>;
    record_.startElement = Tell<StartElement>;
    record_.endElement = Tell<EndElement>;
    record_.docCharacters = TellText;
}

JavaHandler::~JavaHandler() {
    const JavaEntry entry = EnterJava();
    if (!entry) return;
    entry.env->DeleteGlobalRef(handler_);
    entry.env->DeleteGlobalRef(about_);
}

template <class Body>
int32_t JavaHandler::Guarded(Body body) {
    if (failure_ < 0) return -1;
    try {
        const JavaEntry entry = EnterJava();
        JavaFrame java(entry.env, entry.findClass);
        return body(java);
    } catch (const JavaError& error) {
        // A code of 0 or more would not count as a failure in the test at the top, so kFailed
        // takes its place.
        failure_ = error.Code() < 0 ? error.Code() : JavaError::kFailed;
        failureText_ = error.what();
    } catch (const std::exception& error) {
        failure_ = QPI_EXCEPTION;
        failureText_ = error.what();
    }
    return -1;
}

// One Java object serves for all events, so a handler that wants to keep what it was told has to
// copy it.
void JavaHandler::Fill(JavaFrame& java, const ItemInformationRecord& about) {
    const auto set = [&](Setter setter, auto value) { java.Call(about_, setters_[setter], value); };
    set(Complex, about.isComplex != 0);
    set(Attribute, about.isAttribute != 0);
    set(DataType, jbyte(about.dataType));
    set(Iteration, jint(about.iteration));
    set(Level, jint(about.level));
    set(CodePage, jint(about.codePage));
    set(TypeName, about.typeName);
    set(TypeUri, about.typeUri);
    set(TypePrefix, std::string(TextView(about.typePrefix, sizeof about.typePrefix)));
}

template <JavaHandler::Event event>
int32_t JavaHandler::Tell(DataHandler* call, ItemInformationRecord* about) {
    JavaHandler& self = *static_cast<JavaHandler*>(call->handler);
    // An event the object has no method for is answered with 0, without entering Java.
    if (!self.events_[event]) return 0;
    return self.Guarded([&](JavaFrame& java) {
        self.Fill(java, *about);
        return java.Call<jint>(self.handler_, self.events_[event], self.about_);
    });
}

template <JavaHandler::Event event>
void JavaHandler::TellEnd(DataHandler* call, ItemInformationRecord* about) {
    JavaHandler& self = *static_cast<JavaHandler*>(call->handler);
    if (!self.events_[event]) return;
    self.Guarded([&](JavaFrame& java) {
        self.Fill(java, *about);
        java.Call(self.handler_, self.events_[event], self.about_);
        return 0;
    });
}

int32_t JavaHandler::TellText(DataHandler* call, ItemInformationRecord* about, const void* bytes, int32_t length,
                              int32_t flag) {
    JavaHandler& self = *static_cast<JavaHandler*>(call->handler);
    if (!self.events_[DocCharacters]) return 0;
    return self.Guarded([&](JavaFrame& java) {
        self.Fill(java, *about);
        const jbyteArray text = java.BytesToJava({static_cast<const char*>(bytes), static_cast<size_t>(length)});
        return java.Call<jint>(self.handler_, self.events_[DocCharacters], self.about_, text, jint(length), jint(flag));
    });
}

/// The handler finds in its adapter what the functions want to know that tell a document.
void JavaHandler::Traverse(InputTraversal* call) {
    JavaHandler& self = *static_cast<JavaHandler*>(call->handler);
    char address[32];
    // Java holds the address as text and gives it back with each piece it tells; KeyOf reads it in
    // base 16, with or without a leading 0x.
    std::snprintf(address, sizeof address, "%p", static_cast<void*>(call->parameters));
    SetText(self.adapter_, QPI_ADAPT_EXIT_PARAM, address);
    self.Guarded([&](JavaFrame& java) {
        java.Call(self.handler_, self.traverse_);
        return 0;
    });
    ToldDocument* document = TheDocuments().Of(call->parameters);
    // Guarded has kept the exception to itself, so it becomes a failure of the document here, with
    // the text of the error. Read files the document before it calls traverseInput, so Of can find
    // it.
    if (self.failure_ < 0 && document) document->Fail({kUnexpected, self.failureText_});
}

}  // namespace weft::xml
