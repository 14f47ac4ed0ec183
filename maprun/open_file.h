// What a run has open by a handle, and where its bytes lie: a class for each kind of place.
//
// The engine reads and writes at positions that an OpenFile keeps; a CardFile knows only bytes. Where a card's data
// lie, its adapter tells (PlaceOfData of formats/adapters.h); a new kind of place is a new class, and a line in
// RunFiles::OpenCard.

#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <system_error>

#include "host/files.h"
#include "host/threads.h"
#include "maprun/run_records.h"

namespace weft::maprun {

class CardFile {
  public:
    virtual ~CardFile() = default;

    virtual uint64_t Size() = 0;
    /// Bytes read; fewer than asked for only at the end or after an error.
    virtual size_t Read(uint64_t at, char* buffer, size_t size) = 0;
    /// The same on any thread, while others use the file; -1 when that cannot be.
    virtual int64_t ReadAside(uint64_t /*at*/, char* /*buffer*/, size_t /*size*/) { return -1; }
    /// True when everything was written.
    virtual bool Write(uint64_t /*at*/, const char* /*data*/, size_t /*size*/) { return false; }
    virtual void CutTo(uint64_t /*size*/) {}
    /// False when something that was written is lost.
    virtual bool Close() { return true; }
    /// Why the last operation that failed did so.
    virtual std::error_code Error() const { return {}; }

    // Cards whose data come and go through adapters have more to do than their bytes.

    /// The engine has read or built the card in this burst: so many bytes, with this run code. False when the adapter
    /// fails.
    virtual bool Complete(uint32_t /*bytes*/, uint16_t /*code*/) { return true; }
    /// Whether a source has no more; `hasEnded` tells that its bytes have ended.
    virtual bool IsAtEnd(bool hasEnded) { return hasEnded; }
    /// The burst is over, or the whole run, with this code or 0 when that succeeded. The run code of a failure, or 0.
    virtual uint16_t Settle(uint16_t /*code*/, bool /*isOver*/) { return 0; }
    /// Of a run that failed: gets what no burst was given any more, and nobody gives again. False when there is none.
    virtual bool FetchRest() { return false; }
    /// The next burst has bytes of its own, from 0 on.
    virtual bool StartsAnew() { return false; }
};

/// A file, a pipe or a terminal. A pipe that is read needs a file for what it has given, as rules look back at it.
class DiskFile : public CardFile {
  public:
    /// What lies behind `end` is not read.
    explicit DiskFile(File file, File passed = {}, uint64_t end = UINT64_MAX)
        : file_(std::move(file)), passed_(std::move(passed)), end_(end) {}

    uint64_t Size() override { return std::min(file_.Size().value_or(0), end_); }
    size_t Read(uint64_t at, char* buffer, size_t size) override;
    int64_t ReadAside(uint64_t at, char* buffer, size_t size) override {
        return passed_ ? -1 : static_cast<int64_t>(file_.ReadAt(at, buffer, UpToEnd(at, size)));
    }
    bool Write(uint64_t at, const char* data, size_t size) override;
    void CutTo(uint64_t size) override { file_.Truncate(size); }
    bool Close() override { return file_.Close(); }
    std::error_code Error() const override { return file_.Error() ? file_.Error() : passed_.Error(); }

  protected:
    const File& Opened() const { return file_; }

  private:
    /// Moves the system's position only when it stands elsewhere, so that pipes can be written too.
    bool MoveTo(uint64_t at);
    size_t ReadPipe(uint64_t at, char* buffer, size_t size);
    size_t UpToEnd(uint64_t at, size_t size) const { return std::min<uint64_t>(size, end_ - std::min(at, end_)); }

    File file_, passed_;
    const uint64_t end_;
    uint64_t position_ = 0;  // where the system reads and writes next
};

/// New data of a target, which are to be on the disk soon after their end. The disk begins with them while more are
/// written: to wait for much of it in the end would take a large part of the run.
class TargetFile : public DiskFile {
  public:
    explicit TargetFile(File file) : DiskFile(std::move(file)) {}
    ~TargetFile() override { flush_.Join(); }

    bool Write(uint64_t at, const char* data, size_t size) override;
    bool Close() override {
        flush_.Join();
        return DiskFile::Close();
    }

  private:
    Thread flush_;
    std::atomic<bool> isFlushing_ = false;
    uint64_t begun_ = 0;  ///< before it, all is on its way to the disk
};

/// A pipe, a terminal or another device that gets an output. Rules look back at what it got, so a file has the same, as
/// long as there is room for it: most rules never do.
class DeviceTarget : public CardFile {
  public:
    DeviceTarget(File device, File copy)
        : before_(device.Size().value_or(0)), device_(std::move(device)), copy_(std::move(copy)) {}

    uint64_t Size() override { return size_; }
    size_t Read(uint64_t at, char* buffer, size_t size) override { return isWhole_ ? copy_.Read(at, buffer, size) : 0; }
    int64_t ReadAside(uint64_t at, char* buffer, size_t size) override {
        return isWhole_ ? copy_.ReadAside(at, buffer, size) : -1;
    }
    bool Write(uint64_t at, const char* data, size_t size) override {
        size_ = std::max(size_, at + size);
        if (isWhole_ && !copy_.Write(at, data, size)) {
            isWhole_ = false;
            copy_.CutTo(0);
        }
        return device_.Write(at, data, size);
    }
    void CutTo(uint64_t size) override {
        size_ = size;
        device_.CutTo(before_ + size);
        if (isWhole_) copy_.CutTo(size);
    }
    bool Close() override { return device_.Close(); }
    std::error_code Error() const override { return device_.Error() ? device_.Error() : copy_.Error(); }

  private:
    const uint64_t before_;  ///< what lies in a file to which a stream leads
    uint64_t size_ = 0;
    bool isWhole_ = true;  ///< the copy
    DiskFile device_, copy_;
};

/// What a file that was opened gives to read and write; else why it was not.
std::error_code Use(File file, std::unique_ptr<CardFile>& bytes, File passed = {});
/// Goes with its last user, even when the program is killed.
File NamelessFile();

/// Data that the caller of the run has in memory.
class GivenData : public CardFile {
  public:
    explicit GivenData(std::string_view data) : data_(data) {}
    uint64_t Size() override { return data_.size(); }
    size_t Read(uint64_t at, char* buffer, size_t size) override;
    int64_t ReadAside(uint64_t at, char* buffer, size_t size) override {
        return static_cast<int64_t>(Read(at, buffer, size));
    }

  private:
    std::string_view data_;
};

/// Data that the run makes in memory.
class GrownData : public CardFile {
  public:
    explicit GrownData(std::string& data) : data_(data) {}
    uint64_t Size() override { return data_.size(); }
    size_t Read(uint64_t at, char* buffer, size_t size) override { return GivenData(data_).Read(at, buffer, size); }
    bool Write(uint64_t at, const char* data, size_t size) override;
    void CutTo(uint64_t size) override { data_.resize(size); }

  private:
    std::string& data_;
};

/// Data that nobody wants.
class DroppedData : public CardFile {
  public:
    uint64_t Size() override { return size_; }
    size_t Read(uint64_t, char*, size_t) override { return 0; }
    bool Write(uint64_t at, const char*, size_t size) override {
        size_ = std::max(size_, at + size);
        return true;
    }
    void CutTo(uint64_t size) override { size_ = size; }

  private:
    uint64_t size_ = 0;
};

/// A part of a file that the calling map has open.
class FilePart : public CardFile {
  public:
    FilePart(CardFile& whole, uint64_t start, uint64_t length) : whole_(whole), start_(start), length_(length) {}
    uint64_t Size() override { return length_; }
    size_t Read(uint64_t at, char* buffer, size_t size) override;

  private:
    CardFile& whole_;
    const uint64_t start_, length_;
};

/// A place in a card's data, and the number of its line.
struct LinePlace {
    uint64_t offset = 0, line = 1;
};

/// Small pieces are written once they are so many.
inline constexpr size_t kGatheredBytes = 64 * 1024;

/// What a handle of the engine stands for.
struct OpenFile {
    std::unique_ptr<CardFile> bytes;
    RunCard* card = nullptr;  ///< null: a file of the run's own
    std::string ownName;      ///< of that
    uint64_t position = 0;
    bool atEnd = false;        ///< a read has found the end
    uint64_t burstStart = 0;   ///< positions of the engine count from here
    uint32_t burstBytes = 0;   ///< to be added to it once the burst is done
    bool isDone = false;       ///< in this burst
    uint64_t sizeBefore = 0;   ///< of an output card's file that grows
    std::string joint;         ///< comes between an earlier burst and this one, once that has data
    uint32_t joined = 0;       ///< its size, since it stands there: the burst begins behind it
    uint64_t linesBefore = 0;  ///< of a query that is read in bursts, each of which has bytes of its own
    uint64_t linesOfBurst = 0;
    LinePlace lineOfBurst;  ///< the latest burst of which somebody had to know; lines of later ones count from there

    bool isAuditLog = false;  ///< small pieces are written together
    std::string gathered;     ///< what belongs at `position`

    bool Write(const void* data, size_t size);
    bool Join();
    bool Flush();
    /// For people, never with a password.
    std::string Name() const;
};

}  // namespace weft::maprun
