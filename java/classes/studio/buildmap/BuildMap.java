package com.korvane.skyloom.vrx.buildmap;

import com.korvane.skyloom.vrx.NativeLibrary;

/** The map compiler; design/compiler/compiler.h tells what each method means. */
public final class BuildMap {
    static {
        NativeLibrary.load("studiolink");
    }

    private BuildMap() {}

    /** The error is an object with the fields of CompileError; null when nobody wants to know. */
    public static native int CompileMap(
            String source, String map, String output, int platform, boolean diagnostics, Object error);

    public static native boolean IsAuditValid(long tree, short type, String name);

    public static native String GetPlatformInfo(int platform);

    /** Why there is no compiled map. */
    public static class CompileError {
        public int nError;
        public String stringError;
    }
}
