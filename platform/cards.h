/* Cards: one source or target of a map, with the settings that a run uses for it.
 *
 *     qpiMapGetInputCardObject(map, 1, &card);
 *     qpiPropertySetInteger(card, QPI_CARD_BACKUP, 0, 1);
 *     qpiCardGetAdapterObject(card, &adapter);
 *
 * The cards of a map belong to it, and so do attached ones; a card of qpiCardCreate stands alone, until
 * qpiObjectDestroy. A card's adapter is made by the resource manager when it is first asked for. Files need none: their
 * adapter holds the card's settings, such as the path (QPI_ADAPT_COMMAND_LINE), and has no operations.
 */
#pragma once

#include "formats/calls/card_info.h"
#include "host/export.h"
#include "platform/objects.h"

#ifdef __cplusplus
extern "C" {
#endif

WEFT_EXPORT int qpiCardCreate(QPIOBJ** card);
/* When it cannot be had, QPI_ERROR_MSG of the card says why. */
WEFT_EXPORT int qpiCardGetAdapterObject(QPIOBJ* card, QPIOBJ** adapter);
WEFT_EXPORT int qpiCardGetMapObject(QPIOBJ* card, QPIOBJ** map);
WEFT_EXPORT int qpiCardGetAdapterType(QPIOBJ* card, int* type);
/* The adapter that the text names, or the type when the text is null. QPI_INVALID_ARGUMENT for an unknown name. */
WEFT_EXPORT int qpiCardOverrideAdapter(QPIOBJ* card, const char* adapter, int type);
/* A copy of the card's record. */
WEFT_EXPORT int qpiCardGetCardInfo(QPIOBJ* card, CARDINFO* record);

#ifdef __cplusplus
}

#include <memory>
#include <vector>

class CQpiAdapter;
class CQpiMap;

class WEFT_EXPORT CQpiCard : public CQpiObject {
  public:
    /// A card alone, with a record and an empty map of its own.
    CQpiCard();
    /// The record stays the caller's.
    CQpiCard(CQpiMap& map, CARDINFO* record);
    ~CQpiCard() override;

    int IntegerMapper(int id, int write, int value) override;
    void TextMapper(int id, int write, CQpiString<char>& store, const char* text) override;
    CQpiObject& AdapterBelow() override;

    CQpiMap* GetMap() const;
    CQpiAdapter* GetAdapter();
    int GetAdapterType() const { return record_->wIOType; }
    CARDINFO& GetCardInfo() { return *record_; }
    void OverrideAdapter(const char* adapter, int type);

    void _EnsureAdapterLoaded() { GetAdapter(); }
    void _UnloadAdapter();
    /// New settings; the adapter is made anew when it is next asked for.
    void _UpdateCardInfo(const CARDINFO& record);

  private:
    void Bind(CQpiMap& map);

    std::unique_ptr<CARDINFO> ownRecord_;
    std::unique_ptr<CQpiMap> ownMap_;
    CARDINFO* record_;
    CQpiAdapter* adapter_ = nullptr;
    std::vector<CQpiAdapter*> kept_;  ///< were in use when they should have gone
};

#endif
