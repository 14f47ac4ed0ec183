package com.korvane.skyloom.vrx.vrxpi;

import com.korvane.skyloom.vrx.NativeLibrary;

/** What is known of an adapter in the list of {@link MAdapterList}, which counts from 0. */
public class MAdapterDetail {
    static {
        NativeLibrary.load("platformjni");
    }

    public static native int getIOType(int index);

    public static native boolean getBoolean(int index, int property);

    public static native int getInteger(int index, int property);

    public static native String getString(int index, int number);
}
