package com.korvane.skyloom.vrx;

/**
 * Loads the system's libraries for classes with native methods: from the folder that the Java binding names, else, in a
 * program that is started as Java, from java.library.path.
 */
public final class NativeLibrary {
    /** The system property that holds the folder. */
    public static final String FOLDER = "weftmaker.libraries";

    private NativeLibrary() {}

    public static void load(String name) {
        String folder = System.getProperty(FOLDER);
        if (folder == null) System.loadLibrary(name);
        else System.load(folder + "/" + System.mapLibraryName(name));
    }
}
