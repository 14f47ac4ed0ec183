package com.korvane.skyloom.vrx.vrxpi.tools;

import com.korvane.skyloom.vrx.NativeLibrary;

public class MJniUtils {
    static {
        NativeLibrary.load("platformjni");
    }

    /** Where the system is installed, with a separator at its end. */
    public static native String getInstallDir();
}
