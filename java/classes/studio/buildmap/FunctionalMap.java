package com.korvane.skyloom.vrx.buildmap;

import java.util.ArrayList;

/** A map that rules call and that is not there yet, with its cards. */
public class FunctionalMap extends ArrayList<FunctionalCard> {
    private static final long serialVersionUID = 1;

    public String lpszMap;
    public boolean bexists;
    public byte byMapStat;
}
