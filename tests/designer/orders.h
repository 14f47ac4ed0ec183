// The map source of examples/orders in a folder of its own, with its type trees and data; and a map source as text, to
// compare what it holds before and after.
#pragma once

#include <gtest/gtest.h>

#include <QTemporaryDir>
#include <memory>
#include <string>

#include "designer/model/source/map_edit_doc.h"

namespace weft::designer {

/// The XML export; sees unsaved edits.
std::string ExportOf(const CMapEditDoc&);

/// MakeInvoices.qms, which has the maps MakeInvoices and MakeInvoice; trade.qtt; orders.txt.
void MakeOrders(const QTemporaryDir& folder);

class OrdersTest : public ::testing::Test {
  protected:
    void SetUp() override;
    MapNumber Map(const char* name) const;

    QTemporaryDir folder_;
    std::unique_ptr<CMapEditDoc> source_;
};

}  // namespace weft::designer
