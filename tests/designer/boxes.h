// Boxes that come while somebody works.
#pragma once

#include <QApplication>
#include <QMessageBox>
#include <QTest>
#include <QTimer>

namespace weft::designer {

/// Reads each of them, and presses Enter.
struct ReadsBoxes {
    ReadsBoxes() {
        QObject::connect(&look, &QTimer::timeout, &look, [this] {
            auto* const box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
            if (!box) return;
            ++count;
            title = box->windowTitle();
            text = box->text();
            QTest::keyClick(box, Qt::Key_Return);
        });
        look.start(10);
    }
    QTimer look;
    int count = 0;
    QString title, text;
};

}  // namespace weft::designer
