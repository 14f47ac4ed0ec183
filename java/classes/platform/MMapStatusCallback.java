package com.korvane.skyloom.vrx.vrxpi;

/**
 * Hears of a run: 64 it begins, 16 a burst begins, 1 and 2 an input card begins and is done, 4 and 8 an output card, 32
 * the burst is done, 128 the run is done. {@code value1} is the burst, from 1, {@code value2} the card, from 1 in each
 * direction; at a burst's end it is how many cards there are.
 */
public interface MMapStatusCallback {
    void callback(MMap map, int event, int value1, int value2);
}
