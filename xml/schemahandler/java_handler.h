// Data handlers that are objects of Java (see CoreEngineHandler.java). Nothing of Java is loaded before there is one.
#pragma once

#include <array>
#include <string>

#include "formats/calls/data_handler.h"
#include "java/calls/java_machine.h"
#include "platform/objects.h"

namespace weft::xml {

class JavaHandler {
  public:
    /// The adapter is that of the card, and outlives this. Throws a JavaError.
    JavaHandler(QPIOBJ* adapter, jobject handler);
    ~JavaHandler();
    JavaHandler(const JavaHandler&) = delete;

    const DataHandler& Record() const { return record_; }
    /// 0, or the code of what the object threw; from then on it was told nothing.
    int32_t Failure() const { return failure_; }

  private:
    enum Event { StartDocument, EndDocument, StartProlog, EndProlog, StartElement, EndElement, DocCharacters, kEvents };
    enum Setter { Complex, Attribute, DataType, Iteration, Level, CodePage, TypeName, TypeUri, TypePrefix, kSetters };
    struct Method {
        const char *name, *signature;
    };
    static const std::array<Method, kEvents> kEventMethods;
    static const std::array<Method, kSetters> kSetterMethods;

    template <Event event>
    static int32_t Tell(DataHandler* call, ItemInformationRecord* about);
    template <Event event>
    static void TellEnd(DataHandler* call, ItemInformationRecord* about);
    static int32_t TellText(DataHandler* call, ItemInformationRecord* about, const void* bytes, int32_t length,
                            int32_t flag);
    static void Traverse(InputTraversal* call);

    /// Calls Java unless it has failed before.
    template <class Body>
    int32_t Guarded(Body body);
    void Fill(JavaFrame& java, const ItemInformationRecord& about);

    QPIOBJ* const adapter_;
    jobject handler_ = nullptr, about_ = nullptr;  ///< global references
    jmethodID traverse_ = nullptr;
    std::array<jmethodID, kEvents> events_{};
    std::array<jmethodID, kSetters> setters_{};
    DataHandler record_{};
    int32_t failure_ = 0;
    std::string failureText_;
};

}  // namespace weft::xml
