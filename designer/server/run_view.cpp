#include "designer/server/run_view.h"

#include <QGridLayout>
#include <QLabel>
#include <QPushButton>
#include <QShortcut>

#include "cmdserver/status_line.h"
#include "designer/kit/theme.h"

namespace weft::designer {

RunView::RunView()
    : sentence_(new QLabel),
      time_(new QLabel),
      inputs_(new QLabel),
      found_(new QLabel),
      outputs_(new QLabel),
      built_(new QLabel),
      cancel_(new QPushButton("Cancel")) {
    auto* const parts = new QGridLayout(this);
    parts->setContentsMargins(measure::kEdge, measure::kEdge, measure::kEdge, measure::kEdge);
    parts->setHorizontalSpacing(2 * measure::kGap);
    constexpr int kColumns = 4, kCounts = 1, kRest = 4, kEnd = 5;
    sentence_->setWordWrap(true);
    sentence_->setTextInteractionFlags(Qt::TextSelectableByMouse);
    parts->addWidget(sentence_, 0, 0, 1, kColumns);
    const auto row = [&](int at, const QString& name, QLabel* cards, QLabel* objects) {
        parts->addWidget(new QLabel(name), at, 0);
        parts->addWidget(cards, at, 1);
        parts->addWidget(new QLabel("Objects:"), at, 2);
        parts->addWidget(objects, at, 3);
    };
    row(kCounts, QString("Input:"), inputs_, found_);
    row(kCounts + 1, QString("Output:"), outputs_, built_);
    parts->addWidget(new QLabel("Elapsed time:"), kCounts + 2, 0);
    parts->addWidget(time_, kCounts + 2, 1);
    parts->addWidget(cancel_, kEnd, kColumns - 1, Qt::AlignRight);
    parts->setColumnStretch(kColumns - 1, 1);
    parts->setRowStretch(kRest, 1);
    cancel_->setEnabled(false);
    connect(cancel_, &QPushButton::clicked, this, &RunView::Cancelled);
    connect(&tick_, &QTimer::timeout, this, &RunView::ShowTime);
    Show({});
    time_->setText(QString::fromStdString(cmdserver::ElapsedText(0)));
}

void RunView::Begin(const QString& sentence) {
    sentence_->setText(sentence);
    Show({});
    since_.start();
    constexpr int kSecond = 1000;
    tick_.start(kSecond);
    ShowTime();
    cancel_->setEnabled(true);
}

void RunView::Name(const QString& sentence) {
    sentence_->setText(sentence);
}

void RunView::Show(const MAPSTATUS& now) {
    inputs_->setText(QString("%1 of %2").arg(now.nCurInputCard).arg(now.nInputCards));
    outputs_->setText(QString("%1 of %2").arg(now.nCurOutputCard).arg(now.nOutputCards));
    found_->setText(QString::number(now.dwObjectsFound));
    built_->setText(QString::number(now.dwObjectsBuilt));
}

void RunView::End(const QString& sentence) {
    sentence_->setText(sentence);
    tick_.stop();
    cancel_->setEnabled(false);
}

void RunView::OfferClose() {
    cancel_->setText("Close");
    cancel_->setEnabled(true);
    // A button that is not in a dialog hears neither key.
    for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Enter, Qt::Key_Escape})
        connect(new QShortcut(key, this), &QShortcut::activated, this, &RunView::Cancelled);
}

void RunView::ShowTime() {
    constexpr int kSecond = 1000;
    time_->setText(QString::fromStdString(cmdserver::ElapsedText(since_.elapsed() / kSecond)));
}

}  // namespace weft::designer

#include "moc_run_view.cpp"
