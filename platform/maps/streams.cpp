/*
 * Stores a stream of bytes in two parts: the first fileSize_ bytes lie in a file, the rest in a
 * list of pages in memory, whose starts count from the end of the file part. New data go to pages
 * while they fit the threshold; Flush moves the pages to the file and so shifts the border between
 * the parts. Read, Write, Seek and the page methods share position_, which may lie in either part.
 * The C functions at the end check pointers, convert counts and call these methods.
 */
#include "platform/streams.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <mutex>

#include "host/immortal.h"
#include "host/notices.h"
#include "host/texts.h"
#include "platform/base/entry.h"

using namespace weft;
using namespace weft::platform;

// --------------------------------------------------------------------------------- Settings of the streams of adapters

namespace {

struct GlobalSettings {
    std::mutex lock;
    uint32_t threshold = 500u << 20;
    std::string folder;
};
GlobalSettings& TheSettings() {
    static Immortal<GlobalSettings> settings;
    return *settings;
}

std::string TextOf(const char* text) {
    return std::string(TextView(text));
}

// The C functions pass sizes and positions as int, so a stream must not grow beyond what an int
// can hold.
constexpr uint64_t kLargestStream = INT_MAX;

}  // namespace

// --------------------------------------------------------------------------------------------------------------- Pages

CQpiStreamPage::CQpiStreamPage(uint32_t size)
    : CQpiBase(QPI_KIND_STREAM_PAGE),
      own_(std::make_unique_for_overwrite<char[]>(size)),
      data_(own_.get()),
      size_(size) {}

// Without copy the page only refers to the caller's memory, which must outlive it. The cast drops
// const, so code that writes into such a page calls MakeOwn first, as OverwritePages does.
CQpiStreamPage::CQpiStreamPage(const void* data, uint32_t size, bool copy)
    : CQpiBase(QPI_KIND_STREAM_PAGE), data_(static_cast<char*>(const_cast<void*>(data))), size_(size) {
    if (copy) MakeOwn();
}

void CQpiStreamPage::MakeOwn() {
    if (own_) return;
    own_ = std::make_unique_for_overwrite<char[]>(size_);
    std::copy_n(data_, size_, own_.get());
    data_ = own_.get();
}

CQpiStreamPage* CQpiStream::NewPage(uint32_t size) {
    UsePages(PageMode::Own);
    // The caller owns the new page until WritePage accepts it or DeletePage ends it.
    return std::make_unique<CQpiStreamPage>(size).release();
}

CQpiStreamPage* CQpiStream::NewPage(const void* data, uint32_t size, int copy) {
    UsePages(copy ? PageMode::Own : PageMode::Referenced);
    return std::make_unique<CQpiStreamPage>(data, size, copy != 0).release();
}

void CQpiStream::DeletePage(CQpiStreamPage* page) {
    // A part belongs to the stream already, in pages_ or lastRead_, and deleting it here would
    // destroy it twice. A null page passes and nothing happens.
    if (page && page->IsPart()) Fail(QPI_ILLEGAL_CALL, "CQpiStream::DeletePage");
    std::unique_ptr<CQpiStreamPage> owned(page);
}

void CQpiStream::UsePages(PageMode mode) {
    // The first new page fixes the mode: owned and referenced pages cannot both be made for one
    // stream until SetSize(0) sets it back to None.
    if (mode_ != PageMode::None && mode_ != mode) Fail(QPI_ILLEGAL_CALL, "CQpiStream::NewPage");
    mode_ = mode;
}

/// The page that holds the byte; none at the end.
std::vector<CQpiStream::PlacedPage>::iterator CQpiStream::PageAt(uint64_t offset) {
    if (offset >= pagesSize_) return pages_.end();
    // Finds the first page that starts after the offset and steps back one. With starts 0, 100 and
    // 250, offset 100 finds 250 and returns the page at 100. The step back is valid because the
    // first page starts at 0.
    auto isBefore = [](uint64_t at, const PlacedPage& place) { return at < place.start; };
    return std::prev(std::upper_bound(pages_.begin(), pages_.end(), offset, isBefore));
}

void CQpiStream::AppendPage(std::unique_ptr<CQpiStreamPage>&& page) {
    // The place is made with a null page first. If the vector cannot grow, the exception leaves
    // the page with the caller and pagesSize_ unchanged, which WritePage relies on.
    pages_.push_back({pagesSize_, nullptr});
    page->SetPart(true);
    pagesSize_ += page->size_;
    pages_.back().page = std::move(page);
}

void CQpiStream::CutPages(uint64_t size) {
    // size counts from the end of the file part. With two pages of 100 bytes, CutPages(150)
    // shortens the second to 50 bytes, while CutPages(100) erases it whole because it starts at
    // the cut.
    auto cut = PageAt(size);
    if (cut != pages_.end() && cut->start < size) {
        cut->page->size_ = static_cast<uint32_t>(size - cut->start);
        ++cut;
    }
    pages_.erase(cut, pages_.end());
    pagesSize_ = size;
}

// ------------------------------------------------------------------------------------------------------------ The file

/// Callers get a number only: people hear which folder it is, and the setting that names it.
void CQpiStream::FailFile(int code, const char* function, const std::error_code& why) const {
    const auto isOfSettings = [this] {
        const std::lock_guard guard(TheSettings().lock);
        return folder_ == TheSettings().folder;
    };
    if (fileName_.empty() && isOfSettings()) {
        const std::string folder = folder_.empty() ? TemporaryFolder() : folder_;
        Notify("Streams", "Data that are too large for memory cannot be kept in " + folder +
                              " (StreamMaxMemDirectory): " + why.message());
    }
    Fail(code, function);
}

void CQpiStream::OpenFile() {
    if (file_) return;
    if (fileName_.empty()) {
        file_ = File::CreateUnique(folder_.empty() ? TemporaryFolder() : folder_, "qpi");
    } else {
        file_ = File(fileName_, FileMode::Create);
    }
    if (!file_) FailFile(QPI_FILE_OPEN_FAILED, "CQpiStreamFile::_Open", file_.Error());
}

void CQpiStream::CloseFile() {
    if (!file_) return;
    const std::string path = file_.Path();
    // SetSize can lower fileSize_ without shortening the file, so a kept file is cut to its real
    // content here. The path was read before because file_ is empty when RemoveFile needs it.
    if (keepsFile_) file_.Truncate(fileSize_);
    file_ = File();
    if (!keepsFile_) RemoveFile(path);
}

void CQpiStream::WriteFile(uint64_t position, std::string_view data) {
    OpenFile();
    if (!file_.WriteAt(position, data.data(), data.size()))
        FailFile(QPI_FILE_WRITE_FAILED, "CQpiStreamFile::Write", {errno, std::generic_category()});
}

void CQpiStream::Flush() {
    // With 1000 bytes in the file, pages that start at 0 and 100 go to 1000 and 1100. The sizes
    // and the list change only after all writes have succeeded, so after a failure the pages are
    // still there and a later Flush writes the same places again.
    for (const PlacedPage& place : pages_) WriteFile(fileSize_ + place.start, place.page->GetView());
    fileSize_ += pagesSize_;
    pages_.clear();
    pagesSize_ = 0;
}

// ------------------------------------------------------------------------------------------------------------- Streams

CQpiStream::CQpiStream(uint32_t threshold, const char* folder, const char* fileName, int keep)
    : CQpiBase(QPI_KIND_STREAM),
      fileName_(TextOf(fileName)),
      folder_(TextOf(folder)),
      keepsFile_(keep != 0),
      threshold_(threshold) {}

CQpiStream::CQpiStream() : CQpiBase(QPI_KIND_STREAM) {
    const std::lock_guard guard(TheSettings().lock);
    threshold_ = TheSettings().threshold;
    folder_ = TheSettings().folder;
}

void CQpiStream::SaveKeptFile() {
    if (keepsFile_ && (file_ || !fileName_.empty())) Flush();
}

CQpiStream::~CQpiStream() {
    try {
        SaveKeptFile();
    } catch (const std::exception&) {
        // Nobody is left to be told; the file holds what could be written.
    }
    CloseFile();
}

void CQpiStream::Modify(uint32_t threshold, const char* folder, const char* fileName, int keep) {
    if (mode_ != PageMode::None || fileSize_) Fail(QPI_ILLEGAL_CALL, "CQpiStream::Modify");
    // The old file is closed before keepsFile_ changes, because the old setting decides whether it
    // is kept or removed.
    CloseFile();
    fileName_ = TextOf(fileName);
    folder_ = TextOf(folder);
    keepsFile_ = keep != 0;
    threshold_ = threshold;
}

/// Pages that refer to data of others never move to the file on their own.
bool CQpiStream::FitsMemory(uint64_t size) const {
    return mode_ == PageMode::Referenced || size <= threshold_;
}

void CQpiStream::MakeRoom(uint64_t count) {
    // With a threshold of 1000 and 600 bytes in pages, 500 more make 1100, so the pages are
    // flushed and the 500 fit. 1500 new bytes do not fit even then, and the callers send them
    // straight to the file.
    if (!FitsMemory(count + pagesSize_)) Flush();
}

void CQpiStream::AppendZeros(uint64_t count) {
    MakeRoom(count);
    if (FitsMemory(count)) {
        auto page = std::make_unique<CQpiStreamPage>(static_cast<uint32_t>(count));
        std::fill_n(page->data_, count, '\0');
        return AppendPage(std::move(page));
    }
    // count alone is above the threshold here, so MakeRoom has emptied the pages, and the file can
    // grow without their starts going wrong.
    OpenFile();
    // Bytes of an earlier, longer content go first.
    if (!file_.Truncate(fileSize_) || !file_.Truncate(fileSize_ + count))
        FailFile(QPI_FILE_WRITE_FAILED, "CQpiStreamFile::SetSize", file_.Error());
    fileSize_ += count;
}

void CQpiStream::SetSize(uint32_t size) {
    // With 1000 bytes in the file and 300 in pages, size 1500 appends 200 zeros, 1200 cuts the
    // pages to 200, and 800 drops all pages and lowers fileSize_. In the last case the file itself
    // is not shortened.
    if (size > GetSize()) {
        AppendZeros(size - GetSize());
    } else if (size > fileSize_) {
        CutPages(size - fileSize_);
    } else {
        fileSize_ = size;
        CutPages(0);
    }
    if (!size) mode_ = PageMode::None;
    position_ = std::min<uint64_t>(position_, size);
}

void CQpiStream::Seek(int offset, int origin) {
    if (origin < QPI_SEEK_START || origin > QPI_SEEK_END) Fail(QPI_INVALID_ARGUMENT, "_GetAbsolutePos");
    // origin is the index, so the three constants have to be 0, 1 and 2 in this order. The sum is
    // made in 64 bits, since position and offset together can pass INT_MAX.
    const int64_t starts[] = {0, static_cast<int64_t>(position_), static_cast<int64_t>(GetSize())};
    const int64_t target = starts[origin] + offset;
    if (target < 0 || target > static_cast<int64_t>(kLargestStream)) Fail(QPI_INVALID_SEEK, "CQpiStream::Seek");
    // A seek past the end fills the gap with zeros at once, so position_ does not come to lie
    // beyond the size: from size 100, 50 past the end gives 150 and 50 new zeros.
    if (target > GetSize()) AppendZeros(static_cast<uint64_t>(target) - GetSize());
    position_ = static_cast<uint64_t>(target);
}

void CQpiStream::CheckEnd(uint64_t length) const {
    if (position_ + length > kLargestStream) Fail(QPI_FILE_WRITE_FAILED, "CQpiStream::Write");
}

std::string_view CQpiStream::OverwriteFile(std::string_view data) {
    if (position_ >= fileSize_) return data;
    // Only what lies before fileSize_ is written: at position 990 of 1000, 30 bytes split into 10
    // for the file and 20 that are returned.
    const std::string_view inside = data.substr(0, fileSize_ - position_);
    WriteFile(position_, inside);
    position_ += inside.size();
    return data.substr(inside.size());
}

std::string_view CQpiStream::OverwritePages(std::string_view data) {
    // position_ must not lie in the file part, or the subtraction would wrap; Write sees to that
    // with OverwriteFile. position_ grows with each page, so within is 0 from the second page on.
    for (auto place = PageAt(position_ - fileSize_); place != pages_.end() && !data.empty(); ++place) {
        CQpiStreamPage& page = *place->page;
        page.MakeOwn();
        const uint64_t within = position_ - fileSize_ - place->start;
        const size_t count = data.copy(page.data_ + within, page.size_ - within);
        position_ += count;
        data.remove_prefix(count);
    }
    return data;
}

uint32_t CQpiStream::Write(const void* data, uint32_t length) {
    CheckEnd(length);
    std::string_view rest = OverwriteFile({static_cast<const char*>(data), length});
    if (rest.empty()) return length;
    MakeRoom(rest.size());
    // The position may lie inside the file by now.
    rest = OverwriteFile(rest);
    if (!FitsMemory(rest.size())) {
        // MakeRoom has emptied the pages, and the second OverwriteFile has brought position_ to
        // fileSize_, so the rest goes exactly behind the file part.
        WriteFile(fileSize_, rest);
        fileSize_ += rest.size();
    } else {
        rest = OverwritePages(rest);
        if (!rest.empty())
            AppendPage(std::make_unique<CQpiStreamPage>(rest.data(), static_cast<uint32_t>(rest.size()), true));
    }
    position_ += rest.size();
    return length;
}

void CQpiStream::WritePage(CQpiStreamPage* page, int length) {
    constexpr const char* kName = "CQpiStream::WritePage";
    if (!page) Fail(QPI_NULL_ARGUMENT, kName);
    if (page->IsPart()) Fail(QPI_ILLEGAL_CALL, kName);
    // -1 means the whole page. Another negative length becomes a huge unsigned number, -2 giving
    // 4294967294, and fails the next check.
    const uint32_t size = length == -1 ? page->size_ : static_cast<uint32_t>(length);
    if (size > page->size_) Fail(QPI_INVALID_ARGUMENT, kName);

    // On success the stream has taken the page, or has copied its bytes and destroys it; the
    // handler releases it so that after a failure the caller still owns it.
    std::unique_ptr<CQpiStreamPage> owned(page);
    try {
        if (!IsEnd() || !FitsMemory(size)) {
            Write(page->data_, size);
            return;
        }
        CheckEnd(size);
        MakeRoom(size);
        page->size_ = size;
        AppendPage(std::move(owned));
        position_ += size;
    } catch (...) {
        (void)owned.release();
        throw;
    }
}

size_t CQpiStream::ReadAt(uint64_t position, char* buffer, size_t length) {
    size_t done = 0;
    if (position < fileSize_) {
        const size_t inside = std::min<uint64_t>(length, fileSize_ - position);
        done = file_.ReadAt(position, buffer, inside);
        if (done < inside) Fail(QPI_FILE_READ_FAILED, "CQpiStreamFile::Read");
    }
    if (done == length) return done;
    // Here the file part has been read to its end, or position was behind it. Reading 30 bytes at
    // 990 with fileSize_ 1000 takes 10 from the file, then 20 from offset 0 of the pages. Fewer
    // bytes come back only at the end of the stream.
    uint64_t offset = position + done - fileSize_;
    for (auto place = PageAt(offset); place != pages_.end() && done < length; ++place) {
        const size_t count = place->page->GetView().copy(buffer + done, length - done, offset - place->start);
        offset += count;
        done += count;
    }
    return done;
}

uint32_t CQpiStream::Read(void* buffer, uint32_t length) {
    const size_t count = ReadAt(position_, static_cast<char*>(buffer), length);
    position_ += count;
    return static_cast<uint32_t>(count);
}

CQpiStreamPage* CQpiStream::ReadPage() {
    if (IsEnd()) Fail(QPI_END_OF_FILE, "CQpiStream::ReadPage");
    // One call returns either all that is left of the file part, copied, or the rest of one page,
    // referred to in place and good only while the stream keeps that page. The result stays in
    // lastRead_ and ends with the next ReadPage.
    if (position_ < fileSize_) {
        lastRead_ = std::make_unique<CQpiStreamPage>(static_cast<uint32_t>(fileSize_ - position_));
        ReadAt(position_, lastRead_->data_, lastRead_->size_);
    } else {
        const uint64_t offset = position_ - fileSize_;
        const auto place = PageAt(offset);
        const std::string_view rest = place->page->GetView().substr(offset - place->start);
        lastRead_ = std::make_unique<CQpiStreamPage>(rest.data(), static_cast<uint32_t>(rest.size()), false);
    }
    lastRead_->SetPart(true);
    position_ += lastRead_->size_;
    return lastRead_.get();
}

void CQpiStream::ToFile(const char* fileName, int append) {
    constexpr const char* kName = "CQpiStream::ToFile";
    if (!fileName) Fail(QPI_NULL_ARGUMENT, kName);
    // Its own file would be emptied before it is read.
    if (file_ && IsSameFile(fileName, file_.Path())) Fail(QPI_FILE_OPEN_FAILED, kName);
    std::optional<FileReplacement> replacement;
    if (!append) replacement.emplace(fileName);
    File added = append ? File(fileName, FileMode::Append) : File();
    File& file = append ? added : replacement->Content();
    if (!file) Fail(QPI_FILE_OPEN_FAILED, kName);
    const uint64_t before = file.Size().value_or(0);
    std::vector<char> buffer(std::min<uint32_t>(GetSize(), 1 << 16));
    for (uint64_t at = 0; at < GetSize();) {
        const size_t count = ReadAt(at, buffer.data(), buffer.size());
        if (!file.Write(buffer.data(), count)) break;
        at += count;
    }
    if (append && file.Error()) file.Truncate(before);
    // Both branches are true on failure: Close returns whether it worked, Commit an error.
    if (append ? file.Error() || !file.Close() : static_cast<bool>(replacement->Commit()))
        Fail(QPI_FILE_WRITE_FAILED, kName);
}

// ---------------------------------------------------------------------------------------------------------- Delimiters

bool CQpiStream::DelimiterMatch(std::string_view text, const char* const* delimiters, const int* lengths, int& index) {
    for (int i = 0; delimiters[i]; ++i) {
        // A length below 1 counts as 1. The first match in list order wins, so a longer delimiter
        // has to stand before its own beginning to be found.
        const size_t length = static_cast<size_t>(std::max(lengths[i], 1));
        if (!text.starts_with(std::string_view(delimiters[i], length))) continue;
        index = i;
        return true;
    }
    return false;
}

uint32_t CQpiStream::GetDelimitedLength(const char* const* delimiters, const int* lengths, int& index) {
    constexpr size_t kFirstWindow = 256, kLargestWindow = 1 << 16;
    std::array<bool, UCHAR_MAX + 1> isFirstByte{};
    size_t longest = 1;
    for (int i = 0; delimiters[i]; ++i) {
        isFirstByte[static_cast<uint8_t>(delimiters[i][0])] = true;
        longest = std::max(longest, static_cast<size_t>(std::max(lengths[i], 1)));
    }
    index = -1;
    std::string window;
    // The nearest delimiter is mostly near, so windows begin small.
    for (size_t at = position_, places = kFirstWindow;; at += places, places = std::min(2 * places, kLargestWindow)) {
        // The window holds the places to search and longest - 1 bytes more, so a delimiter that
        // begins at the last place is still whole. For a longest of 2 the first window has 257
        // bytes, and the next starts 256 bytes further on.
        window.resize(places + longest - 1);
        const std::string_view text(window.data(), ReadAt(at, window.data(), window.size()));
        const bool isLast = text.size() < window.size();
        const size_t end = isLast ? text.size() : places;
        for (size_t i = 0; i < end; ++i)
            if (isFirstByte[static_cast<uint8_t>(text[i])] &&
                DelimiterMatch(text.substr(i), delimiters, lengths, index))
                return static_cast<uint32_t>(at + i - position_);
        if (isLast) return static_cast<uint32_t>(at + end - position_);
    }
}

// ---------------------------------------------------------------------------------------------------------------- In C

namespace {

template <class Body>
int WithStream(QPIOBJ* stream, const char* function, Body&& body) {
    return WithObject<CQpiStream>(stream, QPI_KIND_STREAM, function, body);
}

CQpiStreamPage* PageOf(QPIOBJ* page) {
    return &Checked<CQpiStreamPage>(page, QPI_KIND_STREAM_PAGE);
}

}  // namespace

int qpiSetGlobalStreamSettings(int threshold, const char* folder) {
    constexpr size_t kLongestFolder = 2047;
    return Enter(__func__, [&] {
        Require(folder);
        const std::lock_guard guard(TheSettings().lock);
        // A negative number turns into a threshold above INT_MAX, larger than a stream can get, so
        // nothing moves to the file for its size.
        TheSettings().threshold = static_cast<uint32_t>(threshold);
        TheSettings().folder = TextView(folder, kLongestFolder);
    });
}

int qpiStreamCreate(QPIOBJ** stream, int threshold, const char* folder, const char* fileName, int keep) {
    return Create(stream, __func__, [&] {
        return std::make_unique<CQpiStream>(static_cast<uint32_t>(threshold), folder, fileName, keep);
    });
}

int qpiStreamDestroy(QPIOBJ* stream) {
    return WithStream(stream, __func__, [](CQpiStream& s) {
        // Ownership is taken first, so the stream ends even if saving throws. SaveKeptFile is
        // called here because the destructor swallows its errors; after a success the destructor
        // finds no pages left to write.
        const std::unique_ptr<CQpiStream> ended = TakeOver(s);
        s.SaveKeptFile();
    });
}

int qpiStreamModify(QPIOBJ* stream, int threshold, const char* folder, const char* fileName, int keep) {
    return WithStream(stream, __func__,
                      [&](CQpiStream& s) { s.Modify(static_cast<uint32_t>(threshold), folder, fileName, keep); });
}

int qpiStreamNewPage(QPIOBJ* stream, QPIOBJ** page, int size) {
    return WithStream(stream, __func__, [&](CQpiStream& s) {
        // Checked first, because a page made without a place to return it would have no owner.
        Require(page);
        *page = s.NewPage(Count(size));
    });
}

int qpiStreamNewPageCopy(QPIOBJ* stream, QPIOBJ** page, const void* data, int size) {
    return WithStream(stream, __func__, [&](CQpiStream& s) {
        if (size) Require(data);
        Require(page);
        *page = s.NewPage(data, Count(size), 1);
    });
}

int qpiStreamNewPageRef(QPIOBJ* stream, QPIOBJ** page, void* data, int size) {
    return WithStream(stream, __func__, [&](CQpiStream& s) {
        if (size) Require(data);
        Require(page);
        *page = s.NewPage(data, Count(size), 0);
    });
}

int qpiStreamDeletePage(QPIOBJ* stream, QPIOBJ* page) {
    return WithStream(stream, __func__, [&](CQpiStream& s) { s.DeletePage(PageOf(page)); });
}

int qpiStreamPageGetInfo(QPIOBJ* page, char** data, int* size) {
    return WithObject<CQpiStreamPage>(page, QPI_KIND_STREAM_PAGE, __func__, [&](CQpiStreamPage& p) {
        Require(size);
        Require(data) = p.GetData();
        *size = static_cast<int>(p.GetSize());
    });
}

int qpiStreamWrite(QPIOBJ* stream, const void* data, int length) {
    return WithStream(stream, __func__, [&](CQpiStream& s) {
        if (length) Require(data);
        s.Write(data, Count(length));
    });
}

int qpiStreamWritePage(QPIOBJ* stream, QPIOBJ* page) {
    return WithStream(stream, __func__, [&](CQpiStream& s) { s.WritePage(PageOf(page)); });
}

int qpiStreamWritePageEx(QPIOBJ* stream, QPIOBJ* page, int length) {
    return WithStream(stream, __func__, [&](CQpiStream& s) { s.WritePage(PageOf(page), length); });
}

int qpiStreamSeek(QPIOBJ* stream, int offset, int origin) {
    return WithStream(stream, __func__, [&](CQpiStream& s) { s.Seek(offset, origin); });
}

int qpiStreamRead(QPIOBJ* stream, void* buffer, int length, int* count) {
    return WithStream(stream, __func__, [&](CQpiStream& s) {
        if (length) Require(buffer);
        Require(count);
        *count = static_cast<int>(s.Read(buffer, Count(length)));
    });
}

int qpiStreamReadPage(QPIOBJ* stream, QPIOBJ** page) {
    return WithStream(stream, __func__, [&](CQpiStream& s) {
        Require(page);
        *page = s.ReadPage();
    });
}

int qpiStreamFlush(QPIOBJ* stream) {
    return WithStream(stream, __func__, [](CQpiStream& s) { s.Flush(); });
}

int qpiStreamGetSize(QPIOBJ* stream, int* size) {
    return WithStream(stream, __func__, [&](CQpiStream& s) { Require(size) = static_cast<int>(s.GetSize()); });
}

int qpiStreamSetSize(QPIOBJ* stream, int size) {
    return WithStream(stream, __func__, [&](CQpiStream& s) { s.SetSize(Count(size)); });
}

int qpiStreamIsEnd(QPIOBJ* stream, int* isEnd) {
    return WithStream(stream, __func__, [&](CQpiStream& s) { Require(isEnd) = s.IsEnd(); });
}

int qpiStreamTell(QPIOBJ* stream, int* position) {
    return WithStream(stream, __func__, [&](CQpiStream& s) { Require(position) = static_cast<int>(s.Tell()); });
}

int qpiStreamToFile(QPIOBJ* stream, const char* fileName, int append) {
    return WithStream(stream, __func__, [&](CQpiStream& s) { s.ToFile(fileName, append); });
}

int qpiStreamGetDelimitedLength(QPIOBJ* stream, const char* const* delimiters, const int* lengths, int* index,
                                int* length) {
    return WithStream(stream, __func__, [&](CQpiStream& s) {
        Require(delimiters);
        Require(lengths);
        // index has to be checked before the last statement, whose right side uses *index before
        // Require(length) runs.
        Require(index);
        Require(length) = static_cast<int>(s.GetDelimitedLength(delimiters, lengths, *index));
    });
}
