package com.korvane.skyloom.vrx.vrxpi;

import java.lang.reflect.InvocationTargetException;
import java.lang.reflect.Method;
import java.util.Arrays;

/**
 * JEXIT("com.example.Prices", "find", "A1") in a rule calls the public static method that takes as many texts and gives
 * one: {@code public static String find(String article)}.
 */
public final class MDispatchFunction {
    private static final int INVALID_ARGUMENT = -9;

    private MDispatchFunction() {}

    public static String Dispatch(int mapInstance, String type, String method) throws Throwable {
        return call(type, method);
    }

    public static String Dispatch(int mapInstance, String type, String method, String first) throws Throwable {
        return call(type, method, first);
    }

    public static String Dispatch(int mapInstance, String type, String method, String first, String second)
            throws Throwable {
        return call(type, method, first, second);
    }

    private static String call(String type, String method, String... values) throws Throwable {
        Class<?>[] types = new Class<?>[values.length];
        Arrays.fill(types, String.class);
        try {
            Method found = Class.forName(type).getMethod(method, types);
            if (found.getReturnType() == String.class) return (String) found.invoke(null, (Object[]) values);
        } catch (InvocationTargetException failure) {
            throw failure.getCause();
        } catch (ClassNotFoundException absent) {
            throw new MException("There is no class " + type + " on the class path", INVALID_ARGUMENT);
        } catch (ReflectiveOperationException | NullPointerException absent) {
            // Told below.
        }
        throw new MException("There is no method " + type + "." + method + " for " + values.length + " texts",
                INVALID_ARGUMENT);
    }
}
