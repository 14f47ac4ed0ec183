package com.korvane.skyloom.vrx.dbkit;

import com.korvane.skyloom.vrx.NativeLibrary;

/**
 * What dialogs of cards offer: adapters, and the databases and queries of a database query file. Adapters are the
 * numbers that cards have; formats/adapters.h tells what the other numbers mean.
 */
public final class Dbkit {
    static {
        NativeLibrary.load("studiolink");
    }

    private Dbkit() {}

    // Adapters

    /** In the order in which they are offered. */
    public static native int[] GetAdptValues();

    /** The name for people; empty when there is no such adapter. */
    public static native String GetAdptString(int adapter);

    /** The adapter that a name or command begins with, 65535 when there is none. */
    public static native int GetAdptFromString(String name, int ignored);

    /** The adapter itself, 65535 when there is none. */
    public static native int GetAdptType(int adapter);

    public static native int AdptIsTrigger(int adapter);

    public static native int AdptTestCondition(int adapter, int condition);

    public static native int AdptGetFlags(int adapter, int which);

    /** Always null. */
    public static native String GetAdptMaskedCmd(String command, int adapter, int length, int ignored);

    /** Always true. */
    public static native boolean GetAdptRange(int from, int to);

    /** Always true: nothing is kept. */
    public static native boolean FreeAdptValues(int[] adapters);

    // Database query files: null when there is nothing to tell

    public static native String[] BuildDatabaseList(String path);

    /** The same. */
    public static native String[] BuildTableList(String path);

    /** The queries of one database. */
    public static native String[] BuildDBQueryList(String path, String database);
}
