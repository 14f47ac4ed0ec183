package com.korvane.skyloom.vrx;

/** Stands in for the design studio's loader, which alone knows studio/Part. */
public class KYXClassLoader extends ClassLoader {
    public final int number;

    KYXClassLoader(int number) {
        this.number = number;
    }

    public static Class<?>[] getClasses(String[] names, ClassLoader loader) {
        boolean isKnown = names[0].equals("studio/Part" + ((KYXClassLoader) loader).number);
        return isKnown ? new Class<?>[] {KYXClassLoader.class} : new Class<?>[0];
    }
}
