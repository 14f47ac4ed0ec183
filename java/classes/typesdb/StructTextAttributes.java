package com.korvane.skyloom.kyx.typeTree.jni;

/** The properties of a text item. */
public final class StructTextAttributes {
    public int TEXT_ATTR__MIN;
    public int TEXT_ATTR__MAX;
    public int TEXT_ATTR__MIN_BYTES;
    public int TEXT_ATTR__MAX_BYTES;
    public int TEXT_ATTR__MIN_CHARS;
    public int TEXT_ATTR__MAX_CHARS;
    public byte TEXT_ATTR__LANGUAGE;
    public int TEXT_ATTR__CHAR_SET;
    public int TEXT_ATTR__PRESENT;
    public String TEXT_ATTR__BUILD_NONE;
    public int TEXT_ATTR__BUILD_NONE_LENGTH;
    public boolean TEXT_ATTR_IS_NONE_REQUIRED;
    public boolean TEXT_ATTR_IS_RELEASE;
    public int TEXT_ATTR__RELEASE_TYPE_ID;
    public String TEXT_ATTR__RELEASE_NAME;
    public int TEXT_ATTR__RELEASE_NAME_LENGTH;
    public String TEXT_ATTR__DEFAULT;
    public int TEXT_ATTR__DEFAULT_LENGTH;
    public short TEXT_ATTR__BIDI_FLAGS;
    public short TEXT_ATTR__BIDI_PROPERTIES;
    public StructPadAttributes TEXT_ATTR__PAD;
}
