package com.korvane.skyloom.vrx.vrxpi;

import com.korvane.skyloom.vrx.NativeLibrary;

/**
 * An object of the platform API as Java sees it. Once the object itself has ended, every call on this one throws an
 * {@link MException} with code -20.
 */
public class MBase {
    static {
        NativeLibrary.load("platformjni");
    }

    /** Names the object on the other side; 0 when there is none (any more). */
    private long reserved;

    protected MBase() {}

    protected MBase(long reserved) {
        this.reserved = reserved;
    }

    public long getReserved() {
        return reserved;
    }

    public void setReserved(long reserved) {
        this.reserved = reserved;
    }

    public native int getType();
}
