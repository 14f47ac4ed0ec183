package com.korvane.skyloom.vrx.typesdb;

/** How an item is filled up to its size. */
public class Padattrib {
    public String lpbyPad;
    public int nPadLen, wLength;
    public byte byJustify, byFill;
    public int byPadFlags;
    public byte byPadUsing;
}
