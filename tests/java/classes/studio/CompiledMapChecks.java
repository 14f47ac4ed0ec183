package studio;

import com.korvane.skyloom.vrx.mapsdb.Lumopi;
import com.korvane.skyloom.vrx.mapsdb.Mapsdb;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.Collections;
import java.util.List;

/** Changes the settings of a compiled map, and gets them back. */
public final class CompiledMapChecks {
    private static final int DOES_NOT_FIT = -25, NO_SUCH_CARD = -35;
    private static final byte XML_DATA = (byte) 190;
    private static final StringBuilder failures = new StringBuilder();

    /** A studio's own class that knows less than a card has. */
    public static class ShortCard {
        public String szFileName = "andere Käse.txt";
    }

    private CompiledMapChecks() {}

    static synchronized void same(Object expected, Object found) {
        if (!String.valueOf(expected).equals(String.valueOf(found)))
            failures.append(new Throwable().getStackTrace()[1]).append(": expected <").append(expected)
                    .append(">, found <").append(found).append(">\n");
    }

    public static void main(String[] arguments) throws Exception {
        String path = arguments[0] + "/Main.qmc";
        same(0, Lumopi.qpiInitAPI(0));
        same(0L, Lumopi.qpiMapLoadFile(arguments[0] + "/none.qmc"));
        same(0L, Lumopi.qpiMapLoadFile(null));
        long map = Lumopi.qpiMapLoadFile(path);
        same("1 1", Lumopi.qpiMapGetInputCardNumber(map) + " " + Lumopi.qpiMapGetOutputCardNumber(map));
        keepOptions(map);
        keepCards(map);
        same(null, Lumopi.qpiPropertyGetAllPropertiesXML(map));  // no words for what the options hold now
        same(0, Lumopi.qpiMapUnload(map));
        useNoMap(map);
        keepProperties(Lumopi.qpiMapLoadFile(path));
        useOneMapFromManyThreads(path);
        same(0, Lumopi.qpiTermAPI());
        System.out.print(failures.isEmpty() ? "all is well\n" : failures);
        System.exit(0);
    }

    private static void keepOptions(long map) throws ReflectiveOperationException {
        Mapsdb.ExecOptions all = new Mapsdb.ExecOptions(), allAfter = new Mapsdb.ExecOptions();
        all.dwAuditLog = 3;
        all.byCPSubstitute = 1;
        same(0, Lumopi.qpiUpdateMapOptionsFunc(map, all));

        Lumopi.MapOptions options = new Lumopi.MapOptions(), back = new Lumopi.MapOptions();
        SourceChecks.fill(options);
        same(0, Lumopi.qpiUpdateMapOptionsFunc(map, options));
        same("", Fields.leftAlone(back, r -> Lumopi.qpiMapGetMapOptions(map, 0, r) == 0));
        same(Fields.values(options), Fields.values(back));
        same(0, Lumopi.qpiMapGetMapOptions(map, 0, allAfter));
        same("3 1", allAfter.dwAuditLog + " " + allAfter.byCPSubstitute);

        options.szWorkDir = "x".repeat(264);
        options.dwFailFlags = 77;
        same(DOES_NOT_FIT, Lumopi.qpiUpdateMapOptionsFunc(map, options));
        same(0, Lumopi.qpiMapGetMapOptions(map, 0, options));
        same(Fields.values(back), Fields.values(options));
        options.szWorkDir = "";
        options.szAuditDir = null;
        same(0, Lumopi.qpiUpdateMapOptionsFunc(map, options));
        same(0, Lumopi.qpiMapGetMapOptions(map, 0, back));
        same("<><>", "<" + back.szWorkDir + "><" + back.szAuditDir + ">");
    }

    private static void keepCards(long map) throws ReflectiveOperationException {
        Lumopi.CardOptions source = new Lumopi.CardOptions(), target = new Lumopi.CardOptions();
        same("", Fields.leftAlone(source, r -> Lumopi.qpiMapGetInputCardObject(map, 1, r) == 0));
        same("", Fields.leftAlone(target, r -> Lumopi.qpiMapGetOutputCardObject(map, 1, r) == 0));
        same("Source 1 Target 2",
             source.szCardName + " " + source.wCard + " " + target.szCardName + " " + target.wCard);
        String before = Fields.values(target);
        same(true, Lumopi.qpiMapGetOutputCardObject(map, 2, target) < 0);
        same(before, Fields.values(target));

        SourceChecks.fill(target);
        target.byFlag = 0;
        target.wCard = 2;
        target.wIOType = 0;
        same(0, Lumopi.qpiUpdateCardOptionsFunc(map, Arrays.asList(null, target)));
        Lumopi.CardOptions back = new Lumopi.CardOptions();
        same(0, Lumopi.qpiMapGetOutputCardObject(map, 1, back));
        same(Fields.values(target), Fields.values(back));
        same(0, Lumopi.qpiMapGetInputCardObject(map, 1, back));
        same(Fields.values(source), Fields.values(back));

        same(0, Lumopi.qpiUpdateCardOptionsFunc(map, List.of(new ShortCard())));
        same(0, Lumopi.qpiMapGetInputCardObject(map, 1, back));
        source.szFileName = "andere Käse.txt";
        same(Fields.values(source), Fields.values(back));

        source.szFileName = "x".repeat(2051);
        same(DOES_NOT_FIT, Lumopi.qpiUpdateCardOptionsFunc(map, List.of(source)));
        same(NO_SUCH_CARD, Lumopi.qpiUpdateCardOptionsFunc(map, Collections.nCopies(3, target)));
        same(0, Lumopi.qpiUpdateCardOptionsFunc(map, List.of()));
        same(0, Lumopi.qpiUpdateCardOptionsFunc(map, "no list"));
        same(0, Lumopi.qpiUpdateCardOptionsFunc(map, null));
        same(0, Lumopi.qpiMapGetOutputCardObject(map, 1, back));
        same(Fields.values(target), Fields.values(back));
    }

    private static void keepProperties(long map) {
        String fetchUnit = "<FetchUnit id=\"313\" type=\"int\">7</FetchUnit>";
        Lumopi.qpiPropertySetPropertiesXML(
                map, "<Map><Card direction=\"input\" number=\"1\"><Adapter>" + fetchUnit + "</Adapter></Card></Map>");
        Lumopi.qpiPropertySetPropertiesXML(map, "<no xml");
        Lumopi.qpiPropertySetPropertiesXML(map, null);
        Lumopi.CardOptions source = new Lumopi.CardOptions();
        same(0, Lumopi.qpiMapGetInputCardObject(map, 1, source));
        source.wIOType = XML_DATA;
        same(0, Lumopi.qpiUpdateCardOptionsFunc(map, List.of(source)));
        String xml = Lumopi.qpiPropertyGetAllPropertiesXML(map);
        same("true true", xml.contains(fetchUnit) + " " + xml.contains(">190</Type>"));
    }

    private static void useNoMap(long map) {
        same(true, Lumopi.qpiMapUnload(map) < 0);
        same(true, Lumopi.qpiMapGetMapOptions(map, 0, new Lumopi.MapOptions()) < 0);
        same(true, Lumopi.qpiMapGetInputCardObject(map, 1, new Lumopi.CardOptions()) < 0);
        same(true, Lumopi.qpiUpdateCardOptionsFunc(map, List.of(new ShortCard())) < 0);
        same("0 null", Lumopi.qpiMapGetInputCardNumber(map) + " " + Lumopi.qpiPropertyGetAllPropertiesXML(map));
    }

    /** One of them ends the map while the others use it. */
    private static void useOneMapFromManyThreads(String path) throws InterruptedException {
        long map = Lumopi.qpiMapLoadFile(path);
        List<Thread> threads = new ArrayList<>();
        for (int number = 0; number < 8; ++number) {
            boolean unloads = number == 7;
            threads.add(new Thread(() -> {
                Lumopi.MapOptions options = new Lumopi.MapOptions();
                Lumopi.CardOptions card = new Lumopi.CardOptions();
                for (int i = 0; i < 200; ++i) {
                    boolean isThere = Lumopi.qpiMapGetMapOptions(map, 0, options) == 0;
                    if (isThere) Lumopi.qpiUpdateMapOptionsFunc(map, options);
                    if (Lumopi.qpiMapGetInputCardObject(map, 1, card) == 0)
                        Lumopi.qpiUpdateCardOptionsFunc(map, List.of(card));
                    if (unloads && i == 100) same(0, Lumopi.qpiMapUnload(map));
                    long own = Lumopi.qpiMapLoadFile(path);
                    same(1, Lumopi.qpiMapGetInputCardNumber(own));
                    same(0, Lumopi.qpiMapUnload(own));
                }
            }));
        }
        for (Thread thread : threads) thread.start();
        for (Thread thread : threads) thread.join();
    }
}
