#include "platform/properties.h"

#include "host/texts.h"
#include "platform/base/entry.h"
#include "platform/objects.h"

using namespace weft::platform;

// -------------------------------------------------------------------------------------------------------------- Values

CQpiVariant::CQpiVariant(const CQpiVariant& other) {
    *this = other;
}

CQpiVariant& CQpiVariant::operator=(const CQpiVariant& other) {
    if (this == &other) return *this;
    if (!other.GetType()) Fail(QPI_INVALID_TYPE, "CQpiVariant::CQpiVariant");
    if (other.GetType() == QPI_INTEGER) {
        value_ = Number{.value = other.GetInt()};
    } else {
        // Built before it is moved in: a text in a caller's buffer becomes one of its own.
        auto copy = other.value_;
        std::swap(value_, copy);
    }
    owner_ = other.owner_;
    id_ = other.id_;
    isMapped_ = other.isMapped_;
    return *this;
}

void CQpiVariant::Init(CQpiObject* owner, int type, int id) {
    constexpr int kKindBits = 0xFF;
    constexpr const char* kName = "CQpiVariant::Init";
    if (GetType()) Fail(QPI_ILLEGAL_CALL, kName);
    switch (type & kKindBits) {
        case QPI_INTEGER:
            value_.emplace<Number>();
            break;
        case QPI_TEXT:
            value_.emplace<Text>();
            break;
        case QPI_BINARY:
            value_.emplace<CQpiArray>();
            break;
        case QPI_OBJECT:
            value_.emplace<CQpiBase*>(nullptr);
            break;
        case QPI_POINTER:
            value_.emplace<const void*>(nullptr);
            break;
        default:
            Fail(QPI_INVALID_TYPE, kName);
    }
    owner_ = owner;
    id_ = static_cast<int16_t>(id);
    isMapped_ = type & QPI_MAPPED;
}

template <class T>
T& CQpiVariant::Of(const char* function) const {
    T* value = std::get_if<T>(&value_);
    if (!value) Fail(QPI_TYPE_MISMATCH, function);
    return *value;
}

template CQpiArray& CQpiVariant::Of(const char*) const;
template CQpiBase*& CQpiVariant::Of(const char*) const;
template const void*& CQpiVariant::Of(const char*) const;

void CQpiVariant::AttachExternalText(char* buffer, unsigned size) {
    Of<Text>("CQpiVariant::AttachExternalText").Attach(buffer, size);
}

void CQpiVariant::AttachExternalInteger(void* address, int width) {
    Number& number = Of<Number>("CQpiVariant::AttachExternalInteger");
    number.width = width;
    number.variable = address;
}

namespace {

/// Calls `use` with the caller's variable as what it is.
template <class Use>
void WithVariable(void* variable, int width, Use use) {
    switch (width) {
        case 1:
            return use(*static_cast<int8_t*>(variable));
        case 2:
            return use(*static_cast<int16_t*>(variable));
        case 5:
            return use(*static_cast<uint8_t*>(variable));
        case 6:
            return use(*static_cast<uint16_t*>(variable));
        default:
            return use(*static_cast<int32_t*>(variable));
    }
}

}  // namespace

int CQpiVariant::Integer(const char* function) const {
    Number& number = Of<Number>(function);
    if (isMapped_) return owner_->IntegerMapper(id_, 0, 0);
    int value = number.value;
    if (number.width)
        WithVariable(number.variable, number.width, [&](auto& variable) { value = static_cast<int>(variable); });
    return value;
}

const CQpiVariant::Text& CQpiVariant::TextOf(const char* function) const {
    Text& text = Of<Text>(function);
    if (isMapped_) owner_->TextMapper(id_, 0, text, nullptr);
    text.GetPtr();  // an empty text is one too
    return text;
}

CQpiVariant& CQpiVariant::Store(int value, const char* function) {
    Number& number = Of<Number>(function);
    if (isMapped_) {
        owner_->IntegerMapper(id_, 1, value);
    } else if (number.width) {
        WithVariable(number.variable, number.width,
                     [&](auto& variable) { variable = std::remove_reference_t<decltype(variable)>(value); });
    } else {
        number.value = value;
    }
    return *this;
}

CQpiVariant& CQpiVariant::Store(const char* value, const char* function) {
    Text& text = Of<Text>(function);
    if (isMapped_) {
        owner_->TextMapper(id_, 1, text, value ? value : "");
    } else {
        text = value;
    }
    return *this;
}

CQpiVariant& CQpiVariant::Store(const Text& value, const char* function) {
    Text& text = Of<Text>(function);
    if (isMapped_) {
        owner_->TextMapper(id_, 1, text, std::string(value.GetView()).c_str());
    } else {
        text.Assign(value.GetView());
    }
    return *this;
}

CQpiVariant& CQpiVariant::Store(const CQpiArray& value, const char* function) {
    Of<CQpiArray>(function) = value;
    return *this;
}

CQpiVariant& CQpiVariant::Store(const CQpiBase* value, const char* function) {
    Of<CQpiBase*>(function) = const_cast<CQpiBase*>(value);
    return *this;
}

CQpiVariant& CQpiVariant::Store(const void* value, const char* function) {
    Of<const void*>(function) = value;
    return *this;
}

// ---------------------------------------------------------------------------------------------------------- Properties

CQpiProperty::CQpiProperty(const CQpiVariant& value) : type_(value.GetType()), value_(value) {}

void CQpiProperty::Init(CQpiObject* owner, int type, int id) {
    if (type_) Fail(QPI_ILLEGAL_CALL, "CQpiProperty::Init");
    value_.Init(owner, type, id);
    type_ = type;
    id_ = id;
    owner_ = owner;
}

CQpiVariant& CQpiProperty::Get() {
    if (IsIndexed()) Fail(QPI_TYPE_MISMATCH, "CQpiProperty::Get");
    return value_;
}

CQpiVariant& CQpiProperty::Element(int index, const char* function) {
    if (!IsIndexed()) Fail(QPI_TYPE_MISMATCH, function);
    auto [element, isNew] = elements_.try_emplace(index);
    if (isNew) element->second.Init(owner_, type_, id_);
    return element->second;
}

const CQpiVariant& CQpiProperty::Element(int index, const char* function) const {
    if (!IsIndexed()) Fail(QPI_TYPE_MISMATCH, function);
    auto found = elements_.find(index);
    if (found == elements_.end()) Fail(QPI_INVALID_INDEX, function);
    return found->second;
}

void CQpiProperty::AttachExternalText(char* buffer, unsigned size) {
    if (IsIndexed()) Fail(QPI_TYPE_MISMATCH, "CQpiProperty::AttachExternalText");
    value_.AttachExternalText(buffer, size);
}

void CQpiProperty::Attach(void* variable, int width) {
    if (IsIndexed()) Fail(QPI_TYPE_MISMATCH, "CQpiProperty::AttachExternalInteger");
    value_.AttachExternalInteger(variable, width);
}

// ----------------------------------------------------------------------------------------------------- Properties in C

namespace {

/// Runs the body with one value of the property; an element that is absent is made.
template <class Body>
int WithValue(QPIOBJ* object, int id, int index, const char* function, Body body) {
    return WithObject<CQpiObject>(object, QPI_KIND_WITH_PROPERTIES, function, [&](CQpiObject& owner) {
        CQpiProperty& property = owner.FindProperty(id);
        body(property.IsIndexed() ? property.GetIndex(index) : property.Get());
    });
}

/// As WithValue, after testing the out argument.
template <class Out, class Body>
int GetValue(QPIOBJ* object, int id, int index, Out* out, const char* function, Body body) {
    return WithObject<CQpiObject>(object, QPI_KIND_WITH_PROPERTIES, function, [&](CQpiObject& owner) {
        Out& result = Require(out);
        CQpiProperty& property = owner.FindProperty(id);
        result = body(property.IsIndexed() ? property.GetIndex(index) : property.Get());
    });
}

}  // namespace

int qpiPropertySetInteger(QPIOBJ* object, int id, int index, int value) {
    return WithValue(object, id, index, __func__, [&](CQpiVariant& v) { v.Set(value); });
}

int qpiPropertySetText(QPIOBJ* object, int id, int index, const char* text, int length) {
    return WithValue(object, id, index, __func__, [&](CQpiVariant& v) {
        v.Set(CQpiString<char>(length ? weft::TextView(text, Count(length)) : weft::TextView(text)));
    });
}

int qpiPropertySetBinary(QPIOBJ* object, int id, int index, const void* data, int length) {
    return WithValue(object, id, index, __func__, [&](CQpiVariant& v) {
        if (length) Require(data);
        v.GetBin().Assign({static_cast<const unsigned char*>(data), Count(length)});
    });
}

int qpiPropertySetObject(QPIOBJ* object, int id, int index, QPIOBJ* value) {
    return WithValue(object, id, index, __func__, [&](CQpiVariant& v) { v.Set(value); });
}

int qpiPropertySetPtr(QPIOBJ* object, int id, int index, void* value) {
    return WithValue(object, id, index, __func__, [&](CQpiVariant& v) { v.Set(value); });
}

int qpiPropertyGetInteger(QPIOBJ* object, int id, int index, int* value) {
    return GetValue(object, id, index, value, __func__, [](CQpiVariant& v) { return v.GetInt(); });
}

int qpiPropertyGetText(QPIOBJ* object, int id, int index, const char** text, int* length) {
    return GetValue(object, id, index, text, __func__, [&](CQpiVariant& v) {
        const CQpiString<char>& own = v.GetText();
        if (length) *length = static_cast<int>(own.GetLength());
        return own.GetData();
    });
}

int qpiPropertyGetBinary(QPIOBJ* object, int id, int index, void** data, int* length) {
    return GetValue(object, id, index, data, __func__, [&](CQpiVariant& v) {
        if (length) *length = static_cast<int>(v.GetBin().GetSize());
        return v.GetBin().GetData();
    });
}

int qpiPropertyGetObject(QPIOBJ* object, int id, int index, QPIOBJ** value) {
    return GetValue(object, id, index, value, __func__, [](CQpiVariant& v) { return v.GetObjectA(); });
}

int qpiPropertyGetPtr(QPIOBJ* object, int id, int index, void** value) {
    return WithObject<const CQpiObject>(object, QPI_KIND_WITH_PROPERTIES, __func__, [&](const CQpiObject& owner) {
        void*& result = Require(value);
        const CQpiProperty& property = owner.Property(id);
        result = const_cast<void*>((property.IsIndexed() ? property.GetIndex(index) : property.Get()).GetPtr());
    });
}

int qpiPropertyGetCount(QPIOBJ* object, int id, int* count) {
    return WithObject<CQpiObject>(object, QPI_KIND_WITH_PROPERTIES, __func__, [&](CQpiObject& owner) {
        int& result = Require(count);
        result = owner.FindProperty(id).GetCount();
    });
}

int qpiPropertyAttachExternalInteger(QPIOBJ* object, int id, int* variable) {
    return WithObject<CQpiObject>(object, QPI_KIND_WITH_PROPERTIES, __func__, [&](CQpiObject& owner) {
        int& bound = Require(variable);
        owner.FindProperty(id).AttachExternalInteger(bound);
    });
}

int qpiPropertyAttachExternalText(QPIOBJ* object, int id, char* buffer, int size) {
    return WithObject<CQpiObject>(object, QPI_KIND_WITH_PROPERTIES, __func__, [&](CQpiObject& owner) {
        Require(buffer);
        owner.FindProperty(id).AttachExternalText(buffer, Count(size));
    });
}
