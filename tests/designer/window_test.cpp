// The main window: sources come and go, and all stands where it was left.
#include <QDockWidget>
#include <QMessageBox>
#include <QPushButton>
#include <QTest>
#include <QTimer>

#include "designer/model/settings/workspace.h"
#include "designer/model/source/rules.h"
#include "designer/model/source/stored_source.h"
#include "designer/shell/docks.h"
#include "designer/shell/main_window.h"
#include "tests/designer/orders.h"

namespace weft::designer {
namespace {

TEST(MainWindow, StandsWhereItWasLeft) {
    QString places;
    {
        MainWindow window;
        window.show();
        auto* const rule = window.findChild<QDockWidget*>("ruleDock");
        auto* const navigator = window.findChild<QDockWidget*>("navigatorDock");
        window.addDockWidget(Qt::RightDockWidgetArea, rule);
        window.resizeDocks({rule}, {300}, Qt::Horizontal);
        navigator->hide();
        QTest::qWait(10);
        places = PlacesOfDocks(window);
        ASSERT_TRUE(window.close());
    }
    MainWindow again;
    again.show();
    QTest::qWait(10);
    EXPECT_EQ(PlacesOfDocks(again).toStdString(), places.toStdString());
    EXPECT_TRUE(again.findChild<QDockWidget*>("navigatorDock")->isHidden());
    CMapEditWorkSpace::Remember("docks", {});
}

TEST(MainWindow, AsksBeforeASourceWithEditsCloses) {
    QTemporaryDir folder;
    MakeOrders(folder);
    MainWindow window;
    window.show();
    window.Open(folder.filePath("MakeInvoices.qms"));
    auto& focus = window.Focus();
    CMapEditDoc& source = *focus.Shown();
    ASSERT_TRUE(StoreRule(source, source.Source().Find("MakeInvoice"), "Customer:InvoiceOut", "=\"x\""));
    const auto closeWith = [&](QMessageBox::StandardButton answer) {
        QTimer::singleShot(0, [answer] {
            auto* const box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
            ASSERT_TRUE(box);
            box->button(answer)->click();
        });
        window.findChild<QAction*>("file.close")->trigger();
    };
    closeWith(QMessageBox::Cancel);
    EXPECT_EQ(focus.Sources().All().size(), 1);
    closeWith(QMessageBox::Discard);
    EXPECT_TRUE(focus.Sources().All().isEmpty());
    EXPECT_EQ(focus.Shown(), nullptr);
    window.findChild<QAction*>("file.new")->trigger();
    EXPECT_EQ(focus.Sources().All().size(), 1);
}

}  // namespace
}  // namespace weft::designer
