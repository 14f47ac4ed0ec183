package checks;

import static checks.Checks.fails;
import static checks.Checks.same;

import com.korvane.skyloom.vrx.vrxpi.MAdapterDetail;
import com.korvane.skyloom.vrx.vrxpi.MAdapterList;
import com.korvane.skyloom.vrx.vrxpi.MEncoder;
import com.korvane.skyloom.vrx.vrxpi.MTrace;
import com.korvane.skyloom.vrx.vrxpi.tools.MJniUtils;
import java.nio.file.Files;
import java.nio.file.Path;

/** Traces, encoders and the list of adapters. */
final class ToolChecks {
    private ToolChecks() {}

    static void run(String folder) throws Exception {
        Path file = Path.of(folder, "trace.log");
        MTrace trace = new MTrace();
        trace.println("nobody reads this");
        same(true, trace.open(file.toString(), 0, 20));
        same(true, trace.checkLevel(20));
        same(false, trace.checkLevel(30));
        trace.entry("buy");
        trace.println("100%d fit");
        trace.println(30, "not shown");
        trace.writeBin(new byte[] {65, 66});
        trace.writeBin(30, new byte[] {67});
        trace.exit("buy", 0);
        trace.close();
        trace.dispose();
        fails(-20, "QjpiGetObject", () -> trace.println("gone"));
        String lines = Files.readString(file);
        same(true, lines.contains("100%d fit") && lines.contains("41 42") && !lines.contains("43 ??"));
        same(false, lines.contains("nobody") || lines.contains("not shown"));

        same(1, MAdapterList.initList(null));
        same(true, MAdapterList.getNumAdapters() > 1);
        same(0, MAdapterDetail.getIOType(0));
        same("File", MAdapterDetail.getString(0, 0));
        same(7, MAdapterDetail.getInteger(0, 2));
        same(true, MAdapterDetail.getBoolean(0, 99));
        fails(-9, "getString", () -> MAdapterDetail.getString(MAdapterList.getNumAdapters(), 0));
        MAdapterList.freeList();

        same(true, MJniUtils.getInstallDir().endsWith("/"));
        fails(-29, "MEncoder_execute", () -> MEncoder.execute("no such encoder", new byte[1], 0, 1, null));
        fails(-9, "MEncoder_execute", () -> MEncoder.execute("any", new byte[1], 1, 1, null));
        same("Failed to load library", MEncoder.errorLookup("no such encoder", -29));
    }
}
