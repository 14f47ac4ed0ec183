package com.korvane.skyloom.kyx.typeTree.jni;

/** The properties of a date and time item. */
public final class StructDateTimeAttributes {
    public byte DATE_TIME_ATTR__LANGUAGE;
    public int DATE_TIME_ATTR__CHAR_SET;
    public byte[] DATE_TIME_ATTR__DT_STRING; // the compiled format
    public int DATE_TIME_ATTR__DT_LEN;
    public int DATE_TIME_ATTR__PRESENT;
    public String DATE_TIME_ATTR__BUILD_ZERO;
    public int DATE_TIME_ATTR__BUILD_ZERO_LEN;
    public boolean DATE_TIME_ATTR__ZERO_REQUIRED;
    public String DATE_TIME_ATTR__BUILD_NONE;
    public int DATE_TIME_ATTR__BUILD_NONE_LEN;
    public boolean DATE_TIME_ATTR__NONE_REQUIRED;
    public String DATE_TIME_ATTR__DEFAULT;
    public int DATE_TIME_ATTR__DEFAULT_LEN;
    public StructPadAttributes DATE_TIME_ATTR__PAD;
}
