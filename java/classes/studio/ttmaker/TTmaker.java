package com.korvane.skyloom.vrx.ttmaker;

import com.korvane.skyloom.vrx.NativeLibrary;

/** Makes type trees of scripts; design/treesmith/treesmith.h tells how these are written. */
public final class TTmaker {
    static {
        NativeLibrary.load("studiolink");
    }

    private TTmaker() {}

    /** The result is an object with the fields of Result. */
    public static native void ImportMts(String script, Object result);

    /** With the library treeimport, for scripts of its own kind. Without that library the result stays as it is. */
    public static native void ImportOMts(String script, Object result);

    /** From another thread: the import ends after its present statement. */
    public static native void CancelImportMts();

    /** How it went, and the tree's file. */
    public static class Result {
        public int nErrors, nWarnings;
        public String filename;
    }
}
