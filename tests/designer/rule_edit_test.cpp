// The rule editor: keys, what is put in, the limit; finding and replacing over all rules of a map.
#include "designer/kit/rule_edit.h"

#include "designer/model/source/stored_source.h"
#include "designer/model/text/function_table.h"
#include "designer/windows/rules/rule_bar.h"
#include "tests/designer/orders.h"
#include "tests/designer/person.h"

namespace weft::designer {
namespace {

TEST(RuleEdit, TakesPiecesAsRulesHaveThem) {
    const struct {
        const char* rule;
        RulePiece piece;
        const char* now;  ///< with "|" at the caret
    } kCases[] = {
        {"", {RulePiece::Kind::Object, "Id:In1"}, "=Id:In1|"},
        {"", {RulePiece::Kind::Value, "a\"b"}, "=\"a\"\"b\"|"},
        {"", {RulePiece::Kind::Value, "a\nb"}, "|"},
        {"=1+", {RulePiece::Kind::Function, "ABS"}, "=1+ABS(|  )"},
        {"=", {RulePiece::Kind::Map, "Bill"}, "=Bill(| )"},
        {"=", {RulePiece::Kind::Symbol, "<LF>"}, "=\"<LF>|\""},
    };
    for (const auto& [rule, piece, now] : kCases) {
        RuleEdit edit;
        edit.SetRule(rule);
        edit.moveCursor(QTextCursor::End);
        edit.Insert(piece);
        EXPECT_EQ(edit.toPlainText().insert(edit.textCursor().position(), '|').toStdString(), now);
        edit.SetRule(rule);
        edit.setReadOnly(true);
        edit.Insert(piece);
        EXPECT_EQ(edit.toPlainText(), rule);
    }
}

TEST(RuleEdit, KeepsLineEndsAndTheLimit) {
    RuleEdit edit;
    edit.SetRule("=1 +\n2 ");
    EXPECT_FALSE(edit.IsChanged());
    edit.moveCursor(QTextCursor::End);
    edit.insertPlainText("+ 3  ");
    EXPECT_EQ(edit.Rule().toStdString(), "=1 +\r\n2 + 3");
    edit.SetRule('=' + QString(kLongestRule - 1, '1'));
    edit.moveCursor(QTextCursor::End);
    edit.insertPlainText("2");
    EXPECT_EQ(edit.toPlainText().size(), kLongestRule);
    EXPECT_FALSE(edit.IsChanged());
    EXPECT_GT(FunctionTable().size(), 100);
}

class RuleSearch : public PersonTest {};

TEST_F(RuleSearch, GoesOverAllRulesOfTheMapAndReplacesThemAtOnce) {
    MakeOrders(folder_);
    Show();
    window_.Open(folder_.filePath("MakeInvoices.qms"));
    QApplication::processEvents();
    ShowMap("MakeInvoice");
    Click(View("output:InvoiceOut"), "OrderId");
    auto* const bar = window_.findChild<RuleBar*>();
    const FindRequest request{.find = "Quantity", .by = "Price"};
    EXPECT_TRUE(bar->FindNext(request));
    EXPECT_EQ(window_.Focus().Place().object, "Total:InvoiceOut");
    EXPECT_EQ(bar->Editor().textCursor().selectedText(), "Quantity");
    EXPECT_TRUE(bar->FindNext(request));
    EXPECT_EQ(window_.Focus().Place().object, "Tier:InvoiceOut");

    CMapEditDoc& source = *window_.Focus().Shown();
    const std::string before = ExportOf(source);
    EXPECT_EQ(bar->Replace(request, Searchable::Hits::All), 2);
    source.Undo();
    EXPECT_EQ(ExportOf(source), before);
}

}  // namespace
}  // namespace weft::designer
