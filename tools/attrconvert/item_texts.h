// Room for the texts of an item's attributes: the type-tree store gives only those that it finds a buffer for.
#pragma once

#include <cstdint>
#include <vector>

#include "design/treestore/treestore.h"
#include "host/blocks.h"

namespace weft {

// Owns the buffers that an attributes record points to, so the record's texts are good only while
// this object lives. Provide comes before the store fills the record, AreWhole after it. Both go
// through EachText, which has an overload for each kind of record; a text left out there would get
// no buffer and no check.
class ItemTexts {
  public:
    template <class Attributes>
    void Provide(Attributes& record) {
        EachText(record, [this](auto*& buffer, int16_t& length) {
            // Growing the vector may move earlier blocks; their memory has to stay in place, since
            // the record already points to it.
            blocks_.emplace_back(kRoom);
            buffer = blocks_.back().As<std::remove_reference_t<decltype(*buffer)>>();
            // The most that the field can hold. Even at four bytes a unit, 32767 units take 131068
            // of the 131072 bytes in a block.
            length = INT16_MAX;
        });
    }

    /// False when a text was too long to be given.
    template <class Attributes>
    static bool AreWhole(Attributes& record) {
        bool areWhole = true;
        EachText(record, [&areWhole](auto*&, int16_t& length) { areWhole = areWhole && length >= 0; });
        return areWhole;
    }

  private:
    static constexpr size_t kRoom = 0x20000;  ///< bytes; no text of a tree is longer

    template <class Work>
    static void EachText(StructTextAttributesEx& r, Work&& work) {
        work(r.lpbyBuildNone, r.nBuildNoneLen);
        work(r.lpbyReleaseName, r.nReleaseLen);
        work(r.lpbyDefault, r.nDefaultLen);
        work(r.paPad.lpbyPad, r.paPad.nPadLen);
    }
    template <class Work>
    static void EachText(StructSyntaxAttributesEx& r, Work&& work) {
        work(r.lpbyDefault, r.nDefaultLen);
    }
    template <class Work>
    static void EachText(StructDateTimeAttributesEx& r, Work&& work) {
        work(r.byDTDString, r.nDTLen);
        work(r.byBuildZero, r.nBuildZeroLen);
        work(r.byBuildNone, r.nBuildNoneLen);
        work(r.byDefault, r.nDefaultLen);
        work(r.padattrib.lpbyPad, r.padattrib.nPadLen);
    }
    template <class Work>
    static void EachText(StructNumberAttributesEx& r, Work&& work) {
        // Three signs with two texts each and the eight texts below make 14 blocks, 1792 KiB for
        // one number item.
        for (StructSignStringEx* sign : {&r.ssSignPlus, &r.ssSignMinus, &r.ssSignZero}) {
            work(sign->lpbyLeading, sign->nLeadingLen);
            work(sign->lpbyTrailing, sign->nTrailingLen);
        }
        work(r.lpbyBuildZero, r.nBuildZeroLen);
        work(r.lpbyBuildNone, r.nBuildNoneLen);
        work(r.lpbyNumSep, r.nNumSepLen);
        work(r.lpbyDecSep, r.nDecSepLen);
        work(r.lpbyNumDefault, r.nNumDefLen);
        work(r.lpbyDecDefault, r.nDecDefLen);
        work(r.lpbyDefault, r.nDefaultLen);
        work(r.paPad.lpbyPad, r.paPad.nPadLen);
    }

    std::vector<Block> blocks_;
};

}  // namespace weft
