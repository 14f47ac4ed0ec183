package com.korvane.skyloom.kyx.typeTree.jni;

/** The properties of a number item. */
public final class StructNumberAttributes {
    public int NUMBER_ATTR__MIN;
    public int NUMBER_ATTR__MAX;
    public int NUMBER_ATTR__LEFT_MIN;
    public int NUMBER_ATTR__LEFT_MAX;
    public int NUMBER_ATTR__RIGHT_MIN;
    public int NUMBER_ATTR__RIGHT_MAX;
    public short NUMBER_ATTR__PRESENT;
    public byte NUMBER_ATTR__LANGUAGE;
    public int NUMBER_ATTR__CHAR_SET;
    public short NUMBER_ATTR__SIGN;
    public StructSignString NUMBER_ATTR__SIGN_PLUS;
    public StructSignString NUMBER_ATTR__SIGN_MINUS;
    public StructSignString NUMBER_ATTR__SIGN_ZERO;
    public short NUMBER_ATTR__SIGN_FLAGS;
    public String NUMBER_ATTR__BUILD_ZERO;
    public int NUMBER_ATTR__BUILD_ZERO_LEN;
    public boolean NUMBER_ATTR__ZERO_REQUIRED;
    public String NUMBER_ATTR__BUILD_NONE;
    public int NUMBER_ATTR__BUILD_NONE_LEN;
    public boolean NUMBER_ATTR__NONE_REQUIRED;
    public short NUMBER_ATTR__NUM_SEP_ITEM;
    public short NUMBER_ATTR__DEC_SEP_ITEM;
    public String NUMBER_ATTR__NUM_SEP;
    public String NUMBER_ATTR__DEC_SEP;
    public short NUMBER_ATTR__NUM_SEP_LEN;
    public short NUMBER_ATTR__DEC_SEP_LEN;
    public String NUMBER_ATTR__NUM_DEFAULT;
    public String NUMBER_ATTR__DEC_DEFAULT;
    public short NUMBER_ATTR__NUM_DEF_LEN;
    public short NUMBER_ATTR__DEC_DEF_LEN;
    public short NUMBER_ATTR__NUM_SEP_FLAGS;
    public short NUMBER_ATTR__DEC_SEP_FLAGS;
    public String NUMBER_ATTR__DEFAULT;
    public short NUMBER_ATTR__DEFAULT_LEN;
    public short NUMBER_ATTR__BIDI_FLAGS;
    public StructPadAttributes NUMBER_ATTR__PAD;
}
