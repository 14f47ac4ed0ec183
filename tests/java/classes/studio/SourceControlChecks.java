package studio;

import com.korvane.skyloom.vrx.sourcecontrol.YXSourceControl;
import java.io.IOException;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;

/** Checks files with awkward names out and in. What does not work is told on standard error. */
public final class SourceControlChecks {
    private static final StringBuilder failures = new StringBuilder();

    private SourceControlChecks() {}

    static synchronized void same(Object expected, Object found) {
        if (!String.valueOf(expected).equals(String.valueOf(found)))
            failures.append(new Throwable().getStackTrace()[1]).append(": expected <").append(expected)
                    .append(">, found <").append(found).append(">\n");
    }

    public static void main(String[] arguments) throws Exception {
        same(0, YXSourceControl.IsSourcectlInit());
        same(1, YXSourceControl.InitSourcectl(0));
        same("1 1 0", YXSourceControl.IsSourcectlInit() + " " + YXSourceControl.IsProjectOpened() + " "
                              + YXSourceControl.IsOperationsSupported());
        Path folder = Path.of(arguments[0]);
        keepRevisions(folder);
        moveAndRemove(folder);
        refuse(folder);
        same(null, YXSourceControl.ShowFileDialog("", "", ""));
        YXSourceControl.OpenProject("any");
        useManyThreads(folder);
        same(1, YXSourceControl.UnInitSourcectl());
        same(0, YXSourceControl.IsSourcectlInit());
        System.out.print(failures.isEmpty() ? "all is well\n" : failures);
        System.exit(0);
    }

    /** What looks like a keyword of the tools, bytes of all kinds and no line end at the end. */
    private static byte[] content(String text) {
        byte[] bytes = Arrays.copyOf((text + " $Id$ $Revision: 7$\r\n@@").getBytes(), 400);
        for (int i = 0; i < 256; ++i) bytes[bytes.length - 256 + i] = (byte) i;
        return bytes;
    }

    private static String status(String file) {
        return YXSourceControl.IsFileControlled(file) + " " + YXSourceControl.IsFileCheckedOut(file) + " "
                + YXSourceControl.GetFileCheckOutStatus(file);
    }

    private static void keepRevisions(Path folder) throws IOException {
        String[] names = {"Trade.qms", "-f Käse's $(touch x) \"1\" 😀.qtt", "a;touch y\nb.qms"};
        String[] files = new String[names.length + 1];
        for (int i = 0; i < names.length; ++i) {
            files[i] = folder.resolve(names[i]).toString();
            Files.write(Path.of(files[i]), content("first"));
        }
        Path tree = Path.of(files[1]);
        same("0 0 0", status(files[1]));
        same(1, YXSourceControl.AddFiles(files, names.length));
        same("1 0 1", status(files[1]));

        same(1, YXSourceControl.CheckOut(files, names.length));
        same("1 1 2", status(files[1]));
        for (int i = 0; i < names.length; ++i) Files.write(Path.of(files[i]), content("second"));
        same(1, YXSourceControl.CheckIn(files, names.length));
        same("1 0 1", status(files[1]));
        same(0, Arrays.compare(content("second"), Files.readAllBytes(tree)));

        same(1, YXSourceControl.CheckOut(files, 2));
        Files.write(tree, content("third"));
        same(0, YXSourceControl.GetLatestVersion(files, 2));
        same(0, Arrays.compare(content("third"), Files.readAllBytes(tree)));
        same(1, YXSourceControl.UndoCheckOut(files, 2));
        same("1 0 1", status(files[1]));
        same(0, Arrays.compare(content("second"), Files.readAllBytes(tree)));

        Files.delete(tree);
        same(1, YXSourceControl.GetLatestVersion(files, 2));
        same(0, Arrays.compare(content("second"), Files.readAllBytes(tree)));
        same("1 1", YXSourceControl.ShowHistory(files[0]) + " " + YXSourceControl.ShowProperties(files[0]));
        same(2L * names.length, Files.list(folder).count());
    }

    private static void moveAndRemove(Path folder) throws IOException {
        String before = folder.resolve("Trade.qms").toString(), after = folder.resolve("trade.qms").toString();
        same(1, YXSourceControl.Rename(before, after));
        same("false true", Files.exists(Path.of(before)) + " " + Files.exists(Path.of(after)));
        same("1 0 1", status(after));
        String[] files = {after};
        same(1, YXSourceControl.CheckOut(files, 1));
        same(0, YXSourceControl.RemoveFiles(files, 1));
        same(1, YXSourceControl.UndoCheckOut(files, 1));
        for (String aside : new String[] {",v.removed", ",v.removed2"}) {
            same(1, YXSourceControl.RemoveFiles(files, 1));
            same("0 0 0", status(after));
            same("true true", Files.exists(Path.of(after)) + " " + Files.exists(Path.of(after + aside)));
            same(1, YXSourceControl.AddFiles(files, 1));
        }
    }

    private static void refuse(Path folder) throws IOException {
        Path free = folder.resolve("free.qms");
        Files.writeString(free, "free");
        String[] files = {folder.resolve("trade.qms").toString(), free.toString()};
        same(0, YXSourceControl.AddFiles(files, 1));
        same(0, YXSourceControl.CheckIn(files, 2));
        same(0, YXSourceControl.UndoCheckOut(files, 2));
        same(0, YXSourceControl.Rename(files[1], files[0]));
        same(0, YXSourceControl.Rename(files[0], files[1]));
        same(0, YXSourceControl.AddFiles(new String[] {files[0] + ",v"}, 1));
        same(0, YXSourceControl.AddFiles(new String[] {folder + "/none.qms", null, ""}, 3));
        same("1 1", YXSourceControl.CheckOut(files, 0) + " " + YXSourceControl.CheckOut(null, 5));
        same("0 0", YXSourceControl.IsFileControlled(null) + " " + YXSourceControl.ShowHistory(files[1]));
        same("free", Files.readString(free));
        same(false, Files.exists(folder.resolve("none.qms,v")));
    }

    private static void useManyThreads(Path folder) throws IOException, InterruptedException {
        List<Thread> threads = new ArrayList<>();
        for (int number = 0; number < 8; ++number) {
            String[] files = {folder.resolve("own" + number).toString()};
            Files.writeString(Path.of(files[0]), "own");
            threads.add(new Thread(() -> same(1, YXSourceControl.AddFiles(files, 1))));
        }
        for (Thread thread : threads) thread.start();
        for (Thread thread : threads) thread.join();
    }
}
