package shop;

import com.korvane.skyloom.vrx.vrxpi.MException;

/** What rules call in tests. */
public class Prices {
    private Prices() {}

    public static String today() {
        return "every day";
    }

    public static String find(String article) {
        if (article.isEmpty()) throw new MException("An article is needed", -9);
        return article.equals("nut") ? "0.05" : null;
    }

    public static String sum(String first, String second) {
        return first + "+" + second;
    }

    /** Not for rules, which pass texts. */
    public static int count(String article) {
        return 1;
    }
}
