#include "platform/strings.h"

#include <algorithm>
#include <functional>

#include "host/texts.h"
#include "platform/base/entry.h"

using weft::TextView;
using namespace weft::platform;

// ------------------------------------------------------------------------------------------------------------- Storage

template <class T>
void CQpiAllocator<T>::Alloc(uint32_t size) {
    constexpr const char* kName = "CQpiAllocator<>::Alloc";
    if (buffer_) {
        if (size > bufferSize_) Fail(QPI_NOT_RESIZABLE, kName);
        size_ = size;
        return;
    }
    // Whole steps from the old capacity, in 32 bits that wrap: that is also how capacities shrink.
    uint64_t distance = static_cast<uint32_t>(size - GetCapacity());
    uint64_t steps = (distance + step_ - 1) / step_;
    uint32_t capacity = static_cast<uint32_t>(GetCapacity() + steps * step_);
    if (capacity < size) Fail(QPI_NO_MEMORY, kName);
    try {
        own_.resize(capacity);
        if (capacity < own_.capacity() / 4) own_.shrink_to_fit();
    } catch (const std::exception&) {
        Fail(QPI_NO_MEMORY, kName);
    }
    size_ = size;
}

template <class T>
void CQpiAllocator<T>::Attach(T* buffer, uint32_t capacity) {
    own_ = {};
    buffer_ = buffer;
    bufferSize_ = capacity;
    size_ = 0;
}

template class CQpiAllocator<unsigned char>;
template class CQpiAllocator<char>;
template class CQpiAllocator<char16_t>;

namespace {

/// The size after adding; QPI_NO_MEMORY when it cannot be told in 32 bits.
uint32_t Sum(std::initializer_list<uint64_t> sizes) {
    uint64_t sum = 0;
    for (uint64_t size : sizes) sum += size;
    if (sum > UINT32_MAX) Fail(QPI_NO_MEMORY, "CQpiAllocator<>::Alloc");
    return static_cast<uint32_t>(sum);
}

/// A source that lies in the target's own storage, which may move, is copied first.
template <class T>
class StableSource {
  public:
    StableSource(const CQpiAllocator<T>& target, std::span<const T> source) : source_(source) {
        const T* begin = target.GetData();
        if (std::less_equal<>()(begin, source.data()) && std::less<>()(source.data(), begin + target.GetCapacity())) {
            copy_.assign(source.begin(), source.end());
            source_ = copy_;
        }
    }
    void CopyTo(T* place) const { std::copy(source_.begin(), source_.end(), place); }

  private:
    std::vector<T> copy_;
    std::span<const T> source_;
};

}  // namespace

// ------------------------------------------------------------------------------------------------------- Memory blocks

CQpiArray::CQpiArray(uint32_t size, uint32_t step) : CQpiAllocator(step) {
    Alloc(size);
}

CQpiArray::CQpiArray(const CQpiArray& other) : CQpiAllocator(other.GetStep()) {
    Assign(other.GetBytes());
}

CQpiArray& CQpiArray::operator=(const CQpiArray& other) {
    Assign(other.GetBytes());
    return *this;
}

void CQpiArray::Assign(Bytes bytes) {
    StableSource source(*this, bytes);
    Alloc(Sum({bytes.size()}));
    source.CopyTo(GetData());
}

void CQpiArray::Insert(uint32_t position, Bytes bytes) {
    uint32_t size = GetSize();
    if (position > size) Fail(QPI_INVALID_ARGUMENT, "CQpiArray::Insert");
    StableSource source(*this, bytes);
    Alloc(Sum({size, bytes.size()}));
    unsigned char* data = GetData();
    std::copy_backward(data + position, data + size, data + size + bytes.size());
    source.CopyTo(data + position);
}

void CQpiArray::Delete(uint32_t position, uint32_t count) {
    uint32_t size = GetSize();
    if (position > size || count > size - position) Fail(QPI_INVALID_ARGUMENT, "CQpiArray::Delete");
    unsigned char* data = GetData();
    std::copy(data + position + count, data + size, data + position);
    Alloc(size - count);
}

int CQpiArray::Compare(Bytes bytes) const {
    Bytes own = GetBytes();
    auto [a, b] = std::mismatch(own.begin(), own.end(), bytes.begin(), bytes.end());
    if (a != own.end() && b != bytes.end()) return *a > *b ? 1 : -1;
    return static_cast<int>(static_cast<int64_t>(own.size()) - static_cast<int64_t>(bytes.size()));
}

// --------------------------------------------------------------------------------------------------------------- Texts

template <class T>
CQpiString<T>::CQpiString(uint32_t size, uint32_t step) : CQpiAllocator<T>(step) {
    if (size) SetSize(size);
}

template <class T>
CQpiString<T>::CQpiString(const T* text) {
    if (text) Assign(text);
}

template <class T>
CQpiString<T>::CQpiString(View text) {
    Assign(text);
}

template <class T>
CQpiString<T>::CQpiString(const CQpiString& other) : CQpiAllocator<T>(other.GetStep()) {
    *this = other;
}

template <class T>
CQpiString<T>& CQpiString<T>::operator=(const CQpiString& other) {
    if (!other.GetCapacity()) {
        if (this->GetCapacity()) Assign({});
        return *this;
    }
    uint32_t places = std::max(other.GetSize(), 1u) - 1;
    Assign(other.GetView(), places);
    return *this;
}

template <class T>
CQpiString<T>& CQpiString<T>::operator=(const T* text) {
    Assign(TextView(text));
    return *this;
}

template <class T>
T* CQpiString<T>::GetPtr() {
    constexpr uint32_t kFirstSize = sizeof(T);
    return this->GetCapacity() ? this->GetData() : SetSize(kFirstSize);
}

template <class T>
typename CQpiString<T>::View CQpiString<T>::GetView() const {
    return TextView(this->GetData(), this->GetCapacity());
}

template <class T>
T* CQpiString<T>::SetSize(uint32_t size) {
    size = std::max(size, 1u);
    bool hadStorage = this->GetCapacity() != 0;
    this->Alloc(size);
    T* data = this->GetData();
    data[hadStorage ? size - 1 : 0] = 0;
    return data;
}

template <class T>
void CQpiString<T>::Assign(View text, uint32_t places) {
    StableSource<T> source(*this, text);
    uint32_t size = Sum({std::max<size_t>(places, text.size()), 1});
    T* data = SetSize(size);
    source.CopyTo(data);
    std::fill(data + text.size(), data + size, T());
}

template <class T>
void CQpiString<T>::Insert(uint32_t position, View text, uint32_t places) {
    uint32_t length = GetLength();
    if (position > length) Fail(QPI_INVALID_ARGUMENT, "CQpiString::Insert");
    StableSource<T> source(*this, text);
    uint32_t size = Sum({length, std::max<size_t>(places, text.size()), 1});
    T* data = SetSize(size);
    std::copy_backward(data + position, data + length, data + length + text.size());
    source.CopyTo(data + position);
    std::fill(data + length + text.size(), data + size, T());
}

template <class T>
void CQpiString<T>::Delete(uint32_t position, uint32_t count) {
    uint32_t length = GetLength();
    if (position > length || count > length - position) Fail(QPI_INVALID_ARGUMENT, "CQpiString::Delete");
    T* data = GetPtr();
    std::copy(data + position + count, data + length, data + position);
    SetSize(length - count + 1);
}

template class CQpiString<char>;
template class CQpiString<char16_t>;

// -------------------------------------------------------------------------------------------------- Memory blocks in C

namespace {

CQpiArray::Bytes ToBytes(const void* data, int size) {
    uint32_t count = Count(size);
    if (count) Require(data);
    return {static_cast<const unsigned char*>(data), count};
}

/// The first bytes of a block's storage, which may reach beyond its size.
CQpiArray::Bytes FirstBytes(QPIMEM* block, int n) {
    uint32_t count = Count(n);
    if (count > block->GetCapacity()) Refuse(QPI_INVALID_ARGUMENT);
    return {block->GetData(), count};
}

}  // namespace

int qpiMemCreate(QPIMEM** block) {
    return Create(block, __func__, [] { return std::make_unique<QPIMEM>(); });
}

int qpiMemCreateEx(QPIMEM** block, int size, int step, int) {
    return Create(block, __func__, [&] { return std::make_unique<QPIMEM>(Count(size), Count(step)); });
}

int qpiMemCreateClone(QPIMEM** block, QPIMEM* source) {
    return Create(block, __func__, [&] { return std::make_unique<QPIMEM>(*source); });
}

int qpiMemCreateCopy(QPIMEM** block, const void* data, int size, int step, int) {
    return Create(block, __func__, [&] {
        auto made = std::make_unique<QPIMEM>(0, Count(step));
        made->Assign(ToBytes(data, size));
        return made;
    });
}

void qpiMemDestroy(QPIMEM* block) {
    std::unique_ptr<QPIMEM> owned(block);
}

void* qpiMemGetPtr(QPIMEM* block) {
    return block->GetData();
}

unsigned qpiMemGetAllocated(QPIMEM* block) {
    return block->GetCapacity();
}

unsigned qpiMemGetUsed(QPIMEM* block) {
    return block->GetSize();
}

unsigned char qpiMemGetAt(QPIMEM* block, int position) {
    return position >= 0 && static_cast<uint32_t>(position) < block->GetCapacity() ? block->GetData()[position] : 0;
}

int qpiMemSetSize(QPIMEM* block, int size, void*) {
    return Enter(__func__, [&] { block->Alloc(Count(size)); });
}

int qpiMemCopy(QPIMEM* block, const void* data, int size) {
    return Enter(__func__, [&] { block->Assign(ToBytes(data, size)); });
}

int qpiMemCopyFromHandle(QPIMEM* block, QPIMEM* source) {
    return Enter(__func__, [&] { block->Assign(source->GetBytes()); });
}

int qpiMemCopyFromHandleEx(QPIMEM* block, QPIMEM* source, int n) {
    return Enter(__func__, [&] { block->Assign(FirstBytes(source, n)); });
}

int qpiMemAppend(QPIMEM* block, const void* data, int n) {
    return Enter(__func__, [&] { block->Append(ToBytes(data, n)); });
}

int qpiMemAppendFromHandle(QPIMEM* block, QPIMEM* source) {
    return Enter(__func__, [&] { block->Append(source->GetBytes()); });
}

int qpiMemAppendFromHandleEx(QPIMEM* block, QPIMEM* source, int n) {
    return Enter(__func__, [&] { block->Append(FirstBytes(source, n)); });
}

int qpiMemInsert(QPIMEM* block, int position, const void* data, int n) {
    return Enter(__func__, [&] { block->Insert(Count(position), ToBytes(data, n)); });
}

int qpiMemInsertFromHandle(QPIMEM* block, int position, QPIMEM* source) {
    return Enter(__func__, [&] { block->Insert(Count(position), source->GetBytes()); });
}

int qpiMemInsertFromHandleEx(QPIMEM* block, int position, QPIMEM* source, int n) {
    return Enter(__func__, [&] { block->Insert(Count(position), FirstBytes(source, n)); });
}

int qpiMemCompare(QPIMEM* block, const void* data, int n) {
    return block->Compare({static_cast<const unsigned char*>(data), data ? static_cast<size_t>(std::max(n, 0)) : 0});
}

int qpiMemCompareFromHandle(QPIMEM* block, QPIMEM* other) {
    return block->Compare(other->GetBytes());
}

int qpiMemCompareFromHandleEx(QPIMEM* block, QPIMEM* other, int n) {
    return block->Compare({other->GetData(), std::min<size_t>(std::max(n, 0), other->GetCapacity())});
}

int qpiMemDelete(QPIMEM* block, int position, int n) {
    return Enter(__func__, [&] { block->Delete(Count(position), Count(n)); });
}

// ---------------------------------------------------------------------------------------------------------- Texts in C

namespace {

constexpr size_t kAll = SIZE_MAX;

/// The beginning of a UTF-8 text that makes at most `units` UTF-16 units. Reads no byte behind it.
std::string_view Utf8Prefix(const char* text, size_t units) {
    constexpr unsigned kLeadOfTwo = 0xC0, kLeadOfThree = 0xE0, kLeadOfFour = 0xF0, kContinuation = 0x80;
    size_t at = 0;
    while (units && text[at]) {
        unsigned lead = static_cast<unsigned char>(text[at]);
        size_t more = (lead >= kLeadOfTwo) + (lead >= kLeadOfThree) + (lead >= kLeadOfFour);
        size_t needed = lead >= kLeadOfFour ? 2 : 1;
        if (needed > units) break;
        units -= needed;
        for (++at; more && (text[at] & kLeadOfTwo) == kContinuation; --more) ++at;
    }
    return {text, at};
}

/// At most `limit` units of the target's kind.
template <class To, class From>
auto SourceText(const From* text, size_t limit) {
    if constexpr (std::is_same_v<To, From>) {
        return TextView(text, limit);
    } else if constexpr (std::is_same_v<To, char>) {
        std::string converted = weft::ToUtf8(TextView(text, limit));
        converted.resize(weft::CutText(std::string_view(converted), limit).size());
        return converted;
    } else {
        std::u16string converted = weft::ToUtf16(limit == kAll ? TextView(text) : Utf8Prefix(text, limit));
        converted.resize(weft::CutText(std::u16string_view(converted), limit).size());
        return converted;
    }
}

template <class T, class From>
void Copy(CQpiString<T>* string, const From* text, size_t limit = kAll) {
    if (!text) return string->Assign({});
    string->Assign(SourceText<T>(text, limit), limit == kAll ? 0 : static_cast<uint32_t>(limit));
}

template <class T, class From>
void Insert(CQpiString<T>* string, uint32_t position, const From* text, size_t limit = kAll) {
    if (!text) return;
    string->Insert(position, SourceText<T>(text, limit), limit == kAll ? 0 : static_cast<uint32_t>(limit));
}

int UnitValue(char unit) {
    return static_cast<signed char>(unit);
}
int UnitValue(char16_t unit) {
    return unit;
}

template <class T, class From>
int Compare(CQpiString<T>* string, const From* text, size_t limit = kAll) {
    if (!text) return 1;
    const T* own = string->GetPtr();
    if constexpr (std::is_same_v<T, From>) return TextView(own, limit).compare(TextView(text, limit));
    size_t at = 0;
    for (; at < limit && own[at] && text[at]; ++at)
        if (int difference = UnitValue(own[at]) - UnitValue(text[at])) return difference > 0 ? 1 : -1;
    return (own[at] != 0) - (text[at] != 0);
}

}  // namespace

#define QPI_TEXT_FAMILY(Family, String, Char)                                                                      \
    int Family##Create(String** string) {                                                                          \
        return Create(string, __func__, [] { return std::make_unique<String>(); });                                \
    }                                                                                                              \
    int Family##CreateEx(String** string, int size, int step) {                                                    \
        return Create(string, __func__, [&] { return std::make_unique<String>(Count(size), Count(step)); });       \
    }                                                                                                              \
    int Family##CreateClone(String** string, String* source) {                                                     \
        return Create(string, __func__, [&] { return std::make_unique<String>(*source); });                        \
    }                                                                                                              \
    int Family##CreateCopy(String** string, const Char* text) {                                                    \
        return Create(string, __func__, [&] { return std::make_unique<String>(text); });                           \
    }                                                                                                              \
    int Family##CreateCopyEx(String** string, const Char* text, int n, int step) {                                 \
        return Create(string, __func__, [&] {                                                                      \
            auto made = std::make_unique<String>(0, Count(step));                                                  \
            if (text) Copy(made.get(), text, Count(n));                                                            \
            return made;                                                                                           \
        });                                                                                                        \
    }                                                                                                              \
    void Family##Destroy(String* string) {                                                                         \
        std::unique_ptr<String> owned(string);                                                                     \
    }                                                                                                              \
    Char* Family##GetPtr(String* string) {                                                                         \
        return string->GetPtr();                                                                                   \
    }                                                                                                              \
    unsigned Family##GetLen(String* string) {                                                                      \
        if (!string->GetCapacity()) string->SetSize(1);                                                            \
        return string->GetLength();                                                                                \
    }                                                                                                              \
    unsigned Family##GetSize(String* string) {                                                                     \
        return string->GetCapacity();                                                                              \
    }                                                                                                              \
    int Family##SetSize(String* string, int size) {                                                                \
        return Enter(__func__, [&] { string->SetSize(Count(size)); });                                             \
    }                                                                                                              \
    Char Family##GetAt(String* string, int position) {                                                             \
        const Char* text = string->GetPtr();                                                                       \
        return position >= 0 && static_cast<uint32_t>(position) < string->GetCapacity() ? text[position] : Char(); \
    }                                                                                                              \
    int Family##Delete(String* string, int position, int n) {                                                      \
        return Enter(__func__, [&] { string->Delete(Count(position), Count(n)); });                                \
    }

#define QPI_TEXT_SOURCES(Family, Suffix, String, Char, Source)                                    \
    int Family##Copy##Suffix(String* string, const Char* text) {                                  \
        return Enter(__func__, [&] { Copy(string, text); });                                      \
    }                                                                                             \
    int Family##CopyEx##Suffix(String* string, const Char* text, int n) {                         \
        return Enter(__func__, [&] { Copy(string, text, Count(n)); });                            \
    }                                                                                             \
    int Family##CopyFromHandle##Suffix(String* string, Source* source) {                          \
        return Family##Copy##Suffix(string, source->GetPtr());                                    \
    }                                                                                             \
    int Family##CopyFromHandleEx##Suffix(String* string, Source* source, int n) {                 \
        return Family##CopyEx##Suffix(string, source->GetPtr(), n);                               \
    }                                                                                             \
    int Family##Append##Suffix(String* string, const Char* text) {                                \
        return Enter(__func__, [&] { Insert(string, string->GetLength(), text); });               \
    }                                                                                             \
    int Family##AppendEx##Suffix(String* string, const Char* text, int n) {                       \
        return Enter(__func__, [&] { Insert(string, string->GetLength(), text, Count(n)); });     \
    }                                                                                             \
    int Family##AppendFromHandle##Suffix(String* string, Source* source) {                        \
        return Family##Append##Suffix(string, source->GetPtr());                                  \
    }                                                                                             \
    int Family##AppendFromHandleEx##Suffix(String* string, Source* source, int n) {               \
        return Family##AppendEx##Suffix(string, source->GetPtr(), n);                             \
    }                                                                                             \
    int Family##Insert##Suffix(String* string, int position, const Char* text) {                  \
        return Enter(__func__, [&] { Insert(string, Count(position), text); });                   \
    }                                                                                             \
    int Family##InsertEx##Suffix(String* string, int position, const Char* text, int n) {         \
        return Enter(__func__, [&] { Insert(string, Count(position), text, Count(n)); });         \
    }                                                                                             \
    int Family##InsertFromHandle##Suffix(String* string, int position, Source* source) {          \
        return Family##Insert##Suffix(string, position, source->GetPtr());                        \
    }                                                                                             \
    int Family##InsertFromHandleEx##Suffix(String* string, int position, Source* source, int n) { \
        return Family##InsertEx##Suffix(string, position, source->GetPtr(), n);                   \
    }                                                                                             \
    int Family##Compare##Suffix(String* string, const Char* text) {                               \
        return Compare(string, text);                                                             \
    }                                                                                             \
    int Family##CompareEx##Suffix(String* string, const Char* text, int n) {                      \
        return Compare(string, text, n);                                                          \
    }                                                                                             \
    int Family##CompareFromHandle##Suffix(String* string, Source* source) {                       \
        return Compare(string, source->GetPtr());                                                 \
    }                                                                                             \
    int Family##CompareFromHandleEx##Suffix(String* string, Source* source, int n) {              \
        return Compare(string, source->GetPtr(), n);                                              \
    }

QPI_TEXT_FAMILY(qpiStr, QPISTR, char)
QPI_TEXT_SOURCES(qpiStr, , QPISTR, char, QPISTR)
QPI_TEXT_SOURCES(qpiStr, W, QPISTR, char16_t, QPIWSTR)
QPI_TEXT_FAMILY(qpiWStr, QPIWSTR, char16_t)
QPI_TEXT_SOURCES(qpiWStr, , QPIWSTR, char16_t, QPIWSTR)
QPI_TEXT_SOURCES(qpiWStr, A, QPIWSTR, char, QPISTR)
