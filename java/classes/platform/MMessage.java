package com.korvane.skyloom.vrx.vrxpi;

/** What a listening adapter reports: the resource that is there, and what a wildcard in its name stood for. */
public class MMessage extends MBase {
    public MMessage(long reserved) {
        super(reserved);
    }

    public native byte[] getResourceID();

    public native String getWildcard();

    public native void setResourceID(byte[] data, String wildcard);
}
