package checks;

import com.korvane.skyloom.vrx.vrxpi.MException;
import com.korvane.skyloom.vrx.vrxpi.MMap;
import java.util.Objects;

/**
 * Tries the system's classes. Runs twice: as a Java program, and called by a program in C++ that started the machine.
 * Arguments: a folder with Main.qmc, which turns the orders of card 1 into invoices ("A1,3,12.25" into "A1,36.75").
 */
public final class Checks {
    private static final StringBuilder failures = new StringBuilder();

    private Checks() {}

    interface Action {
        void run() throws Exception;
    }

    public static void main(String[] arguments) {
        // Maps may be looked at before anything was initialized.
        MMap map = new MMap(arguments[0] + "/Main.qmc");
        same(map, map.getInputCardObject(1).getMap());
        map.unload();
        String failed = run(arguments[0]);
        System.out.print(failed.isEmpty() ? "all is well\n" : failed);
        System.exit(failed.isEmpty() ? 0 : 1);
    }

    /** What failed, a line each. */
    public static String run(String folder) {
        MMap.initializeAPI(null);
        attempt(() -> MapChecks.run(folder));
        attempt(() -> DebugChecks.run(folder));
        attempt(() -> StreamChecks.run(folder));
        attempt(() -> ToolChecks.run(folder));
        MMap.terminateAPI();
        return failures.toString();
    }

    /** So many calls of the other side, each with a text or an object that must go again. */
    public static void callOften(String map, int count) {
        MMap called = new MMap(map);
        called.setTextProperty(MapChecks.MAP_NAME, 0, "a text that takes some room");
        for (int i = 0; i < count; i += 2) {
            called.getTextProperty(MapChecks.MAP_NAME, 0);
            called.getInputCardObject(1);
        }
        called.unload();
    }

    private static void attempt(Action action) {
        try {
            action.run();
        } catch (Throwable failure) {
            fail(failure.toString());
        }
    }

    private static void fail(String what) {
        StackTraceElement place = new Throwable().getStackTrace()[2];
        failures.append(place).append(": ").append(what).append('\n');
    }

    static void same(Object expected, Object found) {
        if (!Objects.equals(expected, found)) fail("expected <" + expected + ">, found <" + found + ">");
    }

    /** The call must throw this code, in the native function whose name ends so. */
    static void fails(int code, String function, Action action) {
        try {
            action.run();
            fail("nothing was thrown");
        } catch (MException failure) {
            if (failure.getRC() != code || !failure.getMessage().endsWith(function))
                fail(failure.getRC() + " " + failure.getMessage());
        } catch (Throwable failure) {
            fail(failure.toString());
        }
    }
}
