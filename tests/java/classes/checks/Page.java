package checks;

import java.io.File;
import java.io.IOException;
import java.nio.file.Files;
import java.util.regex.Matcher;
import java.util.regex.Pattern;
import javax.xml.transform.TransformerException;
import javax.xml.transform.TransformerFactory;
import javax.xml.transform.stream.StreamResult;
import javax.xml.transform.stream.StreamSource;

/** Prints the page that an XML document makes with the style sheet that it names. */
public class Page {
    private Page() {}

    public static void main(String[] arguments) throws IOException, TransformerException {
        File document = new File(arguments[0]);
        Matcher style = Pattern.compile("href=\"([^\"]+)\"").matcher(Files.readString(document.toPath()));
        if (!style.find()) throw new IOException("There is no style sheet");
        TransformerFactory.newInstance()
                .newTransformer(new StreamSource(new File(style.group(1))))
                .transform(new StreamSource(document), new StreamResult(System.out));
    }
}
