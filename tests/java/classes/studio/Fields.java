package studio;

import java.lang.reflect.Field;
import java.lang.reflect.Modifier;

/** Looks at records by their fields. */
final class Fields {
    private static final int NUMBER = -77777;
    private static final byte BYTE = -77;
    private static final String TEXT = "nobody was here";

    private Fields() {}

    interface Getter {
        boolean get(Object record);
    }

    /** The getter must write every field; what it left alone is told. */
    static String leftAlone(Object record, Getter getter) throws IllegalAccessException {
        String first = afterMarks(record, getter, true), second = afterMarks(record, getter, false);
        return first.equals(second) ? first : "differs: " + first + second;
    }

    private static String afterMarks(Object record, Getter getter, boolean flag) throws IllegalAccessException {
        mark(record, flag);
        getter.get(record);
        return list(record, "", new StringBuilder(), flag).toString();
    }

    private static void mark(Object record, boolean flag) throws IllegalAccessException {
        for (Field field : record.getClass().getFields()) {
            if (Modifier.isStatic(field.getModifiers())) continue;
            Class<?> type = field.getType();
            if (type == int.class) field.setInt(record, NUMBER);
            else if (type == byte.class) field.setByte(record, BYTE);
            else if (type == boolean.class) field.setBoolean(record, flag);
            else if (type == String.class) field.set(record, TEXT);
            else if (!type.isArray()) mark(field.get(record), flag);
        }
    }

    private static StringBuilder list(Object record, String path, StringBuilder out, boolean flag)
            throws IllegalAccessException {
        for (Field field : record.getClass().getFields()) {
            Object value = field.get(record);
            Class<?> type = field.getType();
            boolean isMark = value != null && (value.equals(NUMBER) || value.equals(BYTE) || value.equals(TEXT));
            if (isMark) out.append(path).append(field.getName()).append(' ');
            if (!type.isPrimitive() && type != String.class && !type.isArray())
                list(value, path + field.getName() + ".", out, flag);
        }
        return out;
    }

    /** All values, to compare records with. */
    static String values(Object record) throws IllegalAccessException {
        StringBuilder out = new StringBuilder();
        for (Field field : record.getClass().getFields()) {
            Class<?> type = field.getType();
            if (type.isArray()) continue;
            boolean isPlain = type.isPrimitive() || type == String.class;
            out.append(field.getName()).append('=');
            out.append(isPlain ? String.valueOf(field.get(record)) : "{" + values(field.get(record)) + "}").append(' ');
        }
        return out.toString();
    }
}
