#include "xml/parse/card_stream.h"

#include <algorithm>

#include "host/texts.h"
#include "xml/parse/reports.h"

namespace weft::xml {
namespace {

uint32_t MarkAt(std::string_view bytes) {
    using namespace std::string_view_literals;
    for (const std::string_view mark :
         {"\xEF\xBB\xBF"sv, "\0\0\xFE\xFF"sv, "\xFF\xFE\0\0"sv, "\xFE\xFF"sv, "\xFF\xFE"sv})
        if (bytes.starts_with(mark)) return static_cast<uint32_t>(mark.size());
    return 0;
}

class Bytes : public xercesc::BinInputStream {
  public:
    explicit Bytes(CardStream& stream) : stream_(stream) {}
    XMLFilePos curPos() const override { return position_; }
    XMLSize_t readBytes(XMLByte* target, XMLSize_t size) override {
        const uint32_t read = stream_.Read(target, static_cast<uint32_t>(std::min<XMLSize_t>(size, INT32_MAX)));
        position_ += read;
        return read;
    }
    const XMLCh* getContentType() const override { return nullptr; }

  private:
    CardStream& stream_;
    XMLFilePos position_ = 0;
};

}  // namespace

CardStream::CardStream(ServiceTable& services, uint32_t start)
    : services_(services), start_(start), position_(start), keptFrom_(start), neededFrom_(start) {}

void CardStream::StopIfAsked() {
    if (hasStopped_ || !services_.mustStop || !services_.mustStop(&services_)) return;
    hasStopped_ = true;
    throw ParseFailure{kAborted, "Execution error."};
}

uint32_t CardStream::Read(void* target, uint32_t size) {
    StopIfAsked();
    if (services_.seek(&services_, static_cast<int64_t>(position_), 0) < 0) {
        hasFailed_ = true;
        return 0;
    }
    const int32_t read = services_.read(&services_, target, static_cast<int32_t>(size));
    if (read < 0) hasFailed_ = true;
    if (read <= 0) return 0;
    const std::string_view bytes(static_cast<const char*>(target), static_cast<size_t>(read));
    if (position_ == start_) markLength_ = MarkAt(bytes);
    Add(bytes);
    return static_cast<uint32_t>(read);
}

bool CardStream::ReadOn() {
    constexpr size_t kBlock = 256 * 1024;
    StopIfAsked();
    DropPassed();
    const size_t before = kept_.size(), room = std::max(kBlock, before);  // a long text is not looked at too often
    kept_.resize(before + room);
    const bool isFound = services_.seek(&services_, static_cast<int64_t>(position_), 0) >= 0;
    const int32_t read = isFound ? services_.read(&services_, kept_.data() + before, static_cast<int32_t>(room)) : -1;
    hasFailed_ |= read < 0;
    kept_.resize(before + static_cast<size_t>(std::max(read, 0)));
    position_ += static_cast<uint64_t>(std::max(read, 0));
    return read > 0;
}

void CardStream::Rewind() {
    position_ = keptFrom_ = start_;
    neededFrom_ = start_;
    markLength_ = 0;
    kept_.clear();
}

void CardStream::Add(std::string_view bytes) {
    DropPassed();
    kept_ += bytes;
    position_ += bytes.size();
}

/// Seldom, as what stays has to be moved.
void CardStream::DropPassed() {
    constexpr uint64_t kWorthIt = 512 * 1024;
    const uint64_t passed = std::min<uint64_t>(neededFrom_ - std::min<uint64_t>(neededFrom_, keptFrom_), kept_.size());
    if (passed < kWorthIt || passed < kept_.size() / 2) return;
    kept_.erase(0, passed);
    keptFrom_ += passed;
}

std::string_view CardStream::View(Extent extent) const {
    if (extent.begin < keptFrom_ || extent.end < extent.begin) return {};
    const uint64_t from = extent.begin - keptFrom_;
    if (from > kept_.size()) return {};
    return std::string_view(kept_).substr(from, extent.Length());
}

CardSource::CardSource(CardStream& stream, const std::string& name) : stream_(stream) {
    setSystemId(ToUtf16(name).c_str());
}

xercesc::BinInputStream* CardSource::makeStream() const {
    return new Bytes(stream_);
}

}  // namespace weft::xml
