// Rules without a row, remarks and audit settings as grids: what a person types, pastes, drags and replaces.
#include <QAbstractItemModelTester>
#include <QComboBox>
#include <QLabel>
#include <QTabWidget>

#include "designer/kit/record_grid.h"
#include "designer/kit/rule_edit.h"
#include "designer/model/rows/record_table.h"
#include "designer/model/source/rules.h"
#include "designer/model/source/stored_source.h"
#include "tests/designer/orders.h"
#include "tests/designer/person.h"

namespace weft::designer {
namespace {

using Typed = RecordTable::Typed;

class Lists : public OrdersTest {
  protected:
    std::unique_ptr<RecordTable> Table(MapList list) {
        auto table = RecordTable::Make(list, *source_, Map("MakeInvoice"));
        new QAbstractItemModelTester(table.get(), QAbstractItemModelTester::FailureReportingMode::Fatal, table.get());
        return table;
    }
    static std::string Text(const RecordTable& table) {
        QStringList lines;
        for (int row = 0; row < table.Count(); ++row) {
            QStringList cells;
            for (int column = 0; column < table.columnCount(); ++column)
                cells.append(table.index(row, column).data().toString());
            lines.append(cells.join('|'));
        }
        return lines.join('\n').toStdString();
    }
    /// Rules for objects that the card does not have.
    void Lose(const QStringList& objects) {
        QList<RuleRecord> lost;
        for (const QString& object : objects) lost.append({object, "=\"" + object.section(':', 0, 0) + '"'});
        ASSERT_TRUE(ChangeRules(*source_, Map("MakeInvoice"), 0, 0, lost));
    }
};

TEST_F(Lists, EveryEditIsOneUndo) {
    const auto audits = Table(MapList::Audits);
    for (const char* object : {"Customer:InvoiceOut", "Gone:InvoiceOut", "OrderId:OrderIn"})
        ASSERT_TRUE(audits->Change({{audits->Count(), 0, object}}).outcome);
    ASSERT_TRUE(audits->Change({{0, 1, 2}, {0, 2, 1}, {0, 3, 3}}).outcome);
    EXPECT_EQ(Text(*audits),
              "Customer:InvoiceOut|Warning|Occurrence|Error\n"
              "Gone:InvoiceOut|Occurrence|None|None\n"
              "OrderId:OrderIn|Occurrence|None|None");
    EXPECT_TRUE(audits->index(1, 0).data(RecordTable::IsFaultyRole).toBool());
    EXPECT_FALSE(audits->index(2, 0).data(RecordTable::IsFaultyRole).toBool());
    EXPECT_FALSE(audits->index(1, 3).flags().testFlag(Qt::ItemIsEditable)) << "without details there are no data";

    const auto copied = audits->Carry({0, 2});
    Carried object(Carried::What::Object);
    object.from = audits->Place();
    object.from.object = "Tier:InvoiceOut";
    const std::pair<const char*, std::function<Outcome()>> edits[] = {
        {"Customer:InvoiceOut|Count|None|None\n"
         "Gone:InvoiceOut|Occurrence|None|None\n"
         "OrderId:OrderIn|Occurrence|None|None",
         [&] {
             return audits->Change({{0, 1, 0}}).outcome;
         }},
        {"OrderId:OrderIn|Occurrence|None|None",
         [&] {
             return audits->Remove({0, 1});
         }},
        {"Customer:InvoiceOut|Warning|Occurrence|Error\n"
         "Customer:InvoiceOut|Warning|Occurrence|Error\n"
         "OrderId:OrderIn|Occurrence|None|None\n"
         "Gone:InvoiceOut|Occurrence|None|None\n"
         "OrderId:OrderIn|Occurrence|None|None",
         [&] { return audits->Insert(1, *copied); }},
        {"Gone:InvoiceOut|Occurrence|None|None\n"
         "Customer:InvoiceOut|Warning|Occurrence|Error\n"
         "OrderId:OrderIn|Occurrence|None|None",
         [&] { return audits->Move({0}, 2); }},
        {"Customer:InvoiceOut|Warning|Occurrence|Error\n"
         "Gone:InvoiceOut|Occurrence|None|None\n"
         "Tier:InvoiceOut|Occurrence|None|None\n"
         "OrderId:OrderIn|Occurrence|None|None",
         [&] { return audits->Insert(2, object); }},
        {"C|Warning|Occurrence|Error\n"
         "G|Occurrence|None|None\n"
         "OrderId:OrderIn|Occurrence|None|None",
         [&] {
             return audits->Change({{0, 0, "C"}, {1, 0, "G"}, {2, 0, " "}}).outcome;
         }},
    };
    const std::string before = ExportOf(*source_);
    for (const auto& [expected, edit] : edits) {
        ASSERT_TRUE(edit());
        EXPECT_EQ(Text(*audits), expected);
        source_->Undo();
        EXPECT_EQ(ExportOf(*source_), before);
    }
    EXPECT_EQ(Text(*audits).find("Customer"), 0u) << "the grid follows Undo";
}

TEST_F(Lists, ARemarkBeginsWithItsObject) {
    const auto remarks = Table(MapList::Remarks);
    EXPECT_FALSE(remarks->index(0, 1).flags().testFlag(Qt::ItemIsEditable));
    ASSERT_TRUE(remarks->Change({{0, 0, "Tier:InvoiceOut"}}).outcome);
    ASSERT_TRUE(remarks->Change({{0, 1, "Ask sales\nbefore June"}}).outcome);
    EXPECT_EQ(Text(*remarks), "Tier:InvoiceOut|Ask sales\nbefore June");
    EXPECT_EQ(remarks->rowCount(), 2) << "an empty row for the next one";
    ASSERT_TRUE(remarks->Change({{0, 1, "Ask them"}}).outcome);
    source_->Undo();
    EXPECT_EQ(Text(*remarks), "Tier:InvoiceOut|Ask sales\nbefore June");
    source_->Undo();
    EXPECT_EQ(remarks->Count(), 0) << "an object and its first text are one edit";
}

TEST_F(Lists, ALostRuleFindsAnObject) {
    const MapNumber map = Map("MakeInvoice");
    ASSERT_TRUE(StoreRule(*source_, map, "Customer:InvoiceOut", ""));
    ASSERT_TRUE(StoreRule(*source_, map, "Tier:InvoiceOut", ""));
    const auto lost = Table(MapList::Unresolved);
    ASSERT_EQ(Text(*lost), "");
    Lose({"Buyer:InvoiceOut", "Level:InvoiceOut", "Other:Nowhere"});
    ASSERT_EQ(lost->Count(), 3);

    EXPECT_EQ(lost->Change({{0, 0, "OrderId:InvoiceOut"}}).outcome.Why(), "OrderId:InvoiceOut has a rule already.");
    EXPECT_EQ(lost->Change({{0, 0, "Nothing:InvoiceOut"}}).outcome.Why(), "The card has no such object.");
    ASSERT_TRUE(lost->Change({{0, 1, "=("}}).outcome) << "half typed";
    EXPECT_FALSE(lost->Change({{0, 0, "Customer:InvoiceOut"}}).outcome) << "at an object it has to be a rule";
    EXPECT_FALSE(lost->Change({{0, 1, "A"}}).outcome) << "others would take its first letter for the sign";
    ASSERT_TRUE(lost->Change({{0, 1, "=\"A\""}}).outcome);
    EXPECT_EQ(lost->index(0, 0).data(), "Buyer:InvoiceOut") << "its object stays";

    // Of three the two that can; and all of it is one undo.
    const auto end =
        lost->Change({{0, 0, "Customer:InvoiceOut"}, {1, 0, "Tier:InvoiceOut"}, {2, 0, "Customer:InvoiceOut"}});
    EXPECT_TRUE(end.outcome);
    EXPECT_EQ(end.count, 2);
    ASSERT_EQ(lost->Count(), 1);
    EXPECT_EQ(lost->index(0, 0).data(), "Other:Nowhere");
    EXPECT_TRUE(source_->Source().Rules(map).contains({"Customer:InvoiceOut", "=\"A\""}));
    source_->Undo();
    EXPECT_EQ(lost->Count(), 3);
    ASSERT_TRUE(lost->Remove({0, 2}));
    EXPECT_EQ(lost->Count(), 1);
}

class ListsInWindow : public PersonTest {};

TEST_F(ListsInWindow, AHalfTypedRemarkIsSaved) {
    MakeOrders(folder_);
    Show();
    window_.Open(folder_.filePath("MakeInvoices.qms") + "*MakeInvoice");
    Click(View("output:InvoiceOut"), "Tier");
    Do("rule.remark");
    EXPECT_GT(Keys()->x(), 0) << "before the text its object is still to be read";
    Type("Ask");
    Press(Qt::Key_S, Qt::ControlModifier);
    CMapEditDoc& source = *window_.Focus().Shown();
    EXPECT_FALSE(source.IsChanged());
    const QList<RemarkRecord> expected = {{"Tier:InvoiceOut", "Ask"}};
    EXPECT_EQ(source.Source().Remarks(source.CurrentMap()), expected);
    Press(Qt::Key_Escape);  // else Undo belongs to the editor
    Press(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_TRUE(source.Source().Remarks(source.CurrentMap()).isEmpty());
}

TEST_F(ListsInWindow, AnEmptyListTakesAllKeys) {
    MakeOrders(folder_);
    Show();
    window_.Open(folder_.filePath("MakeInvoices.qms") + "*MakeInvoice");
    CMapEditDoc& source = *window_.Focus().Shown();
    RecordGrid grid(window_.Focus().Typed(), RecordTable::Make(MapList::Unresolved, source, source.CurrentMap()));
    grid.show();
    for (const Qt::Key key : {Qt::Key_C, Qt::Key_A, Qt::Key_Down, Qt::Key_Return, Qt::Key_F2, Qt::Key_Plus})
        for (const auto modifier : {Qt::NoModifier, Qt::ControlModifier}) QTest::keyClick(&grid, key, modifier);
    EXPECT_EQ(grid.model()->rowCount(), 0);
    const auto* const sentence = grid.findChild<QLabel*>("whenEmpty");
    EXPECT_TRUE(sentence->isVisible());
    ASSERT_TRUE(ChangeRules(source, source.CurrentMap(), 0, 0, {{"Gone:InvoiceOut", "=1"}}));
    EXPECT_FALSE(sentence->isVisible());
}

TEST_F(ListsInWindow, ASearchGoesUpFromTheEmptyRow) {
    MakeOrders(folder_);
    window_.Open(folder_.filePath("MakeInvoices.qms") + "*MakeInvoice");
    CMapEditDoc& source = *window_.Focus().Shown();
    const MapNumber map = source.CurrentMap();
    ASSERT_TRUE(ChangeRemarks(source, map, 0, 0, {{"First:Out", "a"}, {"Second:Out", "b"}}));
    RecordGrid grid(window_.Focus().Typed(), RecordTable::Make(MapList::Remarks, source, map));
    const RecordTable& table = grid.Table();
    grid.setCurrentIndex(table.index(table.Count(), 1));
    ASSERT_TRUE(grid.FindNext({.find = "Out", .by = {}, .options = {}, .backwards = true}));
    EXPECT_EQ(grid.currentIndex().data().toString().toStdString(), "Second:Out");
}

TEST_F(ListsInWindow, AChoiceOpensAtTheSecondClick) {
    MakeOrders(folder_);
    Show();
    window_.Open(folder_.filePath("MakeInvoices.qms") + "*MakeInvoice");
    CMapEditDoc& source = *window_.Focus().Shown();
    ASSERT_TRUE(ChangeAudits(source, source.CurrentMap(), 0, 0, {{"Tier:InvoiceOut"}}));
    RecordGrid grid(window_.Focus().Typed(), RecordTable::Make(MapList::Audits, source, source.CurrentMap()));
    grid.resize(700, 300);
    grid.show();
    const auto isOpenAfterClick = [&](int column) {
        const QPoint cell = grid.visualRect(grid.model()->index(0, column)).center();
        QTest::mouseClick(grid.viewport(), Qt::LeftButton, {}, cell);
        return grid.viewport()->findChild<QComboBox*>() != nullptr;
    };
    EXPECT_FALSE(isOpenAfterClick(1));
    EXPECT_FALSE(isOpenAfterClick(3)) << "no details, no data";
    EXPECT_FALSE(isOpenAfterClick(3));
    EXPECT_FALSE(isOpenAfterClick(2));
    EXPECT_TRUE(isOpenAfterClick(2));
}

TEST_F(ListsInWindow, ARuleInACellIsStoredHalfTyped) {
    MakeOrders(folder_);
    Show();
    window_.Open(folder_.filePath("MakeInvoices.qms") + "*MakeInvoice");
    CMapEditDoc& source = *window_.Focus().Shown();
    ASSERT_TRUE(ChangeRules(source, source.CurrentMap(), 0, 0, {{"Gone:InvoiceOut", "=1 "}}));
    TypedText& typed = window_.Focus().Typed();
    RecordGrid grid(typed, RecordTable::Make(MapList::Unresolved, source, source.CurrentMap()));
    grid.resize(400, 300);
    grid.show();
    grid.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&grid));
    const auto editor = [&] {
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        return grid.viewport()->findChild<RuleEdit*>();
    };
    const auto rule = [&] { return source.Source().Rules(source.CurrentMap()).front().text.toStdString(); };
    grid.setCurrentIndex(grid.model()->index(0, 1));
    Press(Qt::Key_F2);
    ASSERT_TRUE(editor());
    Press(Qt::Key_Return);
    EXPECT_FALSE(editor());
    EXPECT_EQ(rule(), "=1 ") << "untouched";

    Press(Qt::Key_F2);
    editor()->selectAll();
    Type("=1 x");
    grid.setFocus();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !editor(); }));
    EXPECT_EQ(rule(), "=1 x");
    Press(Qt::Key_F2);
    editor()->GoToError();
    Press(Qt::Key_Delete);
    Press(Qt::Key_Return, Qt::ControlModifier);
    Type("+2");
    Press(Qt::Key_Tab);
    EXPECT_FALSE(editor());
    EXPECT_EQ(rule(), "=1 \r\n+2");
}

TEST_F(ListsInWindow, AWindowStaysAsLongAsItsTextIsRefused) {
    MakeOrders(folder_);
    Show();
    window_.Open(folder_.filePath("MakeInvoices.qms") + "*MakeInvoice");
    CMapEditDoc& source = *window_.Focus().Shown();
    ASSERT_TRUE(ChangeRules(source, source.CurrentMap(), 0, 0, {{"Gone:InvoiceOut", "=1"}}));
    Do("map.results");
    auto* const grid = window_.findChild<RecordGrid*>("unresolved");
    ASSERT_TRUE(grid && grid->isVisible());
    grid->setFocus();
    grid->setCurrentIndex(grid->model()->index(0, 0));
    Press(Qt::Key_F2);
    Type("Nothing");
    QWidget* const results = window_.findChild<QTabWidget*>("results")->parentWidget();
    EXPECT_FALSE(results->close());
    EXPECT_TRUE(grid->viewport()->findChild<QLineEdit*>());
    Press(Qt::Key_Escape);
    EXPECT_TRUE(results->close());
}

}  // namespace
}  // namespace weft::designer
