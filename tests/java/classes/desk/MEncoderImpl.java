package shop.desk;

import com.korvane.skyloom.vrx.vrxpi.MException;
import java.nio.charset.StandardCharsets;

/** Puts the text in front of the data. */
public class MEncoderImpl {
    private MEncoderImpl() {}

    public static byte[] execute(byte[] data, int offset, int length, String text) {
        if (text == null) throw new MException("A text is needed", 1234);
        return (text + new String(data, offset, length, StandardCharsets.UTF_8)).getBytes(StandardCharsets.UTF_8);
    }

    public static String errorLookup(int code) {
        return code == 1234 ? "A text is needed" : null;
    }
}
