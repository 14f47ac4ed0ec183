package com.korvane.skyloom.vrx.vrxpi.rmi;

import com.korvane.skyloom.vrx.vrxpi.RemoteDebug;
import java.util.Arrays;

/**
 * Plays a debug server that evaluates {@code =UPPERCASE(Customer:OrderIn)}, and notes what the designer tells it. The
 * host "nowhere" cannot be reached; on "busy" nothing is held, until the run is stopped; a "crowd" of threads calls.
 */
public class RemoteDebugMapImpl {
    private static final int UPPERCASE = 365, TYPE_NAME = 261, STOP = 6;
    private final StringBuffer told = new StringBuffer();
    private final String host;
    private final long debugger;
    private volatile int mode;

    public RemoteDebugMapImpl(String map, String host, int port, long debugger) {
        if (host.equals("nowhere")) throw new IllegalStateException("nowhere cannot be reached");
        told.append(map).append(' ').append(host).append(' ').append(port);
        this.host = host;
        this.debugger = debugger;
    }

    public void debugMap() throws InterruptedException {
        RemoteDebug designer = new RemoteDebug();
        while (host.equals("busy") && mode != STOP) Thread.sleep(10);
        if (host.equals("crowd")) {
            Thread[] crowd = new Thread[6];
            for (int i = 0; i < crowd.length; ++i) {
                crowd[i] = new Thread(() -> { for (int run = 0; run < 500; ++run) evaluate(designer); });
                crowd[i].start();
            }
            for (Thread thread : crowd) thread.join();
        }
        if (mode != STOP) evaluate(designer);
        designer.closeDebugger(debugger);
        designer.closeDebugger(debugger + 1);
    }

    private void evaluate(RemoteDebug designer) {
        byte[] code = {(byte) UPPERCASE, UPPERCASE >> 8, 0, 0, (byte) TYPE_NAME, TYPE_NAME >> 8, 4, 0, 2, 0, 3, 0};
        byte[] customer = Arrays.copyOfRange(code, 4, code.length);
        designer.InitializeStack(debugger, code);
        designer.stopRule(debugger, 0, 1, 2, "MakeInvoice", 2, 0, code);
        designer.stopFunction(debugger, -1, 0, "MakeInvoice", code);
        designer.stopFunction(debugger, -1, 0, "MakeInvoice", customer);
        designer.startFunction(debugger, 5, 0, 3, "not shown", 0, "MakeInvoice");
        designer.startFunction(debugger, -1, 0, 6, "Müller", 0, "MakeInvoice");
        designer.startFunction(debugger, -1, 0, 6, "MÜLLER", 0, "MakeInvoice");
        designer.startRule(debugger, -1, 6, 0, "MakeInvoice", 1, "MÜLLER");
    }

    public void setDebugMode(int mode) {
        this.mode = mode;
        told.append("; mode ").append(mode);
    }

    public void setDebugOffSet(int offset) {
        told.append("; offset ").append(offset);
    }

    public void removeAllBreakPoints() {
        told.append("; none");
    }

    public void addBreakPoint(
            String map, int number, int card, int item, int unused, int rule, int counts, int hit, int hits) {
        told.append("; at ").append(map);
        for (int value : new int[] {number, card, item, unused, rule, counts, hit, hits}) told.append(' ').append(value);
    }

    public String getResult() {
        return told.toString();
    }
}
