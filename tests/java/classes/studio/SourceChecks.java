package studio;

import com.korvane.skyloom.vrx.mapsdb.Mapsdb;
import com.korvane.skyloom.vrx.parser.ExternalFunction;
import com.korvane.skyloom.vrx.parser.ExternalLibrary;
import com.korvane.skyloom.vrx.parser.Parser;
import com.korvane.skyloom.vrx.parser.TokenList;
import java.io.IOException;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.ArrayList;
import java.util.Arrays;
import java.util.List;

/** Makes a map source, changes it and gets it back as it was stored. */
public final class SourceChecks {
    private static final byte READ = 1;
    private static final StringBuilder failures = new StringBuilder();

    /** A studio's own class that knows less than the store. */
    public static class ShortCard {
        public String lpszFileName = "andere Käse.txt";
        public int wScope = 2;
    }

    private SourceChecks() {}

    static void same(Object expected, Object found) {
        if (!String.valueOf(expected).equals(String.valueOf(found)))
            failures.append(new Throwable().getStackTrace()[1]).append(": expected <").append(expected)
                    .append(">, found <").append(found).append(">\n");
    }

    public static void main(String[] arguments) throws Exception {
        String path = arguments[0] + "/Trade.qms";
        long source = Mapsdb.CreateMapFile(path);
        short map = (short) Mapsdb.CreateMap(source, "MakeInvoices");
        same("MakeInvoices", Mapsdb.GetMapName(source, map));
        same(null, Mapsdb.GetMapName(source, (short) 7));
        same(0, Mapsdb.CreateMap(source, "MakeInvoices"));
        keepCards(source, map);
        keepTheRest(source, map);
        same(true, Mapsdb.GetMSFChangedFlag(source));
        same(true, Mapsdb.SaveMapFile(source, "", (short) 0));

        int copy = Mapsdb.CopyMap(source, map, source, "Copy");
        same("Copy", Mapsdb.GetMapName(source, (short) copy));
        same(0, Mapsdb.CopyMap(source, map, source, "Copy"));
        same(1, Mapsdb.GetInputCardCount(source, (short) copy));
        same(true, Mapsdb.DeleteMap(source, (short) copy));
        same(1, Mapsdb.GetMapCount(source));

        String document = arguments[0] + "/Trade.xml", second = arguments[0] + "/Second.qms";
        Files.writeString(Path.of(document), "older");
        same(false, Mapsdb.ExportMap(document, 0));
        same("older", Files.readString(Path.of(document)));
        same(false, Mapsdb.ImportMap(document, second));
        same(false, Files.exists(Path.of(second)));
        same(true, Mapsdb.ExportMap(document, source));
        same(true, Mapsdb.ImportMap(document, second));
        same(false, Mapsdb.ImportMap(document, arguments[0] + "/none/Second.qms"));
        reportMaps(arguments[0], source);
        same(true, Mapsdb.CloseMapFile(source));
        same(false, Mapsdb.CloseMapFile(source));

        for (String file : new String[] {path, second}) {
            source = Mapsdb.OpenMapFile(file, READ);
            Mapsdb.Rule rule = new Mapsdb.Rule();
            same(true, Mapsdb.GetRule(source, (short) 1, (short) 1, rule));
            same("=Käse:In1 😀", rule.lpszRValue);
            same(true, Mapsdb.CloseMapFile(source));
        }
        lookIntoRules();
        parse();
        System.out.print(failures.isEmpty() ? "all is well\n" : failures);
        System.exit(0);
    }

    private static void keepCards(long source, short map) throws ReflectiveOperationException {
        Mapsdb.Card card = new Mapsdb.Card(), back = new Mapsdb.Card();
        fill(card);
        card.byIOType = 101; // FTP: reports need an adapter that has a name
        card.lpszName = "In1";
        card.lpszFileName = "orders " + "x".repeat(3000) + ".txt";
        same(1, Mapsdb.CreateInputCard(source, map, card));
        same("", Fields.leftAlone(back, r -> Mapsdb.GetInputCard(source, map, (short) 1, r)));
        same(Fields.values(card), Fields.values(back));
        same(false, Mapsdb.GetInputCard(source, map, (short) 2, back));

        card.lpszName = "Out1";
        same(1, Mapsdb.CreateOutputCard(source, map, card));
        same(true, Mapsdb.SetOutputCard(source, map, (short) 1, new ShortCard()));
        same(true, Mapsdb.GetOutputCard(source, map, (short) 1, back));
        card.lpszFileName = "andere Käse.txt";
        card.wScope = 2;
        same(Fields.values(card), Fields.values(back));

        card.lpszTreeName = "trade.qtt";
        Mapsdb.ResolveTreePaths(source, map, card);
        same(true, card.lpszTreeName.endsWith("trade.qtt"));
    }

    private static void keepTheRest(long source, short map) throws ReflectiveOperationException {
        Mapsdb.Rule rule = new Mapsdb.Rule(), sameRule = new Mapsdb.Rule();
        rule.lpszLValue = "Käse:Out1";
        rule.lpszRValue = "=Käse:In1 😀";
        same(1, Mapsdb.CreateRule(source, map, rule));
        same("", Fields.leftAlone(sameRule, r -> Mapsdb.GetRule(source, map, (short) 1, r)));
        same(Fields.values(rule), Fields.values(sameRule));

        Mapsdb.Audit audit = new Mapsdb.Audit(), sameAudit = new Mapsdb.Audit();
        fill(audit);
        same(1, Mapsdb.CreateAudit(source, map, audit));
        same("", Fields.leftAlone(sameAudit, r -> Mapsdb.GetAudit(source, map, (short) 1, r)));
        same(Fields.values(audit), Fields.values(sameAudit));

        Mapsdb.Remark remark = new Mapsdb.Remark(), sameRemark = new Mapsdb.Remark();
        fill(remark);
        same(1, Mapsdb.CreateRemark(source, map, remark));
        same("", Fields.leftAlone(sameRemark, r -> Mapsdb.GetRemark(source, map, (short) 1, r)));
        same(Fields.values(remark), Fields.values(sameRemark));

        Mapsdb.ExecOptions options = new Mapsdb.ExecOptions(), sameOptions = new Mapsdb.ExecOptions();
        fill(options);
        options.nWorkFileType = 1;
        same(true, Mapsdb.SetExecOptions(source, map, options));
        same("szAdptTraceFile ", Fields.leftAlone(sameOptions, r -> Mapsdb.GetExecOptions(source, map, r)));
        options.szAdptTraceFile = sameOptions.szAdptTraceFile;  // what is for runs only is not stored
        options.wAdptTraceSwitch = options.wAdptTraceAction = 0;
        same(Fields.values(options), Fields.values(sameOptions));
        options.szAuditDir = "x".repeat(264);
        same(false, Mapsdb.SetExecOptions(source, map, options));
    }

    private static void reportMaps(String folder, long source) throws IOException {
        Mapsdb.Rule rule = new Mapsdb.Rule();
        rule.lpszLValue = "Name:Out1";
        rule.lpszRValue = "=\"<LF>\" + 'A&amp;' +\n \"Käse 😀\"";
        short number = (short) Mapsdb.CreateRule(source, (short) 1, rule);
        String report = folder + "/it's a report.txt";
        same(true, Mapsdb.ReportMap(report, source));
        same("""
                Maps of %s/Trade.qms

                Map MakeInvoices
                  ä 1: ä 2
                  Input
                    In1: ä 2 of ä 3
                  Output
                    Out1: ä 2 of ä 3
                      Käse:Out1
                        =Käse:In1 😀
                      Name:Out1
                        ="<LF>" + 'A&amp;' +
                 "Käse 😀"
                """.formatted(folder), Files.readString(Path.of(report)));
        same(false, Mapsdb.ReportMap(folder + "/none/report.txt", source));
        same(false, Mapsdb.ReportMap(report, 0));
        same(false, Mapsdb.ReportMap(null, source));
        same(true, Mapsdb.DeleteRule(source, (short) 1, number));
    }

    /** Values that all differ, and fit all fields. */
    static void fill(Object record) throws IllegalAccessException {
        int next = 1;
        for (var field : record.getClass().getFields()) {
            Class<?> type = field.getType();
            if (type == String.class) field.set(record, "ä " + next);
            else if (type == int.class) field.setInt(record, next);
            else if (type == byte.class) field.setByte(record, (byte) (field.getName().startsWith("by") ? next : 1));
            else field.setBoolean(record, next % 2 == 0);
            ++next;
        }
    }

    private static void parse() {
        same("true false", Parser.IsTypeName("Käse") + " " + Parser.IsTypeName("a b"));
        same("true false", Parser.IsReservedWord("NONE") + " " + Parser.IsReservedWord("Käse"));
        Parser.Range range = new Parser.Range();
        same(true, Parser.IsComponentName("Item (2:7)", range));
        same("2 7", range.lMin + " " + range.lMax);

        same(null, Parser.GetAllTokens());
        Parser.initParser();
        same(true, Parser.ParseMapRule("=ABS(Käse:In1)"));
        TokenList[] tokens = Parser.GetAllTokens();
        same("1 1 1", tokens[0].wStartPos + " " + tokens[0].wLength + " " + tokens[0].byTokenType);
        same(14, Parser.GetMatchingParen(5));
        same(false, Parser.ParseMapRule("=ABS("));
        same(false, Parser.GetLastParseError().isEmpty());
        same(true, Parser.ParseComponentRule("$ = 1"));
        same(0, Parser.IsRuleValid("$ = 1"));
        same(true, Parser.IsRuleValid("$ = ") > 0);
        Parser.exitParser();
        same(null, Parser.GetAllTokens());

        List<ExternalLibrary> libraries = new ArrayList<>();
        same(0, Parser.GetExternalFunctions(libraries));
        same(1, libraries.size());
        ExternalFunction function = libraries.get(0).functions.get(0);
        same("testfunctions 1", libraries.get(0).name + " " + libraries.get(0).functions.size());
        same("join: both texts, größer", function.m_strFunctionName + ": " + function.m_strFunctionDescription);
        same(0, Parser.GetExternalFunctions(null));

        int token = Parser.NameType("abs");
        same("ABS", Parser.GetPrintabletoken(token));
        same("1 0", Parser.GetFType(token, 0) + " " + Parser.IsReserved(token));
        same("0 0", Parser.GetWordFromRuleStack(4711) + " " + Parser.GetTextRuleStack(4711, -5).length());
    }

    private static void lookIntoRules() {
        String rule = "=MakeLine(Item:Order[2]:In1, \"In1\", In1) + Other(Item:Order[3]:In1)";
        same("[MakeLine, Other]", Arrays.toString(Mapsdb.ReadMapNamesFromRule(rule)));
        same("[In1, Order, Item]", Arrays.toString(Mapsdb.ReadTypeNamesFromRule(rule)));
        same(null, Mapsdb.ReadTypeNamesFromRule("=1"));
        same(null, Mapsdb.ReadTypeNamesFromRule(null));
        same(null, Mapsdb.ReadMapNamesFromRule("=("));

        same("=F(Input, \"In1\", ÄIn1, X:Input)",
             Mapsdb.ChangeCardNameInRules("In1", "Input", "=F(In1, \"In1\", ÄIn1, X:In1)"));
        same("=In1:Rec", Mapsdb.ChangeCardNameInRules("In1", "Input", "=In1:Rec"));
        same("=In1[2]", Mapsdb.ChangeCardNameInRules("In1", "Input", "=In1[2]"));
        same("=In1(C IN X)", Mapsdb.ChangeCardNameInRules("In1", "C", "=In1(In1 IN X)"));
        same("A:Input", Mapsdb.ChangeCardNameInLHS("In1", "Input", "A:In1"));
        same("Input", Mapsdb.ChangeCardNameInLHS("In1", "Input", "In1"));
        same("", Mapsdb.ChangeCardNameInLHS("In1", "Input", "A:NotIn1"));
        same("Rec:Fieldx", Mapsdb.StripOutIndexes("Rec[3]:Field[12] x"));
        same("Rec[LAST]:A[3", Mapsdb.StripOutIndexes("Rec[LAST]:A[3"));
    }
}
