// Sentences that count: "%n rules" are several, and one of them reads differently.
#pragma once

#include <QTranslator>

namespace weft::designer {

/// To be installed in the application. It knows all texts whose number can be 1 and that then need other words.
class Singulars : public QTranslator {
  public:
    using QTranslator::QTranslator;
    bool isEmpty() const override { return false; }
    QString translate(const char* context, const char* text, const char* what, int count) const override;
};

}  // namespace weft::designer
