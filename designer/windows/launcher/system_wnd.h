// A system file of the Launcher: its systems, their maps, and what starts each of them. Nothing is started or watched
// here; the Launcher reads the file at its next start.
#pragma once

#include <QHash>
#include <QPointer>
#include <span>

#include "designer/kit/command.h"
#include "designer/kit/edit_target.h"
#include "designer/kit/middle_window.h"
#include "designer/model/launcher/system_document.h"

class QLabel;
class QStandardItemModel;
class QToolBar;
class QTreeView;

namespace weft::designer {

class SettingsDialog;

class SystemWnd : public MiddleWindow, public EditTarget {
    Q_OBJECT
  public:
    SystemWnd(MapFocus&, std::unique_ptr<SystemDocument>);
    ~SystemWnd() override;

    SystemDocument& Document() { return *document_; }
    /// Asks for open dialogs and unsaved edits. False: the window stays.
    bool MayClose();
    bool Save();

    bool Offers(EditCommand) const override;
    void Do(EditCommand) override;
    bool HasFile() const override { return true; }
    void SaveFile() override;

  protected:
    void closeEvent(QCloseEvent*) override;

  private:
    struct Chosen {
        size_t system = 0;
        SystemDocument::MapId map = SystemDocument::MapId::None;
    };
    QToolBar* MakeTools();
    QAction* AddTool(QToolBar&, const QString& text, const char* name, void (SystemWnd::*done)());
    std::optional<Chosen> Selected() const;
    void Refresh();
    void Select(const Chosen&);
    void ShowTools();

    void AddSystem();
    void ListMaps();  ///< in the menu of "Add map"
    void AddMap(const QString& path);
    void ChooseMap();
    void Change();  ///< settings of a map, name of a system
    void TakeCards();
    void Remove();

    MapFocus& focus_;
    std::unique_ptr<SystemDocument> document_;
    QTreeView* tree_;
    QStandardItemModel* rows_;
    QMenu* maps_;
    QAction *add_ = nullptr, *change_ = nullptr, *remove_ = nullptr, *take_ = nullptr;
    QHash<SystemDocument::MapId, QPointer<SettingsDialog>> dialogs_;
};

std::span<const Command> SystemCommands();
/// Brings the window of the file forward, or opens it; else tells why not.
bool OpenSystemFile(MapFocus&, QWidget* parent, const QString& path);
/// Asks for what is not saved. False: the program stays.
bool MayCloseSystems(QWidget* parent);

}  // namespace weft::designer
