// Maps and cards on their way to another place: by a drag, or from the clipboard. One table says for each way when it
// is open, what the person is asked, and what happens.
//
//     const MapTransfer transfer = OfDrop(carried, to, event->modifiers());
//     Say(this, SentenceOf(transfer));
//
// It is made of values, so it can wait for an answer when drag and clipboard are gone.
#pragma once

#include <memory>

#include "designer/model/source/carried.h"

namespace weft::designer {

struct MapTransfer {
    enum class Way { None, Copy, Move, Merge, Refer, Convert, Reorder };
    Carried::What what = Carried::What::Maps;
    Way way = Way::None;
    MapPlace from, to;  ///< `from` of a drag
    // Of a paste.
    bool isPaste = false, isCut = false;
    QList<PackedMap> maps;
    QList<PackedCard> cards;
};

/// The place as a drag; kind, names and, for a rule, the call of a single map.
std::unique_ptr<Carried> CarriedFrom(const MapPlace&);
enum class Taken { Copy, Cut };
/// The things themselves, for the clipboard; nothing is deleted. Null: `why` is a sentence.
std::unique_ptr<Carried> PackedFrom(const MapPlace&, Taken, QString* why);

/// Keys decide between copy, move, merge, refer and reorder.
MapTransfer OfDrop(const Carried&, const MapPlace& to, Qt::KeyboardModifiers);
MapTransfer OfPaste(const Carried&, const MapPlace& to);

QString WhyNot(const MapTransfer&);      ///< empty: it can be done
QString SentenceOf(const MapTransfer&);  ///< what a release would do, and what keys change
/// Empty when the options ask for no question.
QString QuestionOf(const MapTransfer&);
QString ButtonOf(const MapTransfer&);
/// One edit in the target; what is moved from another source is one edit there, too. A refusal leaves both as they
/// were; but of several references those that can be made are made.
Outcome Run(const MapTransfer&);

/// What a merge brings along: these and all that they call, over any number of steps. Of called ones, those that live
/// in the target already stay as they are.
QList<MapNumber> WithCalled(const CMapEditDoc&, QList<MapNumber> maps, const QString& targetFile);

}  // namespace weft::designer
