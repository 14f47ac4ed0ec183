// Two map sources side by side: their maps and cards, and below them what differs in the chosen ones. Shows the moment
// when the files were read; nothing can be changed here.
#pragma once

#include <array>
#include <memory>

#include "designer/kit/middle_window.h"
#include "designer/kit/settings_tree.h"
#include "designer/windows/compare/compared_tree.h"
#include "designer/windows/compare/compared_view.h"

class QLabel;
class QPlainTextEdit;
class QPushButton;
class QStackedWidget;
class QStandardItemModel;
class QTabBar;

namespace weft::designer {

/// Null: stopped, or a source cannot be read; then the person was told.
std::optional<Comparison> ReadAndCompare(const MapSources&, const QString& left, const QString& right, QWidget* parent);

class CompareWindow : public MiddleWindow {
    Q_OBJECT
  public:
    CompareWindow(MapFocus&, Comparison);
    ~CompareWindow() override;

  protected:
    bool event(QEvent*) override;
    void keyPressEvent(QKeyEvent*) override;

  private:
    /// What one side shows.
    struct Half {
        int Paired::*side;
        std::unique_ptr<ComparedTree> tree;
        ComparedView* view;
        SettingsTree* settings;
        ComparedView* list;
        QStandardItemModel* entries;
        QPlainTextEdit* text;
        std::optional<ComparedPlace> place;  ///< of what is selected; null: nothing that can be compared
    };
    QWidget* MakeSettings();
    QWidget* MakeLists();
    QWidget* MakeLine();
    void MakeShortcuts();
    void GoToNextPane();

    void ReadAnew();
    void Replace(Comparison);
    void ShowHead();
    void Go(int step);  ///< to the next difference, or back
    void Choose(Half& half, const QModelIndex&, bool alone);
    void PairChosen();
    const ObjectCopy* ObjectOf(const Half&) const;
    Aspects Difference() const;  ///< of what is selected on both sides
    void ShowPages();
    void ShowPage();
    void ShowSettings();
    void ShowEntries(Aspect);
    void ShowTexts();
    void AllowRules(bool areBoth);  ///< to be shown in a window of their own
    void WriteReport();

    MapFocus& focus_;
    Comparison comparison_;
    std::array<Half, 2> halves_;
    QWidget* below_;  ///< what differs; hidden as long as nothing is chosen
    QTabBar* tabs_;
    QStackedWidget* pages_;
    QLabel* line_;
    QPushButton* rules_;   ///< shows the differences of two rules
    ComparedPlace last_;   ///< from where the next difference is looked for
    QList<Aspect> shown_;  ///< of the tabs
    QList<Paired> pairs_;  ///< of the entries in both lists
};

}  // namespace weft::designer
