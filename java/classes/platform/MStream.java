package com.korvane.skyloom.vrx.vrxpi;

/**
 * The data of a card on its way between a map and an adapter. Texts go in and come out as UTF-8.
 *
 * <p>Data stay when the map has run: {@code setSize(0)} comes before those of its next run.
 */
public class MStream extends MBase implements AutoCloseable {
    /** For streams that belong to an adapter. */
    public MStream(long reserved) {
        super(reserved);
    }

    /**
     * A stream of its own, to be closed. Up to so many bytes stay in memory, more go to the file: the named one, else a
     * temporary one in the folder. Both texts may be null.
     */
    public MStream(int memorySize, String folder, String fileName, boolean keepsFile) {
        _init(memorySize, folder, fileName, keepsFile);
    }

    /** Throws when a file that stays could not be written; the stream is closed all the same. */
    @Override
    public void close() {
        _fini();
    }

    private native void _init(int memorySize, String folder, String fileName, boolean keepsFile);

    private native void _fini();

    /** Refused once the stream holds data. */
    public native void modify(int memorySize, String folder, String fileName, boolean keepsFile);

    public native void flush();

    public native int getSize();

    public native boolean isEnd();

    public native int tell();

    /** From 0 the start, 1 the position, 2 the end. */
    public native void seek(int offset, int origin);

    public native void setSize(int size);

    public native void toFile(String path, boolean append);

    /** Throws code -21 at the end. */
    public native byte read();

    /** How many bytes there were; 0 at the end. */
    public native int read(byte[] buffer);

    public native int read(byte[] buffer, int offset, int length);

    public native int write(byte value);

    public native int write(byte[] data);

    public native int write(byte[] data, int offset, int length);

    public native int write(String text);

    /** Offset and length count bytes of the text's UTF-8 form. */
    public native int write(String text, int offset, int length);

    /** All of the data; the position stays. */
    public native String readString();

    public native String readString(String charset);

    /** The data from the position on that lie together. Throws code -21 at the end. */
    public native byte[] readPage();

    public native String readPageString();
}
