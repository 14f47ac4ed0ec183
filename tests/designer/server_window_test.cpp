// The command server's window, from outside: as its callers start it.
#include <gtest/gtest.h>

#include <QFile>
#include <QProcess>

#include "host/files.h"
#include "maprun/maprun.h"
#include "tests/designer/orders.h"

namespace weft::designer {
namespace {

struct ServerWindows : ::testing::Test {
    QTemporaryDir folder;
    QString Path(const char* name) const { return folder.filePath(name); }
    void SetUp() override { MakeOrders(folder); }
};

TEST_F(ServerWindows, RunsMapsAndEndsWithTheLastCode) {
    const QString map = Path("MakeInvoices.qmc");
    EXPECT_EQ(QProcess::execute(LUMOWINDOW, {map, "-OF1", "my invoices.txt", "-B"}), 0);
    EXPECT_TRUE(QFile::exists(Path("my invoices.txt")));
    EXPECT_EQ(QProcess::execute(LUMOWINDOW, {map, "-IF1", "gone.txt", "-B"}), 12);
}

TEST_F(ServerWindows, ShowsTheRunOfAnotherProgram) {
    QProcess window;
    window.start(LUMOWINDOW, {"--watch"});
    window.write("Running Map\t1\t1\t1\t1\t10\t20\n\nend\tDone\tclose\n");
    EXPECT_TRUE(window.waitForFinished());
    EXPECT_EQ(window.exitCode(), 0);

    // A caller without a function of its own gets the window, and goes on when the map has run.
    qputenv("DISPLAY", ":none");
    const QByteArray line = '\'' + Path("MakeInvoices.qmc").toUtf8() + '\'';
    RunCallerRecord caller{.bCloseDialog = 1, .bOwnStatus = 1};
    EXITPARAM call{};
    call.dwSize = EXITPARAM_SIZE;
    call.byCallerFlags = EXIT_CALLER_MAP_GIVEN;
    call.lpv = &caller;
    call.lpDataToApp = const_cast<char*>(line.constData());
    RunMap(&call);
    qunsetenv("DISPLAY");
    EXPECT_EQ(call.nReturn, 0) << call.szErrMsg;
    EXPECT_TRUE(QFile::exists(Path("invoices.txt")));
}

}  // namespace
}  // namespace weft::designer
