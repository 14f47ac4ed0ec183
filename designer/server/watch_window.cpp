#include "designer/server/watch_window.h"

#include <unistd.h>

#include <QCloseEvent>
#include <array>
#include <cstdio>

namespace weft::designer {
namespace {

void TellCancel() {
    std::puts("cancel");
    std::fflush(stdout);
}

}  // namespace

WatchWindow::WatchWindow() : view_(new RunView), news_(STDIN_FILENO, QSocketNotifier::Read) {
    setWindowTitle(tr("Command Server"));
    setCentralWidget(view_);
    view_->Begin(tr("Running Map"));
    connect(view_, &RunView::Cancelled, this, TellCancel);
    connect(&news_, &QSocketNotifier::activated, this, &WatchWindow::Read);
}

void WatchWindow::Read() {
    constexpr size_t kBlock = 4096;
    std::array<char, kBlock> block{};
    const ssize_t got = read(STDIN_FILENO, block.data(), block.size());
    if (got <= 0) {
        // Without a last line the other program has ended in the midst of it.
        news_.setEnabled(false);
        if (std::exchange(isRunning_, false)) view_->End(tr("The program that ran the map has ended."));
        return;
    }
    rest_.append(block.data(), got);
    for (qsizetype end = rest_.indexOf('\n'); end >= 0; end = rest_.indexOf('\n')) {
        if (end > 0) Take(rest_.left(end));  // an empty one says that nothing is new
        rest_.remove(0, end + 1);
    }
}

void WatchWindow::Take(const QByteArray& line) {
    const QByteArrayList fields = line.split('\t');
    if (fields.front() == "end") {
        isRunning_ = false;
        view_->End(QString::fromUtf8(fields.value(1)));
        if (fields.value(2) == "close") close();
        return;
    }
    // In the order of MapProgress.
    const auto number = [&](qsizetype at) { return fields.value(at).toInt(); };
    MAPSTATUS now{};
    qsizetype at = 0;
    if (!fields.front().isEmpty()) view_->Name(QString::fromUtf8(fields.front()));
    now.nCurInputCard = number(++at);
    now.nInputCards = number(++at);
    now.nCurOutputCard = number(++at);
    now.nOutputCards = number(++at);
    now.dwObjectsFound = uint32_t(number(++at));
    now.dwObjectsBuilt = uint32_t(number(++at));
    view_->Show(now);
}

void WatchWindow::closeEvent(QCloseEvent* event) {
    if (isRunning_) TellCancel();
    event->accept();
}

}  // namespace weft::designer

#include "moc_watch_window.cpp"
