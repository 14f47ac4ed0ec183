package com.korvane.skyloom.vrx.typesdb;

/** A syntax object: a delimiter, an initiator, a terminator or a release character. */
public class Controlchar {
    public String byInput, byOutput;
    public int nInputLen, nOutputLen;
    /** The type that gives the value, else 0. */
    public int hType;
    public int byLanguage, byCharSet;
    public boolean bTypeName, bFind, bIgnorecase;
    /** 1 on input, 2 on output, 3 always, 4 never. */
    public byte byEmptyFlags;
}
