package com.korvane.skyloom.kyx.typeTree.impl;

/** Why a schema does not become a type tree. */
final class SchemaException extends Exception {
    private static final long serialVersionUID = 1L;

    SchemaException(String message) {
        super(message);
    }

    static SchemaException tooLarge(String size) {
        return new SchemaException("The schema makes " + size + ", too many for a type tree.\n"
                + "Write one with only the elements that the map needs, and xs:any in place of the others");
    }

    /** People read it. */
    @Override
    public String toString() {
        return getMessage();
    }
}
