package com.korvane.skyloom.vrx.vrxpi;

/** Adapters that listen together. */
public class MAdapterCollection extends MBase {
    public MAdapterCollection(long reserved) {
        super(reserved);
    }

    public native void addAdapter(MAdapter adapter);

    /** The adapters themselves stay. */
    public native void empty();

    public native void gotoFirst();

    public native int getCount();

    /** Null at the end. */
    public native MAdapter getNext();

    public native boolean isEnd();
}
