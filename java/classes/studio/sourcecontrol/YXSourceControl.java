package com.korvane.skyloom.vrx.sourcecontrol;

import com.korvane.skyloom.vrx.NativeLibrary;

/**
 * Source control; java/sourcectl/sourcectl.h tells what each method means. Where its library is missing, every answer
 * is 0 or null.
 */
public final class YXSourceControl {
    static {
        NativeLibrary.load("studiolink");
    }

    private YXSourceControl() {}

    public static native int InitSourcectl(int unused);

    public static native int UnInitSourcectl();

    public static native int IsSourcectlInit();

    // Files: the first `count` of the array

    public static native int GetLatestVersion(String[] files, int count);

    public static native int CheckOut(String[] files, int count);

    public static native int CheckIn(String[] files, int count);

    public static native int UndoCheckOut(String[] files, int count);

    public static native int RemoveFiles(String[] files, int count);

    public static native int AddFiles(String[] files, int count);

    // One file

    public static native int ShowProperties(String file);

    public static native int ShowHistory(String file);

    public static native int Rename(String file, String newName);

    public static native int IsFileCheckedOut(String file);

    public static native int IsFileControlled(String file);

    public static native int GetFileCheckOutStatus(String file);

    public static native int IsStatusInvalid(String file);

    // Projects

    public static native int IsProjectOpened();

    public static native int IsOperationsSupported();

    public static native int GetProjectVersion();

    public static native int SetProject(String project);

    public static native int CreateProject(String project);

    public static native int OpenSCCProject(String project);

    public static native int AddWorkFiles();

    public static native int ShowWorkFiles();

    public static native String ShowFileDialog(String title, String folder, String filter);

    /** Does nothing. */
    public static native void OpenProject(String project);
}
