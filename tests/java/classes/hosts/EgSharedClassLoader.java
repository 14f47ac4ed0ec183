package com.korvane.relaydock.classloading;

public class EgSharedClassLoader extends ClassLoader {
    private static final EgSharedClassLoader shared = new EgSharedClassLoader();

    public static EgSharedClassLoader getInstance() {
        return shared;
    }
}
