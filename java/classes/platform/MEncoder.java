package com.korvane.skyloom.vrx.vrxpi;

import com.korvane.skyloom.vrx.NativeLibrary;

/** Transformations of data, such as signing, that plug-ins offer by name. */
public class MEncoder {
    static {
        NativeLibrary.load("platformjni");
    }

    public static native byte[] execute(String encoder, byte[] data, int offset, int length, String parameters);

    public static native String errorLookup(String encoder, int code);
}
