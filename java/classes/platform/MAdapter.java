package com.korvane.skyloom.vrx.vrxpi;

/**
 * What brings the data of a card or takes them away. An adapter in Java extends it as MAdapterImpl, beside a
 * MAdapterSettingsImpl that tells its abilities and a MConnectionImpl: get fills the output stream, put sends the input
 * stream. Failures are thrown, as an {@link MException} when they have a code of their own.
 */
public class MAdapter extends MObject {
    public MAdapter(MCard card, long reserved) {
        super(reserved);
    }

    public MAdapter(long reserved) {
        super(reserved);
    }

    /** 1 when both wait for the same events. */
    public int compareWatches(MAdapter other) {
        return 0;
    }

    /** 1 when both use the same resource. */
    public int compareResources(MAdapter other) {
        return 0;
    }

    /** 0, or 1 when there was nothing and 2 when this was all. */
    public int get(MConnection connection) {
        throw new MException("The adapter is no source", NOT_SUPPORTED);
    }

    public void put(MConnection connection) {
        throw new MException("The adapter is no target", NOT_SUPPORTED);
    }

    public void beginTransaction(MConnection connection) {}

    public void endTransaction(MConnection connection, int action) {}

    public int listen(MConnection connection) {
        throw new MException("The adapter does not listen", NOT_SUPPORTED);
    }

    /** For adapters whose settings say so: waits for all of them at once. */
    public static int combinedListen(MAdapterCollection adapters, MConnection connection) {
        throw new MException("The adapter does not listen", NOT_SUPPORTED);
    }

    public void validateProperties() {}

    /** -13 when the connection is dead. */
    public int validateConnection(MConnection connection) {
        return 0;
    }

    /** 1 when the adapter can use the connection, too. */
    public int compareConnection(MConnection connection) {
        return 0;
    }

    public native MCard getCard();

    public native MStream getInputStream();

    public native MStream getOutputStream();

    private static final int NOT_SUPPORTED = -33;
}
