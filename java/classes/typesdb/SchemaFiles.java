package com.korvane.skyloom.kyx.typeTree.impl;

import java.io.File;
import java.io.IOException;
import java.io.StringReader;
import java.net.URI;
import java.util.ArrayList;
import java.util.List;
import org.apache.xerces.impl.xs.XMLSchemaLoader;
import org.apache.xerces.util.SecurityManager;
import org.apache.xerces.xni.XMLResourceIdentifier;
import org.apache.xerces.xni.grammars.XMLSchemaDescription;
import org.apache.xerces.xni.parser.XMLErrorHandler;
import org.apache.xerces.xni.parser.XMLInputSource;
import org.apache.xerces.xni.parser.XMLParseException;
import org.apache.xerces.xs.StringList;
import org.apache.xerces.xs.XSModel;
import org.apache.xerces.xs.XSNamespaceItemList;

/** Reads a schema and all that it takes in. */
final class SchemaFiles {
    private static final String XML = "http://www.w3.org/XML/1998/namespace";
    private static final String LIMITS = "http://apache.org/xml/properties/security-manager";

    private SchemaFiles() {}

    static XSModel load(String path) throws SchemaException {
        XMLSchemaLoader loader = new XMLSchemaLoader();
        Errors errors = new Errors();
        loader.setErrorHandler(errors);
        loader.setEntityResolver(SchemaFiles::resolve);
        loader.setProperty(LIMITS, new SecurityManager());
        XSModel model = loader.loadURI(new File(path).toURI().toASCIIString());
        if (errors.first != null) throw new SchemaException(errors.first);
        if (model == null) throw new SchemaException("This is no XML schema");
        return model;
    }

    /** Schemas come from where they say. What a document type declaration names is left out. */
    private static XMLInputSource resolve(XMLResourceIdentifier wanted) throws IOException {
        if (wanted instanceof XMLSchemaDescription) return sourceOf(wanted);
        String name = wanted.getExpandedSystemId();
        return new XMLInputSource(wanted.getPublicId(), name, wanted.getBaseSystemId(), new StringReader(""), null);
    }

    /** Schemas name it at an address of the network, though everybody knows what it says; documents are checked alike. */
    private static final String XML_ATTRIBUTES =
            "<schema xmlns='http://www.w3.org/2001/XMLSchema' targetNamespace='" + XML + "'>"
                    + "<attribute name='lang'><simpleType><union memberTypes='language'><simpleType>"
                    + "<restriction base='string'><enumeration value=''/></restriction></simpleType></union>"
                    + "</simpleType></attribute><attribute name='space'><simpleType><restriction base='NCName'>"
                    + "<enumeration value='default'/><enumeration value='preserve'/></restriction></simpleType>"
                    + "</attribute><attribute name='base' type='anyURI'/><attribute name='id' type='ID'/>"
                    + "<attributeGroup name='specialAttrs'><attribute ref='xml:base'/><attribute ref='xml:lang'/>"
                    + "<attribute ref='xml:space'/><attribute ref='xml:id'/></attributeGroup></schema>";

    /** The parser itself cannot make an address of names with blanks, backslashes or letters beyond ASCII. */
    private static XMLInputSource sourceOf(XMLResourceIdentifier wanted) {
        if (wanted.getLiteralSystemId() == null || wanted.getBaseSystemId() == null) return null;
        try {
            String name = wanted.getLiteralSystemId().trim().replace('\\', '/').replace(" ", "%20");
            String address = URI.create(wanted.getBaseSystemId()).resolve(name).toASCIIString();
            if (XML.equals(wanted.getNamespace()) && !address.startsWith("file:"))
                return new XMLInputSource(null, address, null, new StringReader(XML_ATTRIBUTES), null);
            return new XMLInputSource(null, address, null);
        } catch (IllegalArgumentException e) {
            return null;
        }
    }

    /** The files on this machine, the schema itself first. */
    static List<String> filesOf(XSModel model, String path) {
        List<String> files = new ArrayList<>();
        files.add(path);
        XSNamespaceItemList spaces = model.getNamespaceItems();
        for (int i = 0; i < spaces.getLength(); i++) {
            StringList locations = spaces.item(i).getDocumentLocations();
            for (int j = 0; locations != null && j < locations.getLength(); j++) {
                String file = fileOf(locations.item(j));
                if (file != null && !files.contains(file)) files.add(file);
            }
        }
        return files;
    }

    private static String fileOf(String location) {
        if (!location.startsWith("file:")) return null;
        try {
            return new File(URI.create(location).getPath()).getPath();
        } catch (IllegalArgumentException e) {
            return null;
        }
    }

    private static final class Errors implements XMLErrorHandler {
        String first;

        @Override
        public void warning(String domain, String key, XMLParseException e) {}

        @Override
        public void error(String domain, String key, XMLParseException e) {
            if (first == null) first = "Line " + e.getLineNumber() + ": " + e.getMessage();
        }

        @Override
        public void fatalError(String domain, String key, XMLParseException e) {
            error(domain, key, e);
            throw e;
        }
    }
}
