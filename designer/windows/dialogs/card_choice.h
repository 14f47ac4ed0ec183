// Cards to choose from: maps with their input and output cards, each card with a box. For printing, and for the data
// that are shown after a run.
//
//     auto* const cards = new CardChoice(source, maps, CardChoice::Offered::WithData);
//     connect(cards, &CardChoice::Changed, this, [=] { print->setEnabled(!cards->Chosen().isEmpty()); });
#pragma once

#include <memory>

#include "designer/kit/check_together.h"
#include "designer/model/source/map_edit_doc.h"

namespace weft::designer {

class CardChoice : public CheckTogether {
    Q_OBJECT
  public:
    /// WithData: only cards whose data can be looked at after a run.
    enum class Offered { All, WithData };
    /// At first those are checked that were looked at last (SourceState::results); all where nothing is remembered.
    CardChoice(const CMapEditDoc&, const QList<MapNumber>&, Offered, QWidget* parent = nullptr);
    ~CardChoice() override;

    /// What is checked, as the state of a source keeps it. A map without a checked card is missing.
    QMap<MapNumber, QList<ShownResult>> Chosen() const;
  signals:
    void Changed();

  private:
    class Boxes;
    std::unique_ptr<Boxes> boxes_;
};

}  // namespace weft::designer
