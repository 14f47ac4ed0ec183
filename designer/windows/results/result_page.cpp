#include "designer/windows/results/result_page.h"

#include <QCheckBox>
#include <QDateTime>
#include <QLabel>
#include <QLocale>
#include <QVBoxLayout>

#include "designer/kit/file_view/hex_edit_view.h"
#include "designer/kit/file_view/text_file_view.h"
#include "designer/kit/looks.h"
#include "designer/kit/theme.h"
#include "designer/model/base/long_work.h"

namespace weft::designer {

ResultPage::ResultPage(const Result& result)
    : result_(result),
      place_(new QLabel),
      whyNot_(new QLabel),
      asBytes_(new QCheckBox(tr("&Bytes"))),
      parts_(new QVBoxLayout(this)) {
    parts_->setContentsMargins(0, 0, 0, 0);
    parts_->setSpacing(0);
    auto* const head = new QHBoxLayout;
    head->setContentsMargins(measure::kGap, 0, measure::kGap, 0);
    parts_->addLayout(head);
    // A long path does not widen the window.
    place_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    place_->setForegroundRole(QPalette::PlaceholderText);
    place_->setMinimumHeight(measure::kBar);
    head->addWidget(place_, 1);
    head->addWidget(asBytes_);
    whyNot_->setForegroundRole(QPalette::PlaceholderText);
    whyNot_->setMargin(measure::kGap);
    whyNot_->setWordWrap(true);
    whyNot_->setAlignment(Qt::AlignTop | Qt::AlignLeft);
    parts_->addWidget(whyNot_, 1);
    MakeView();
    connect(asBytes_, &QCheckBox::toggled, this, [this] {
        MakeView();
        Refresh();
        view_->setFocus();
    });
}

void ResultPage::MakeView() {
    delete view_;
    view_ = nullptr;
    if (asBytes_->isChecked())
        view_ = new CHexEditView;
    else
        view_ = new CTextFileView;
    view_->setObjectName("result");
    FollowLook(view_, result_.look, FixedFont());
    parts_->addWidget(view_, 1);
    setFocusProxy(view_);
    seen_.reset();
}

ResultPage::Seen ResultPage::Look() const {
    Seen now;
    if (const Outcome found = result_.find(&now.path); !found) {
        now.whyNot = found.Why();
        return now;
    }
    const std::optional<FileInfo> file = GetFileInfo(now.path.toStdString());
    if (!file) return now;
    now.modified = file->modified;
    now.size = file->size;
    now.number = file->number;
    const std::optional<FileInfo> compiled =
        result_.compiledMap.isEmpty() ? std::nullopt : GetFileInfo(result_.compiledMap.toStdString());
    now.isOld = compiled && file->modified < compiled->modified;
    return now;
}

void ResultPage::Refresh() {
    // A build has the map source for itself.
    if (LongWork::IsRunning()) return;
    Seen now = Look();
    if (now == seen_) return;
    seen_ = now;
    const std::shared_ptr<const FileBytes> file =
        now.whyNot.isEmpty() ? FileBytes::Open(now.path, &now.whyNot) : nullptr;
    view_->SetFile(file);
    view_->setVisible(file != nullptr);
    asBytes_->setEnabled(file != nullptr);
    whyNot_->setVisible(!file);
    whyNot_->setText(now.whyNot);
    place_->setToolTip(now.path);
    if (!file) return place_->clear();
    constexpr qint64 kNanoseconds = 1'000'000;  // of a millisecond
    const QLocale locale;
    const QString time =
        locale.toString(QDateTime::fromMSecsSinceEpoch(now.modified / kNanoseconds), "yyyy-MM-dd HH:mm:ss");
    QString text = QString("%1    %2    %3").arg(now.path, time, locale.formattedDataSize(qint64(now.size)));
    if (now.isOld) text += "    " + tr("older than the last build");
    place_->setText(text);
}

void ResultPage::showEvent(QShowEvent* event) {
    constexpr int kBetweenLooks = 1000;  // milliseconds
    QWidget::showEvent(event);
    Refresh();
    looking_.start(kBetweenLooks, this);
}

/// Lets the file go: one that was deleted would still fill the disk.
void ResultPage::hideEvent(QHideEvent* event) {
    QWidget::hideEvent(event);
    looking_.stop();
    view_->SetFile(nullptr);
    seen_.reset();
}

void ResultPage::timerEvent(QTimerEvent*) {
    Refresh();
}

}  // namespace weft::designer

#include "moc_result_page.cpp"
