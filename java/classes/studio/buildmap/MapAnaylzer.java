package com.korvane.skyloom.vrx.buildmap;

import com.korvane.skyloom.vrx.NativeLibrary;
import java.util.List;

/**
 * The map analyzer, which checks maps and builds them; design/mapcheck/mapcheck.h tells what each method means. Lists
 * of rule properties and of functional maps are numbers as well, 0 none, until they are freed.
 */
public final class MapAnaylzer {
    static {
        NativeLibrary.load("studiolink");
    }

    private MapAnaylzer() {}

    public static native int MapAnalyze(
            String source, String map, boolean suppressWarnings, int platform, String output, boolean diagnostics);

    /** Requests are objects with the fields of Request; those that are null are passed over. */
    public static native boolean MultiMapAnalyze(long window, Object[] requests, int count, boolean closeWhenDone,
            boolean suppressWarnings, Object status);

    public static native String[] GetExecutableMapNames(String source, byte flags);

    public static native long GetRuleProperties(
            long window, String source, String map, String card, String rule, List<RuleProperty> properties);

    public static native boolean FreeRuleProperties(long properties);

    /** The rules are objects with the fields of RuleText. */
    public static native long GetFunctionalMaps(
            String source, String map, List<?> rules, List<FunctionalMap> maps, int count);

    public static native boolean EvaluateFunctionalMaps(long list, List<FunctionalMap> maps);

    /** The number of the copy. */
    public static native Object CopyFunctionalMaps(long list);

    public static native boolean FreeFunctionalMaps(long list);

    /** One map to build. */
    public static class Request {
        public long hmsf;
        public int nPlatform, wRet;
        public boolean bDebuggerMode;
        public String pCompMap, pMapFile, pMapName;
    }

    /** An object and its rule. */
    public static class RuleText {
        public String lpszLeft, lpszRight;
    }
}
