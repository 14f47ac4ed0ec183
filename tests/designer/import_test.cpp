// Type trees are made of scripts: where the person wants them, with what is wrong line by line.
#include <QLabel>
#include <QPushButton>
#include <QTreeWidget>

#include "designer/model/types/tree_import.h"
#include "designer/model/types/tree_script.h"
#include "designer/model/types/type_trees.h"
#include "host/files.h"
#include "tests/designer/person.h"

namespace weft::designer {
namespace {

constexpr char kScript[] =
    "<PI>UTF-8\n"
    "<NEWTREE>elsewhere.qtt,[<ROOT>Trade,DEFAULT,DELETE,,,ASCENDING]\n"
    "<ITEM>Trade,Id,,,,,NO,ASCENDING\n"
    "<NOSUCH>Trade\n"
    "<ITEM>Lost,Name,,,,,NO,ASCENDING\n"
    "<ITEM>Trade,Name,,,,,NO,ASCENDING\n";

class Importing : public PersonTest {
  protected:
    void SetUp() override {
        ASSERT_FALSE(WriteFileSafely(folder_.filePath("my trade.qts").toStdString(), std::string_view(kScript)));
    }
};

TEST_F(Importing, SaysWhichLinesAreWrongAndSavesTheTree) {
    Show();
    QTimer::singleShot(0, [this] {
        auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        auto* const script = dialog->findChild<QLineEdit*>("script");
        auto* const tree = dialog->findChild<QLineEdit*>("tree");
        auto* const import = dialog->findChild<QPushButton*>("import");
        auto* const messages = dialog->findChild<QTreeWidget*>("messages");
        script->setText(folder_.filePath("none.qts"));
        EXPECT_FALSE(import->isEnabled());
        script->setText(folder_.filePath("my trade.qts"));
        EXPECT_EQ(tree->text(), folder_.filePath("my trade.qtt"));
        import->click();
        ASSERT_EQ(messages->topLevelItemCount(), 2) << dialog->findChild<QLabel*>("below")->text().toStdString();
        EXPECT_EQ(messages->topLevelItem(0)->text(0) + messages->topLevelItem(1)->text(0), "45");
        EXPECT_EQ(import->text(), "Replace");
        EXPECT_TRUE(import->isDefault());
        dialog->reject();
    });
    Do("tools.importTree");
    const auto tree = TypeTrees::Instance().Open(folder_.filePath("my trade.qtt"));
    ASSERT_TRUE(tree->IsOpen()) << tree->Error().toStdString();
    EXPECT_NE(tree->Find("Name Trade"), TypeId::None);
}

TEST_F(Importing, OnceTheTreeIsMadeEnterClosesTheDialog) {
    MakeOrders(folder_);
    QString script;
    ASSERT_TRUE(ScriptOf(folder_.filePath("trade.qtt"), &script));
    Show();
    QTimer::singleShot(0, [&] {
        auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        auto* const field = dialog->findChild<QLineEdit*>("script");
        field->setText(script);
        QTest::keyClick(field, Qt::Key_Return);
        EXPECT_TRUE(dialog->isVisible());
        QTest::keyClick(dialog->focusWidget(), Qt::Key_Return);
        EXPECT_FALSE(dialog->isVisible());
        dialog->reject();
    });
    Do("tools.importTree");
}

TEST_F(Importing, WhatTheAnalysisFindsHasItsOwnLine) {
    const std::string_view script =
        "<PI>UTF-8,ANALYZE\n"
        "<NEWTREE>trade.qtt,[<ROOT>Trade]\n"
        "<ITEM>Trade,Id\n"
        "<GROUP>Trade,Order\n"
        "<Sequence>\n"
        "<SequenceComponent>Lost,[<Range>1,1]\n";
    ASSERT_FALSE(WriteFileSafely(folder_.filePath("lost.qts").toStdString(), script));
    UnwatchedWork work;
    const TreeImport end = ImportTree(folder_.filePath("lost.qts"), folder_.filePath("lost.qtt"), work);
    ASSERT_GT(end.messages.size(), 1);
    EXPECT_EQ(end.errors + end.warnings, end.messages.size()) << "the numbers are those of the list";
    EXPECT_EQ(end.messages[0].line, 4);
    EXPECT_TRUE(end.messages[0].isError);
    EXPECT_TRUE(end.messages[0].text.startsWith("Component 'Lost'")) << end.messages[0].text.toStdString();
}

TEST_F(Importing, ATreeWithoutAScriptGetsOne) {
    MakeOrders(folder_);
    QString script;
    const Outcome end = ScriptOf(folder_.filePath("trade.qtt"), &script);
    ASSERT_TRUE(end) << end.Why().toStdString();
    EXPECT_EQ(script, folder_.filePath("trade.qts"));
    EXPECT_NE(ReadTextFile(script.toStdString()).value_or("").find("Invoice"), std::string::npos);
    EXPECT_FALSE(ScriptOf(folder_.filePath("none.qtt"), &script));
}

TEST_F(Importing, AsksForAScriptAndAPlaceForTheTree) {
    const QString script = folder_.filePath("my trade.qts"), tree = folder_.filePath("trade.qtt");
    EXPECT_TRUE(MayImport(script, tree));
    EXPECT_FALSE(MayImport(folder_.path(), tree)) << "a folder is no script";
    EXPECT_FALSE(MayImport(script, folder_.path()));
    EXPECT_FALSE(MayImport(ORDERS "/../formats/invoices.xsd", tree)) << "a schema is a type tree";
    EXPECT_FALSE(MayImport(script, script));
    EXPECT_FALSE(MayImport(script, folder_.filePath("none/trade.qtt")));
}

TEST_F(Importing, ATreeWithErrorsTakesThePlaceOfNone) {
    MakeOrders(folder_);
    const std::string tree = folder_.filePath("trade.qtt").toStdString();
    const auto before = ReadTextFile(tree);
    UnwatchedWork work;
    EXPECT_TRUE(ImportTree(folder_.filePath("my trade.qts"), folder_.filePath("trade.qtt"), work).isOldKept);
    EXPECT_EQ(ReadTextFile(tree), before);
}

class StopInLine3 : public LongWork {
    bool Step(qint64, qint64, const QString& what) override { return !what.endsWith('3'); }
};

TEST_F(Importing, StopsAfterTheStatementAndKeepsWhatThereIs) {
    StopInLine3 work;
    const TreeImport end = ImportTree(folder_.filePath("my trade.qts"), folder_.filePath("half.qtt"), work);
    EXPECT_TRUE(end.isStopped);
    EXPECT_EQ(end.errors, 0) << "the wrong line comes later";
    const auto tree = TypeTrees::Instance().Open(end.tree);
    EXPECT_NE(tree->Find("Id Trade"), TypeId::None);
    EXPECT_EQ(tree->Find("Name Trade"), TypeId::None);
}

}  // namespace
}  // namespace weft::designer
