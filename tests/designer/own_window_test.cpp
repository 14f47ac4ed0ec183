// A card in a window of its own: it goes with its card, and ends with the map.
#include <QMdiArea>

#include "designer/model/source/cards.h"
#include "designer/model/source/stored_source.h"
#include "designer/windows/cards/card_wnd.h"
#include "tests/designer/orders.h"
#include "tests/designer/person.h"

namespace weft::designer {
namespace {

class OwnWindow : public PersonTest {
  protected:
    void SetUp() override {
        MakeOrders(folder_);
        window_.Open(folder_.filePath("MakeInvoices.qms") + "*MakeInvoices");
        Show();
    }
    CMapEditDoc& Source() { return *window_.Focus().Shown(); }
    void Open(Side side, const char* card) {
        ASSERT_TRUE(
            window_.Focus().Ask({.source = &Source(), .maps = {Source().CurrentMap()}, .side = side, .cards = {card}}));
        Do("card.ownWindow");
    }
    /// The titles of all windows but those of the two sides.
    QStringList Titles() {
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        QStringList titles;
        for (const QMdiSubWindow* const open : window_.findChild<QMdiArea*>()->subWindowList())
            if (open->objectName() == "ownCard") titles.append(open->windowTitle());
        return titles;
    }
};

TEST_F(OwnWindow, GoesWithItsCard) {
    Open(Side::Input, "OrdersIn");
    Open(Side::Input, "OrdersIn");
    Open(Side::Output, "InvoicesOut");
    EXPECT_EQ(Titles(), QStringList({"OrdersIn of MakeInvoices", "InvoicesOut of MakeInvoices"}));

    const MapNumber map = Source().CurrentMap();
    CCard card = *Source().Source().Card(map, Side::Input, "OrdersIn");
    card.name = "Bought";
    ASSERT_TRUE(ChangeCard(Source(), map, Side::Input, "OrdersIn", card));
    EXPECT_EQ(Titles(), QStringList({"Bought of MakeInvoices", "InvoicesOut of MakeInvoices"}));
    ASSERT_TRUE(DeleteCards(Source(), map, Side::Input, {"Bought"}));
    EXPECT_EQ(Titles(), QStringList("InvoicesOut of MakeInvoices"));
    Source().SetCurrentMap(Source().Source().Find("MakeInvoice"));
    EXPECT_TRUE(Titles().isEmpty());
}

}  // namespace
}  // namespace weft::designer
