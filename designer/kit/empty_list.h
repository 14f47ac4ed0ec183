// A quiet sentence in a list as long as that has no rows: what will stand there, or how it comes there.
#pragma once

class QAbstractItemView;
class QString;

namespace weft::designer {

/// After the view has got its model, which stays.
void SayWhenEmpty(QAbstractItemView&, const QString& sentence);

}  // namespace weft::designer
