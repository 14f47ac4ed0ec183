package shop;

import com.korvane.skyloom.vrx.vrxpi.MException;
import java.io.IOException;
import java.nio.file.Files;
import java.nio.file.Path;

/** What rules call in tests. */
public class Prices {
    private Prices() {}

    public static String today() {
        return "every day";
    }

    public static String find(String article) {
        if (article.isBlank()) throw new MException("An article is needed", -9);
        return article.equals("nut") ? "0.05" : null;
    }

    public static String sum(String first, String second) {
        return first + "+" + second;
    }

    /** Leaves a sign that the run got here. */
    public static String pass(String sign, String text) throws IOException {
        Path path = Path.of(sign);
        if (!Files.exists(path)) Files.createFile(path);
        return text;
    }

    /** A fault of the processor, which Java turns into an exception. */
    public static String missing() {
        String nothing = System.getProperty("no such property");
        return nothing.trim();
    }

    public static String endless() {
        return endless() + ".";
    }

    /** Not for rules, which pass texts. */
    public static int count(String article) {
        return 1;
    }
}
