package com.korvane.skyloom.vrx.vrxpi;

/**
 * A failure with a result code of the platform API; adapters and functions in Java throw it to name theirs.
 *
 * <p>Failures have codes below 0. An adapter that throws one above 0 only warns: the map goes on, and what it wrote is
 * committed.
 */
public class MException extends RuntimeException {
    private static final long serialVersionUID = 1L;
    private final int code;

    public MException(String message, int code) {
        super(message);
        this.code = code;
    }

    public int getRC() {
        return code;
    }
}
