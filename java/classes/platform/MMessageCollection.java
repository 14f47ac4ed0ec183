package com.korvane.skyloom.vrx.vrxpi;

/** Messages in the order in which they came. */
public class MMessageCollection extends MBase {
    public MMessageCollection(long reserved) {
        super(reserved);
    }

    public native void newMsg(byte[] data, String wildcard);

    public native void empty();

    public native void gotoFirst();

    public native int getCount();

    /** How many have passed since the last gotoFirst. */
    public native int getIndex();

    public native MMessage getNext();

    public native boolean isEnd();
}
