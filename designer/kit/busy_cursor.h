// The sign of work for what cannot be stopped and mostly takes no time, such as reading a large schema.
#pragma once

#include <QGuiApplication>

namespace weft::designer {

class BusyCursor {
  public:
    BusyCursor() { QGuiApplication::setOverrideCursor(Qt::WaitCursor); }
    ~BusyCursor() { QGuiApplication::restoreOverrideCursor(); }
    BusyCursor(const BusyCursor&) = delete;
};

}  // namespace weft::designer
