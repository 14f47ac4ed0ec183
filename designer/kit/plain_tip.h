// Tool tips show rules, data and paths: a "<b>" in them is no command for a browser.
#pragma once

#include <QString>

namespace weft::designer {

/// For setToolTip and QToolTip::showText.
QString PlainTip(const QString& text);

}  // namespace weft::designer
