package com.korvane.skyloom.vrx.runquil;

import com.korvane.skyloom.vrx.NativeLibrary;

/**
 * Runs, profiles and debugs maps by their command lines. A status receiver is any object with the method
 * {@code void showStatus(MapStatus)}. Debug sessions and tables of resource names are numbers, 0 none.
 */
public final class RunQuil {
    static {
        NativeLibrary.load("studiolink");
    }

    private RunQuil() {}

    /** Why the map failed, else null. With a window, which nobody has here, the receiver hears nothing. */
    public static native String RunMap(String commandLine, long window, Object receiver);

    /** The profile is an object with the fields of Profile. */
    public static native void ProfileMap(String commandLine, Object profile, long window, Object receiver);

    public static native int InitPAPI(String resourceNames);

    public static native int ExitPAPI();

    public static native String GetQuilvaraDirectory();

    public static native void SetCurrentDirectory(String folder);

    // Debugging

    /** A session for one DebugMap. */
    public static native long CreateDebugInstance(Object debugger);

    /**
     * Answers the text of the run's result. The debugger may have the methods of a status receiver and those that hear
     * of a run's events; {@code MMapDebugCallback} tells what they mean, and here they come without the map:
     *
     * <pre>
     * boolean StartDebugRule(int breakpoint, int length, int offset, String map, int card, String value)
     * boolean StopDebugRule(int breakpoint, int card, int rule, String map, int number, int level, long code)
     * boolean StartDebugFunction(int breakpoint, long none, int length, String value, int offset, String map)
     * boolean StopDebugFunction(int breakpoint, long none, String map, long code)
     * void InitializeStack(long code)
     * </pre>
     */
    public static native String DebugMap(long session, String commandLine, long unused, Object debugger);

    /** From any thread: 6 ends the run. */
    public static native void setDebugMode(long session, int mode);

    public static native void setDebugOffSet(long session, int offset);

    public static native void removeAllBreakPoints(long session);

    /** The first number means nothing. */
    public static native void addBreakPoint(long session, String map, int unused, int outputCard, int item,
            int reserved, int rule, int countHits, int hitCount, int hits);

    // Names that stand for resources

    public static native long LoadResourceNameAliases(String path, short kind, int unused, boolean flag);

    public static native String ResolveCommandLineAlias(long table, int unused, String text, int size);

    public static native boolean FreeResourceAliasTable(long table, int unused);

    /** What a profile tells; ProfileSettings in formats/calls/map_environment.h has the same in this order. */
    public static class Profile {
        public int wfnOn, wtypeOn, wfnVal, wtypeVal, wfnSum, wtypeSum;
        public boolean bdelim;
        public String lpszprofFile;
    }
}
