#include "platform/objects.h"

#include <algorithm>

#include "platform/base/entry.h"
#include "platform/base/log.h"

using namespace weft::platform;

// ------------------------------------------------------------------------------------------------------------- Objects

std::atomic<long> CQpiBase::s_lIDCount = 0;

CQpiBase::CQpiBase(int kind) : kind_(kind), id_(++s_lIDCount) {
    LogLine("+ %04x 0x%p %ld", kind_, static_cast<const void*>(this), id_);
}

CQpiBase::~CQpiBase() {
    LogLine("- %04x 0x%p %ld", kind_, static_cast<const void*>(this), id_);
    if (atDestruction_) atDestruction_(this);
}

int QpiCheckObjectValid(const CQpiBase* object, int kind) {
    if (!object) return QPI_NULL_OBJECT;
    bool isAnyWithProperties = kind == QPI_KIND_WITH_PROPERTIES && object->GetType() & QPI_KIND_WITH_PROPERTIES;
    return !kind || isAnyWithProperties || kind == object->GetType() ? QPI_SUCCESS : QPI_INVALID_OBJECT;
}

// -------------------------------------------------------------------------------------------------- Sets of properties

void CQpiPropertySet::Init(CQpiObject* owner, int first, int count, const int* types) {
    constexpr const char* kName = "CQpiPropertySet::Init";
    if (first_ || !properties_.empty()) Fail(QPI_ILLEGAL_CALL, kName);
    if (count < 0) Fail(QPI_INVALID_ARGUMENT, kName);
    if (count && !types) Fail(QPI_NULL_ARGUMENT, kName);
    try {
        properties_ = std::vector<CQpiProperty>(static_cast<size_t>(count));
    } catch (const std::exception&) {
        Fail(QPI_NO_MEMORY, kName);
    }
    first_ = first;
    for (int i = 0; i < count; ++i) properties_[static_cast<size_t>(i)].Init(owner, types[i], first + i);
}

CQpiProperty& CQpiPropertySet::At(int id, const char* function) {
    if (!HasProperty(id)) Fail(QPI_INVALID_INDEX, function);
    return properties_[static_cast<size_t>(id - first_)];
}

// --------------------------------------------------------------------------------------------- Objects with properties

CQpiObject::CQpiObject(int kind) : CQpiBase(kind) {
    NewPropertySet(QPI_ERROR_CODE, std::size(kQpiCommonTypes), kQpiCommonTypes);
    NewPropertyNameLookup(kQpiCommonNames, std::size(kQpiCommonNames));
}

void CQpiObject::OnNotify(int, int, CQpiBase*) {}

int CQpiObject::IntegerMapper(int, int, int) {
    Fail(QPI_INVALID_PROPERTY, "CQpiObject::IntegerMapper");
}

void CQpiObject::TextMapper(int, int, CQpiString<char>&, const char*) {
    Fail(QPI_INVALID_PROPERTY, "CQpiObject::TextMapper");
}

CQpiProperty& CQpiObject::FindProperty(int id) {
    auto set = std::find_if(sets_.begin(), sets_.end(), [&](const CQpiPropertySet& s) { return s.HasProperty(id); });
    if (set == sets_.end()) Fail(QPI_INVALID_PROPERTY, "CQpiObject::FindProperty");
    return set->Get(id);
}

void CQpiObject::NewPropertySet(int first, int count, const int* types) {
    sets_.emplace_back().Init(this, first, count, types);
}

void CQpiObject::NewPropertyNameLookup(const QPI_PROPNAME_ENTRY* table, int count) {
    if (!table) Fail(QPI_NULL_ARGUMENT, "CQpiObject::NewPropertyNameLookup");
    names_.push_back({table, count});
}

const char* CQpiObject::LookupPropertyName(int id) const {
    for (const NameTable& table : names_)
        for (int i = 0; i < table.count; ++i)
            if (table.rows[i].id == id && table.rows[i].name) return table.rows[i].name;
    return "Property";
}

// -------------------------------------------------------------------------------------------------------- Objects in C

int qpiObjectNewPropColl(QPIOBJ* object, int first, int count, const int* types) {
    return WithObject<CQpiObject>(object, QPI_KIND_WITH_PROPERTIES, __func__, [&](CQpiObject& owner) {
        if (count) Require(types);
        owner.NewPropertySet(first, count, types);
    });
}

int qpiObjectNewPropNameLookup(QPIOBJ* object, const QPI_PROPNAME_ENTRY* table, int count) {
    return WithObject<CQpiObject>(object, QPI_KIND_WITH_PROPERTIES, __func__, [&](CQpiObject& owner) {
        Require(table);
        owner.NewPropertyNameLookup(table, count);
    });
}

int qpiObjectGetType(QPIOBJ* object, int* kind) {
    return Enter(__func__, [&] {
        Require(object);
        Require(kind) = object->GetType();
    });
}

int qpiObjectOnNotify(QPIOBJ* object, int code, int value, QPIOBJ* other) {
    return WithObject<CQpiObject>(object, QPI_KIND_WITH_PROPERTIES, __func__,
                                  [&](CQpiObject& owner) { owner.OnNotify(code, value, other); });
}

int qpiObjectSetError(QPIOBJ* object, int code, const char* text) {
    int result = qpiPropertySetInteger(object, QPI_ERROR_CODE, 0, code);
    return result < 0 ? result : qpiPropertySetText(object, QPI_ERROR_MSG, 0, text, 0);
}

int qpiObjectDestroy(QPIOBJ* object) {
    return Enter(__func__, [&] { TakeOver(Require(object)); });
}
