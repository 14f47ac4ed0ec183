package com.korvane.skyloom.vrx;

/** Gives another loader each time. */
public class KYXClassLoaderFactory {
    private int given;

    public KYXClassLoader getInstance() {
        return given == 0 ? null : new KYXClassLoader(++given);
    }

    public KYXClassLoader getInstance(String classPath) {
        return new KYXClassLoader(++given);
    }
}
