// A row of a form for the path of a file: a field, and a button beside it. Whoever adds it says what the button asks.
#pragma once

class QFormLayout;
class QLineEdit;
class QPushButton;
class QString;

namespace weft::designer {

struct PathField {
    QLineEdit* field;
    QPushButton* choose;
};

PathField AddPathField(QFormLayout&, const QString& label, const QString& path);

}  // namespace weft::designer
