package checks;

import static checks.Checks.same;

import com.korvane.skyloom.vrx.vrxpi.MMap;
import com.korvane.skyloom.vrx.vrxpi.MMapDebugCallback;
import java.util.ArrayList;
import java.util.List;

/** A debugger that steps through a map. */
final class DebugChecks implements MMapDebugCallback {
    private static final int EVERY_EVENT = 4;
    private final List<String> heard = new ArrayList<>();
    private long rule;

    private DebugChecks() {}

    static void run(String folder) {
        MMap map = new MMap(folder + "/Main.qmc");
        MapChecks.give(map, "A1,3,12.25\n");
        DebugChecks debugger = new DebugChecks();
        map.setDebugCallback(debugger);
        map.addBreakPoint("Main", 0, 1, 0, 0, 1, 0, 0, 0);
        map.debug();
        same(0, map.getIntegerProperty(MapChecks.ERROR_CODE, 0));
        same(List.of("stack", "rule 0 Main", "call at 1", "call at 2", "result", "rule -1 Bill", "value", "call", "closed"),
                debugger.heard.stream().distinct().toList());
        same(-1, map.GetStackPos(debugger.rule, debugger.rule));
        same(-1, map.ObjectIsBreakable(debugger.rule));
        map.removeAllBreakPoints();
        map.unload();
    }

    @Override
    public boolean StartDebugRule(
            MMap map, int item, int valueLength, int offset, String mapName, int level, String value) {
        heard.add("value");
        return true;
    }

    @Override
    public boolean StopDebugRule(
            MMap map, int item, int level, int value, String mapName, int number, int offset, long place) {
        heard.add("rule " + item + " " + mapName);
        rule = place;
        same(1, map.GetStackPos(place, place));
        same(-1, map.GetStackPos(place + (1 << 20), place));
        same(-1, map.ObjectIsBreakable(12345));
        map.setDebugMode(EVERY_EVENT);
        return true;
    }

    @Override
    public boolean StartDebugFunction(
            MMap map, long unused, int item, long unused2, int unused3, String value, int offset, String mapName) {
        heard.add("result");
        return true;
    }

    @Override
    public boolean StopDebugFunction(MMap map, int item, long unused, String mapName, long place) {
        heard.add(map.ObjectIsBreakable(place) > 0 ? "call at " + map.GetStackPos(place, rule) : "call");
        return true;
    }

    @Override
    public boolean InitializeStack(MMap map, long place) {
        heard.add("stack");
        return true;
    }

    @Override
    public boolean closeDebugger(MMap map) {
        heard.add("closed");
        return true;
    }
}
