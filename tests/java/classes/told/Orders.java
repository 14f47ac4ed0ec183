package told;

import com.korvane.skyloom.kyx.extDataHandler.KyxItemInformation;
import com.korvane.skyloom.kyx.extDataHandler.jni.CoreEngineHandler;
import com.korvane.skyloom.vrx.vrxpi.MAdapter;
import com.korvane.skyloom.vrx.vrxpi.MCard;
import com.korvane.skyloom.vrx.vrxpi.MMap;
import com.korvane.skyloom.vrx.vrxpi.MXDSAdapter;
import java.nio.charset.StandardCharsets;

/** Tells documents such as "root @id=7 customer=Ann / /", and writes down in the same form what it hears. */
public class Orders {
    private static final int HANDLE = 330, ERROR_CODE = 0;
    private final MAdapter adapter;
    private final String document;
    private final StringBuilder heard = new StringBuilder();

    public Orders(MAdapter adapter, String document) {
        this.adapter = adapter;
        this.document = document;
    }

    /** The run's code, what was answered and what was heard. Null in place of a handler's text: the card keeps its file. */
    public static String run(String path, String told, String listener) {
        MMap map = new MMap(path);
        Orders source = told == null ? null : attach(map.getInputCardObject(1), told);
        Orders target = listener == null ? null : attach(map.getOutputCardObject(1), listener);
        map.run();
        int code = map.getIntegerProperty(ERROR_CODE, 0);
        map.unload();
        return code + (source == null ? "" : " " + source.heard) + (target == null ? "" : " " + target.heard);
    }

    private static Orders attach(MCard card, String document) {
        card.overrideAdapter("XML", 0);
        MXDSAdapter adapter = (MXDSAdapter) card.getAdapter();
        Orders handler = new Orders(adapter, document);
        adapter.setExtDataHandler(handler);
        return handler;
    }

    public String heard() {
        return heard.toString();
    }

    public void traverseInput() {
        tell(adapter.getTextProperty(HANDLE, 0), document);
        heard.append(CoreEngineHandler.startDocument("12345")).append(CoreEngineHandler.startElement(null, "root", null));
    }

    public static void tell(String handle, String document) {
        CoreEngineHandler.startDocument(handle);
        for (String word : document.split(" ")) {
            String[] parts = word.replace("@", "").split("=", 2);
            if (word.equals("throw")) throw new IllegalStateException("no more orders");
            if (word.equals("/")) CoreEngineHandler.endElement(handle, null, null);
            else if (CoreEngineHandler.startElement(handle, parts[0], null) == 0 && parts.length == 2) {
                CoreEngineHandler.docCharacters(handle, parts[1], 0);
                CoreEngineHandler.endElement(handle, parts[0], null);
            }
        }
        CoreEngineHandler.endDocument(handle);
    }

    public int startDocument(KyxItemInformation about) {
        heard.append("{");
        return 0;
    }

    public void endDocument(KyxItemInformation about) {
        heard.append("}");
    }

    public int startElement(KyxItemInformation about) {
        String nothing = System.getProperty("no such property");
        if (document.equals("deaf")) nothing.trim();  // a fault of the processor, which Java turns into an exception
        heard.append(about.getIsAttribute() ? "@" : "").append(about.getTypeName()).append(about.getIsComplex() ? " " : "=");
        return 0;
    }

    public int endElement(KyxItemInformation about) {
        heard.append(about.getIsComplex() ? "/ " : " ");
        return 0;
    }

    public int docCharacters(KyxItemInformation about, byte[] text, int length, int flag) {
        heard.append(new String(text, 0, length, StandardCharsets.UTF_8));
        return 0;
    }
}
