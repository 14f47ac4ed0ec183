#include "designer/shell/guide.h"

#include <QCoreApplication>
#include <QDialog>
#include <QDir>
#include <QFileInfo>
#include <QPushButton>
#include <QTextBrowser>
#include <QVBoxLayout>

#include "designer/kit/ask.h"
#include "designer/kit/theme.h"
#include "designer/kit/window_place.h"

namespace weft::designer {
namespace {

/// Installed among the documents, or where the programs were built; empty when it is not there.
QString Find(const char* page) {
    QDir folder(QCoreApplication::applicationDirPath());
    do {
        for (const char* const below : {"share/doc/weftmaker/", ""}) {
            const QString path = folder.filePath(QLatin1String(below) + QLatin1String(page));
            if (QFileInfo::exists(path)) return path;
        }
    } while (folder.cdUp());
    return {};
}

/// Modeless: people read and work at the same time.
void Show(const char* page, QWidget* window) {
    const QString path = Find(page);
    if (path.isEmpty()) return void(Tell(window, Refused(Commands::tr("The guide is not installed: %1.").arg(page))));
    auto* const dialog = new QDialog(window);
    dialog->setObjectName("guide");
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    auto* const parts = new QVBoxLayout(dialog);
    parts->setContentsMargins(measure::kEdge, measure::kEdge, measure::kEdge, measure::kEdge);
    auto* const pages = new QTextBrowser;
    pages->setOpenExternalLinks(true);
    auto* const back = new QPushButton(Commands::tr("&Back"));
    back->setEnabled(false);
    QObject::connect(pages, &QTextBrowser::backwardAvailable, back, &QPushButton::setEnabled);
    QObject::connect(back, &QPushButton::clicked, pages, &QTextBrowser::backward);
    QObject::connect(pages, &QTextBrowser::sourceChanged, dialog,
                     [dialog](const QUrl& page) { dialog->setWindowTitle(QFileInfo(page.path()).fileName()); });
    parts->addWidget(back, 0, Qt::AlignLeft);
    parts->addWidget(pages, 1);
    pages->setSource(QUrl::fromLocalFile(path));
    pages->setFocus();
    constexpr QSize kFirstSize(820, 640);
    dialog->resize(kFirstSize);
    KeepPlace(dialog, "guide");
    dialog->show();
}

template <const char* kPage>
void ShowPage(MapFocus&, QWidget* window) {
    Show(kPage, window);
}

constexpr char kContents[] = "README.md", kRules[] = "examples/README.md", kFunctions[] = "examples/functions.md";

constexpr Command kCommands[] = {
    {"help.contents", QT_TRANSLATE_NOOP("weft::designer::Commands", "&Contents"), "F1", nullptr, ShowPage<kContents>,
     true},
    {"help.rules", QT_TRANSLATE_NOOP("weft::designer::Commands", "&Types, maps and rules"), nullptr, nullptr,
     ShowPage<kRules>, true},
    {"help.functions", QT_TRANSLATE_NOOP("weft::designer::Commands", "&Functions of rules"), nullptr, nullptr,
     ShowPage<kFunctions>, true},
};

}  // namespace

std::span<const Command> GuideCommands() {
    return kCommands;
}

}  // namespace weft::designer
