// A page of results in a window of its own. It stays with its map, whatever map is the current one.
#pragma once

#include "designer/kit/middle_window.h"
#include "designer/windows/results/result_pages.h"

namespace weft::designer {

class WorkArea;

class TornOffPage : public MiddleWindow {
    Q_OBJECT
  public:
    /// Takes the page over.
    TornOffPage(MapFocus&, CMapEditDoc&, MapNumber, const ResultPageKey&, QWidget* page);

    /// Brings the page's window to the front, or opens one.
    static void Show(MapFocus&, WorkArea&, CMapEditDoc&, MapNumber, const ResultPageKey&);

    const ResultPageKey& Key() const { return key_; }
    bool IsOf(const CMapEditDoc* source, MapNumber map) const { return place_.source == source && place_.Map() == map; }
    /// What it shows was made anew.
    void Refresh();
    /// The caller owns it; the window has none then and goes.
    QWidget* TakePage();
  signals:
    void Closing();  ///< the page can still be taken

  protected:
    void closeEvent(QCloseEvent*) override;

  private:
    void Follow(const SourceChanges&);
    void ShowTitle();

    MapFocus& focus_;
    MapPlace place_;
    ResultPageKey key_;
};

}  // namespace weft::designer
