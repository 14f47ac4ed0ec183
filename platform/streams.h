/* Streams: the data of one card on its way between a map and an adapter.
 *
 *     QPIOBJ* stream;
 *     qpiStreamCreate(&stream, 1 << 20, NULL, NULL, 0);    1 MiB in memory, what is more in a temporary file
 *     qpiStreamWrite(stream, data, length);
 *     qpiStreamSeek(stream, 0, QPI_SEEK_START);
 *     qpiStreamRead(stream, buffer, sizeof buffer, &count);
 *
 * The data lie in pages, which are objects of their own: writers may fill a new page in place and hand it over, readers
 * may take the data page by page without copying. What a page refers to must stay until the stream is emptied. One
 * thread at a time uses a stream; it holds up to 2,147,483,647 bytes.
 */
#pragma once

#include "host/export.h"
#include "platform/objects.h"

enum { QPI_SEEK_START = 0, QPI_SEEK_CURRENT = 1, QPI_SEEK_END = 2 };

#ifdef __cplusplus
extern "C" {
#endif

/* For the streams of adapters that are made from now on: bytes in memory, and the folder of temporary files (empty: the
 * system's). */
WEFT_EXPORT int qpiSetGlobalStreamSettings(int threshold, const char* folder);

/* Up to `threshold` bytes stay in memory, more go to the file: the named one, else a temporary one in the folder. Both
 * texts may be null. The file goes with the stream unless `keep`; it then holds all of the data. */
WEFT_EXPORT int qpiStreamCreate(QPIOBJ** stream, int threshold, const char* folder, const char* fileName, int keep);
/* The stream is gone also when this tells that a file that stays could not be written. */
WEFT_EXPORT int qpiStreamDestroy(QPIOBJ* stream);
/* QPI_ILLEGAL_CALL once the stream has a file with data or pages were made for it. */
WEFT_EXPORT int qpiStreamModify(QPIOBJ* stream, int threshold, const char* folder, const char* fileName, int keep);

/* A page is the caller's until it is written, then the stream's. Pages that hold their data and pages that refer to the
 * caller's do not go together in one stream (QPI_ILLEGAL_CALL) before qpiStreamSetSize(stream, 0). */
WEFT_EXPORT int qpiStreamNewPage(QPIOBJ* stream, QPIOBJ** page, int size);
WEFT_EXPORT int qpiStreamNewPageCopy(QPIOBJ* stream, QPIOBJ** page, const void* data, int size);
WEFT_EXPORT int qpiStreamNewPageRef(QPIOBJ* stream, QPIOBJ** page, void* data, int size);
WEFT_EXPORT int qpiStreamDeletePage(QPIOBJ* stream, QPIOBJ* page);
WEFT_EXPORT int qpiStreamPageGetInfo(QPIOBJ* page, char** data, int* size);

WEFT_EXPORT int qpiStreamWrite(QPIOBJ* stream, const void* data, int length);
WEFT_EXPORT int qpiStreamWritePage(QPIOBJ* stream, QPIOBJ* page);
/* Only the page's first bytes; -1: all of them. */
WEFT_EXPORT int qpiStreamWritePageEx(QPIOBJ* stream, QPIOBJ* page, int length);
/* Beyond the end the stream grows by zeros. */
WEFT_EXPORT int qpiStreamSeek(QPIOBJ* stream, int offset, int origin);
/* *count is 0 at the end. */
WEFT_EXPORT int qpiStreamRead(QPIOBJ* stream, void* buffer, int length, int* count);
/* The data from the position on that lie together, as a page of the stream's, valid until the next call. */
WEFT_EXPORT int qpiStreamReadPage(QPIOBJ* stream, QPIOBJ** page);
/* Moves everything to the file. */
WEFT_EXPORT int qpiStreamFlush(QPIOBJ* stream);
WEFT_EXPORT int qpiStreamGetSize(QPIOBJ* stream, int* size);
WEFT_EXPORT int qpiStreamSetSize(QPIOBJ* stream, int size);
WEFT_EXPORT int qpiStreamIsEnd(QPIOBJ* stream, int* isEnd);
WEFT_EXPORT int qpiStreamTell(QPIOBJ* stream, int* position);
/* The whole stream, into a new file or behind what the file holds. */
WEFT_EXPORT int qpiStreamToFile(QPIOBJ* stream, const char* fileName, int append);
/* The bytes before the nearest delimiter, which is delimiters[*index]; up to the end and -1 when there is none. A null
 * pointer ends the delimiters; of two that begin at one place the first counts. */
WEFT_EXPORT int qpiStreamGetDelimitedLength(QPIOBJ* stream, const char* const* delimiters, const int* lengths,
                                            int* index, int* length);

#ifdef __cplusplus
}

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "host/files.h"

class WEFT_EXPORT CQpiStreamPage : public CQpiBase {
  public:
    /// What the memory holds is not defined.
    explicit CQpiStreamPage(uint32_t size);
    CQpiStreamPage(const void* data, uint32_t size, bool copy);

    char* GetData() const { return data_; }
    uint32_t GetSize() const { return size_; }
    std::string_view GetView() const { return {data_, size_}; }

  private:
    friend class CQpiStream;
    /// Writing into data that belong to someone else begins with a copy.
    void MakeOwn();

    std::unique_ptr<char[]> own_;
    char* data_;
    uint32_t size_;
};

class WEFT_EXPORT CQpiStream : public CQpiBase {
  public:
    CQpiStream(uint32_t threshold, const char* folder, const char* fileName, int keep);
    /// With the global settings.
    CQpiStream();
    ~CQpiStream() override;
    void Modify(uint32_t threshold, const char* folder, const char* fileName, int keep);

    uint32_t GetSize() const { return static_cast<uint32_t>(fileSize_ + pagesSize_); }
    uint32_t Tell() const { return static_cast<uint32_t>(position_); }
    int IsEnd() const { return position_ >= GetSize(); }
    void SetSize(uint32_t size);
    void Seek(int offset, int origin);

    uint32_t Write(const void* data, uint32_t length);
    /// -1: the page's size. After a failure the page is still the caller's.
    void WritePage(CQpiStreamPage* page, int length = -1);
    uint32_t Read(void* buffer, uint32_t length);
    CQpiStreamPage* ReadPage();
    void Flush();
    /// A file that stays gets what it lacks. The destructor does the same, but has nobody to tell a failure.
    void SaveKeptFile();
    void ToFile(const char* fileName, int append);
    uint32_t GetDelimitedLength(const char* const* delimiters, const int* lengths, int& index);
    /// Whether the text begins with one of the delimiters.
    static bool DelimiterMatch(std::string_view text, const char* const* delimiters, const int* lengths, int& index);

    CQpiStreamPage* NewPage(uint32_t size);
    CQpiStreamPage* NewPage(const void* data, uint32_t size, int copy);
    void DeletePage(CQpiStreamPage* page);

  private:
    enum class PageMode { None, Own, Referenced };
    struct PlacedPage {
        uint64_t start;  ///< within the pages
        std::unique_ptr<CQpiStreamPage> page;
    };

    void UsePages(PageMode mode);
    std::vector<PlacedPage>::iterator PageAt(uint64_t offset);
    void AppendPage(std::unique_ptr<CQpiStreamPage>&& page);
    void AppendZeros(uint64_t count);
    void CutPages(uint64_t size);

    [[noreturn]] void FailFile(int code, const char* function, const std::error_code& why) const;
    void OpenFile();
    void CloseFile();
    void WriteFile(uint64_t position, std::string_view data);
    /// Copies what there is, at most `length` bytes, whatever the stream's position.
    size_t ReadAt(uint64_t position, char* buffer, size_t length);
    // These replace what there is from the position on, and give what is left of the data.
    std::string_view OverwriteFile(std::string_view data);
    std::string_view OverwritePages(std::string_view data);
    bool FitsMemory(uint64_t size) const;
    /// Moves the pages to the file when so many more bytes are too many for memory.
    void MakeRoom(uint64_t count);
    void CheckEnd(uint64_t length) const;

    // The stream is the first fileSize_ bytes of the file, then the pages.
    weft::File file_;
    uint64_t fileSize_ = 0;
    std::string fileName_, folder_;
    bool keepsFile_ = false;
    std::vector<PlacedPage> pages_;
    uint64_t pagesSize_ = 0;

    uint64_t position_ = 0;
    uint32_t threshold_;
    PageMode mode_ = PageMode::None;
    std::unique_ptr<CQpiStreamPage> lastRead_;
};

#endif
