package com.korvane.skyloom.vrx.vrxpi;

/**
 * An object with properties, by their ids: maps from 100, cards from 200, adapters from 300, an adapter's own from 1000.
 * Properties that hold one value ignore the index.
 */
public class MObject extends MBase {
    protected MObject() {}

    protected MObject(long reserved) {
        super(reserved);
    }

    /** Hears what happens to the object; event 9 tells that it ends. */
    public void onNotify(int event, int value, MBase object) {}

    public native int getIntegerProperty(int id, int index);

    /** Null when the property is empty. */
    public native MBase getQpiObjectProperty(int id, int index);

    public native String getTextProperty(int id, int index);

    public native void setIntegerProperty(int id, int index, int value);

    public native void setQpiObjectProperty(int id, int index, MBase value);

    public native void setTextProperty(int id, int index, String value);

    public native void setBinaryProperty(int id, int index, byte[] value);

    /** Adds the properties first to first + count - 1: 1 integer, 2 text, 3 binary, 4 object, 0x8000 many values. */
    public native void newPropertySet(int first, int count, int[] types);

    /** How many values an indexed property holds. */
    public native int getPropertyCount(int id);

    /** The properties ids[first] to ids[first + count - 1]. */
    public native String getPropertiesXML(int[] ids, int first, int count);

    public native void setPropertiesXML(String xml);

    public native String getAllPropertiesXML(boolean recursive);
}
