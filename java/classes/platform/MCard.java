package com.korvane.skyloom.vrx.vrxpi;

/** A source or target of a map. */
public class MCard extends MObject {
    public MCard(long reserved) {
        super(reserved);
    }

    public native MMap getMap();

    public native MAdapter getAdapter();

    public native int getAdapterType();

    /** The adapter that the text names, such as "FILE"; when it is null, the one with this type. */
    public native void overrideAdapter(String adapter, int type);
}
