package com.korvane.skyloom.kyx.extDataHandler.jni;

import com.korvane.skyloom.vrx.NativeLibrary;

/**
 * Gives a card its data as the parts of a document, in place of bytes. The card has the adapter XML, and the handler is
 * attached to it:
 *
 * <pre>
 * map.getInputCardObject(1).overrideAdapter("XML", 0);
 * MXDSAdapter adapter = (MXDSAdapter) map.getInputCardObject(1).getAdapter();
 * adapter.setExtDataHandler(new Orders(adapter));
 * </pre>
 *
 * When the map reads the card, the handler's method {@code void traverseInput()} is called, which tells the document with
 * the methods below. Their first argument is then the adapter's property 330. They answer 0, or -1 for what has no place
 * there: it is left out, and does not end either.
 *
 * <p>The handler of an output card hears {@code int startDocument(KyxItemInformation)}, {@code void
 * endDocument(KyxItemInformation)}, the same for startProlog and endProlog, {@code int startElement(KyxItemInformation)},
 * {@code int endElement(KyxItemInformation)} and {@code int docCharacters(KyxItemInformation, byte[], int length, int
 * flag)}. Methods that it lacks are not called. What it throws fails the card.
 */
public final class CoreEngineHandler {
    static {
        NativeLibrary.load("schemahandler");
    }

    private CoreEngineHandler() {}

    /** For the get of an adapter in Java whose cards are documents: who tells this one. Null: the adapter itself. */
    public static native int initiateInputTraversal(String handle, Object handler);

    /** For its put: the handler hears the document before this returns. */
    public static native long initiateOutputTraversal(String handle, Object handler);

    public static native int startDocument(String handle);

    public static native void endDocument(String handle);

    /** An element, or an attribute of the element that began last. The namespace may be null. */
    public static native int startElement(String handle, String name, String nameSpace);

    public static native int endElement(String handle, String name, String nameSpace);

    /** The whole text, whatever the length says. */
    public static native int docCharacters(String handle, String text, int length);
}
