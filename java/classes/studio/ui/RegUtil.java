package com.korvane.skyloam.vrx.ui.studiolink;

import com.korvane.skyloom.vrx.NativeLibrary;

/**
 * Where the system is installed. Programs use this class before they load anything else of the system: from then on the
 * process's own environment tells it, too.
 */
public final class RegUtil {
    static {
        NativeLibrary.load("homeprep");
    }

    private RegUtil() {}

    /** Empty when the settings do not know it. */
    public static native String getInstallDirectory();

    /** Whether the parts for developers are installed. */
    public static native boolean getSDKInstallStatus();
}
