/* Growable memory blocks and texts, as C handles and as classes.
 *
 *     QPISTR* name;
 *     qpiStrCreateCopy(&name, "Orders");
 *     qpiStrAppendW(name, u" 2024");
 *     puts(qpiStrGetPtr(name));
 *     qpiStrDestroy(name);
 *
 * Narrow texts are UTF-8, wide ones UTF-16. A handle is the object itself, so C++ callers may use both. One object is
 * for one thread at a time. Functions that answer an int give a result code unless said otherwise; null source texts
 * are no error: copies become empty, nothing is appended or inserted.
 */
#pragma once

#include <stddef.h>

#include "host/export.h"

#ifdef __cplusplus
class CQpiArray;
template <class T>
class CQpiString;
typedef CQpiArray QPIMEM;
typedef CQpiString<char> QPISTR;
typedef CQpiString<char16_t> QPIWSTR;
extern "C" {
#else
#include <uchar.h>
typedef struct QPIMEM QPIMEM;
typedef struct QPISTR QPISTR;
typedef struct QPIWSTR QPIWSTR;
#endif

/* --- Memory blocks. Storage grows in steps of `step` bytes; new bytes are zero. --- */

WEFT_EXPORT int qpiMemCreate(QPIMEM** block);
WEFT_EXPORT int qpiMemCreateEx(QPIMEM** block, int size, int step, int zeroFill);
WEFT_EXPORT int qpiMemCreateClone(QPIMEM** block, QPIMEM* source);
WEFT_EXPORT int qpiMemCreateCopy(QPIMEM** block, const void* data, int size, int step, int zeroFill);
WEFT_EXPORT void qpiMemDestroy(QPIMEM* block);
WEFT_EXPORT void* qpiMemGetPtr(QPIMEM* block);
WEFT_EXPORT unsigned qpiMemGetAllocated(QPIMEM* block);
WEFT_EXPORT unsigned qpiMemGetUsed(QPIMEM* block);
WEFT_EXPORT unsigned char qpiMemGetAt(QPIMEM* block, int position);
WEFT_EXPORT int qpiMemSetSize(QPIMEM* block, int size, void* unused);
WEFT_EXPORT int qpiMemCopy(QPIMEM* block, const void* data, int size);
WEFT_EXPORT int qpiMemCopyFromHandle(QPIMEM* block, QPIMEM* source);
WEFT_EXPORT int qpiMemCopyFromHandleEx(QPIMEM* block, QPIMEM* source, int n);
WEFT_EXPORT int qpiMemAppend(QPIMEM* block, const void* data, int n);
WEFT_EXPORT int qpiMemAppendFromHandle(QPIMEM* block, QPIMEM* source);
WEFT_EXPORT int qpiMemAppendFromHandleEx(QPIMEM* block, QPIMEM* source, int n);
WEFT_EXPORT int qpiMemInsert(QPIMEM* block, int position, const void* data, int n);
WEFT_EXPORT int qpiMemInsertFromHandle(QPIMEM* block, int position, QPIMEM* source);
WEFT_EXPORT int qpiMemInsertFromHandleEx(QPIMEM* block, int position, QPIMEM* source, int n);
/* 1 or -1 at the first byte that differs, else how many bytes the block has more. */
WEFT_EXPORT int qpiMemCompare(QPIMEM* block, const void* data, int n);
WEFT_EXPORT int qpiMemCompareFromHandle(QPIMEM* block, QPIMEM* other);
WEFT_EXPORT int qpiMemCompareFromHandleEx(QPIMEM* block, QPIMEM* other, int n);
WEFT_EXPORT int qpiMemDelete(QPIMEM* block, int position, int n);

/* --- Texts: qpiStr... for narrow, qpiWStr... for wide ones.
 *
 * Copy, Append, Insert and Compare have eight forms each: the source is a text or, with FromHandle, another object;
 * with Ex at most n units of it count (copies, appends and inserts make room for n); with W (A in the wide family) the
 * source is of the other width, and n counts units of the target. --- */

#define QPI_TEXT_SOURCES(Family, Suffix, String, Char, Source)                                               \
    /* The text becomes the source's. */                                                                     \
    WEFT_EXPORT int Family##Copy##Suffix(String* string, const Char* text);                                  \
    WEFT_EXPORT int Family##CopyEx##Suffix(String* string, const Char* text, int n);                         \
    WEFT_EXPORT int Family##CopyFromHandle##Suffix(String* string, Source* source);                          \
    WEFT_EXPORT int Family##CopyFromHandleEx##Suffix(String* string, Source* source, int n);                 \
    WEFT_EXPORT int Family##Append##Suffix(String* string, const Char* text);                                \
    WEFT_EXPORT int Family##AppendEx##Suffix(String* string, const Char* text, int n);                       \
    WEFT_EXPORT int Family##AppendFromHandle##Suffix(String* string, Source* source);                        \
    WEFT_EXPORT int Family##AppendFromHandleEx##Suffix(String* string, Source* source, int n);               \
    /* Before the unit at the position. */                                                                   \
    WEFT_EXPORT int Family##Insert##Suffix(String* string, int position, const Char* text);                  \
    WEFT_EXPORT int Family##InsertEx##Suffix(String* string, int position, const Char* text, int n);         \
    WEFT_EXPORT int Family##InsertFromHandle##Suffix(String* string, int position, Source* source);          \
    WEFT_EXPORT int Family##InsertFromHandleEx##Suffix(String* string, int position, Source* source, int n); \
    /* Below 0, 0 or above 0; 1 for a null text. Texts of two widths are compared unit by unit. */           \
    WEFT_EXPORT int Family##Compare##Suffix(String* string, const Char* text);                               \
    WEFT_EXPORT int Family##CompareEx##Suffix(String* string, const Char* text, int n);                      \
    WEFT_EXPORT int Family##CompareFromHandle##Suffix(String* string, Source* source);                       \
    WEFT_EXPORT int Family##CompareFromHandleEx##Suffix(String* string, Source* source, int n);

#define QPI_TEXT_FAMILY(Family, String, Char)                                                  \
    WEFT_EXPORT int Family##Create(String** string);                                           \
    WEFT_EXPORT int Family##CreateEx(String** string, int size, int step);                     \
    WEFT_EXPORT int Family##CreateClone(String** string, String* source);                      \
    WEFT_EXPORT int Family##CreateCopy(String** string, const Char* text);                     \
    WEFT_EXPORT int Family##CreateCopyEx(String** string, const Char* text, int n, int step);  \
    WEFT_EXPORT void Family##Destroy(String* string);                                          \
    /* Never null. Valid until the text changes. */                                            \
    WEFT_EXPORT Char* Family##GetPtr(String* string);                                          \
    WEFT_EXPORT unsigned Family##GetLen(String* string);                                       \
    /* Room for so many units, the terminator among them; SetSize also cuts the text to it. */ \
    WEFT_EXPORT unsigned Family##GetSize(String* string);                                      \
    WEFT_EXPORT int Family##SetSize(String* string, int size);                                 \
    WEFT_EXPORT Char Family##GetAt(String* string, int position);                              \
    WEFT_EXPORT int Family##Delete(String* string, int position, int n);

QPI_TEXT_FAMILY(qpiStr, QPISTR, char)
QPI_TEXT_SOURCES(qpiStr, , QPISTR, char, QPISTR)
QPI_TEXT_SOURCES(qpiStr, W, QPISTR, char16_t, QPIWSTR)
QPI_TEXT_FAMILY(qpiWStr, QPIWSTR, char16_t)
QPI_TEXT_SOURCES(qpiWStr, , QPIWSTR, char16_t, QPIWSTR)
QPI_TEXT_SOURCES(qpiWStr, A, QPIWSTR, char, QPISTR)

#undef QPI_TEXT_FAMILY
#undef QPI_TEXT_SOURCES

#ifdef __cplusplus
}

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// Storage that grows and shrinks in steps, or a caller's buffer that does neither.
///
/// Capacity, size and (in texts) the length up to the terminator are three numbers: a buffer just attached has size 0
/// and may hold a text all the same.
template <class T>
class WEFT_EXPORT CQpiAllocator {
  public:
    explicit CQpiAllocator(uint32_t step = 1) : step_(step ? step : 1) {}
    CQpiAllocator(const CQpiAllocator&) = delete;
    CQpiAllocator& operator=(const CQpiAllocator&) = delete;

    /// Throws QPI_NOT_RESIZABLE when a caller's buffer is too small, QPI_NO_MEMORY; nothing has changed then.
    void Alloc(uint32_t size);
    /// From now on the content is in the caller's buffer, which must outlive this object or the next Attach.
    void Attach(T* buffer, uint32_t capacity);

    /// Null while the capacity is 0.
    T* GetData() { return buffer_ ? buffer_ : own_.empty() ? nullptr : own_.data(); }
    const T* GetData() const { return const_cast<CQpiAllocator*>(this)->GetData(); }
    uint32_t GetSize() const { return size_; }
    uint32_t GetCapacity() const { return buffer_ ? bufferSize_ : static_cast<uint32_t>(own_.size()); }
    uint32_t GetStep() const { return step_; }

  private:
    std::vector<T> own_;  ///< its size is the capacity
    T* buffer_ = nullptr;
    uint32_t bufferSize_ = 0;
    uint32_t size_ = 0;
    uint32_t step_;
};

/// A block of bytes.
class WEFT_EXPORT CQpiArray : public CQpiAllocator<unsigned char> {
  public:
    using Bytes = std::span<const unsigned char>;

    explicit CQpiArray(uint32_t size = 0, uint32_t step = 1);
    CQpiArray(const CQpiArray& other);
    CQpiArray& operator=(const CQpiArray& other);

    Bytes GetBytes() const { return {GetData(), GetSize()}; }
    void Assign(Bytes bytes);
    void Append(Bytes bytes) { Insert(GetSize(), bytes); }
    /// Positions outside the block: QPI_INVALID_ARGUMENT.
    void Insert(uint32_t position, Bytes bytes);
    void Delete(uint32_t position, uint32_t count);
    int Compare(Bytes bytes) const;
};

/// A text with its terminator: char (UTF-8) or char16_t.
template <class T>
class WEFT_EXPORT CQpiString : public CQpiAllocator<T> {
  public:
    using View = std::basic_string_view<T>;

    CQpiString() = default;
    CQpiString(uint32_t size, uint32_t step);
    CQpiString(const T* text);
    explicit CQpiString(View text);
    CQpiString(const CQpiString& other);
    CQpiString& operator=(const CQpiString& other);
    CQpiString& operator=(const T* text);

    /// The text in place; an object without storage gets some first.
    T* GetPtr();
    View GetView() const;
    uint32_t GetLength() const { return static_cast<uint32_t>(GetView().size()); }
    /// Room for `size` units with the terminator; cuts a longer text.
    T* SetSize(uint32_t size);

    /// Each makes room for `places` units (at least the source's length) and leaves those not needed behind the text.
    void Assign(View text, uint32_t places = 0);
    void Append(View text, uint32_t places = 0) { Insert(GetLength(), text, places); }
    /// Positions outside the text: QPI_INVALID_ARGUMENT.
    void Insert(uint32_t position, View text, uint32_t places = 0);
    void Delete(uint32_t position, uint32_t count);
};

extern template class CQpiAllocator<unsigned char>;
extern template class CQpiAllocator<char>;
extern template class CQpiAllocator<char16_t>;
extern template class CQpiString<char>;
extern template class CQpiString<char16_t>;

#endif
