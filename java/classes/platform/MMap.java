package com.korvane.skyloom.vrx.vrxpi;

/**
 * A compiled map, which runs as often as it is told to.
 *
 * <pre>
 * MMap.initializeAPI(null);
 * MMap map = new MMap("/data/Orders.qmc");
 * map.run();
 * System.out.println(map.getTextProperty(1, 0));
 * map.unload();
 * MMap.terminateAPI();
 * </pre>
 *
 * A failed run throws nothing: property 0 has its code, property 1 its text. One thread at a time uses a map, but any
 * thread may pause, continue and abort it.
 */
public class MMap extends MObject {
    private MMapStatusCallback m_mapStatusCallback;
    private MMapDebugCallback m_mapDebugCallback;

    /** For maps that were not made in Java. */
    public MMap(long reserved) {
        super(reserved);
    }

    public MMap(String path) {
        _init(path);
    }

    /**
     * From memory: what the map is known by among the loaded ones, what messages call it, and its bytes. It works in the
     * current folder, or where an absolute {@code fileName} lies.
     */
    public MMap(String name, String fileName, byte[] image) {
        _init(name, fileName, image);
    }

    /** Called before (true) and after each run. */
    public void eventCallback(boolean begins) {}

    /** Null: nobody listens any more. The events are those of {@link MMapStatusCallback}, added up. */
    public void setStatusCallback(MMapStatusCallback callback, int events) {
        m_mapStatusCallback = callback;
        _registerStatusCallback(events);
    }

    public void setDebugCallback(MMapDebugCallback callback) {
        m_mapDebugCallback = callback;
        _registerDebugCallback();
    }

    private native void _init(String path);

    private native void _init(String name, String fileName, byte[] image);

    private native void _registerStatusCallback(int events);

    private native void _registerDebugCallback();

    /** Ends the map; its cards and adapters end with it. Refused while it runs, and for maps that were not made here. */
    public native void unload();

    public native void run();

    public native void debug();

    public native void abortRun();

    public native void pauseRun();

    public native void continueRun();

    /** Takes the map as it was last reloaded, with its own settings. Refused while it runs. */
    public native void refresh();

    /** The file is read again, for objects made or refreshed from now on. */
    public static native void reloadFile(String path);

    public static native void reloadMemory(String name, String fileName, byte[] image);

    /** Cards count from 1. */
    public native MCard getInputCardObject(int number);

    public native MCard getOutputCardObject(int number);

    public native int getInputCardCount();

    public native int getOutputCardCount();

    public native boolean reportStatus(String text);

    public native void setDebugOffSet(int offset);

    public native void setDebugMode(int mode);

    public native void removeAllBreakPoints();

    public native void addBreakPoint(
            String mapName, int unused, int outputCard, int item, int reserved, int rule, int countHits, int hitCount, int hits);

    /** The place, from 1, among those where a run can stop. -1 for what is no place of the event that Java hears now. */
    public native int GetStackPos(long end, long start);

    public native int ObjectIsBreakable(long place);

    /** The audit log of the last run when the map keeps it in memory; else null. */
    public native String getAuditData();

    /** Before the first map; the file of names that stand for resources may be null. */
    public static native void initializeAPI(String resourceFile);

    public static native void terminateAPI();
}
