#include "designer/kit/rule_lists.h"

#include <QDialog>
#include <QLineEdit>
#include <QListWidget>
#include <QPointer>
#include <QVBoxLayout>

#include "designer/kit/theme.h"
#include "designer/kit/window_place.h"
#include "designer/model/text/function_table.h"
#include "formats/named_characters.h"

namespace weft::designer {
namespace {

using Insert = std::function<void(const RulePiece&)>;

/// A list with a field that leaves only the lines with the typed letters.
class PieceList : public QDialog {
  public:
    PieceList(QWidget* editor, const QString& title, const char* name) : QDialog(editor->window()) {
        setWindowTitle(title);
        setObjectName(name);
        setAttribute(Qt::WA_DeleteOnClose);
        auto* const parts = new QVBoxLayout(this);
        parts->setContentsMargins(measure::kGap, measure::kGap, measure::kGap, measure::kGap);
        auto* const field = new QLineEdit;
        field->setPlaceholderText(tr("Letters of the name"));
        parts->addWidget(field);
        parts->addWidget(&lines_);
        connect(field, &QLineEdit::textChanged, this, [this](const QString& letters) {
            for (int row = 0; row < lines_.count(); ++row)
                lines_.item(row)->setHidden(!lines_.item(row)->text().contains(letters, Qt::CaseInsensitive));
        });
        constexpr QSize kFirstSize(260, 360);
        resize(kFirstSize);
        KeepPlace(this, name);
    }

    void Add(const QString& name, const QString& toolTip) {
        auto* const line = new QListWidgetItem(name, &lines_);
        line->setToolTip(toolTip);
    }
    void Hear(RulePiece::Kind kind, Insert insert) {
        connect(&lines_, &QListWidget::itemActivated, this,
                [kind, insert = std::move(insert)](const QListWidgetItem* line) {
                    insert({kind, line->text()});
                });
    }

  private:
    QListWidget lines_;
};

template <class Fill>
void ShowList(QPointer<PieceList>& list, QWidget* editor, const QString& title, const char* name, Fill fill) {
    if (!list) fill(list = new PieceList(editor, title, name));
    list->show();
    list->raise();
    list->activateWindow();
}

}  // namespace

void ShowFunctions(QWidget* editor, Insert insert) {
    static QPointer<PieceList> open;
    ShowList(open, editor, QDialog::tr("Functions"), "functions", [&](PieceList* list) {
        for (const RuleFunction& function : FunctionTable())
            list->Add(function.name,
                      QString("%1(%2): %3").arg(function.name, function.parameters.join(", "), function.result));
        list->Hear(RulePiece::Kind::Function, std::move(insert));
    });
}

void ShowSymbols(QWidget* editor, Insert insert) {
    static QPointer<PieceList> open;
    ShowList(open, editor, QDialog::tr("Symbols"), "symbols", [&](PieceList* list) {
        for (const std::string_view name : kSymbolNames)
            list->Add('<' + QString::fromLatin1(name.data(), qsizetype(name.size())) + '>', {});
        list->Hear(RulePiece::Kind::Symbol, std::move(insert));
    });
}

}  // namespace weft::designer
