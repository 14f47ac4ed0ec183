// A person at the main window: finds views by name, rows by their text, clicks and types.
#pragma once

#include <gtest/gtest.h>

#include <QApplication>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QStatusBar>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QTreeView>

#include "designer/model/settings/workspace.h"
#include "designer/shell/main_window.h"
#include "host/files.h"
#include "tests/designer/orders.h"

namespace weft::designer {

/// Made before the window, which else stands as the test before has left it.
struct UsualPlaces {
    UsualPlaces() { CMapEditWorkSpace::Remember("docks", {}); }
};

class PersonTest : UsualPlaces, public ::testing::Test {
  protected:
    void Show() {
        window_.show();
        window_.activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&window_));
    }
    /// With the map source of examples/orders.
    void ShowOrders() {
        MakeOrders(folder_);
        Show();
        window_.Open(folder_.filePath("MakeInvoices.qms"));
    }

    QTreeView& View(const char* name) {
        auto* const view = window_.findChild<QTreeView*>(name);
        EXPECT_TRUE(view && view->isVisible()) << name;
        return *view;
    }

    static QModelIndex Row(const QTreeView& view, const QString& text) {
        const QAbstractItemModel& model = *view.model();
        const auto found = model.match(model.index(0, 0), Qt::DisplayRole, text, 1,
                                       Qt::MatchExactly | Qt::MatchRecursive | Qt::MatchCaseSensitive);
        EXPECT_FALSE(found.isEmpty()) << text.toStdString();
        return found.value(0);
    }

    static void Click(QTreeView& view, const QString& text) {
        QTest::mouseClick(view.viewport(), Qt::LeftButton, {}, view.visualRect(Row(view, text)).center());
    }

    void ShowMap(const QString& name) {
        Click(View("navigator"), name);
        QTest::mouseDClick(View("navigator").viewport(), Qt::LeftButton, {},
                           View("navigator").visualRect(Row(View("navigator"), name)).center());
    }

    /// Who has them. A dialog of slow work takes them, and without a window manager nobody brings them back.
    QWidget* Keys() {
        if (!QApplication::activeWindow()) {
            window_.activateWindow();
            EXPECT_TRUE(QTest::qWaitForWindowActive(&window_));
        }
        return QApplication::focusWidget();
    }
    /// Key by key, as the first one may move the focus.
    void Type(const char* text) {
        for (; *text; ++text) QTest::keyClick(Keys(), *text);
    }
    void Press(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) { QTest::keyClick(Keys(), key, modifiers); }

    void Do(const char* command) { window_.findChild<QAction*>(command)->trigger(); }
    /// Runs the command, and types the name that it asks for.
    void DoWithName(const char* command, const QString& name) {
        QTimer::singleShot(0, [name] {
            auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            dialog->findChild<QLineEdit*>()->setText(name);
            dialog->accept();
        });
        Do(command);
    }

    /// What stands in the status bar.
    QString Said() {
        const auto* const line = window_.statusBar()->findChild<QWidget*>("said");
        const QList<QLabel*> labels = line->findChildren<QLabel*>();
        return labels.isEmpty() ? QString() : labels.back()->text();
    }

    std::string Output() { return ReadTextFile(folder_.filePath("invoices.txt").toStdString()).value_or(""); }

    QTemporaryDir folder_;
    MainWindow window_;
};

}  // namespace weft::designer
