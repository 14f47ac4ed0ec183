/* The objects behind the handles of the platform API.
 *
 * A handle (QPIOBJ*) is the object itself: a CQpiBase of some kind. Maps, cards, adapters and connections have
 * properties (properties.h); adapters add sets and names of their own, from QPI_FIRST_PRIVATE_PROPERTY on. An object
 * belongs to whom created it, until qpiObjectDestroy. What is part of another object (a map's card, an adapter's
 * stream, a message in a collection) ends with that one; destroying it gives QPI_ILLEGAL_CALL. Callers serialise their
 * use of one object.
 */
#pragma once

#include "host/export.h"
#include "platform/properties.h"

enum {
    QPI_KIND_TRACE = 5,
    QPI_KIND_ADAPTER_COLLECTION = 6,
    QPI_KIND_MESSAGE = 7,
    QPI_KIND_MESSAGE_COLLECTION = 8,
    QPI_KIND_STREAM_PAGE = 9,
    QPI_KIND_STREAM = 10,
    QPI_KIND_WITH_PROPERTIES = 0x1000, /* a flag of those below; as an expected kind, any of them */
    QPI_KIND_MAP = 0x1001,
    QPI_KIND_CARD = 0x1002,
    QPI_KIND_ADAPTER = 0x1003,
    QPI_KIND_CONNECTION = 0x1004
};

#ifdef __cplusplus
extern "C" {
#endif

/* Adds the properties first to first + count - 1, one type each. Where sets overlap, the earlier one answers. */
WEFT_EXPORT int qpiObjectNewPropColl(QPIOBJ* object, int first, int count, const int* types);
WEFT_EXPORT int qpiObjectNewPropNameLookup(QPIOBJ* object, const QPI_PROPNAME_ENTRY* table, int count);
WEFT_EXPORT int qpiObjectGetType(QPIOBJ* object, int* kind);
WEFT_EXPORT int qpiObjectOnNotify(QPIOBJ* object, int code, int value, QPIOBJ* other);
/* Sets the properties QPI_ERROR_CODE and QPI_ERROR_MSG. */
WEFT_EXPORT int qpiObjectSetError(QPIOBJ* object, int code, const char* text);
WEFT_EXPORT int qpiObjectDestroy(QPIOBJ* object);

#ifdef __cplusplus
}

#include <atomic>
#include <vector>

#include "platform/results.h"
#include "platform/strings.h"

class _jobject;

/// Every object of the platform API: its kind and an id that no other object of the process ever has.
class WEFT_EXPORT CQpiBase {
  public:
    explicit CQpiBase(int kind);
    CQpiBase(const CQpiBase&) = delete;
    CQpiBase& operator=(const CQpiBase&) = delete;
    virtual ~CQpiBase();

    int GetType() const { return kind_; }
    long GetID() const { return id_; }

    /// Part of another object, which alone destroys it.
    bool IsPart() const { return isPart_; }
    void SetPart(bool isPart) { isPart_ = isPart; }

    // The object's peer in Java. The Java binding defines these; nobody else calls them.
    _jobject* GetJavaInstance();
    void SetJavaInstance(_jobject* instance);
    void _EnsureJavaInstanceExists();
    static void _ReleaseJavaInstance(CQpiBase* object);

    bool HasJavaInstance() const { return javaInstance_ != nullptr; }

  protected:
    _jobject* javaInstance_ = nullptr;
    void (*atDestruction_)(CQpiBase* object) = nullptr;

  private:
    static std::atomic<long> s_lIDCount;
    int kind_;
    long id_;
    bool isPart_ = false;
};

/// 0, QPI_NULL_OBJECT or QPI_INVALID_OBJECT. Expected kind 0 accepts every object.
WEFT_EXPORT int QpiCheckObjectValid(const CQpiBase* object, int kind);

/// Properties whose ids follow each other.
class WEFT_EXPORT CQpiPropertySet {
  public:
    void Init(CQpiObject* owner, int first, int count, const int* types);
    int HasProperty(int id) const {
        return id >= first_ && static_cast<int64_t>(id) - first_ < static_cast<int64_t>(properties_.size());
    }
    CQpiProperty& Get(int id) { return At(id, "CQpiPropertySet::Get"); }
    const CQpiProperty& Get(int id) const { return const_cast<CQpiPropertySet*>(this)->Get(id); }
    CQpiProperty& operator[](int id) { return At(id, "CQpiPropertySet::operator[]"); }
    const CQpiProperty& operator[](int id) const { return const_cast<CQpiPropertySet&>(*this)[id]; }

    int GetFirst() const { return first_; }
    int GetCount() const { return static_cast<int>(properties_.size()); }

  private:
    CQpiProperty& At(int id, const char* function);

    int first_ = 0;
    std::vector<CQpiProperty> properties_;
};

/// An object with properties. A class that keeps values in records of its own marks them QPI_MAPPED and overrides the
/// mappers, handing ids that it does not know on to the base.
class WEFT_EXPORT CQpiObject : public CQpiBase {
  public:
    explicit CQpiObject(int kind);

    virtual void OnNotify(int code, int value, CQpiBase* other);
    /// The value when `write` is 0; else takes it, and the result means nothing.
    virtual int IntegerMapper(int id, int write, int value);
    /// Puts the value into `store` when `write` is 0, else takes it from `text`.
    virtual void TextMapper(int id, int write, CQpiString<char>& store, const char* text);

    CQpiProperty& FindProperty(int id);
    CQpiProperty& Property(int id) { return FindProperty(id); }
    const CQpiProperty& Property(int id) const { return const_cast<CQpiObject*>(this)->FindProperty(id); }
    CQpiProperty& operator[](int id) { return FindProperty(id); }
    const CQpiProperty& operator[](int id) const { return Property(id); }

    void NewPropertySet(int first, int count, const int* types);
    void NewPropertyNameLookup(const QPI_PROPNAME_ENTRY* table, int count);
    /// "Property" when no table has a name for the id.
    const char* LookupPropertyName(int id) const;

    /// The properties ids[first] to ids[first + count - 1], or all of them; with `recursive` also those of a map's
    /// cards and of a card's adapter. Only integers and texts, only single ones.
    void GetPropertiesXML(const int* ids, int first, int count, CQpiString<char>& out);
    void GetAllPropertiesXML(CQpiString<char>& out, int recursive);
    void SetPropertiesXML(const char* xml);

    // What lies below an object in the XML form. A map overrides the first two, a card the third one.
    virtual int CountCards(bool isInput);
    /// Numbers count from 1.
    virtual CQpiObject& CardBelow(bool isInput, int number);
    /// Makes the adapter when there is none yet.
    virtual CQpiObject& AdapterBelow();

  private:
    void WriteXml(std::string& out, bool isRecursive);

    struct NameTable {
        const QPI_PROPNAME_ENTRY* rows;
        int count;
    };

    std::vector<CQpiPropertySet> sets_;
    std::vector<NameTable> names_;
};

#endif
