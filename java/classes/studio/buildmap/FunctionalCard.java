package com.korvane.skyloom.vrx.buildmap;

/** A card of a functional map, and what is still to be corrected. */
public class FunctionalCard {
    public String lpszStat, strCardName, strTypeName, strTreeName;
    public byte pbyStat;
}
