package studio;

import com.korvane.skyloom.vrx.application.Applicationdb;
import com.korvane.skyloom.vrx.dbkit.Dbkit;
import com.korvane.skyloom.vrx.mapsdb.Lumopi;
import com.korvane.skyloom.vrx.mapsdb.Mapsdb;
import com.korvane.skyloom.vrx.parser.Parser;
import java.lang.reflect.Array;
import java.lang.reflect.Method;
import java.lang.reflect.Modifier;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.Collections;
import java.util.List;
import java.util.Random;

/** Eight threads call natives with whatever their parameters can hold: nothing may be thrown, and nobody may die. */
public final class OddValues {
    private static final Class<?>[] CLASSES = {Applicationdb.class, Dbkit.class, Lumopi.class, Mapsdb.class,
                                               Parser.class};
    private static final int THREADS = 8, CALLS = 600;
    private static final StringBuffer failures = new StringBuffer();
    private static final long[] handles = new long[16];

    /** Has fields of other types than records. */
    public static class Wrong {
        public String wIOType = "x", bOpen = "y";
        public long dwFailFlags, hType;
        public Object szFileName = this, lpszName = this;
        public static int wScope = 4;
    }

    /** A list that throws. */
    public static class Broken {
        public int size() {
            return 2;
        }
        public Object get(int index) {
            throw new IllegalStateException("nothing to get");
        }
    }

    private final Random random;
    private final String[] texts;
    private final Object[] objects = {null, "text", new Wrong(), new Broken(), new int[3], List.of(),
                                      Arrays.asList(new Wrong(), null, 5), new Lumopi.CardOptions(),
                                      new Lumopi.MapOptions(), new Mapsdb.Card()};

    private OddValues(int seed, String folder) {
        random = new Random(seed);
        List<String> all = new ArrayList<>(Arrays.asList(null, "", "a\0b", "\ud800", "=A:B[LAST] + (", "..", "-l", "%s",
                                                         "Root", "x".repeat(70_000), "ä😀".repeat(300)));
        for (String ending : new String[] {"MakeInvoices.qmc", "MakeInvoices.qms", "trade.qtt"})
            all.addAll(Collections.nCopies(4, folder + "/" + ending));
        texts = all.toArray(new String[0]);
    }

    public static void main(String[] arguments) throws InterruptedException {
        Thread[] threads = new Thread[THREADS];
        for (int i = 0; i < THREADS; ++i) {
            OddValues values = new OddValues(i, arguments[0]);
            threads[i] = new Thread(values::call);
            threads[i].start();
        }
        for (Thread thread : threads) thread.join();
        System.out.print(failures.isEmpty() ? "all is well\n" : failures);
        System.exit(0);
    }

    private void call() {
        List<Method> natives = new ArrayList<>();
        for (Class<?> type : CLASSES)
            for (Method method : type.getDeclaredMethods())
                if (Modifier.isNative(method.getModifiers())) natives.add(method);
        for (int i = 0; i < CALLS; ++i) {
            Method method = natives.get(random.nextInt(natives.size()));
            Object[] values = Arrays.stream(method.getParameterTypes()).map(this::valueOf).toArray();
            try {
                Object result = method.invoke(null, values);
                if (result instanceof Long handle && handle != 0) handles[random.nextInt(handles.length)] = handle;
            } catch (ReflectiveOperationException error) {
                failures.append(method.getName()).append(": ").append(error.getCause()).append('\n');
            }
        }
    }

    private Object valueOf(Class<?> type) {
        int number = random.nextBoolean() ? random.nextInt(4) : random.nextInt();
        if (type == boolean.class) return number % 2 == 0;
        if (type == byte.class) return (byte) number;
        if (type == short.class) return (short) number;
        if (type == int.class) return number;
        if (type == long.class) return random.nextInt(8) == 0 ? number : handles[random.nextInt(handles.length)];
        if (type == String.class) return texts[random.nextInt(texts.length)];
        if (type == Object.class) return objects[random.nextInt(objects.length)];
        if (type.isArray()) return random.nextBoolean() ? null : Array.newInstance(type.getComponentType(), 3);
        try {
            return type.getDeclaredConstructor().newInstance();
        } catch (ReflectiveOperationException none) {
            return null;
        }
    }
}
