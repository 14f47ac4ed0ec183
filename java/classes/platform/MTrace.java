package com.korvane.skyloom.vrx.vrxpi;

/** A trace file, which takes lines up to its level. The mode is 0 to begin it anew, 1 to append. */
public class MTrace extends MBase {
    /** Takes no lines before it is opened. */
    public MTrace() {
        _init();
    }

    public MTrace(String name, int mode, int level) {
        _init(name, mode, level);
    }

    /** Ends the object, not just the file. */
    public void dispose() {
        _fini();
    }

    private native void _init();

    private native void _init(String name, int mode, int level);

    private native void _fini();

    public native boolean open(String name, int mode, int level);

    public native void close();

    public native boolean checkLevel(int level);

    public native void entry(String function);

    public native void exit(String function, int result);

    public native void println(int level, String text);

    public native void println(String text);

    public native void writeBin(int level, byte[] data);

    public native void writeBin(byte[] data);
}
