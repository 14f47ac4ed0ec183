package com.korvane.skyloom.vrx.vrxpi;

/** The adapter of a card whose documents an object in Java reads or writes. */
public class MXDSAdapter extends MAdapter {
    public MXDSAdapter(MCard card, long reserved) {
        super(card, reserved);
    }

    public MXDSAdapter(long reserved) {
        super(reserved);
    }

    public native Object getExtDataHandler();

    public native void setExtDataHandler(Object handler);
}
