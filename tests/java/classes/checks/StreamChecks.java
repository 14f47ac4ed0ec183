package checks;

import static checks.Checks.fails;
import static checks.Checks.same;

import com.korvane.skyloom.vrx.vrxpi.MStream;
import java.nio.charset.StandardCharsets;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.Arrays;

final class StreamChecks {
    private StreamChecks() {}

    static void run(String folder) throws Exception {
        MStream stream = new MStream(10, folder, null, false);
        same("", stream.readString());
        same(10, stream.write("Käse 😀"));
        same(3, stream.write("abcdef", 2, 3));
        same(2, stream.write(new byte[] {'x', 'y', 'z'}, 1, 2));
        same(1, stream.write(new byte[] {'!'}));
        same(1, stream.write((byte) '?'));
        final String whole = "Käse 😀cdeyz!?";
        same(17, stream.getSize());
        same(17, stream.tell());
        same(true, stream.isEnd());

        // All of it, wherever the position is.
        stream.seek(3, 0);
        same(whole, stream.readString());
        same(whole, stream.readString("UTF-8"));
        same(whole.replace("ä", "Ã¤"), stream.readString("windows-1252").replace("ðŸ˜€", "😀"));
        same(3, stream.tell());
        fails(-305, "", () -> stream.readString("no-such-charset"));

        same((byte) 's', stream.read());
        byte[] buffer = new byte[20];
        same(5, stream.read(buffer, 10, 5));
        same(0, (int) buffer[9]);
        same("e 😀".substring(0, 2), new String(buffer, 10, 2, StandardCharsets.UTF_8));
        same(8, stream.read(buffer));
        same(0, stream.read(buffer));
        fails(-21, "read__", stream::read);
        fails(-9, "read___3BII", () -> stream.read(buffer, 10, 11));
        fails(-9, "read___3BII", () -> stream.read(buffer, -1, 1));
        fails(-9, "write___3BII", () -> stream.write(buffer, 0, 21));
        fails(-9, "2II", () -> stream.write("abc", 1, 3));
        fails(-8, "read___3B", () -> stream.read(null));

        stream.seek(0, 0);
        StringBuilder pages = new StringBuilder();
        while (!stream.isEnd()) pages.append(new String(stream.readPage(), StandardCharsets.ISO_8859_1));
        same(17, pages.length());
        fails(-21, "", stream::readPage);
        stream.setSize(2);
        stream.seek(0, 0);
        same("K\u00c3", stream.readPageString());

        Path file = Path.of(folder, "stream.txt");
        stream.setSize(0);
        stream.write("one");
        stream.flush();
        stream.toFile(file.toString(), false);
        stream.toFile(file.toString(), true);
        same("oneone", Files.readString(file));
        fails(-20, "", () -> stream.modify(5, null, null, false));
        stream.close();
        fails(-20, "QjpiGetObject", stream::close);

        // Nobody else would tell that a file that stays is not there.
        MStream kept = new MStream(10, null, folder + "/absent/kept", true);
        same(4, kept.write("lost"));
        fails(-14, "CQpiStreamFile::_Open", kept::close);
        fails(-20, "QjpiGetObject", kept::getSize);
        Arrays.fill(buffer, (byte) 0);
    }
}
