package studio;

import com.korvane.skyloom.vrx.buildmap.BuildMap;
import com.korvane.skyloom.vrx.buildmap.FunctionalMap;
import com.korvane.skyloom.vrx.buildmap.MapAnaylzer;
import com.korvane.skyloom.vrx.buildmap.RuleProperty;
import com.korvane.skyloom.vrx.mapsdb.Mapsdb;
import com.korvane.skyloom.vrx.runquil.MapStatus;
import com.korvane.skyloom.vrx.runquil.RunQuil;
import com.korvane.skyloom.vrx.ttmaker.TTmaker;
import com.korvane.skyloom.vrx.typesdb.Typesdb;
import java.io.IOException;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;

/** From the texts of examples/orders to a map that runs and is debugged. */
public final class WholeWay {
    private static final byte READ_WRITE = 3;
    private static final int LINUX = 23, ABORT = 6, FAILED = 100;
    private static final StringBuilder failures = new StringBuilder();

    /** Hears of runs. */
    public static class Debugger {
        final List<String> rules = new ArrayList<>();
        final StringBuilder times = new StringBuilder();
        int values, results, calls, breakable;
        long session, rule;
        boolean aborts;

        public void showStatus(MapStatus status) {
            times.append(status.elapsedTime);
            same(1, status.nInputCards);
        }

        public boolean StartDebugRule(int breakpoint, int length, int offset, String map, int card, String value) {
            ++values;
            return true;
        }

        public boolean StopDebugRule(
                int breakpoint, int card, int number, String map, int rule, int level, long code) {
            if (breakpoint >= 0) rules.add(map + " " + breakpoint);
            if (Mapsdb.ObjectIsBreakable(code) >= 0) ++breakable;
            same(1, Mapsdb.GetStackPos(code, code));
            this.rule = code;
            if (aborts) RunQuil.setDebugMode(session, ABORT);
            return true;
        }

        public boolean StartDebugFunction(int breakpoint, long none, int length, String value, int offset, String map) {
            ++results;
            return true;
        }

        public boolean StopDebugFunction(int breakpoint, long none, String map, long code) {
            ++calls;
            return true;
        }

        public void InitializeStack(long code) {
            same(true, code != 0);
        }
    }

    private WholeWay() {}

    static void same(Object expected, Object found) {
        if (!String.valueOf(expected).equals(String.valueOf(found)))
            failures.append(new Throwable().getStackTrace()[1]).append(": expected <").append(expected)
                    .append(">, found <").append(found).append(">\n");
    }

    public static void main(String[] arguments) throws IOException {
        String folder = arguments[0];
        Files.copy(Path.of(arguments[1], "trade.qts"), Path.of(folder, "Joe's trade.qts"));
        for (String name : new String[] {"trade.xml", "orders.txt"})
            Files.copy(Path.of(arguments[1], name), Path.of(folder, name));
        RunQuil.SetCurrentDirectory(folder);
        makeTree(folder);
        same(true, Mapsdb.ImportMap(folder + "/trade.xml", folder + "/trade.qms"));
        changeRule(folder + "/trade.qms", "MakeInvoice", 5, "SINGLE", "SMALL");
        build(folder + "/trade.qms", folder + "/MakeInvoices.qmc");
        ask(folder + "/trade.qms");
        run(folder);
        debug(folder + "/MakeInvoices.qmc");
        System.out.print(failures.isEmpty() ? "all is well\n" : failures);
        System.exit(0);
    }

    private static void makeTree(String folder) {
        TTmaker.Result result = new TTmaker.Result();
        result.filename = "as before";
        TTmaker.ImportOMts(folder + "/Joe's trade.qts", result);  // there is no such library
        same("as before", result.filename);
        TTmaker.ImportMts(folder + "/Joe's trade.qts", result);
        same("0 0", result.nErrors + " " + result.nWarnings);
        same(true, result.filename.endsWith("trade.qtt"));
        TTmaker.CancelImportMts();

        long tree = Typesdb.OpenTypeDB(folder + "/trade.qtt", READ_WRITE);
        int customer = Typesdb.GetTypeHandleFromString(tree, "Customer")[0];
        Typesdb.TextAttributes text = new Typesdb.TextAttributes();
        same(true, Typesdb.GetTextAttributes(tree, customer, text));
        text.wMaxBytes = text.wMaxChars = 40;
        same(true, Typesdb.SetTextAttributes(tree, customer, text));
        same(true, Typesdb.ValidateTypeDB(tree, null, 0));
        same(true, Typesdb.SaveTypeDB(tree, folder + "/trade.qtt", (short) 0, false));
        same(true, Typesdb.CloseTypeDB(tree));
    }

    private static void changeRule(String path, String name, int number, String before, String after) {
        long source = Mapsdb.OpenMapFile(path, READ_WRITE);
        short map = (short) Mapsdb.GetMapNumber(source, name);
        Mapsdb.Rule rule = new Mapsdb.Rule();
        same(true, Mapsdb.GetRule(source, map, (short) number, rule));
        same(true, rule.lpszRValue.contains(before));
        rule.lpszRValue = rule.lpszRValue.replace(before, after);
        same(true, Mapsdb.SetRule(source, map, (short) number, rule));
        same(true, Mapsdb.SaveMapFile(source, "", (short) 0));
        same(true, Mapsdb.CloseMapFile(source));
    }

    private static void build(String source, String compiled) {
        same(0, MapAnaylzer.MapAnalyze(source, "MakeInvoices", false, LINUX, compiled, false));
        MapAnaylzer.Request good = new MapAnaylzer.Request(), bad = new MapAnaylzer.Request();
        good.nPlatform = LINUX;
        good.pMapFile = source;
        good.pMapName = "MakeInvoices";
        good.pCompMap = compiled;
        bad.pMapFile = "/no/such/folder/trade.qms";
        bad.pMapName = "MakeInvoices";
        good.wRet = bad.wRet = -77;
        same(true, MapAnaylzer.MultiMapAnalyze(0, new Object[] {null, good, bad}, 99, true, false, null));
        same("0 " + FAILED, good.wRet + " " + bad.wRet);

        BuildMap.CompileError error = new BuildMap.CompileError();
        same(0, BuildMap.CompileMap(source, "MakeInvoices", compiled, LINUX, false, error));
        same(4, BuildMap.CompileMap(source, "Missing", compiled, LINUX, false, error));
        same(4, error.nError);
        same("qmc", BuildMap.GetPlatformInfo(0));
        same("qmc", BuildMap.GetPlatformInfo(99));
    }

    private static void ask(String source) {
        same("[MakeInvoices]", Arrays.toString(MapAnaylzer.GetExecutableMapNames(source, (byte) 0)));
        same(null, MapAnaylzer.GetExecutableMapNames(source + ".none", (byte) 0));

        List<RuleProperty> properties = new ArrayList<>();
        long list = MapAnaylzer.GetRuleProperties(0, source, "MakeInvoices", "Invoice:InvoicesOut",
                "=MakeInvoice(Order:OrdersIn)", properties);
        StringBuilder names = new StringBuilder();
        for (RuleProperty property : properties) names.append(property.lpszName).append(' ').append(property.wRPtype);
        same("MakeInvoice 2Order:OrdersIn 1", names);
        same(true, MapAnaylzer.FreeRuleProperties(list));
        same(false, MapAnaylzer.FreeRuleProperties(list));
        same(0, MapAnaylzer.GetRuleProperties(0, source, "MakeInvoices", "Invoice:InvoicesOut", "", properties));

        changeRule(source, "MakeInvoices", 1, "MakeInvoice", "NewMap");
        MapAnaylzer.RuleText rule = new MapAnaylzer.RuleText();
        rule.lpszLeft = "Invoice:InvoicesOut";
        rule.lpszRight = "=NewMap(Order:OrdersIn)";
        List<FunctionalMap> maps = new ArrayList<>();
        list = MapAnaylzer.GetFunctionalMaps(source, "MakeInvoices", List.of(rule), maps, 7);
        same(1, maps.size());
        FunctionalMap map = maps.get(0);
        same("NewMap 2 false", map.lpszMap + " " + map.size() + " " + map.bexists);
        same("Invoice Trade", map.get(0).strTypeName);
        long copy = (Long) MapAnaylzer.CopyFunctionalMaps(list);
        map.get(0).strTypeName = "Nothing Trade";
        same(true, MapAnaylzer.EvaluateFunctionalMaps(list, maps));
        same(1, map.get(0).pbyStat);
        map.get(0).strTypeName = "Invoice Trade";
        same(true, MapAnaylzer.EvaluateFunctionalMaps(copy, maps));
        same(0, map.get(0).pbyStat);
        same(true, MapAnaylzer.FreeFunctionalMaps(list));
        same(false, MapAnaylzer.EvaluateFunctionalMaps(list, maps));
        same(true, MapAnaylzer.FreeFunctionalMaps(copy));
    }

    private static void run(String folder) throws IOException {
        Debugger receiver = new Debugger();
        same(0, RunQuil.InitPAPI(null));
        same(null, RunQuil.RunMap("MakeInvoices.qmc", 0, receiver));
        same(true, receiver.times.toString().startsWith("00:00"));
        same("A1,SMITH & SONS,2024-03-01,36.75,SMALL", Files.readAllLines(Path.of(folder, "invoices.txt")).get(0));
        same(true, RunQuil.RunMap("Missing.qmc", 0, receiver) != null);
        same(null, RunQuil.RunMap(null, 0, receiver));

        RunQuil.Profile profile = new RunQuil.Profile();
        profile.wfnSum = 1;
        profile.lpszprofFile = folder + "/profile.txt";
        RunQuil.ProfileMap("MakeInvoices.qmc", profile, 0, null);
        same(true, Files.readString(Path.of(folder, "profile.txt")).contains("ADDDAYS"));
        same(0, RunQuil.ExitPAPI());

        Path names = Path.of(folder, "names.txt");
        Files.writeString(names, "MAP=MakeInvoices\n");
        long table = RunQuil.LoadResourceNameAliases(names.toString(), (short) 0, 0, false);
        same("MakeInvoices.qmc " + "x".repeat(300),
             RunQuil.ResolveCommandLineAlias(table, 0, "%MAP%.qmc " + "x".repeat(300), 0));
        same(true, RunQuil.FreeResourceAliasTable(table, 0));
        same("%MAP%", RunQuil.ResolveCommandLineAlias(table, 0, "%MAP%", 0));
        same(0, RunQuil.LoadResourceNameAliases(folder + "/none.txt", (short) 0, 0, false));
    }

    private static void debug(String compiled) {
        Debugger debugger = new Debugger();
        long session = RunQuil.CreateDebugInstance(debugger);
        RunQuil.addBreakPoint(session, "MakeInvoice", 0, 1, 0, 0, 3, 0, 0, 0);
        RunQuil.removeAllBreakPoints(session);
        RunQuil.addBreakPoint(session, "MakeInvoice", 0, 1, 0, 0, 2, 0, 0, 0);
        RunQuil.setDebugMode(session, 4);
        same("The map ran successfully.", RunQuil.DebugMap(session, compiled, 0, debugger));
        same("[MakeInvoice 0, MakeInvoice 0]", debugger.rules);
        same(true, debugger.values > 0 && debugger.results > 0 && debugger.calls > 0 && debugger.breakable > 0);
        same(-1, Mapsdb.ObjectIsBreakable(debugger.rule));
        same(null, RunQuil.DebugMap(session, compiled, 0, debugger));
        RunQuil.setDebugMode(session, ABORT);

        debugger = new Debugger();
        debugger.aborts = true;
        debugger.session = RunQuil.CreateDebugInstance(debugger);
        same("The run was cancelled.", RunQuil.DebugMap(debugger.session, compiled, 0, debugger));
    }
}
