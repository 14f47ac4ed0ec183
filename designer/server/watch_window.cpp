#include "designer/server/watch_window.h"

#include <QCloseEvent>
#include <QLayout>
#include <cstdio>
#include <iostream>
#include <thread>
#include <utility>

#include "designer/model/base/background.h"

namespace weft::designer {
namespace {

void TellCancel() {
    std::puts("cancel");
    std::fflush(stdout);
}

}  // namespace

WatchWindow::WatchWindow() : view_(new RunView) {
    setWindowTitle("Command Server");
    setCentralWidget(view_);
    layout()->setSizeConstraint(QLayout::SetFixedSize);
    view_->Begin("Running Map");
    connect(view_, &RunView::Cancelled, this, &TellCancel);
    connect(view_, &RunView::CloseAsked, this, &QWidget::close);
    // Reading waits for the other program, and may wait for ever. Through the streams of C, so would the program's end.
    std::ios::sync_with_stdio(false);
    std::thread([box = Mailbox(this)] {
        for (std::string line; std::getline(std::cin, line);)
            if (!line.empty()) box.Post([line](WatchWindow& window) { window.Take(QByteArray::fromStdString(line)); });
        box.Post([](WatchWindow& window) { window.EndWithoutWord(); });
    }).detach();
}

/// Without a last line the other program has ended in the midst of its run.
void WatchWindow::EndWithoutWord() {
    if (isRunning_) End("The program that ran the map has ended.");
}

void WatchWindow::End(const QString& sentence) {
    isRunning_ = false;
    view_->End(sentence);
}

void WatchWindow::Take(const QByteArray& line) {
    const QByteArrayList fields = line.split('\t');
    if (fields.front() == "end") {
        End(QString::fromUtf8(fields.value(1)));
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
