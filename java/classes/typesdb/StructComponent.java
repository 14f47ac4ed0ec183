package com.korvane.skyloom.kyx.typeTree.jni;

/** A component of a group. Lengths are those of the texts; one of 0 stands for no text. */
public final class StructComponent {
    public long COMPONENT__MIN;
    public long COMPONENT__MAX; // 0: no upper bound
    public String COMPONENT__NAME;
    public int COMPONENT__MAX_NAME_LENGTH;
    public String COMPONENT__RULE;
    public int COMPONENT__MAX_RULE_LENGTH;
    public int COMPONENT__TYPE_ID;
    public boolean COMPONENT__IS_IDENTIFIER;
    public boolean COMPONENT__IS_RECOVERABLE;
    public boolean COMPONENT__IS_SIZED_TYPE;
    public boolean COMPONENT__DO_INCLUDE_SELF;
    public boolean COMPONENT__IS_INITIATOR_DISTINGUISHABLE;
    public boolean COMPONENT__IS_CONTENT_DISTINGUISHABLE;
    public String COMPONENT__PATH;
    public int COMPONENT__MAX_PATH_LENGTH;
}
