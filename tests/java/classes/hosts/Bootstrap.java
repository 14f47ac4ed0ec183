package com.korvane.relaydock.classloading.bootstrap;

/** Stands in for an integration host, which alone knows host/Part. */
public class Bootstrap {
    private Bootstrap() {}

    public static Class<?>[] getClasses(String[] names, ClassLoader loader) {
        if (names[0].equals("host/Broken")) throw new IllegalStateException("no classes today");
        return names[0].equals("host/Part") ? new Class<?>[] {Bootstrap.class} : new Class<?>[0];
    }
}
