package studio;

import com.korvane.skyloom.vrx.dbkit.Dbkit;
import com.korvane.skyloom.vrx.mapsdb.Mapsdb;
import com.korvane.skyloom.vrx.runquil.RunQuil;
import java.util.Arrays;

/** What dialogs offer for the cards of examples/shop, which lies built in the folder. */
public final class DialogChecks {
    private static final int NONE = 65535, FILE = 0, XML_DATA = 190, RETRY = 2, SOURCE_SCOPE = 2;
    private static final StringBuilder failures = new StringBuilder();

    private DialogChecks() {}

    static void same(Object expected, Object found) {
        if (!String.valueOf(expected).equals(String.valueOf(found)))
            failures.append(new Throwable().getStackTrace()[1]).append(": expected <").append(expected)
                    .append(">, found <").append(found).append(">\n");
    }

    public static void main(String[] arguments) {
        offerAdapters();
        offerDatabases(arguments[0]);
        System.out.print(failures.isEmpty() ? "all is well\n" : failures);
        System.exit(0);
    }

    private static void offerAdapters() {
        int[] adapters = Dbkit.GetAdptValues();
        same(FILE, adapters[0]);
        same(true, Arrays.stream(adapters).anyMatch(adapter -> adapter == XML_DATA));
        for (int adapter : adapters) {
            String name = Dbkit.GetAdptString(adapter);
            same(adapter + " " + adapter, Dbkit.GetAdptFromString(name, 2) + " " + Dbkit.GetAdptType(adapter));
        }
        same("<>", "<" + Dbkit.GetAdptString(99) + ">");
        same(NONE + " " + NONE, Dbkit.GetAdptFromString("no such", 0) + " " + Dbkit.GetAdptType(99));
        same("1 1 7", Dbkit.AdptIsTrigger(FILE) + " " + Dbkit.AdptTestCondition(FILE, RETRY) + " "
                              + Dbkit.AdptGetFlags(FILE, SOURCE_SCOPE));
        same("0 0 0", Dbkit.AdptIsTrigger(99) + " " + Dbkit.AdptTestCondition(FILE, 99) + " "
                              + Dbkit.AdptGetFlags(99, SOURCE_SCOPE));
        same("null true true", Dbkit.GetAdptMaskedCmd("-PW x", 0, 0, 0) + " " + Dbkit.GetAdptRange(0, 0) + " "
                                       + Dbkit.FreeAdptValues(adapters));
    }

    private static void offerDatabases(String folder) {
        String queries = folder + "/shop.qdq";
        same("[shop]", Arrays.toString(Dbkit.BuildDatabaseList(queries)));
        same("[shop]", Arrays.toString(Dbkit.BuildTableList(queries)));
        same("[open orders]", Arrays.toString(Dbkit.BuildDBQueryList(queries, "shop")));
        same(null, Dbkit.BuildDBQueryList(queries, "Shop"));
        same(null, Dbkit.BuildDBQueryList(queries, null));
        same(null, Dbkit.BuildDBQueryList(folder + "/none.qdq", "shop"));
        same(null, Dbkit.BuildDatabaseList(folder + "/shop.qts"));
        same(null, Dbkit.BuildDatabaseList(null));

        long source = Mapsdb.OpenMapFile(folder + "/MakeInvoices.qms", (byte) 1);
        Mapsdb.Card card = new Mapsdb.Card();
        same(true, Mapsdb.GetInputCard(source, (short) 1, (short) 1, card));
        same("[" + card.lpszDBQName + "]", Arrays.toString(Dbkit.BuildDBQueryList(queries, card.lpszDBTable)));
        same(true, Mapsdb.CloseMapFile(source));
        same(null, RunQuil.RunMap(folder + "/MakeInvoices.qmc", 0, null));
    }
}
