// A map source as values, to be compared: its file is let go at once. A source that is open in the designer is copied
// with its unsaved edits.
#pragma once

#include <map>

#include "designer/model/base/long_work.h"
#include "designer/model/settings/card.h"
#include "designer/model/settings/map_record.h"

namespace weft::designer {

/// What a map or a card can differ in.
enum class Aspect { Settings = 1, UnresolvedRules = 2, Remarks = 4, Audits = 8, CardOrder = 16, Rules = 32 };

/// A rule, remark or audit setting.
struct EntryCopy {
    QString key;        ///< its object, however it is spelled; of a card's rule without the card's name
    QStringList texts;  ///< the object as it is stored, then what is said about it
    QString remark;     ///< a sentence: why a rule has no place
};

struct ObjectCopy {
    QString name;
    std::map<Aspect, QList<EntryCopy>> lists;
    QString whyUnreadable;  ///< of a reference that leads nowhere, of a card without its type tree; a sentence
};
struct CardCopy : ObjectCopy {
    Side side = Side::Input;
    CCard card;
    QString sourceFile;       ///< relative paths begin in its folder
    QList<CCard> inputCards;  ///< of its map: one may be updated by this card
    bool isAppliance = false;
};
struct MapCopy : ObjectCopy {
    MapRecord record;
    QString sourceFile;
    QList<CardCopy> inputs, outputs;
};
QList<SettingRow> SettingsOf(const CardCopy&);
QList<SettingRow> SettingsOf(const MapCopy&);

struct SourceCopy {
    QString path;
    bool hasUnsavedEdits = false;  ///< whoever knows the open sources tells
    QList<MapCopy> maps;
};
/// Null: `why` says what is wrong, or is empty when the work was stopped.
std::optional<SourceCopy> CopySource(const QString& path, LongWork&, QString* why);

}  // namespace weft::designer
