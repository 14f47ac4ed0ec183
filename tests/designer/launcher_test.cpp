// Maps that the Launcher runs by itself: their settings as rows, and the window of system files.
#include <QDialog>
#include <QFile>
#include <QFileDialog>
#include <QMenu>
#include <QProcess>
#include <QToolBar>

#include "designer/kit/settings_dialog.h"
#include "designer/model/launcher/launcher_rows.h"
#include "designer/windows/launcher/system_wnd.h"
#include "tests/designer/boxes.h"
#include "tests/designer/orders.h"
#include "tests/designer/person.h"

namespace weft::designer {
namespace {

class LauncherSettings : public ::testing::Test {
  protected:
    void SetUp() override {
        MakeOrders(folder_);
        compiled_ = CompiledCards::Of(folder_.filePath("MakeInvoices.qmc"));
        ASSERT_TRUE(compiled_.isRead);
        edited_ = CEventTrigger::From(compiled_.built, compiled_);
    }
    void Set(const QString& path, const QVariant& value) {
        const QList<SettingRow> rows = LauncherRows(edited_, compiled_);
        const SettingRow* const row = FindRow(rows, path.split('/'));
        ASSERT_TRUE(row && row->set) << path.toStdString();
        row->set(value);
    }
    bool IsShown(const char* path) { return FindRow(LauncherRows(edited_, compiled_), QString(path).split('/')); }
    std::string Problem() { return FirstProblem(LauncherRows(edited_, compiled_)).join('/').toStdString(); }
    static std::vector<uint8_t> File(const WatchDefinition& watch) {
        const WatchedSystem system{"Sales", {watch}};
        return WriteSystemFile({&system, 1});
    }

    QTemporaryDir folder_;
    CompiledCards compiled_;
    CEventTrigger edited_;
};

TEST_F(LauncherSettings, ChangeTheirFieldOfTheFileAndNoOther) {
    using W = WatchDefinition;
    const struct {
        const char* path;
        QVariant value;
        void (*expected)(W&);
    } kCases[] = {
        {"delay", 70000, [](W& w) { w.startDelay = 70000; }},
        {"expiry", 5, [](W& w) { w.expiry = 5; }},
        {"expiry/unit", 2, [](W& w) { w.expiryUnit = W::Expiry::Seconds; }},
        {"priority", 5, [](W& w) { w.priority = 5; }},
        {"runs", 2, [](W& w) { w.mostRuns = 2; }},
        {"waiting/high", 100, [](W& w) { w.pendingHigh = 100; }},
        {"waiting/low", 20, [](W& w) { w.pendingLow = 20; }},
        {"options/audit/switch", 1, [](W& w) { w.options.bAuditOn = 1; }},
        {"time", 1,
         [](W& w) {
             w.schedule.isOn = true;
             w.schedule.options = WatchSchedule::kOnlyOnce;
         }},
        {"time/begin/hours", 30, [](W& w) { w.schedule.startHour = 30; }},
        {"time/repeat", 0,
         [](W& w) {
             w.schedule.options = 0;
             w.schedule.interval = 1;
             w.schedule.unit = WatchSchedule::Unit::Days;
         }},
        {"time/repeat/at/hour", 2, [](W& w) { w.schedule.atHour = 2; }},
        {"time/repeat/days/6", 1, [](W& w) { w.schedule.skipDays = 0x40; }},
        {"time/repeat/unit", 1, [](W& w) { w.schedule.unit = WatchSchedule::Unit::Minutes; }},
        {"time/repeat/hours/12", 1, [](W& w) { w.schedule.skipHours = 0x1000; }},
        {"time/busy", 1, [](W& w) { w.schedule.skipsIfBusy = true; }},
        {"inputs/OrdersIn/event", 1, [](W& w) { w.cards[0].triggers = true; }},
        {"time/together", 1, [](W& w) { w.schedule.options = WatchSchedule::kAllOrNone; }},
        {"inputs/OrdersIn/adapter/path", "in/*.txt", [](W& w) { w.cards[0].text = "in/*.txt"; }},
        {"inputs/OrdersIn/adapter/transaction/onSuccess", 2,
         [](W& w) { w.cards[0].afterSuccess = AfterSuccess::Delete; }},
        {"inputs/OrdersIn/adapter/retry/attempts", 5, [](W&) {}},
        {"inputs/OrdersIn/adapter/retry", 1, [](W& w) { w.cards[0].retryCount = 5; }},
        {"inputs/OrdersIn/schema", "a.xsd", [](W& w) { w.cards[0].metaData = "a.xsd"; }},
        {"outputs/InvoicesOut/adapter/transaction/onSuccess", 8, [](W& w) { w.cards[1].appends = true; }},
        {"outputs/InvoicesOut/backup", 1, [](W& w) { w.cards[1].backupFlags ^= kBackupOn; }},
    };
    WatchDefinition expected = compiled_.built;
    ASSERT_EQ(File(edited_.Pack().value()), File(expected)) << "to look at it changes nothing";
    for (const auto& [path, value, change] : kCases) {
        Set(path, value);
        change(expected);
        EXPECT_EQ(File(edited_.Pack().value()), File(expected)) << path;
    }
}

TEST_F(LauncherSettings, SayWhatWouldNeverRun) {
    EXPECT_EQ(Problem(), "");
    EXPECT_FALSE(IsShown("time/repeat"));
    Set("inputs/OrdersIn/event", 1);
    Set("inputs/OrdersIn/adapter/path", "");
    EXPECT_EQ(Problem(), "inputs/OrdersIn/event");
    constexpr int kSink = 113, kFtp = 101;
    Set("inputs/OrdersIn/adapter", kFtp);
    Set("inputs/OrdersIn/adapter/command", "-URL ftp://me:secret@host/orders");
    EXPECT_FALSE(edited_.cards[0].isSourceEvent || IsShown("inputs/OrdersIn/event")) << "FTP tells of no files";
    EXPECT_EQ(Problem(), "");
    Set("time", 1);
    Set("time/repeat", 0);
    EXPECT_FALSE(IsShown("time/repeat/hours") || IsShown("time/together"));
    for (const char day : {'0', '1', '2', '3', '4', '5', '6'}) Set(QString("time/repeat/days/") + day, 1);
    EXPECT_EQ(Problem(), "time/repeat/days");
    Set("time", 0);
    Set("waiting/low", 5);
    EXPECT_EQ(Problem(), "waiting/high");
    Set("waiting/low", 0);
    Set("outputs/InvoicesOut/adapter", kSink);
    EXPECT_EQ(Problem(), "");
    Set("map", QString(300, 'm'));
    EXPECT_EQ(Problem(), "map");
}

TEST_F(LauncherSettings, SayWhatStartsAMap) {
    using Unit = WatchSchedule::Unit;
    WatchDefinition watch = compiled_.built;
    watch.schedule.isOn = true;
    const struct {
        int interval;
        Unit unit;
        const char* text;
    } kCases[] = {
        {1, Unit::Days, "every day"}, {3, Unit::Hours, "every 3 hours"}, {10, Unit::Seconds, "every 10 seconds"}};
    for (const auto& [interval, unit, text] : kCases) {
        watch.schedule.interval = static_cast<uint16_t>(interval);
        watch.schedule.unit = unit;
        EXPECT_EQ(WhatStarts(watch, compiled_).toStdString(), text);
    }
}

TEST_F(LauncherSettings, OfACardGoBackToThoseOfTheMap) {
    const auto isOffered = [this] {
        return FindRow(LauncherRows(edited_, compiled_), {"inputs", "OrdersIn"})->commands.value(0).isEnabled;
    };
    EXPECT_FALSE(isOffered());
    Set("inputs/OrdersIn/adapter/path", "in/*.txt");
    EXPECT_TRUE(isOffered());
    DoWithCards(edited_, compiled_, kDefaultsOfCard, {"inputs", "OrdersIn"});
    EXPECT_FALSE(isOffered());
    EXPECT_EQ(edited_.cards[0].access.adapter.file, "orders.txt");

    // A map that lost a card since stops the Launcher.
    edited_.cards.append(edited_.cards[0]);
    EXPECT_EQ(Problem(), "map");
    DoWithCards(edited_, compiled_, kTakeCards, {"map"});
    EXPECT_EQ(Problem(), "");
}

class SystemWindow : public PersonTest {
  protected:
    void SetUp() override {
        const QString sales = SALES;
        ASSERT_EQ(
            QProcess::execute(BUILDMAP, {sales + "/sales.qts", sales + "/sales.xml", "MakeReport", folder_.path()}), 0);
        ASSERT_TRUE(QFile::copy(sales + "/customers.csv", folder_.filePath("customers.csv")));
        ASSERT_TRUE(QFile::remove(folder_.filePath("MakeReport.qmc")));
        for (const char* name : {"in", "out"}) ASSERT_TRUE(QDir(folder_.path()).mkdir(name));
        Show();
        window_.Open(folder_.filePath("MakeReport.qms"));
        QApplication::processEvents();
    }
    SystemWnd& Wnd() { return *window_.findChild<SystemWnd*>(); }
    /// On this platform nothing has the keys after a menu or a dialog.
    void Return() {
        window_.activateWindow();
        View("systems").setFocus();
        ASSERT_TRUE(QTest::qWaitFor([this] { return View("systems").hasFocus(); }));
    }
    /// Chooses from the menu below the button.
    void AddMap(const QString& entry) {
        auto* const bar = Wnd().findChild<QToolBar*>();
        QTimer::singleShot(0, [entry] {
            auto* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
            ASSERT_TRUE(menu);
            for (QAction* const action : menu->actions())
                if (action->text() == entry && action->isEnabled()) action->trigger();
            menu->close();
        });
        QTest::mouseClick(bar->widgetForAction(Wnd().findChild<QAction*>("system.addMap")), Qt::LeftButton);
        Return();
    }
    static void Choose(SettingsDialog& dialog, const QString& path, const QVariant& value) {
        SettingsModel& model = dialog.Tree().Settings();
        const QModelIndex row = model.Find(path.split('/'));
        ASSERT_TRUE(row.isValid()) << path.toStdString();
        EXPECT_TRUE(model.setData(row.siblingAtColumn(1), value, Qt::EditRole));
    }
};

TEST_F(SystemWindow, MakesTheLauncherWriteAReportWhenAFileArrives) {
    ShowMap("MakeReport");
    Press(Qt::Key_B, Qt::ControlModifier);
    Do("file.newSystem");
    AddMap("MakeReport of MakeReport.qms");
    EXPECT_EQ(Row(View("systems"), "MakeReport").siblingAtColumn(2).data().toString(), "nothing yet");

    Press(Qt::Key_Return);
    auto* const dialog = window_.findChild<SettingsDialog*>();
    ASSERT_TRUE(dialog);
    Choose(*dialog, "inputs/Orders/adapter/path", "elsewhere.txt");
    Wnd().findChild<QAction*>("system.takeCards")->trigger();
    const SettingsModel& rows = dialog->Tree().Settings();
    EXPECT_NE(rows.Row(rows.Find({"inputs", "Orders", "adapter", "path"})).text, "elsewhere.txt");
    Choose(*dialog, "inputs/Orders/adapter/path", "in/*.txt");
    Choose(*dialog, "inputs/Orders/event", 1);
    Choose(*dialog, "outputs/Report/adapter/path", "out/*.txt");
    dialog->accept();
    EXPECT_EQ(Row(View("systems"), "MakeReport").siblingAtColumn(2).data().toString(), "when Orders arrives");

    Return();
    QTimer::singleShot(0, [] {
        ASSERT_TRUE(QApplication::activeModalWidget());
        QTest::keyClick(QApplication::activeModalWidget(), Qt::Key_Escape);
    });
    Press(Qt::Key_Delete);
    EXPECT_EQ(Row(View("systems"), "MakeReport").siblingAtColumn(2).data().toString(), "when Orders arrives");

    Return();
    const QString file = folder_.filePath("sales v1.2.qsl");
    QTimer::singleShot(0, [&] {
        auto* const ask = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(ask);
        EXPECT_EQ(ask->directory(), QDir(folder_.path())) << "beside the map source";
        ask->findChild<QLineEdit*>()->setText("sales v1.2");
        QMetaObject::invokeMethod(ask, "accept");
    });
    // Nobody can write into the folder of the Launcher's systems.
    qputenv("VRX_HOME", "/proc/none");
    Press(Qt::Key_S, Qt::ControlModifier);
    qunsetenv("VRX_HOME");
    ASSERT_TRUE(QFile::exists(file));
    EXPECT_FALSE(Wnd().Document().IsChanged());

    QFile settings(folder_.filePath("l.ini"));
    ASSERT_TRUE(settings.open(QFile::WriteOnly));
    settings.write(("[Launcher]\nDebugLog=" + folder_.filePath("trace.log") + "\n").toUtf8());
    settings.close();
    QProcess launcher;
    launcher.start(LAUNCHER, {"-N=" + settings.fileName(), "-S0,0,0", file});
    ASSERT_TRUE(launcher.waitForStarted());
    ASSERT_TRUE(QFile::copy(QString(SALES) + "/orders.txt", folder_.filePath("in/monday.txt")));
    const auto text = [](const QString& path) { return ReadTextFile(path.toStdString()).value_or(""); };
    const std::string expected = text(QString(SALES) + "/report.txt");
    constexpr int kPatience = 60'000;
    EXPECT_TRUE(QTest::qWaitFor([&] { return text(folder_.filePath("out/monday.txt")) == expected; }, kPatience))
        << text(folder_.filePath("trace.log"));
    launcher.terminate();
    EXPECT_TRUE(launcher.waitForFinished(kPatience));
}

TEST_F(SystemWindow, SavesNothingWithoutASystem) {
    Do("file.newSystem");
    Wnd().findChild<QAction*>("system.remove")->trigger();
    const ReadsBoxes person;
    Wnd().findChild<QAction*>("system.save")->trigger();
    EXPECT_EQ(person.text.toStdString(), "Without a system there is nothing to save.");
}

}  // namespace
}  // namespace weft::designer
