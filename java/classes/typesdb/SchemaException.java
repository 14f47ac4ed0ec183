package com.korvane.skyloom.kyx.typeTree.impl;

/** Why a schema does not become a type tree. */
class SchemaException extends Exception {
    private static final long serialVersionUID = 1L;

    SchemaException(String message) {
        super(message);
    }

    /** The store has only so many records. */
    static final class TooLarge extends SchemaException {
        private static final long serialVersionUID = 1L;

        TooLarge(String size) {
            super("The schema makes " + size + ", too many for a type tree.\n"
                    + "Write one with only the elements that the map needs, and xs:any in place of the others");
        }
    }

    /** People read it. */
    @Override
    public String toString() {
        return getMessage();
    }
}
