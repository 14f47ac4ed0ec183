package com.korvane.skyloom.vrx.application;

import com.korvane.skyloom.vrx.NativeLibrary;

/** What the studio's own windows ask for. */
public final class Applicationdb {
    static {
        NativeLibrary.load("studiolink");
    }

    private Applicationdb() {}

    /** Shows the wizard that converts type trees, where its library is installed. Always null. */
    public static native String ConvertTree();

    /** Shows the wizard that aligns type trees, where its library is installed. Always null. */
    public static native String SynchronizeTree();

    public static native int IsDoNetFrameWorkInstalled();

    /** Always 0: only windows hear of keys here. */
    public static native int IsKeyDown(int key);

    /** From now on native code gets classes from the studio's own class loader. Always true. */
    public static native boolean enableEclipseClassLoader();

    /** The class path that the system's INI file tells. */
    public static native String GetVRXINIClassPath();

    /** What the code of a run means. */
    public static native String GetStatusString(int code);
}
