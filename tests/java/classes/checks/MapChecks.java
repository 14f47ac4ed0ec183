package checks;

import static checks.Checks.fails;
import static checks.Checks.same;

import com.korvane.skyloom.vrx.vrxpi.MCard;
import com.korvane.skyloom.vrx.vrxpi.MException;
import com.korvane.skyloom.vrx.vrxpi.MMap;
import com.korvane.skyloom.vrx.vrxpi.MStream;
import com.korvane.skyloom.vrx.vrxpi.MXDSAdapter;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.ArrayList;
import java.util.List;
import java.util.concurrent.atomic.AtomicReference;

/** Maps with their data in memory, their cards, and what listeners hear. */
final class MapChecks {
    static final int ERROR_CODE = 0, ERROR_MSG = 1, PARENT = 2, INSTANCE = 101, MAP_NAME = 100, CARD_NAME = 200;
    static final int STREAM = 31, ALL_EVENTS = 255, BEGINS = 64, IS_DONE = 128;

    private MapChecks() {}

    /** A map that hears when it runs and when it ends. */
    static final class Watched extends MMap {
        final List<String> heard = new ArrayList<>();

        Watched(String path) {
            super(path);
        }

        @Override
        public void eventCallback(boolean begins) {
            heard.add(begins ? "begins" : "ends");
        }

        @Override
        public void onNotify(int event, int value, com.korvane.skyloom.vrx.vrxpi.MBase object) {
            heard.add("event " + event);
        }
    }

    static MStream give(MMap map, String orders) {
        map.getInputCardObject(1).overrideAdapter(null, STREAM);
        map.getOutputCardObject(1).overrideAdapter(null, STREAM);
        map.getInputCardObject(1).getAdapter().getOutputStream().write(orders);
        return map.getOutputCardObject(1).getAdapter().getInputStream();
    }

    static void run(String folder) throws Exception {
        String path = folder + "/Main.qmc";
        runs(path);
        runsFromMemory(path);
        listenersMayFail(path);
        othersMayAbort(path);
        endsWithItsParts(path);
        keepsProperties(path);
        fails(-8, "_MMap__1init__Ljava_lang_String_2", () -> new MMap((String) null));
        fails(-27, "/none.qmc: No such file or directory - Native function: CQpiMapSet::CQpiMapSet",
                () -> new MMap(folder + "/none.qmc"));
    }

    private static void runs(String path) {
        Watched map = new Watched(path);
        List<Integer> events = new ArrayList<>();
        map.setStatusCallback((m, event, first, second) -> events.add(m == map ? event : -1), ALL_EVENTS);
        MStream invoices = give(map, "A1,3,12.25\n");
        map.run();
        same(List.of(64, 16, 1, 2, 4, 8, 32, 128), events);
        same("The map ran successfully.", map.getTextProperty(ERROR_MSG, 0));
        same("A1,36.75\n", invoices.readString());
        same(null, map.getAuditData());

        // Only the events that were asked for, then none.
        events.clear();
        map.setStatusCallback((m, event, first, second) -> events.add(event), BEGINS + IS_DONE);
        map.run();
        map.setStatusCallback(null, ALL_EVENTS);
        map.run();
        same(List.of(64, 128), events);

        // A failed run is told by the map.
        give(map, "A1,x,1\n");
        map.setIntegerProperty(106, 0, 1);
        map.setIntegerProperty(109, 0, 1);
        map.setIntegerProperty(112, 0, 1);
        map.run();
        same(28, map.getIntegerProperty(ERROR_CODE, 0));
        same(true, map.getAuditData().startsWith("<MapAudit"));
        same(true, map.reportStatus("still there"));
        map.unload();
        same(List.of("begins", "ends", "begins", "ends", "begins", "ends", "begins", "ends", "event 9"), map.heard);
    }

    private static void runsFromMemory(String path) throws Exception {
        byte[] image = Files.readAllBytes(Path.of(path));
        MMap map = new MMap("from memory", null, image);
        MStream invoices = give(map, "A1,1,2.00\n");
        map.run();
        same("A1,2.00\n", invoices.readString());
        MMap.reloadMemory("from memory", null, image);
        map.refresh();
        same(1, map.getInputCardCount());
        same(1, map.getOutputCardCount());
        map.unload();
        fails(-8, "_3B", () -> new MMap("no image", null, null));
        fails(-27, "CQpiMapSet::CQpiMapSet", () -> MMap.reloadFile("never loaded"));
    }

    /** The run goes on; the first failure is thrown behind it. */
    private static void listenersMayFail(String path) {
        MMap map = new MMap(path);
        MStream invoices = give(map, "A1,1,2.00\n");
        List<Integer> events = new ArrayList<>();
        map.setStatusCallback((m, event, first, second) -> {
            events.add(event);
            throw new IllegalStateException("event " + event);
        }, BEGINS + IS_DONE);
        String thrown = null;
        try {
            map.run();
        } catch (IllegalStateException failure) {
            thrown = failure.getMessage();
        }
        same("event 64", thrown);
        same(List.of(64, 128), events);
        same("A1,2.00\n", invoices.readString());

        map.setStatusCallback((m, event, first, second) -> {
            fails(-20, "EndForJava", m::unload);
            fails(-20, "CQpiMap::Refresh", m::refresh);
        }, BEGINS);
        map.run();
        map.unload();
    }

    /** Whoever watches over a run may come when its map ends. */
    private static void othersMayAbort(String path) throws Exception {
        AtomicReference<MMap> current = new AtomicReference<>(new MMap(path));
        Thread watcher = new Thread(() -> {
            for (MMap map; (map = current.get()) != null;) {
                try {
                    map.abortRun();
                } catch (MException ended) {
                    Thread.onSpinWait();
                }
            }
        });
        watcher.start();
        for (int i = 0; i < 300; i++) current.getAndSet(new MMap(path)).unload();
        current.getAndSet(null).unload();
        watcher.join();
    }

    private static void endsWithItsParts(String path) {
        MMap map = new MMap(path);
        MCard card = map.getInputCardObject(1);
        same(card, map.getInputCardObject(1));
        same(map, card.getMap());
        same(map, card.getQpiObjectProperty(PARENT, 0));
        same(null, map.getQpiObjectProperty(PARENT, 0));
        same(0x1001, map.getType());
        same(0, card.getAdapterType());
        same(card, card.getAdapter().getCard());
        MStream stream = card.getAdapter().getInputStream();
        MXDSAdapter adapter = (MXDSAdapter) card.getAdapter();
        same(null, adapter.getExtDataHandler());
        adapter.setExtDataHandler("first");
        adapter.setExtDataHandler(map);
        same(map, adapter.getExtDataHandler());
        fails(-304, "", () -> adapter.setExtDataHandler(null));
        fails(-28, "CQpiMap::GetInputCardObject", () -> map.getInputCardObject(0));
        fails(-9, "", () -> card.overrideAdapter("no such adapter", 0));
        MCard other = map.getOutputCardObject(1);
        other.overrideAdapter(null, 254);
        fails(-29, "there is no adapter 254 - Native function: CQpiCard::_EnsureAdapterLoaded", other::getAdapter);
        fails(-20, "EndForJava", stream::close);
        map.unload();
        fails(-20, "QjpiGetObject", map::run);
        fails(-20, "QjpiGetObject", map::unload);
        fails(-20, "QjpiGetObject", card::getMap);
        fails(-20, "QjpiGetObject", stream::getSize);
    }

    private static void keepsProperties(String path) {
        MMap map = new MMap(path);
        MCard card = map.getInputCardObject(1);
        same("Source", card.getTextProperty(CARD_NAME, 99));
        map.setTextProperty(114, 0, "Käse 😀/日本");
        same("Käse 😀/日本", map.getTextProperty(114, 0));
        map.setTextProperty(114, 0, "");
        same("", map.getTextProperty(114, 0));
        same("<Map><Instance id=\"101\" type=\"int\">0</Instance></Map>",
                map.getPropertiesXML(new int[] {MAP_NAME, INSTANCE, 0}, 1, 1));
        fails(-9, "getPropertiesXML", () -> map.getPropertiesXML(new int[] {INSTANCE}, 1, 1));
        map.setPropertiesXML("<Map><Any id=\"101\" type=\"int\">7</Any></Map>");
        same(7, map.getIntegerProperty(INSTANCE, 0));
        same(true, map.getAllPropertiesXML(true).contains("<Card"));
        same(false, map.getAllPropertiesXML(false).contains("<Card"));

        final int own = 1000, integers = 0x8001, text = 2, binary = 3;
        map.newPropertySet(own, 3, new int[] {integers, text, binary});
        map.setIntegerProperty(own, 5, 50);
        same(50, map.getIntegerProperty(own, 5));
        same(1, map.getPropertyCount(own));
        map.setBinaryProperty(own + 2, 0, new byte[] {1, 2, 3});
        map.setBinaryProperty(own + 2, 0, new byte[0]);
        fails(-9, "newPropertySet", () -> map.newPropertySet(2000, 2, new int[] {text}));
        fails(-5, "", () -> map.getIntegerProperty(own + 1, 0));
        fails(-4, "", () -> map.getIntegerProperty(9999, 0));
        fails(-19, "QjpiGetObject", () -> map.setQpiObjectProperty(PARENT, 0, null));

        // A property names an object as long as there is one, and a card's map is always a map.
        final int object = 4;
        map.newPropertySet(3000, 1, new int[] {object});
        MStream stream = new MStream(10, null, null, false);
        map.setQpiObjectProperty(3000, 0, stream);
        same(stream, map.getQpiObjectProperty(3000, 0));
        stream.close();
        same(null, map.getQpiObjectProperty(3000, 0));
        fails(-5, "SetObjectProperty", () -> card.setQpiObjectProperty(PARENT, 0, card));
        map.unload();
    }
}
