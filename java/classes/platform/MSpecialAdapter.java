package com.korvane.skyloom.vrx.vrxpi;

/** An adapter that is not written in Java. */
public class MSpecialAdapter extends MXDSAdapter {
    public MSpecialAdapter(long reserved) {
        super(reserved);
    }
}
