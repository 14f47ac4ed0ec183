package com.korvane.skyloom.kyx.typeTree.impl;

import java.io.File;
import java.io.FileInputStream;
import java.io.IOException;
import java.io.InputStream;
import java.io.StringReader;
import java.net.HttpURLConnection;
import java.net.URI;
import java.net.http.HttpClient;
import java.net.http.HttpRequest;
import java.net.http.HttpResponse;
import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.StandardCopyOption;
import java.time.Duration;
import java.util.ArrayList;
import java.util.List;
import java.util.Map;
import java.util.concurrent.ConcurrentHashMap;
import java.util.concurrent.ExecutionException;
import java.util.concurrent.FutureTask;
import java.util.concurrent.TimeUnit;
import java.util.concurrent.TimeoutException;
import org.apache.xerces.impl.xs.XMLSchemaLoader;
import org.apache.xerces.util.SecurityManager;
import org.apache.xerces.xni.XMLResourceIdentifier;
import org.apache.xerces.xni.grammars.XMLSchemaDescription;
import org.apache.xerces.xni.parser.XMLErrorHandler;
import org.apache.xerces.xni.parser.XMLInputSource;
import org.apache.xerces.xni.parser.XMLParseException;
import org.apache.xerces.xs.StringList;
import org.apache.xerces.xs.XSConstants;
import org.apache.xerces.xs.XSModel;
import org.apache.xerces.xs.XSNamespaceItemList;

/**
 * Reads a schema and all that it takes in. What comes over the network is kept beside the schema, where the next one who
 * reads it finds it, and whoever checks documents: then nothing is fetched.
 */
final class SchemaFiles {
    private static final String XML = "http://www.w3.org/XML/1998/namespace";
    private static final String LIMITS = "http://apache.org/xml/properties/security-manager";
    private static final String IMPORTS_ALL = "http://apache.org/xml/features/honour-all-schemaLocations";

    private static final Duration PATIENCE = Duration.ofSeconds(30);
    /** Of one file from the network. */
    private static final int MOST_MEGABYTES = 20;

    /** What the network does not give. Each card of a map asks for its schema: nobody waits for it twice. */
    private static final Map<File, Failure> FAILURES = new ConcurrentHashMap<>();
    /** Each is known for so many times as long as it took: who mends his network and tries again is not kept waiting. */
    private static final int MEMORY = 4;

    private final File folder;
    /** What to do about the first file that the network does not give. */
    private String wayOut = "";

    private SchemaFiles(String path) {
        folder = new File(path).getAbsoluteFile().getParentFile();
    }

    static XSModel load(String path) throws SchemaException {
        String address = addressOf(new File(path).toURI());
        Errors errors = new Errors(address);
        SchemaFiles files = new SchemaFiles(path);
        XSModel model = files.read(address, errors, false);
        if (errors.lacksName) {
            Errors others = new Errors(address);
            XSModel whole = files.read(address, others, true);
            if (others.first == null) return whole;
        }
        if (model == null && errors.isDocument) throw new SchemaException("This is a document, and no XML schema");
        String missing = errors.unread + files.wayOut;
        if (errors.first != null) throw new SchemaException(errors.first + files.keptAs(errors.file) + missing);
        if (model == null) throw new SchemaException("This is no XML schema");
        boolean isEmpty = model.getComponents(XSConstants.ELEMENT_DECLARATION).getLength() == 0;
        if (isEmpty && !missing.isEmpty()) throw new SchemaException("The schema lacks what it takes in" + missing);
        return model;
    }

    /**
     * Where several schemas describe one namespace, those that import it need the first alone, or else all of them.
     * Whoever checks documents finds out in the same way: xml/parse/document_reader.cpp.
     */
    private XSModel read(String address, Errors errors, boolean importsAll) {
        XMLSchemaLoader loader = new XMLSchemaLoader();
        loader.setErrorHandler(errors);
        loader.setEntityResolver(this::resolve);
        loader.setProperty(LIMITS, new SecurityManager());
        loader.setFeature(IMPORTS_ALL, importsAll);
        return loader.loadURI(address);
    }

    /** Its own toASCIIString composes letters and marks, which then name another file. */
    private static String addressOf(URI uri) {
        StringBuilder address = new StringBuilder();
        for (byte b : uri.toString().getBytes(StandardCharsets.UTF_8))
            address.append(b < 0 ? String.format("%%%02X", b & 0xFF) : String.valueOf((char) b));
        return address.toString();
    }

    /** Schemas come from where they say. What a document type declaration names is left out. */
    private XMLInputSource resolve(XMLResourceIdentifier wanted) throws IOException {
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
    private XMLInputSource sourceOf(XMLResourceIdentifier wanted) throws IOException {
        boolean isOfXml = XML.equals(wanted.getNamespace());
        if (isOfXml && wanted.getLiteralSystemId() == null) return attributesOfXml();
        if (wanted.getLiteralSystemId() == null || wanted.getBaseSystemId() == null) return null;
        try {
            String name = wanted.getLiteralSystemId().trim().replace('\\', '/').replace(" ", "%20");
            String address = addressOf(URI.create(wanted.getBaseSystemId()).resolve(name));
            if (isOfXml && !address.startsWith("file:")) return attributesOfXml();
            if (!address.matches("(?i)https?:.*")) return new XMLInputSource(null, address, null);
            return new XMLInputSource(null, address, null, new FileInputStream(kept(address)), null);
        } catch (IllegalArgumentException e) {
            return null;
        }
    }

    private static XMLInputSource attributesOfXml() {
        return new XMLInputSource(null, "http://www.w3.org/2001/xml.xsd", null, new StringReader(XML_ATTRIBUTES), null);
    }

    private File kept(String address) throws IOException {
        File file = new File(folder, nameOfKept(address));
        if (file.exists()) return file;
        Failure known = FAILURES.get(file);
        if (known != null && System.nanoTime() - known.end < 0) throw tell(known.reason, address, file);
        long begin = System.nanoTime();
        HttpClient client = HttpClient.newBuilder()
                .followRedirects(HttpClient.Redirect.NORMAL)
                .connectTimeout(PATIENCE)
                .build();
        HttpRequest request = HttpRequest.newBuilder(URI.create(address)).timeout(PATIENCE).build();
        File part = new File(folder, file.getName() + ".tmp");
        try {
            HttpResponse<InputStream> answer = client.send(request, HttpResponse.BodyHandlers.ofInputStream());
            try (InputStream body = answer.body()) {
                if (answer.statusCode() != HttpURLConnection.HTTP_OK)
                    throw new IOException("The server answers " + answer.statusCode());
                Files.write(part.toPath(), contentOf(body));
            }
            Files.move(part.toPath(), file.toPath(), StandardCopyOption.ATOMIC_MOVE);
            return file;
        } catch (IOException e) {
            long now = System.nanoTime();
            FAILURES.put(file, new Failure(e, now + MEMORY * (now - begin)));
            throw tell(e, address, file);
        } catch (InterruptedException e) {
            throw new IOException(e);
        }
    }

    private IOException tell(IOException failure, String address, File file) {
        String reason = failure.getMessage() == null ? "" : "\n" + failure.getMessage();
        if (wayOut.isEmpty()) wayOut = reason + "\nWithout the network, save " + address + " as " + file;
        return failure;
    }

    /** @param end of System.nanoTime */
    private record Failure(IOException reason, long end) {}

    /** All of it. Closing it ends the thread that waits for more. */
    private static byte[] contentOf(InputStream body) throws IOException, InterruptedException {
        int most = MOST_MEGABYTES << 20;
        FutureTask<byte[]> reading = new FutureTask<>(() -> body.readNBytes(most + 1));
        Thread reader = new Thread(reading);
        reader.setDaemon(true);
        reader.start();
        try {
            byte[] content = reading.get(PATIENCE.toSeconds(), TimeUnit.SECONDS);
            if (content.length > most) throw new IOException("The server sends more than " + MOST_MEGABYTES + " MB");
            return content;
        } catch (TimeoutException e) {
            throw new IOException("The server sends for more than " + PATIENCE.toSeconds() + " seconds");
        } catch (ExecutionException e) {
            throw new IOException(e.getCause());
        }
    }

    /** Whoever checks documents looks for the same name: xml/parse/entity_files.cpp. */
    private static String nameOfKept(String address) {
        StringBuilder name = new StringBuilder();
        for (byte b : address.substring(address.indexOf("://") + 3).getBytes(StandardCharsets.UTF_8)) {
            char c = (char) (b & 0xFF);
            boolean isPlain = (c < 0x80 && Character.isLetterOrDigit(c)) || c == '.' || c == '-';
            if (isPlain) name.append(c);
            else if (c == '/') name.append('_');
            else name.append(String.format("%%%02X", (int) c));
        }
        return name.toString();
    }

    /** The files on this machine, the schema itself first. */
    static List<String> filesOf(XSModel model, String path) {
        List<String> files = new ArrayList<>();
        files.add(path);
        XSNamespaceItemList spaces = model.getNamespaceItems();
        for (int i = 0; i < spaces.getLength(); i++) {
            StringList locations = spaces.item(i).getDocumentLocations();
            for (int j = 0; locations != null && j < locations.getLength(); j++) {
                String file = new SchemaFiles(path).fileOf(locations.item(j));
                if (file != null && !files.contains(file)) files.add(file);
            }
        }
        return files;
    }

    private String fileOf(String location) {
        try {
            if (location.matches("(?i)https?:.*")) {
                File kept = new File(folder, nameOfKept(location));
                return kept.exists() ? kept.getPath() : null;
            }
            if (!location.startsWith("file:")) return null;
            return new File(URI.create(location).getPath()).getPath();
        } catch (IllegalArgumentException e) {
            return null;
        }
    }

    /** A server may have sent a page for people, as one to log in. */
    private String keptAs(String location) {
        if (location == null || location.startsWith("file:")) return "";
        String kept = fileOf(location);
        return kept == null ? "" : "\nIt is kept as " + kept + "; delete that to have it read anew";
    }

    private static final class Errors implements XMLErrorHandler {
        private final String schema;
        String first;
        /** Where it lies. */
        String file;
        /** The first file that was not found, which may be why others have no meaning. */
        String unread = "";
        /** The root is no schema's. All texts in it are faults, too, and are told first. */
        boolean isDocument;
        boolean lacksName;

        Errors(String schema) {
            this.schema = schema;
        }

        @Override
        public void warning(String domain, String key, XMLParseException e) {
            if (unread.isEmpty() && "schema_reference.4".equals(key)) unread = "\n" + e.getMessage();
        }

        @Override
        public void error(String domain, String key, XMLParseException e) {
            isDocument |= "s4s-elt-schema-ns".equals(key);
            lacksName |= "src-resolve".equals(key);
            if (first != null) return;
            file = e.getExpandedSystemId();
            boolean isInPart = file != null && !file.equals(schema);
            first = (isInPart ? file + ", line " : "Line ") + e.getLineNumber() + ": " + e.getMessage();
            // Programs that make schemas of documents declare what every document may have.
            if ("no-xsi".equals(key))
                first += "\nMake the schema of a document without attributes such as xsi:schemaLocation";
        }

        @Override
        public void fatalError(String domain, String key, XMLParseException e) {
            error(domain, key, e);
            throw e;
        }
    }
}
