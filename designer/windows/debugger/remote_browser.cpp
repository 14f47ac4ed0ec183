#include "designer/windows/debugger/remote_browser.h"

#include <QDialogButtonBox>
#include <QVBoxLayout>
#include <mutex>
#include <thread>

#include "designer/kit/hint_line.h"
#include "designer/kit/theme.h"

namespace weft::designer {
namespace {

enum Role { IsFolder = Qt::UserRole, IsRead };

}  // namespace

/// What the threads that wait for the server know of the window; it may be gone first.
struct RemoteBrowser::Shared {
    std::mutex lock;
    RemoteBrowser* browser = nullptr;
};

RemoteBrowser::RemoteBrowser(const FtpLogin& login, QWidget* parent)
    : QDialog(parent),
      login_(login),
      files_(new QTreeWidget),
      below_(new HintLine(2)),
      shared_(std::make_shared<Shared>()) {
    constexpr QSize kSize(420, 480);
    shared_->browser = this;
    setWindowTitle(QString("Files of %1").arg(login.host));
    resize(kSize);
    auto* const parts = new QVBoxLayout(this);
    parts->setContentsMargins(measure::kEdge, measure::kEdge, measure::kEdge, measure::kEdge);
    files_->setObjectName("remoteFiles");
    files_->setHeaderHidden(true);
    files_->setUniformRowHeights(true);
    parts->addWidget(files_, 1);
    parts->addWidget(below_);
    auto* const buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    parts->addWidget(buttons);
    connect(buttons, &QDialogButtonBox::accepted, this, &RemoteBrowser::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    connect(files_, &QTreeWidget::itemExpanded, this, &RemoteBrowser::Read);
    connect(files_, &QTreeWidget::itemDoubleClicked, this, [this] {
        if (!Path().isEmpty()) accept();
    });
    auto* const root = new QTreeWidgetItem(files_, {"/"});
    root->setData(0, IsFolder, true);
    root->setChildIndicatorPolicy(QTreeWidgetItem::ShowIndicator);
    root->setExpanded(true);
}

RemoteBrowser::~RemoteBrowser() {
    const std::lock_guard guard(shared_->lock);
    shared_->browser = nullptr;
}

QString RemoteBrowser::PathOf(const QTreeWidgetItem* item) {
    QString path;
    for (; item && item->parent(); item = item->parent()) path.prepend('/' + item->text(0));
    return path;
}

QString RemoteBrowser::Path() const {
    const QTreeWidgetItem* const item = files_->currentItem();
    return item && !item->data(0, IsFolder).toBool() ? PathOf(item) : QString();
}

/// Each folder is asked for once.
void RemoteBrowser::Read(QTreeWidgetItem* folder) {
    if (folder->data(0, IsRead).toBool()) return;
    folder->setData(0, IsRead, true);
    below_->Tell(QString("Waiting for %1").arg(login_.host));
    std::thread([shared = shared_, login = login_, path = PathOf(folder)] {
        QStringList names;
        const Outcome end = ListRemoteFolder(login, path + '/', &names);
        const std::lock_guard guard(shared->lock);
        if (shared->browser)
            QMetaObject::invokeMethod(
                shared->browser, [browser = shared->browser, path, end, names] { browser->Fill(path, end, names); },
                Qt::QueuedConnection);
    }).detach();
}

void RemoteBrowser::Fill(const QString& folder, const Outcome& end, const QStringList& names) {
    below_->Tell(end.Why(), "error");
    QTreeWidgetItem* around = files_->topLevelItem(0);
    for (const QString& part : folder.split('/', Qt::SkipEmptyParts)) {
        QTreeWidgetItem* next = nullptr;
        for (int at = 0; at < around->childCount(); ++at)
            if (around->child(at)->text(0) == part) next = around->child(at);
        if (!next) return;
        around = next;
    }
    around->setData(0, IsRead, bool(end));  // else the next try asks again
    for (const QString& name : names) {
        const bool isFolder = name.endsWith('/');
        auto* const item = new QTreeWidgetItem(around, {isFolder ? name.chopped(1) : name});
        item->setData(0, IsFolder, isFolder);
        if (isFolder) item->setChildIndicatorPolicy(QTreeWidgetItem::ShowIndicator);
    }
}

void RemoteBrowser::accept() {
    if (!Path().isEmpty()) return QDialog::accept();
    below_->Tell(QString("Choose a file."), "information");
}

std::optional<QString> AskRemoteFile(QWidget* parent, const FtpLogin& login) {
    RemoteBrowser browser(login, parent);
    return browser.exec() == QDialog::Accepted ? std::optional(browser.Path()) : std::nullopt;
}

}  // namespace weft::designer

#include "moc_remote_browser.cpp"
