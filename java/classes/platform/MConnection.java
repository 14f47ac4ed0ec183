package com.korvane.skyloom.vrx.vrxpi;

/** A link to what an adapter reads or writes, kept between calls. Adapters in Java extend it. */
public class MConnection extends MObject {
    public MConnection(long reserved) {
        super(reserved);
    }

    public void connect(MAdapter adapter) {}

    public void disconnect() {}
}
