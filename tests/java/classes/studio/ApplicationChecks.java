package studio;

import com.korvane.skyloam.vrx.ui.studiolink.RegUtil;
import com.korvane.skyloom.vrx.application.Applicationdb;

/** Prints what the system tells a studio. */
public final class ApplicationChecks {
    private ApplicationChecks() {}

    public static void main(String[] arguments) {
        String home = RegUtil.getInstallDirectory();
        System.out.println(home + " " + RegUtil.getSDKInstallStatus() + " " + System.getenv("VRXHOME"));
        System.out.println(Applicationdb.IsDoNetFrameWorkInstalled() + " " + Applicationdb.IsKeyDown(20));
        System.out.println(Applicationdb.ConvertTree() + " " + Applicationdb.SynchronizeTree());
        for (int code : new int[] {0, -14, 14, Integer.MIN_VALUE})
            System.out.println(Applicationdb.GetStatusString(code));
        boolean isEnabled = Applicationdb.enableEclipseClassLoader();
        System.out.println(isEnabled + " " + (Applicationdb.GetVRXINIClassPath() != null));
        System.exit(0);
    }
}
