#include "adapters/links/transfer.h"

#include <algorithm>
#include <vector>

#include "adapters/links/data_trace.h"

namespace weft::links {
namespace {

using adapters::TraceLevel;
using adapters::TraceLog;

constexpr size_t kPiece = 256 * 1024;
constexpr char kPad = ' ';
constexpr std::string_view kLineEnd = "\r\n";

/// In traces that show every detail, text is shown line by line.
void TraceTransfer(TraceLog& trace, char direction, std::string_view data, bool isText) {
    if (!isText) return TraceData(trace, direction, data);
    if (!trace.IsOpen() || !trace.Options().detail) return;
    while (!data.empty()) {
        std::string_view line = data.substr(0, data.find('\n'));
        data.remove_prefix(std::min(line.size() + 1, data.size()));
        if (line.ends_with('\r')) line.remove_suffix(1);
        trace.Write(TraceLevel::Detail, direction + std::string(line));
    }
}

/// Lines from the link in the form of this side.
class LineReader {
  public:
    explicit LineReader(const TransferForm& form)
        : form_(form), terminator_(form.terminator.empty() ? kLineEnd : std::string_view(form.terminator)) {}

    std::string_view Read(std::string_view piece) {
        text_.clear();
        while (!piece.empty()) {
            const size_t end = std::min(piece.find('\n'), piece.size());
            std::string_view part = piece.substr(0, end);
            const bool isWhole = end < piece.size();
            piece.remove_prefix(isWhole ? end + 1 : end);
            // A CR goes only together with the LF behind it, which may come later.
            if (hasCr_ && !(isWhole && part.empty())) Add("\r");
            hasCr_ = part.ends_with('\r');
            if (hasCr_) part.remove_suffix(1);
            Add(part);
            if (isWhole) EndLine();
        }
        return text_;
    }
    /// The last line, when it had no end.
    std::string_view Finish() {
        text_.clear();
        if (hasCr_) Add("\r");
        if (column_ > 0) Pad();
        return text_;
    }
    int64_t Lines() const { return lines_; }

  private:
    void Add(std::string_view part) {
        if (form_.recordLength)
            part = part.substr(0, form_.recordLength - std::min(column_, size_t{form_.recordLength}));
        text_.append(part);
        column_ += part.size();
    }
    void Pad() {
        if (column_ < form_.recordLength) text_.append(form_.recordLength - column_, kPad);
        column_ = 0;
        ++lines_;
    }
    void EndLine() {
        hasCr_ = false;
        Pad();
        if (!form_.hasFixedRecords) text_.append(terminator_);
    }

    const TransferForm& form_;
    const std::string_view terminator_;
    std::string text_;
    size_t column_ = 0;
    int64_t lines_ = 0;
    bool hasCr_ = false;
};

struct Line {
    std::string_view text;
    bool isWhole = false;
};

/// Takes the next line off the data of this side.
Line TakeLine(std::string_view& data, const TransferForm& form) {
    if (form.hasFixedRecords && form.recordLength) {
        const Line record = {data.substr(0, form.recordLength), data.size() >= form.recordLength};
        data.remove_prefix(record.text.size());
        return record;
    }
    const std::string_view terminator = form.terminator.empty() ? "\n" : std::string_view(form.terminator);
    const size_t end = data.find(terminator);
    Line line = {data.substr(0, end), end != std::string_view::npos};
    data.remove_prefix(line.isWhole ? end + terminator.size() : data.size());
    if (line.isWhole && form.terminator.empty() && line.text.ends_with('\r')) line.text.remove_suffix(1);
    return line;
}

}  // namespace

bool ReceiveData(Link& link, const TransferForm& form, const DataSink& sink, TraceLog& trace) {
    std::vector<char> buffer(kPiece);
    LineReader lines(form);
    int64_t size = 0;
    const auto keep = [&](std::string_view data) {
        if (data.empty() || sink(data)) return true;
        trace.Write(TraceLevel::Normal, "I/O error occurred.");
        return false;
    };
    for (Link::OneWait wait(link);;) {
        const std::optional<size_t> got = link.Read(buffer.data(), buffer.size());
        if (!got) {
            link.TraceError(trace);
            return false;
        }
        if (*got == 0) break;
        wait.Got(*got);
        const std::string_view piece(buffer.data(), *got);
        TraceTransfer(trace, '>', piece, form.isText);
        size += int64_t(*got);
        if (!keep(form.isText ? lines.Read(piece) : piece)) return false;
    }
    if (form.isText && !keep(lines.Finish())) return false;
    if (form.isText) {
        trace.Print(TraceLevel::Summary, "(%ld lines received)", lines.Lines());
    } else {
        trace.Print(TraceLevel::Summary, "(%ld bytes received)", size);
    }
    return true;
}

namespace {

class Sender {
  public:
    Sender(Link& link, TraceLog& trace, bool isText) : link_(link), trace_(trace), isText_(isText) {}

    bool Send(std::string_view piece) {
        TraceTransfer(trace_, '<', piece, isText_);
        size_ += piece.size();
        if (link_.Write(piece)) return true;
        link_.TraceError(trace_);
        return false;
    }
    void TraceSize() { trace_.Print(TraceLevel::Summary, "(%ld bytes sent)", size_); }

  private:
    Link& link_;
    TraceLog& trace_;
    const bool isText_;
    uint64_t size_ = 0;
};

}  // namespace

bool SendData(Link& link, std::string_view data, const TransferForm& form, TraceLog& trace) {
    Sender sender(link, trace, form.isText);
    if (!form.isText) {
        for (; !data.empty(); data.remove_prefix(std::min(kPiece, data.size())))
            if (!sender.Send(data.substr(0, kPiece))) return false;
        sender.TraceSize();
        return true;
    }
    std::string piece;
    int64_t lines = 0;
    while (!data.empty()) {
        Line line = TakeLine(data, form);
        if (form.recordLength) {
            line.text = line.text.substr(0, form.recordLength);
            line.text = line.text.substr(0, line.text.find_last_not_of(kPad) + 1);
        }
        piece.append(line.text);
        if (line.isWhole) piece.append(kLineEnd);
        lines += line.isWhole || !line.text.empty();
        if (piece.size() < kPiece && !data.empty()) continue;
        if (!sender.Send(piece)) return false;
        piece.clear();
    }
    trace.Print(TraceLevel::Summary, "(%ld lines sent)", lines);
    return true;
}

bool SendFile(Link& link, File& file, TraceLog& trace) {
    Sender sender(link, trace, false);
    std::vector<char> piece(kPiece);
    while (const size_t size = file.Read(piece.data(), piece.size()))
        if (!sender.Send({piece.data(), size})) return false;
    if (file.Error()) {
        trace.Print(TraceLevel::Error, "I/O error occurred. (%d)", file.Error().value());
        return false;
    }
    sender.TraceSize();
    return true;
}

}  // namespace weft::links
