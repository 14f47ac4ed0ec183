package studio;

import com.korvane.skyloom.vrx.runquil.RunQuil;
import com.korvane.skyloom.vrx.ttmaker.TTmaker;
import com.korvane.skyloom.vrx.typesdb.AnalyzeState;
import com.korvane.skyloom.vrx.typesdb.Controlchar;
import com.korvane.skyloom.vrx.typesdb.Typesdb;
import com.korvane.skyloom.vrx.typesdb.XMLPair;
import java.io.IOException;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;

/** Makes a type tree, changes it and gets it back as it was stored. */
public final class TreeChecks {
    private static final short ITEM = 1, GROUP = 2, INITIATOR = 0;
    private static final byte READ = 1, NUMBER = 0, TEXT = 1, DATE_TIME = 2, SYNTAX = 3;
    private static final StringBuilder failures = new StringBuilder();

    /** Hears of an analysis, which may use the store meanwhile. */
    public static class Listener {
        public boolean bStopAnalysis;
        final List<String> errors = new ArrayList<>();
        long tree;

        public void showStatus(AnalyzeState state) {
            if (state.lpszError != null && !state.lpszError.isEmpty())
                errors.add(Typesdb.GetTypeName(tree, state.hType, 0, 0) + ": " + state.bError);
        }
    }

    private TreeChecks() {}

    static void same(Object expected, Object found) {
        if (!String.valueOf(expected).equals(String.valueOf(found)))
            failures.append(new Throwable().getStackTrace()[1]).append(": expected <").append(expected)
                    .append(">, found <").append(found).append(">\n");
    }

    public static void main(String[] arguments) throws Exception {
        String path = arguments[0] + "/Trade.qtt";
        makeTree(path);
        long tree = Typesdb.OpenTypeDB(path, READ);
        readTree(tree);
        Typesdb.CloseTypeDB(tree);
        same(false, Typesdb.CloseTypeDB(tree));
        same(0, Typesdb.OpenTypeDB(arguments[0] + "/none.qtt", READ));

        readSchema(Path.of(arguments[0], "Käse.xsd"));
        openSchema(Path.of(arguments[0]));
        giveBack(arguments[0], arguments[1]);

        // Eight threads at once, each with a tree of its own.
        List<Thread> threads = new ArrayList<>();
        for (int i = 0; i < 8; ++i) {
            String own = arguments[0] + "/Trade" + i + ".qtt";
            threads.add(new Thread(() -> {
                try {
                    for (int round = 0; round < 20; ++round) makeTree(own);
                } catch (ReflectiveOperationException failure) {
                    same(null, failure);
                }
            }));
        }
        for (Thread thread : threads) thread.start();
        for (Thread thread : threads) thread.join();
        System.out.print(failures.isEmpty() ? "all is well\n" : failures);
        System.exit(0);
    }

    private static void makeTree(String path) throws ReflectiveOperationException {
        long tree = Typesdb.CreateTypeDB("Trade");
        int root = Typesdb.GetRootTypeHandle(tree);
        int name = Typesdb.AddType(tree, root, "Käse", ITEM), day = Typesdb.AddType(tree, root, "Day", ITEM);
        int price = Typesdb.AddType(tree, root, "Price", ITEM), mark = Typesdb.AddType(tree, root, "Mark", ITEM);
        int order = Typesdb.AddType(tree, root, "Order", GROUP), orders = Typesdb.AddType(tree, root, "Orders", GROUP);
        same(0, Typesdb.AddType(tree, root, "Order", GROUP));
        same(4, Typesdb.TDBGetLastError(tree));
        same("A type of this name is already there.", Typesdb.TDBGetErrorMessage());

        become(tree, name, TEXT);
        Typesdb.TextAttributes text = new Typesdb.TextAttributes();
        same(true, Typesdb.GetTextAttributes(tree, name, text));
        same("<SP>", text.paPad.lpbyPad);
        text.wMinBytes = 1;
        text.wMaxBytes = 40;
        text.lpbyBuildNone = "ohne 😀";
        same(true, Typesdb.SetTextAttributes(tree, name, text));
        Typesdb.Member member = new Typesdb.Member();
        member.byMember = "Brie";
        member.byDesc = "weich";
        same(true, Typesdb.AddMember(tree, name, member));

        become(tree, day, DATE_TIME);
        Typesdb.DateTimeAttributes date = new Typesdb.DateTimeAttributes();
        same(false, Typesdb.GetDateTimeAttributes(tree, day, date));  // there are none yet: it gets those to begin with
        date.array = new char[] {2, 0x81, '-', 6, 0x81, '-', 9};
        date.nDTLen = 99;
        same(true, Typesdb.SetDateTimeAttributes(tree, day, date));

        become(tree, price, NUMBER);
        Typesdb.NumberAttributes number = new Typesdb.NumberAttributes();
        Typesdb.GetNumberAttributes(tree, price, number);
        number.wMin = 1;
        number.wMax = 9;
        same(true, Typesdb.SetNumberAttributes(tree, price, number));
        become(tree, mark, SYNTAX);

        Controlchar begins = new Controlchar();
        begins.byInput = begins.byOutput = "<";
        same(true, Typesdb.SetControl(tree, order, INITIATOR, begins));
        for (int part : new int[] {name, day, price}) {
            Typesdb.Component component = new Typesdb.Component();
            component.lMin = component.lMax = 1;
            component.hType = part;
            component.lpszComponent = Typesdb.GetTypeName(tree, part, 0, 0);
            same(true, Typesdb.AddComponent(tree, order, component, (byte) 0));
        }
        Typesdb.Component component = new Typesdb.Component();
        component.hType = order;
        component.lpszComponent = "Order";
        same(true, Typesdb.AddComponent(tree, orders, component, (byte) 0));
        same(true, Typesdb.SaveTypeDB(tree, path, (short) 0, false));
        same(true, Typesdb.CloseTypeDB(tree));
    }

    private static void become(long tree, int type, byte kind) {
        Typesdb.TypeInfo info = new Typesdb.TypeInfo();
        same(true, Typesdb.GetTypeInfo(tree, type, info));
        info.byItemType = kind;
        same(true, Typesdb.SetTypeInfo(tree, type, info));
    }

    private static void readTree(long tree) throws ReflectiveOperationException {
        same(7, Typesdb.GetTypeCount(tree));
        int name = Typesdb.GetTypeHandle(tree, "Trade:Käse"), day = Typesdb.GetTypeHandle(tree, "Trade:Day");
        int order = Typesdb.GetTypeHandle(tree, "Trade:Order"), mark = Typesdb.GetTypeHandle(tree, "Trade:Mark");
        int price = Typesdb.GetTypeHandle(tree, "Trade:Price");
        same("Käse", Typesdb.GetTypeName(tree, name, 0, 0));
        same("Trade:Käse", Typesdb.GetPathName(tree, name, 0, 0));
        same("Käse Trade", Typesdb.GetReversePathName(tree, name, 0, 0));
        same(0, Typesdb.GetLastSubType(tree, 1));
        same(true, Typesdb.GetTreeFileName(tree, 0, 0).endsWith("/Trade.qtt"));

        Typesdb.TextAttributes text = new Typesdb.TextAttributes();
        same("", Fields.leftAlone(text, r -> Typesdb.GetTextAttributes(tree, name, r)));
        same("40 ohne 😀 9", text.wMaxBytes + " " + text.lpbyBuildNone + " " + text.nBuildNoneLen);
        Typesdb.DateTimeAttributes date = new Typesdb.DateTimeAttributes();
        same("", Fields.leftAlone(date, r -> Typesdb.GetDateTimeAttributes(tree, day, r)));
        same(Arrays.toString(new char[] {2, 0x81, '-', 6, 0x81, '-', 9}), Arrays.toString(date.byDTDString.toCharArray()));
        same(7, date.nDTLen);
        same("", Fields.leftAlone(new Typesdb.NumberAttributes(), r -> Typesdb.GetNumberAttributes(tree, price, r)));
        same("", Fields.leftAlone(new Typesdb.SyntaxAttributes(), r -> Typesdb.GetSyntaxAttributes(tree, mark, r)));
        same("", Fields.leftAlone(new Typesdb.TypeInfo(), r -> Typesdb.GetTypeInfo(tree, name, r)));
        same("", Fields.leftAlone(new Typesdb.ImpliedAttributes(), r -> Typesdb.GetImpliedAttributes(tree, order, r)));
        same("", Fields.leftAlone(new Typesdb.DelimitedAttributes(), r -> Typesdb.GetDelimitedAttributes(tree, order, r)));
        same("", Fields.leftAlone(new Typesdb.XmlAttributes(), r -> Typesdb.GetXmlAttributes(tree, order, r)));
        same("", Fields.leftAlone(new Typesdb.LanguageAttributes(), r -> Typesdb.GetLanguageAttributes(tree, r)));
        Typesdb.Member member = new Typesdb.Member();
        same("", Fields.leftAlone(member, r -> Typesdb.GetMember(tree, name, (short) 0, r)));
        same("Brie weich 5", member.byMember + " " + member.byDesc + " " + member.nDescLen);
        same(0, Typesdb.GetMemberIndex(tree, name, "Brie"));
        Typesdb.Component component = new Typesdb.Component();
        same("", Fields.leftAlone(component, r -> Typesdb.GetComponent(tree, order, (short) 1, r)));
        same("Day 1", component.lpszComponent + " " + component.lMax);
        Controlchar begins = new Controlchar();
        same("", Fields.leftAlone(begins, r -> Typesdb.GetControl(tree, order, INITIATOR, (Controlchar) r)));
        same("<", begins.byInput);

        component.lpszRule = "x".repeat(40_000);
        same(true, Typesdb.SetComponent(tree, order, (short) 1, component));
        same("", Fields.leftAlone(component, r -> Typesdb.GetComponent(tree, order, (short) 1, r)));
        same(40_000, component.lpszRule.length());
        int orders = Typesdb.GetTypeHandle(tree, "Trade:Orders");
        for (String[] names : new String[][] {
            {"Käse:Order:In", "Käse:.:In"}, {"Order:In", "Order:In"}, {"Käse:Order[2]:In", "Käse:Order[2]:In"},
            {"Mark:Order:In", "Mark:Order:In"}, {"Käse:Local<>Order:In", "Käse:.:In"}, {"In", "In"}, {"", ""}, {null, null}})
            same(names[1], Typesdb.ShortenTypeName(names[0], tree, 0, orders));
        same(name, Typesdb.ShortenType("Käse:Order:In", tree, 0, orders));
        same(order, Typesdb.ShortenType("Mark:Order:In", tree, 0, orders));

        Typesdb.WhereUsed usage = new Typesdb.WhereUsed();
        same(true, Typesdb.GetWhereUsed(tree, name, usage, (byte) 1));
        same(order, usage.hType);
        same(false, Typesdb.GetWhereUsed(tree, name, usage, (byte) 1));

        Listener listener = new Listener();
        listener.tree = tree;
        same(true, Typesdb.ValidateTypeDB(tree, listener, 2) || !listener.errors.isEmpty());
        same(true, Typesdb.ValidateTypeDB(tree, null, 2) == listener.errors.stream().noneMatch(e -> e.endsWith("true")));
    }

    /** What is set as it was got changes nothing. */
    private static void giveBack(String folder, String script) throws IOException {
        RunQuil.SetCurrentDirectory(folder);
        TTmaker.Result made = new TTmaker.Result();
        TTmaker.ImportMts(script, made);
        long tree = Typesdb.OpenTypeDB(made.filename, (byte) 3);
        Path before = Path.of(folder, "before.qts"), after = Path.of(folder, "after.qts");
        same(true, Typesdb.MakeMTS(tree, before.toString(), (short) 1));
        for (int type = 1; type <= Typesdb.GetMaxHType(tree); ++type) {
            int own = type;
            Typesdb.TypeInfo info = new Typesdb.TypeInfo();
            // Categories lose their restrictions with every change.
            if (Typesdb.GetTypeInfo(tree, type, info) && info.byClass != 0)
                same(true, Typesdb.SetTypeInfo(tree, type, info));
            giveBack(new Typesdb.TextAttributes(), r -> Typesdb.GetTextAttributes(tree, own, r),
                     r -> Typesdb.SetTextAttributes(tree, own, r));
            giveBack(new Typesdb.NumberAttributes(), r -> Typesdb.GetNumberAttributes(tree, own, r),
                     r -> Typesdb.SetNumberAttributes(tree, own, r));
            giveBack(new Typesdb.DateTimeAttributes(), r -> Typesdb.GetDateTimeAttributes(tree, own, r),
                     r -> Typesdb.SetDateTimeAttributes(tree, own, r));
            giveBack(new Typesdb.SyntaxAttributes(), r -> Typesdb.GetSyntaxAttributes(tree, own, r),
                     r -> Typesdb.SetSyntaxAttributes(tree, own, r));
            giveBack(new Typesdb.DelimitedAttributes(), r -> Typesdb.GetDelimitedAttributes(tree, own, r),
                     r -> Typesdb.SetDelimitedAttributes(tree, own, r));
            giveBack(new Typesdb.ImpliedAttributes(), r -> Typesdb.GetImpliedAttributes(tree, own, r),
                     r -> Typesdb.SetImpliedAttributes(tree, own, r));
            for (short i = 0; i < 4; ++i) {
                short which = i;
                giveBack(new Controlchar(), r -> Typesdb.GetControl(tree, own, which, (Controlchar) r),
                         r -> Typesdb.SetControl(tree, own, which, (Controlchar) r));
            }
            for (short i = 0; i < Typesdb.GetComponentCount(tree, type); ++i) {
                short place = i;
                giveBack(new Typesdb.Component(), r -> Typesdb.GetComponent(tree, own, place, r),
                         r -> Typesdb.SetComponent(tree, own, place, r));
            }
            for (short i = 0; i < Typesdb.GetMemberCount(tree, type); ++i) {
                short place = i;
                giveBack(new Typesdb.Member(), r -> Typesdb.GetMember(tree, own, place, r),
                         r -> Typesdb.SetMember(tree, own, r, place));
            }
        }
        same(true, Typesdb.MakeMTS(tree, after.toString(), (short) 1));
        same(Files.readString(before), Files.readString(after));
        same(true, Typesdb.CloseTypeDB(tree));
    }

    private static void giveBack(Object record, Fields.Getter get, Fields.Getter set) {
        if (get.get(record)) same(true, set.get(record));
    }

    private static void readSchema(Path file) throws IOException {
        String schema = "<xs:schema xmlns:xs='urn:xs' xmlns='urn:käse' targetNamespace='urn:käse'>"
                + "<xs:import namespace='urn:a'/><xs:import namespace='urn:b' xmlns:b='urn:b'/><import/></xs:schema>";
        Files.writeString(file, schema);
        List<XMLPair> pairs = new ArrayList<>();
        same(true, Typesdb.GetPrefixNSPairList(file.toString(), pairs));
        same("xs=urn:xs =urn:käse b=urn:b ", shown(pairs));

        long document = Typesdb.InitializeXML();
        same(null, Typesdb.GetAttributeValue(document, "schema", "targetNamespace"));
        same(true, Typesdb.ParseXml(document, file.toString()));
        same("urn:käse", Typesdb.GetAttributeValue(document, "schema", "targetNamespace"));
        same(null, Typesdb.GetAttributeValue(document, "x:schema", "targetNamespace"));
        same(true, Typesdb.GetAttributeValueList(document, "xs:import", "namespace", pairs));
        same("=urn:a b=urn:b ", shown(pairs));
        same(true, Typesdb.GetAttributeValueList(document, "import", "none", pairs));
        same("", shown(pairs));

        // What a file names is not opened, and what it declares may not grow without end.
        StringBuilder entities = new StringBuilder("<!ENTITY e0 '" + "lots ".repeat(2000) + "'>");
        for (int i = 1; i < 30; ++i) entities.append(("<!ENTITY e" + i + " '&e0;&e0;'>").replace("e0", "e" + (i - 1)));
        String secret = file.resolveSibling("secret").toString();
        Files.writeString(Path.of(secret), "<a b='secret'/>");
        for (String unsafe : new String[] {
            "<!DOCTYPE a [" + entities + "]><a b='&e29;'/>", "<!DOCTYPE a [" + entities + "]><a>&e29;</a>",
            "<!DOCTYPE a [<!ENTITY e SYSTEM '" + secret + "'>]><c>&e;</c>", "<a b='1'>", ""}) {
            Files.writeString(file, unsafe);
            same(false, Typesdb.ParseXml(document, file.toString()));
            same(null, Typesdb.GetAttributeValue(document, "a", "b"));
        }
        same(false, Typesdb.ParseXml(document, null));
        same(true, Typesdb.TerminateXML(document));
        same(false, Typesdb.TerminateXML(document));
        same(false, Typesdb.ParseXml(document, file.toString()));
    }

    private static void openSchema(Path folder) throws IOException {
        Path file = folder.resolve("note.xsd");
        Files.writeString(file, "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'>"
                + "<xs:element name='note' type='xs:string'/></xs:schema>");
        long tree = Typesdb.OpenTypeDB(file.toString(), READ);
        same("0 true", Typesdb.TDBGetLastError(0) + " " + Typesdb.IsTreeXMLSchema(tree));
        same("note", Typesdb.GetTypeName(tree, Typesdb.GetTypeHandle(tree, "XSD:note"), 0, 0));

        // What becomes of it is the schema's business.
        same("false true", Typesdb.GetDBChangedFlag(tree) + " " + Typesdb.ValidateTypeDB(tree, null, 3));
        same(false, Files.exists(folder.resolve("note.dbe")));
        same(true, Typesdb.RenameType(tree, Typesdb.GetTypeHandle(tree, "XSD:note"), "other") > 0);
        same(true, Typesdb.SaveTypeDB(tree, Typesdb.GetTreeFileName(tree, 0, 0), (short) 0, false));
        same(true, Typesdb.CloseTypeDB(tree));
        tree = Typesdb.OpenTypeDB(file.toString(), READ);
        same(true, Typesdb.GetTypeHandle(tree, "XSD:note") > 0);
        same(true, Typesdb.CloseTypeDB(tree));
        same(false, Typesdb.IsTreeXMLSchema(tree));
    }

    private static String shown(List<XMLPair> pairs) {
        StringBuilder text = new StringBuilder();
        for (XMLPair pair : pairs) text.append(pair.wcPrefix).append('=').append(pair.wcNamespace).append(' ');
        pairs.clear();
        return text.toString();
    }
}
