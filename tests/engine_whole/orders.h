// A compiled map that turns orders into invoices by a map call for each, to run with the engine's library.

#pragma once

#include <string>

#include "tests/engine_output/mill.h"

namespace weft::test {

/// "A1,3,12.25\n" becomes "A1,36.75\n". The lines of both cards are audited.
inline std::string CompiledOrders() {
    Mill mill;
    mill.Text("Id", 1, 12);
    mill.Number("Count", 5);
    mill.Number("Amount", 9, 2);
    mill.Row("Order", {{"Id"}, {"Count"}, {"Amount"}});
    mill.Row("Invoice", {{"Id"}, {"Amount"}});
    mill.Group("Orders", {{"Order", 0, 0}});
    mill.Group("Invoices", {{"Invoice", 0, 0}});
    const uint16_t main =
        mill.Map("Main", {{"Source", "Orders"}}, {{"Target", "Invoices"}}, {{"Invoice:Target", "=Bill(Order:Source)"}});
    mill.Map("Bill", {{"Bought", "Order"}}, {{"Billed", "Invoice"}},
             {{"Id:Billed", "=Id:Bought"}, {"Amount:Billed", "=Count:Bought * Amount:Bought"}});
    EXPECT_NE(mill.source.AddAudit(main, "Order:Source"), 0);
    EXPECT_NE(mill.source.AddAudit(main, "Invoice:Target", 4), 0);
    const Workshop::Result result = mill.TryCompile("Main");
    EXPECT_EQ(result.status, kCompiled) << result.object;
    return {result.file.begin(), result.file.end()};
}

}  // namespace weft::test
