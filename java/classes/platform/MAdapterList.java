package com.korvane.skyloom.vrx.vrxpi;

import com.korvane.skyloom.vrx.NativeLibrary;

/** The installed adapters: initList, getNumAdapters, then {@link MAdapterDetail} by index, at last freeList. */
public class MAdapterList {
    static {
        NativeLibrary.load("platformjni");
    }

    public static native int initList(String path);

    public static native int getNumAdapters();

    public static native void freeList();
}
