/* Reading and writing the properties of maps, cards, adapters and connections by their ids (property_ids.h).
 *
 *     qpiPropertySetText(adapter, QPI_ADAPT_COMMAND_LINE, 0, "-cmd run", 0);
 *     qpiPropertyGetInteger(map, QPI_MAP_INSTANCE, 0, &instance);
 *
 * An indexed property holds many values; asking for one that is not there makes it (except qpiPropertyGetPtr). Single
 * properties ignore the index. Texts and bytes that are handed out stay the object's own, valid until the property is
 * written again.
 */
#pragma once

#include "host/export.h"
#include "platform/property_ids.h"

#ifdef __cplusplus
class CQpiBase;
class CQpiObject;
typedef CQpiBase QPIOBJ;
extern "C" {
#else
typedef struct QPIOBJ QPIOBJ;
#endif

WEFT_EXPORT int qpiPropertySetInteger(QPIOBJ* object, int id, int index, int value);
/* The first `length` bytes of the text; length 0: all of it. */
WEFT_EXPORT int qpiPropertySetText(QPIOBJ* object, int id, int index, const char* text, int length);
WEFT_EXPORT int qpiPropertySetBinary(QPIOBJ* object, int id, int index, const void* data, int length);
WEFT_EXPORT int qpiPropertySetObject(QPIOBJ* object, int id, int index, QPIOBJ* value);
WEFT_EXPORT int qpiPropertySetPtr(QPIOBJ* object, int id, int index, void* value);

WEFT_EXPORT int qpiPropertyGetInteger(QPIOBJ* object, int id, int index, int* value);
/* `length` may be null, also below. */
WEFT_EXPORT int qpiPropertyGetText(QPIOBJ* object, int id, int index, const char** text, int* length);
WEFT_EXPORT int qpiPropertyGetBinary(QPIOBJ* object, int id, int index, void** data, int* length);
WEFT_EXPORT int qpiPropertyGetObject(QPIOBJ* object, int id, int index, QPIOBJ** value);
WEFT_EXPORT int qpiPropertyGetPtr(QPIOBJ* object, int id, int index, void** value);
/* How many values an indexed property holds; 0 for a single one. */
WEFT_EXPORT int qpiPropertyGetCount(QPIOBJ* object, int id, int* count);

/* The property's value is in the caller's memory from now on. A text that does not fit gives QPI_NOT_RESIZABLE. */
WEFT_EXPORT int qpiPropertyAttachExternalInteger(QPIOBJ* object, int id, int* variable);
WEFT_EXPORT int qpiPropertyAttachExternalText(QPIOBJ* object, int id, char* buffer, int size);

/* Properties as XML. When the buffer of *size bytes is too small, *size becomes the size needed and the answer is
 * QPI_INVALID_ARGUMENT, which is not recorded as the last error. */
WEFT_EXPORT int qpiPropertyGetPropertiesXML(QPIOBJ* object, const int* ids, int first, int count, char* buffer,
                                            unsigned* size);
WEFT_EXPORT int qpiPropertyGetAllPropertiesXML(QPIOBJ* object, char* buffer, unsigned* size, int recursive);
WEFT_EXPORT int qpiPropertySetPropertiesXML(QPIOBJ* object, const char* xml);

#ifdef __cplusplus
}

#include <cstdint>
#include <map>
#include <variant>

#include "platform/strings.h"

/// One value, of a kind that never changes; any other kind throws QPI_TYPE_MISMATCH.
///
/// An integer may live in a variable of the caller's, a text in a buffer. The value of a mapped integer or text is
/// asked from the owner's mappers.
class WEFT_EXPORT CQpiVariant {
  public:
    using Text = CQpiString<char>;

    CQpiVariant() = default;
    /// Copies hold the present value on their own.
    CQpiVariant(const CQpiVariant& other);
    CQpiVariant& operator=(const CQpiVariant& other);

    void Init(CQpiObject* owner, int type, int id);
    int GetType() const { return static_cast<int>(value_.index()); }
    int IsMapped() const { return isMapped_; }

    void AttachExternalText(char* buffer, unsigned size);
    /// The width code is the place of the type in: char, short, int, long, and the same unsigned, from 1.
    void AttachExternalInteger(void* address, int width);

    void Set(int value) { Store(value, kSet); }
    void Set(const char* value) { Store(value, kSet); }
    void Set(const Text& value) { Store(value, kSet); }
    void Set(const CQpiArray& value) { Store(value, kSet); }
    void Set(const CQpiBase* value) { Store(value, kSet); }
    void Set(const void* value) { Store(value, kSet); }

    int GetInt() const { return Integer(kGet); }
    const Text& GetText() const { return TextOf(kGet); }
    const CQpiArray& GetBin() const { return Of<CQpiArray>(kGet); }
    CQpiArray& GetBin() { return Of<CQpiArray>(kGet); }
    CQpiBase* GetObjectA() const { return Of<CQpiBase*>(kGet); }
    const void* GetPtr() const { return Of<const void*>(kGet); }

    // clang-format off
    CQpiVariant& operator=(int value) { return Store(value, "CQpiVariant::operator=(int)"); }
    CQpiVariant& operator=(const char* value) { return Store(value, "CQpiVariant::operator=(const char *)"); }
    CQpiVariant& operator=(const Text& value) { return Store(value, "CQpiVariant::operator=(CQpiStr&)"); }
    CQpiVariant& operator=(const CQpiArray& value) { return Store(value, "CQpiVariant::operator=(CQpiMem&)"); }
    CQpiVariant& operator=(const CQpiBase* value) { return Store(value, "CQpiVariant::operator=(const CQpiBase *)"); }
    CQpiVariant& operator=(const void* value) { return Store(value, "CQpiVariant::operator=(const void *)"); }
    operator int() const { return Integer("CQpiVariant::operator int"); }
    operator const Text&() const { return TextOf("CQpiVariant::operator const CQpiStr&"); }
    operator const CQpiArray&() const { return Of<CQpiArray>("CQpiVariant::operator const CQpiMem&"); }
    operator CQpiBase*() const { return Of<CQpiBase*>("CQpiVariant::operator const CQpiBase *"); }
    operator const void*() const { return Of<const void*>("CQpiVariant::operator const void *"); }
    // clang-format on

  private:
    static constexpr const char* kSet = "CQpiVariant::Set";
    static constexpr const char* kGet = "CQpiVariant::Get";

    struct Number {
        int width = 0;  ///< 0: the value is here, else the type of the caller's variable
        int value = 0;
        void* variable = nullptr;
    };

    template <class T>
    T& Of(const char* function) const;
    int Integer(const char* function) const;
    const Text& TextOf(const char* function) const;
    CQpiVariant& Store(int value, const char* function);
    CQpiVariant& Store(const char* value, const char* function);
    CQpiVariant& Store(const Text& value, const char* function);
    CQpiVariant& Store(const CQpiArray& value, const char* function);
    CQpiVariant& Store(const CQpiBase* value, const char* function);
    CQpiVariant& Store(const void* value, const char* function);

    /// In the order of the kinds, so that its index is the kind. Mappers fill the text while it is read.
    mutable std::variant<std::monostate, Number, Text, CQpiArray, CQpiBase*, const void*> value_;
    CQpiObject* owner_ = nullptr;
    int16_t id_ = 0;
    bool isMapped_ = false;
};

/// A property: one value, or values by any signed number (indexed). The wrong way of access throws QPI_TYPE_MISMATCH.
class WEFT_EXPORT CQpiProperty {
  public:
    CQpiProperty() = default;
    CQpiProperty(const CQpiVariant& value);
    CQpiProperty(const CQpiProperty& other) = default;
    CQpiProperty& operator=(const CQpiProperty&) = delete;
    CQpiProperty& operator=(const CQpiVariant&) = delete;

    void Init(CQpiObject* owner, int type, int id);
    /// The kind; of an indexed property all flags too.
    int GetType() const { return IsIndexed() ? type_ : value_.GetType(); }
    int IsIndexed() const { return (type_ & QPI_INDEXED) != 0; }
    int GetCount() const { return static_cast<int>(elements_.size()); }

    CQpiVariant& Get();
    const CQpiVariant& Get() const { return const_cast<CQpiProperty*>(this)->Get(); }
    /// Makes the element when it is absent; the read-only forms throw QPI_INVALID_INDEX.
    CQpiVariant& GetIndex(int index) { return Element(index, "CQpiProperty::Get"); }
    const CQpiVariant& GetIndex(int index) const { return Element(index, "CQpiProperty::Get"); }
    CQpiVariant& operator[](int index) { return Element(index, "CQpiProperty::operator[]"); }
    const CQpiVariant& operator[](int index) const { return Element(index, "CQpiProperty::operator[]"); }

    template <class Value>
    void Set(const Value& value) {
        Get() = value;
    }
    template <class Value>
    CQpiProperty& operator=(const Value& value) {
        Get() = value;
        return *this;
    }
    int GetInt() const { return Get().GetInt(); }
    const CQpiString<char>& GetText() const { return Get().GetText(); }
    const CQpiArray& GetBin() const { return Get().GetBin(); }
    CQpiBase* GetObjectA() const { return Get().GetObjectA(); }
    const void* GetPtr() const { return Get().GetPtr(); }
    operator int() const { return Get(); }
    operator const CQpiString<char>&() const { return Get(); }
    operator const CQpiArray&() const { return Get(); }
    operator CQpiBase*() const { return Get(); }
    operator const void*() const { return Get(); }

    void AttachExternalText(char* buffer, unsigned size);
    void AttachExternalInteger(int8_t& variable) { Attach(&variable, 1); }
    void AttachExternalInteger(char& variable) { Attach(&variable, 1); }
    void AttachExternalInteger(int16_t& variable) { Attach(&variable, 2); }
    void AttachExternalInteger(int32_t& variable) { Attach(&variable, 3); }
    void AttachExternalInteger(uint8_t& variable) { Attach(&variable, 5); }
    void AttachExternalInteger(uint16_t& variable) { Attach(&variable, 6); }
    void AttachExternalInteger(uint32_t& variable) { Attach(&variable, 7); }

  private:
    CQpiVariant& Element(int index, const char* function);
    const CQpiVariant& Element(int index, const char* function) const;
    void Attach(void* variable, int width);

    int type_ = 0;
    int id_ = 0;
    CQpiObject* owner_ = nullptr;
    CQpiVariant value_;
    std::map<int, CQpiVariant> elements_;
};

#endif
