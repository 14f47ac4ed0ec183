package com.korvane.skyloom.vrx.vrxpi;

/** A failure with a result code of the platform API; adapters and functions in Java throw it to name theirs. */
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
