package com.korvane.skyloom.kyx.typeTree.jni;

/** The properties of a group without delimiters. */
public final class StructImpliedAttributes {
    public String IMPLIED_ATTR__COMMENT;
    public int IMPLIED_ATTR__COMMENT_LENGTH;
    public int IMPLIED_ATTR__COMMENT_TYPE;
    public boolean IMPLIED_ATTR__IS_WHITE_SPACE;
    public String IMPLIED_ATTR__WHITE_SPACE;
    public int IMPLIED_ATTR__WHITE_SPACE_LENGTH;
    public int IMPLIED_ATTR__CHAR_SET;
}
