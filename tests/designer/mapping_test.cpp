// A person maps a card: by dragging input objects onto its rows, then by keys alone.
#include <QDropEvent>
#include <QTest>
#include <QTreeView>

#include "designer/model/rows/output_card.h"
#include "designer/shell/main_window.h"
#include "designer/windows/cards/output_card_view.h"
#include "tests/designer/orders.h"

namespace weft::designer {
namespace {

class Mapping : public ::testing::Test {
  protected:
    void SetUp() override {
        MakeOrders(folder_);
        window_.show();
        window_.Open(folder_.filePath("MakeInvoices.qms") + "*MakeInvoice");
        window_.activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&window_));
    }

    template <class View>
    View& Find(const char* name) {
        auto* const view = dynamic_cast<View*>(window_.findChild<QTreeView*>(name));
        EXPECT_TRUE(view && view->isVisible()) << name;
        return *view;
    }
    ObjectView& Input() { return Find<ObjectView>("input:OrderIn"); }
    OutputCardView& Output() { return Find<OutputCardView>("output:InvoiceOut"); }

    static QModelIndex Row(const QTreeView& view, const QString& text) {
        return view.model()->match(view.model()->index(0, 0), Qt::DisplayRole, text, 1, Qt::MatchRecursive).value(0);
    }
    std::string RuleOf(const char* object) {
        return Row(Output(), object).siblingAtColumn(1).data().toString().toStdString();
    }
    /// What the pointer does on its way to this cell; false: it cannot be dropped there.
    bool Drag(const Carried& carried, const QModelIndex& cell, Qt::KeyboardModifiers modifiers = {}) {
        QWidget* const target = Output().viewport();
        const QPoint place = Output().visualRect(cell).center();
        constexpr Qt::DropActions kBoth = Qt::CopyAction | Qt::MoveAction;
        QDragEnterEvent enter(place, kBoth, &carried, Qt::LeftButton, modifiers);
        QApplication::sendEvent(target, &enter);
        QDragMoveEvent move(place, kBoth, &carried, Qt::LeftButton, modifiers);
        QApplication::sendEvent(target, &move);
        if (!move.isAccepted()) return false;
        QDropEvent drop(place, kBoth, &carried, Qt::LeftButton, modifiers);
        QApplication::sendEvent(target, &drop);
        return drop.isAccepted();
    }
    static void Press(int key, Qt::KeyboardModifiers modifiers = {}) {
        QTest::keyClick(QApplication::focusWidget(), Qt::Key(key), modifiers);
    }

    QTemporaryDir folder_;
    MainWindow window_;
};

TEST_F(Mapping, ByMouse) {
    const auto quantity = Input().Carry(Row(Input(), "Quantity"));
    EXPECT_TRUE(Drag(*quantity, Row(Output(), "Customer").siblingAtColumn(1)));
    EXPECT_EQ(RuleOf("Customer"), "=Quantity:OrderIn");
    EXPECT_EQ(Output().currentIndex().siblingAtColumn(0), Row(Output(), "Customer"));
    EXPECT_FALSE(Drag(*quantity, Row(Output(), "Customer"))) << "on the name";
    EXPECT_FALSE(Drag(*quantity, Output().model()->index(0, 1))) << "the card is open";
    // What was built before, but not what comes later.
    const auto customer = Output().Carry(Row(Output(), "Customer"));
    EXPECT_TRUE(Drag(*customer, Row(Output(), "Tier").siblingAtColumn(1)));
    EXPECT_EQ(RuleOf("Tier"), "=Customer:InvoiceOut");
    EXPECT_FALSE(Drag(*customer, Row(Output(), "OrderId").siblingAtColumn(1)));
}

TEST_F(Mapping, ByKeys) {
    Input().setFocus();
    Input().setCurrentIndex(Row(Input(), "Quantity"));
    Press('C', Qt::ControlModifier);
    QTest::keyPress(window_.windowHandle(), Qt::Key_Control);
    QTest::keyClick(window_.windowHandle(), Qt::Key_Tab, Qt::ControlModifier);
    QTest::keyRelease(window_.windowHandle(), Qt::Key_Control);
    ASSERT_TRUE(QTest::qWaitFor([&] { return Output().hasFocus(); }));
    while (Output().currentIndex().data() != "Customer") {
        const QModelIndex before = Output().currentIndex();
        Press(Qt::Key_Down);
        ASSERT_NE(Output().currentIndex(), before);
    }
    Press('V', Qt::ControlModifier);
    EXPECT_EQ(RuleOf("Customer"), "=Quantity:OrderIn");
    Press(Qt::Key_Down, Qt::ShiftModifier);
    Press(Qt::Key_Delete);
    EXPECT_EQ(RuleOf("Customer") + RuleOf("DueDate"), "");
    Press('0', Qt::ControlModifier);
    EXPECT_EQ(RuleOf("Customer") + RuleOf("DueDate"), "=NONE=NONE");
    Press('Z', Qt::ControlModifier);
    Press('Z', Qt::ControlModifier);
    EXPECT_EQ(RuleOf("Customer"), "=Quantity:OrderIn");
}

}  // namespace
}  // namespace weft::designer
