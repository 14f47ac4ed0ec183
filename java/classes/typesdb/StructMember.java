package com.korvane.skyloom.kyx.typeTree.jni;

/** A restriction value, or a range of values. */
public final class StructMember {
    public String MEMBER__MEMBER;
    public short MEMBER__MEMBER_LEN;
    public String MEMBER__MEMBER2;
    public short MEMBER__MEMBER2_LEN;
    public String MEMBER__DESC;
    public short MEMBER__DESC_LEN;
    public boolean MEMBER__EXCLUDE_LOW_LIMIT;
    public boolean MEMBER__EXCLUDE_HIGH_LIMIT;
}
